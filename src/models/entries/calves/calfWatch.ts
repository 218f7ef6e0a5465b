/*
 * Records a calf with a single current weighing and a treatment that has a reason in place of a
 * diagnosis. CW_HW picks the two weighings for the growth, from which CalfForm derives the first
 * weight, the last one and the daily gain.
 */
import { calendarDays } from '@/core/dates'
import { isNewborn, type Growth, type Weighing } from '@/models/clients/growth'
import type { Mapping } from '../AnimalForm'
import { CalfForm } from './calfForm'
import { BF_TREATMENT } from './calfEvents'
import { calvingKeys } from '../breeding/calving'
import { toldNames, type Part } from '../parts'
import { BF_HW, screenNames } from './weight'

export class CW_HW extends BF_HW {
  /** From the first two weeks to a weighing between the 8th and the 12th. What the practice knows goes before what was typed. */
  get Growth(): Growth {
    // An age that can't be told becomes Infinity and so fails both upper limits, 84 and 91 days.
    const ageAt = ({ WeighDate }: Weighing): number => calendarDays(this.DOB, WeighDate) ?? Infinity
    // 84 days are twelve weeks. The weighing of now steps in only if no known one lies between day
    // 56 and day 84, and it may be up to 90 days old.
    const known = this.Known.filter((weighing) => ageAt(weighing) <= 84)
    return {
      first: known.find(({ WeighDate }) => isNewborn(this.DOB, WeighDate)) ?? this.Birth,
      last: known.findLast((weighing) => ageAt(weighing) >= 56) ?? (ageAt(this.Now) < 91 ? this.Now : undefined),
    }
  }
}

/** The same as calf health in fewer words. */
export class CalfWatch extends CalfForm {
  HW = new CW_HW()
  TREATMENT = new BF_TREATMENT()

  constructor(payload: Partial<CalfWatch> = {}) {
    super()
    const { HW, TREATMENT, ...fields } = payload
    this.HW = new CW_HW(HW)
    this.TREATMENT = new BF_TREATMENT(TREATMENT)
    this.restore(fields)
  }

  override parts(): readonly Part[] {
    return [...super.parts(), this.TREATMENT]
  }

  toPayload(): string {
    return this.write(CalfWatchMapping)
  }
}

export const CalfWatchMapping: Mapping<CalfWatch> = {
  keys: ['UID', 'ManagementID', 'ID', 'EventDate', 'HW', 'ZST', 'PROTEIN', 'DEATHS', 'UNKNOWN', 'CALVINGS', 'TREATMENT', 'First', 'Last', 'DLWG'],
  dropped: [...toldNames, ...screenNames, ...calvingKeys, 'InterpretationKey', 'Reasons', 'Methods'],
}
