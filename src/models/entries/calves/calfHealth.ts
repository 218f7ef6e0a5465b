/*
 * Adds first milk, a diagnosed treatment and a list of weighings to what both calf forms record.
 * The constructor rebuilds its own parts from the payload and leaves the remaining fields to
 * restore; toPayload writes them out again under the mapping's keys.
 */
import type { Mapping } from '../AnimalForm'
import { CalfForm } from './calfForm'
import { CH_TREATMENT } from './calfEvents'
import { CH_COLOSTRUM } from './bloodTests'
import { CH_HW } from './calfWeighings'
import { partedKeys, toldNames, type Part } from '../parts'

/** How a calf has started: its first milk, its growth, its illnesses. */
export class CalfHealth extends CalfForm {
  DataID: string | null = null
  HW = new CH_HW()
  COLOSTRUM = new CH_COLOSTRUM()
  TREATMENT = new CH_TREATMENT()

  constructor(payload: Partial<CalfHealth> = {}) {
    super()
    const { HW, COLOSTRUM, TREATMENT, ...fields } = payload
    this.HW = new CH_HW(HW)
    this.COLOSTRUM = new CH_COLOSTRUM(COLOSTRUM)
    this.TREATMENT = new CH_TREATMENT(TREATMENT)
    this.restore(fields)
    // Only a blank part takes its birth data from the animal, so stored entries keep their values.
    if (this.HW.isBlank()) this.HW.changeAnimal(this.Animal ?? null, null)
  }

  override parts(): readonly Part[] {
    return [...super.parts(), this.COLOSTRUM, this.TREATMENT]
  }

  /** What is only known from the herd's list isn't stored as if somebody had weighed the calf. */
  toPayload(ID?: string): string {
    const { DOB } = this.HW
    // A day of birth that differs from the listed one is kept even when the part is otherwise
    // blank.
    const unsaved = { BirthWeight: '', DOB: DOB === this.Animal?.DOB ? '' : DOB }
    return this.write(CalfHealthMapping, { HW: this.HW.isBlank() ? { ...this.HW.toJSON(), ...unsaved } : this.HW, ...this.entryIn(ID) })
  }
}

export const CalfHealthMapping: Mapping<CalfHealth> = {
  keys: [
    ...partedKeys,
    'HW',
    'ZST',
    'COLOSTRUM',
    'PROTEIN',
    'DEATHS',
    'UNKNOWN',
    'TREATMENT',
    'CALVINGS',
    'First',
    'Last',
    'DLWG',
  ],
  dropped: [...toldNames, 'Row'],
}
