/*
 * Keeps an animal's body condition score for a day and works out her stage of lactation on that
 * day. The practice's last calving and drying off are weighed against the dates added on this
 * record, and the dates in force give the days since and the stage. These values are derived, so
 * they follow a change of the animal, the event date or the added dates. Storing writes them next
 * to what was entered.
 */
import { dayStart, type WallTime } from '@/core/dates'
import { derived } from '@/core/model'
import type { DatedScore } from '@/data/contract/animals'
import { getKeyForRes, stageByDay } from '@/models/clients/lactation'
import { AnimalForm, type Mapping } from './AnimalForm'
import { dateInForce } from './dateInForce'

/** A body condition score, with the stage of lactation to which it belongs. */
export class BCS_Form extends AnimalForm {
  /** "0.25" to "5.00". */
  Score: string | null = null
  Comments = ''
  /** Calvings and dryings off that the practice doesn't know yet, in the order in which they were added. */
  CalvingDates: WallTime[] = []
  DryDates: WallTime[] = []

  /**
   * Undefined as long as no animal is chosen.
   */
  readonly Stats = derived(() => this.Animal?.BCSStats)
  /**
   * An empty string means that there are no statistics at all; null means that there are some, but
   * without a calving.
   */
  readonly LastCalvedDate = derived(() => (this.Stats ? (this.Stats.Calved ?? null) : ''))
  readonly LastDryDate = derived(() => (this.Stats ? this.Stats.DryOff : ''))
  readonly Calving = derived(() => dateInForce(this.LastCalvedDate, this.CalvingDates, this.EventDate))
  readonly DryingOff = derived(() => dateInForce(this.LastDryDate, this.DryDates, this.EventDate))
  readonly CalvedDate = derived(() => this.Calving.date)
  /**
   * An empty string or a number of days, which `DryOff` compares with the days since drying off.
   * Calved 30 days ago and dried off 90 days ago, 30 < 90 leaves `DryOff` empty; calved 300 and
   * dried off 10 days ago, it is 10.
   */
  readonly Calved = derived(() => this.Calving.days)
  readonly DryDate = derived(() => this.DryingOff.date)
  /** Empty for a cow that has calved since. */
  readonly DryOff = derived(() => (this.Calved !== '' && this.Calved < Number(this.DryingOff.days) ? '' : this.DryingOff.days))
  /**
   * Goes by the dates in force rather than the practice's own, so a calving added here can change
   * the stage.
   */
  readonly Stage = derived(() => getKeyForRes(stageByDay(this.EventDate, this.CalvedDate, this.DryDate, this.Stats?.PredictedCalving, this.Animal)))
  /** Oldest first. */
  readonly LatestScores = derived<DatedScore[]>(() => (this.Stats?.LatestScores ?? []).toSorted((one, other) => Number(one.Date > other.Date) - Number(one.Date < other.Date)))

  /**
   * The payload is restored here and not in the base constructor, because this class's field
   * initialisers run after `super()` and would overwrite it.
   */
  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  addCalvedDate(day: WallTime): void {
    // Cut to the start of the day, so the list never holds the time that was passed in.
    this.CalvingDates.push(dayStart(day)!)
  }

  addDryDate(day: WallTime): void {
    this.DryDates.push(dayStart(day)!)
  }

  /**
   * Compares whole strings, so it needs the date as it stands in the list; the same day with
   * another time removes nothing. A date that was added twice goes altogether.
   */
  removeFromCalvingDates(day: WallTime): void {
    this.CalvingDates = this.CalvingDates.filter((date) => date !== day)
  }

  removeFromDryDates(day: WallTime): void {
    this.DryDates = this.DryDates.filter((date) => date !== day)
  }

  /**
   * An added calving or drying off counts as an entry even without a score.
   */
  override isDefault(): boolean {
    return super.isDefault() && !this.Score && !this.Comments && !this.CalvingDates.length && !this.DryDates.length
  }

  toPayload(): string {
    return this.write(BCS_FormMapping)
  }
}

/** A body condition score and what a report tells of it. */
export type ConditionScore = Readonly<Pick<BCS_Form, 'UID' | 'ManagementID' | 'ID' | 'EventDate' | 'Score' | 'CalvedDate' | 'DryDate' | 'Comments' | 'Stage'>>

export const BCS_FormMapping: Mapping<BCS_Form> = {
  keys: [
    'UID', 'ID', 'ManagementID', 'EventDate', '_AnimalID', 'CategoriseAnimals', 'ShowCategoriseOption', 'UseTime', 'ChildDataEntries', 'Animal', 'AnimalSelector',
    'LastCalvedDate', 'CalvedDate', 'Calved', 'LastDryDate', 'DryDate', 'DryOff', 'CalvingDates', 'DryDates', 'Score', 'Comments', 'Stage',
  ],
  dropped: ['ManagementGroup', 'LatestScores'],
}
