import { calendarDays, dayStart, minusDays, short, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { derived } from '@/core/model'
import { res } from '@/core/texts'
import { udderDataTypes } from '../../tasks/ownTables'
import { chosenForDryOff, dryOffFields, hostFrom, TreatmentChoice, type UdderTreatment } from '../../treatments/choice'
import { startOtherwise } from '../../treatments/protocols'
import type { Mapping } from '../AnimalForm'
import { dryOffStart } from './given'
import { lockableFirst, storedLast, UdderForm } from './udderForm'

/** The end of a cow's lactation: her day, her condition, and the protocols by which she is dried off. */
export class Udder_DryOff extends UdderForm {
  readonly Row = udderDataTypes.DryOff
  Date: WallTime = ''
  /** From then to the recording; fewer than none for a day that is still to come. */
  readonly Days = derived(() => calendarDays(this.Date, this.EventDate))
  /** "0.25" to "5.0" */
  BCS: string | null = null
  Comments = ''
  choice: TreatmentChoice

  constructor({ Protocols = [], ...payload }: Pick<UdderTreatment, 'Protocols'> = {}) {
    super()
    this.choice = new TreatmentChoice(chosenForDryOff({ Protocols }))
    this.restore(payload)
  }

  /** Tubes for a later day aren't given now. What somebody has changed in the steps stays. */
  changeDate(day: WallTime): void {
    const before = hostFrom(dryOffStart(this))
    this.Date = day
    startOtherwise(this.choice.Protocols, before, hostFrom(dryOffStart(this)))
  }

  increaseDays(): void {
    this.setDaysBefore((this.Days ?? -1) + 1)
  }

  /** Up to the day of the recording. A later one is picked from the calendar. */
  decreaseDays(): void {
    if ((this.Days ?? 0) >= 0) this.setDaysBefore(Math.max(0, (this.Days ?? 0) - 1))
  }

  setDaysBefore(days: number): void {
    this.changeDate(minusDays(dayStart(this.EventDate), days) ?? '')
  }

  isBlank(): boolean {
    return !this.Date && !this.BCS && !this.Comments && this.choice.isBlank()
  }

  override problems(): Problems {
    return { ...super.problems(), ...(!this.Date && { Date: res.DateIsRequired }), ...(this.choice.Protocols.length && this.choice.problems()) }
  }

  protected reportLine(): readonly unknown[] {
    return [...this.dayAndAnimal(), short(this.Date), this.Days, this.BCS, this.choice.Protocols.map(({ Name }) => Name).join(','), this.Comments]
  }

  toPayload(ID?: string): string {
    return this.write(Udder_DryOffMapping, { ...dryOffFields(this.choice), DataID: ID })
  }
}

const Udder_DryOffMapping: Mapping<Udder_DryOff, 'Protocols'> = {
  keys: [...lockableFirst, 'Date', 'Days', 'BCS', 'Comments', 'Protocols', ...storedLast],
  dropped: [],
}
