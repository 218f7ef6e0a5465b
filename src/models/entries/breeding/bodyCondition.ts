import { derived } from '@/core/model'
import { compare } from '@/core/values'
import type { DatedScore } from '@/data/contract/animals'
import { animalKeys, type Mapping } from '../AnimalForm'
import { CalvingForm } from './CalvingForm'
import { foundBy, latestOf } from '../visit'

/** A body condition score, with the stage of lactation to which it belongs. */
export class BCS_Form extends CalvingForm {
  /** "0.25" to "5.00". */
  Score: string | null = null
  Comments = ''

  readonly Stats = derived(() => this.Animal?.BCSStats)
  /** Oldest first. */
  readonly LatestScores = derived<DatedScore[]>(() => (this.Stats?.LatestScores ?? []).toSorted((one, other) => compare(one.Date, other.Date)))

  /** By what the practice has, and what other forms of the visit have told since. */
  readonly LastScore = derived((): number | null => {
    const told = latestOf(foundBy(this.EventDate, this, 'conditionScores', this.FormType))
    return told ? Number(told.Score) : (this.LatestScores.at(-1)?.Score ?? null)
  })

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  override isBlank(): boolean {
    return super.isBlank() && !this.Score && !this.Comments
  }

  toPayload(): string {
    return this.write(BCS_FormMapping)
  }
}

/** A body condition score and what a report tells of it. */
export type ConditionScore = Readonly<Pick<BCS_Form, 'UID' | 'ManagementID' | 'ID' | 'EventDate' | 'Score' | 'CalvedDate' | 'DryDate' | 'Comments' | 'Stage'>>

export const BCS_FormMapping: Mapping<BCS_Form> = {
  keys: [
    ...animalKeys,
    'Animal',
    'AnimalSelector',
    'LastCalvedDate',
    'CalvedDate',
    'Calved',
    'LastDryDate',
    'DryDate',
    'DryOff',
    'CalvingDates',
    'DryDates',
    'Score',
    'Comments',
    'Stage',
  ],
  dropped: ['ManagementGroup', 'LatestScores'],
}
