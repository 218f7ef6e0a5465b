import { short } from '@/core/dates'
import { res } from '@/core/texts'
import { udderDataTypes } from '../../tasks/ownTables'
import { chosenForUdder, TreatmentChoice, udderFields, type UdderTreatment } from '../../treatments/choice'
import type { Problems } from '../AnimalForm'
import { doseIn, givenIn, withdrawalIn } from './given'
import { storedFirst, storedLast, UdderForm } from './udderForm'

/** What a cow is given for her udder: one product, or some protocols. */
export class Udder_Treatment extends UdderForm {
  readonly Row = udderDataTypes.Treatment
  choice: TreatmentChoice
  /** It was begun from a laboratory's result. */
  IsLab = false

  constructor(payload: object = {}) {
    super()
    this.choice = new TreatmentChoice(chosenForUdder(payload))
    const known = new Set(Object.keys(this.stored()))
    this.restore(Object.fromEntries(Object.entries(payload).filter(([field]) => !known.has(field))))
  }

  private stored(): UdderTreatment {
    return udderFields(this.choice, this.EventDate)
  }

  protected isBlank(): boolean {
    return this.choice.isBlank()
  }

  override problems(): Problems {
    return { ...super.problems(), ...this.choice.problems() }
  }

  override ValidityCheck(): boolean {
    this.choice.confirmCourse(this.EventDate)
    return super.ValidityCheck()
  }

  protected reportLine(): readonly unknown[] {
    const stored = this.stored()
    const { IsProtocol, BatchNo, Expiration, Route, Course } = stored
    const given = IsProtocol ? Array<string>(6).fill('') : [BatchNo, short(Expiration), doseIn(stored), Route, withdrawalIn(stored), Course ? res.Yes : '']
    return [givenIn(stored), ...this.dayAndAnimal(), ...given]
  }

  toPayload(ID?: string): string {
    const stored = this.stored()
    return this.write({ keys: [...storedFirst, 'IsRecordLocked', ...(Object.keys(stored) as never[]), 'IsLab', ...storedLast], dropped: [] }, { ...stored, DataID: ID })
  }
}
