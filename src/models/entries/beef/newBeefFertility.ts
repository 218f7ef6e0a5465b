import { res } from '@/core/texts'
import { counted } from '@/static/units'
import type { Mapping } from '../AnimalForm'
import { BeefForm, statisticKeys } from './BeefForm'
import type { StoredWords } from './beefScan'
import { calvingKeys } from '../breeding/calving'
import { partedKeys, toldNames } from '../parts'

/** On which task the animal was recorded. */
export type BeefTask = 'BULLS' | 'SERVICES' | 'SCANS' | 'CALVING' | 'WEIGHTS'

/** Task by task: who goes through the herd to scan it isn't asked for weights. */
export class NewBeefFertility extends BeefForm {
  MenuType: BeefTask | 'MENU' = 'MENU'

  constructor(payload: Partial<NewBeefFertility> = {}) {
    super()
    this.restore(payload)
  }

  protected override get words(): StoredWords {
    const { NA, Tx, LastService, PriorService } = res
    return { NA, Tx, LastService, PriorService, status: (key) => key, days: (count) => counted(count, 'Days') }
  }

  /** The next animal is recorded on the same task. */
  override carriedOver(): object {
    return { MenuType: this.MenuType }
  }

  toPayload(ID?: string): string {
    return this.write(NewBeefFertilityMapping, { ...this.inWords(), ...this.entryIn(ID) })
  }
}

export const NewBeefFertilityMapping: Mapping<NewBeefFertility> = {
  keys: [...partedKeys, 'BCS', 'SCAN', 'HW', 'CALVING', 'HEAT', 'SERVICE', 'DRY', 'BULL', 'TREATMENT', 'MenuType', ...statisticKeys, 'Stage', 'DLWG', 'DLWGP'],
  dropped: [...toldNames, ...calvingKeys],
}
