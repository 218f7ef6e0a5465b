import { calendarDays, dayStart, minusDays, short, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { emptyGuid } from '@/core/ids'
import { derived, Model } from '@/core/model'
import { res } from '@/core/texts'
import type { Animal } from '../clients/animals'
import { AnimalForm } from './AnimalForm'

/**
 * One of the things that a form records about an animal, entered by itself: its weight, a blood test. What is being edited is a copy
 * made of stored data, so a part is told its day and its animal, and doesn't know its record.
 */
export abstract class Part extends Model {
  /** On which day it was recorded, and on which animal. */
  Recorded: WallTime = ''
  Whose = emptyGuid()

  tell({ EventDate, UID }: Pick<AnimalForm, 'EventDate' | 'UID'>): this {
    this.Recorded = EventDate
    this.Whose = UID
    return this
  }

  /** Its record is about another animal now: what came from the herd's list goes with the one before, what was typed stays. */
  changeAnimal(_now: Animal | null, _before: Animal | null): void {}

  /** What stays of edits that are dropped. */
  keepOf(_dropped: this): void {}

  /** Nothing has been entered. */
  abstract isBlank(): boolean

  /** Nothing is left in it that would have to be complete. */
  isEmptied(): boolean {
    return this.isBlank()
  }

  problems(): Problems {
    return {}
  }
}

/** Of a part that the record holds. One in which nothing is left has none. */
export const problemsIn = (part: Part): Problems => (part.isEmptied() ? {} : part.problems())

/** These a part is stored without. */
export const toldNames = ['Recorded', 'Whose'] as const

/** An event with a day of its own, counted back from the recording. */
export abstract class DatedPart extends Part {
  Date: WallTime = ''
  readonly Days = derived(() => calendarDays(this.Date, this.Recorded))
  Comment = ''
  readonly Name = derived(() => `${short(this.Date) ?? ''} (${this.Days ?? ''} days)`)

  increaseDays(): void {
    this.setDaysBefore((this.Days ?? -1) + 1)
  }

  decreaseDays(): void {
    this.setDaysBefore(Math.max(0, (this.Days ?? 0) - 1))
  }

  setDaysBefore(days: number): void {
    this.Date = minusDays(dayStart(this.Recorded), days) ?? ''
  }

  override isBlank(): boolean {
    return !this.Date && !this.Comment
  }

  override problems(): Problems {
    if (!this.Date) return { Date: res.DateIsRequired }
    return (this.Days ?? 0) < 0 ? { Date: res.AnEventCannotBeLaterThanItsRecording } : {}
  }
}

/** With these, in this order, a record begins that is made of parts and goes by a `DataID`. */
export const partedKeys = [
  'UID',
  'ManagementID',
  'ID',
  'EventDate',
  '_AnimalID',
  'CategoriseAnimals',
  'ShowCategoriseOption',
  'UseTime',
  'ChildDataEntries',
  'AnimalSelector',
  'DataID',
] as const satisfies readonly (keyof PartedForm | 'DataID')[]

/** A record that is made of parts. */
export abstract class PartedForm extends AnimalForm {
  abstract parts(): readonly Part[]

  /** What its parts lacked when it was stored, by the rules of another time or device. */
  #lacked = new Map<Part, Problems>()

  /** Who opens it for another reason can save it all the same: nobody has to know today what was missed then. */
  override opened(): this {
    this.#lacked = new Map(this.parts().map((part) => [part, problemsIn(part)]))
    return this
  }

  /** What has to be corrected in a part before the record can be saved. */
  problemsIn(part: Part): Problems {
    const lacked = this.#lacked.get(part) ?? {}
    return Object.fromEntries(Object.entries(problemsIn(part)).filter(([field, problem]) => lacked[field] !== problem))
  }

  /** One of them was saved, and others may follow from it. */
  joined(_part: Part): void {}

  protected tellParts(): void {
    for (const part of this.parts()) part.tell(this)
  }

  protected override restore(payload: object): void {
    super.restore(payload)
    this.tellParts()
  }

  override takeOver(uid: string, id: string | null): this {
    super.takeOver(uid, id)
    this.changeParts(null)
    return this
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    const before = this.Animal
    super.addAnimal(animal, id)
    this.changeParts(before ?? null)
  }

  private changeParts(before: Animal | null): void {
    for (const part of this.parts()) part.changeAnimal(this.Animal ?? null, before)
    this.tellParts()
  }

  override moveTo(time: WallTime): void {
    super.moveTo(time)
    this.tellParts()
  }

  override passTo(time: WallTime): void {
    const dated = this.parts().flatMap((part) => ('Date' in part && part.Date ? [{ part, Date: part.Date }] : []))
    super.passTo(time)
    for (const { part, Date } of dated) Object.assign(part, { Date })
  }

  /** A part was complete when it was saved, but another day may have changed that. */
  override problems(): Problems {
    return Object.assign({}, ...this.parts().map((part) => this.problemsIn(part)), super.problems()) as Problems
  }

  isBlank(): boolean {
    return this.parts().every((part) => part.isBlank())
  }
}
