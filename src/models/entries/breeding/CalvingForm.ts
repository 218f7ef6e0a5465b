import { calendarDays, dayStart, readDate, sameDay, type WallTime } from '@/core/dates'
import { derived } from '@/core/model'
import type { BCSStats } from '@/data/contract/animals'
import { getKeyForRes, stageByDay, type Stage } from '@/models/clients/lactation'
import { AnimalForm } from '../AnimalForm'
import { dateInForce } from './dateInForce'
import { toldDates } from './known'

type Official = WallTime | null | undefined

/** What was in force is the practice's own date, unless the user had added it. */
const officialThen = (official: Official, inForce: Official, added: readonly WallTime[] = []): Official =>
  official ?? (added.includes(inForce ?? '') ? '' : inForce)

/** A record that goes by a cow's last calving and drying off, with the stage of lactation that follows from them. */
export abstract class CalvingForm extends AnimalForm {
  /** Calvings and dryings off that the practice doesn't know yet, in the order in which they were added. */
  CalvingDates: WallTime[] = []
  DryDates: WallTime[] = []

  /** Those of the practice's statistics that count here. */
  abstract readonly Stats: Pick<BCSStats, 'Calved' | 'DryOff'> | null | undefined
  readonly LastCalvedDate = derived((): WallTime | null => {
    const { LastCalvedDate, CalvedDate, CalvingDates } = this.asStored()
    return this.#official(this.Stats ? this.Stats.Calved : '', officialThen(LastCalvedDate, CalvedDate, CalvingDates))
  })
  readonly LastDryDate = derived((): WallTime | null => {
    const { LastDryDate, DryDate, DryDates } = this.asStored()
    return this.#official(this.Stats ? this.Stats.DryOff : '', officialThen(LastDryDate, DryDate, DryDates))
  })
  readonly Calving = derived(() => dateInForce(this.LastCalvedDate, [...this.CalvingDates, ...toldDates(this.ToldElsewhere, 'Calving')], this.EventDate))
  readonly DryingOff = derived(() => dateInForce(this.LastDryDate, [...this.DryDates, ...toldDates(this.ToldElsewhere, 'Dry Off')], this.EventDate))
  readonly CalvedDate = derived((): WallTime => this.Calving.date)
  readonly Calved = derived(() => this.Calving.days)
  readonly DryDate = derived((): WallTime => this.DryingOff.date)
  /** Empty for a cow that has calved since. */
  readonly DryOff = derived(() => (this.Calved !== '' && this.Calved < Number(this.DryingOff.days) ? '' : this.DryingOff.days))
  readonly Stage = derived(():
    | Stage['key']
    | null => (this.#isAsStored()
      ? this.asStored().Stage!
      : getKeyForRes(stageByDay(this.EventDate, this.CalvedDate, this.DryDate, this.Animal?.BCSStats?.PredictedCalving, this.Animal)))
  )

  #isLater(date: Official): boolean {
    return (calendarDays(date, this.EventDate) ?? 0) < 0
  }

  /** What came after the record's day says nothing of that day, and of a cow that has left nothing comes: then the stored date stays. */
  #official(now: Official, then: Official): WallTime | null {
    if (now === null || (now && readDate(now) && !this.#isLater(now))) return now
    return then || (readDate(now) ? null : (now ?? null))
  }

  /** The next calving that was predicted then has come: her stage can't be worked out any more. */
  #isAsStored(): boolean {
    const { EventDate, CalvedDate, DryDate, Stage } = this.asStored()
    return !!Stage && this.#isLater(this.Stats?.Calved) && sameDay(EventDate, this.EventDate) && CalvedDate === this.CalvedDate && DryDate === this.DryDate
  }

  addCalvedDate(day: WallTime): void {
    this.CalvingDates.push(dayStart(day)!)
  }

  addDryDate(day: WallTime): void {
    this.DryDates.push(dayStart(day)!)
  }

  removeFromCalvingDates(day: WallTime): void {
    this.CalvingDates = this.CalvingDates.filter((date) => date !== day)
  }

  removeFromDryDates(day: WallTime): void {
    this.DryDates = this.DryDates.filter((date) => date !== day)
  }

  protected override addedDates(): readonly WallTime[] {
    return [...this.CalvingDates, ...this.DryDates]
  }

  isBlank(): boolean {
    return !this.CalvingDates.length && !this.DryDates.length
  }
}
