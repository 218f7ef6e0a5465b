/*
 * Keeps what a cow was given in a TreatmentChoice, and translates between that and the flat fields
 * of the payload. The constructor feeds the payload to the choice first and restores only the
 * remaining fields on the form. In the other direction stored() derives the flat fields anew from
 * the choice and the day, and both the report line and the payload are built on its result.
 */
import { short } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { res } from '@/core/texts'
import { udderDataTypes } from '../../tasks/ownTables'
import { chosenForUdder, TreatmentChoice, udderFields, type UdderTreatment } from '../../treatments/choice'
import { getUnitName } from '../../treatments/names'
import { givenIn, withdrawalIn } from './given'
import { lockableFirst, storedLast, UdderForm } from './udderForm'

/** In the order in which the practice has them. What it doesn't know stands behind. */
const storedOrder = [
  ...lockableFirst,
  'IsProtocol',
  'Protocols',
  'Product',
  'BatchNo',
  'Expiration',
  'Quantity',
  'Units',
  'Route',
  'Withdrawal',
  'WithdrawalMilk',
  'WithdrawalMeat',
  'Course',
  'Course_Every',
  'Course_Every_Duration',
  'Course_For',
  'Course_For_Duration',
  'IsLab',
  'RouteId',
  'UnitId',
  ...storedLast,
]

/** What a cow is given for her udder: one product, or some protocols. */
export class Udder_Treatment extends UdderForm {
  readonly Row = udderDataTypes.Treatment
  choice: TreatmentChoice
  /** It was begun from a laboratory's result. */
  IsLab = false

  constructor(payload: object = {}) {
    super()
    this.choice = new TreatmentChoice(chosenForUdder(payload))
    // Only the names of the fields matter here, as EventDate isn't restored yet. Whatever the
    // choice writes itself, such as Product, is kept off the form, so that it has a single owner;
    // the rest, such as IsLab, goes to restore().
    const known = new Set(Object.keys(this.stored()))
    this.restore(Object.fromEntries(Object.entries(payload).filter(([field]) => !known.has(field))))
  }

  private stored(): UdderTreatment {
    return udderFields(this.choice, this.EventDate)
  }

  isBlank(): boolean {
    return this.choice.isBlank()
  }

  override problems(): Problems {
    return { ...super.problems(), ...this.choice.problems() }
  }

  override ValidityCheck(): boolean {
    // Comes before the inherited check, so that this one judges the choice as confirmed.
    this.choice.confirmCourse(this.EventDate)
    return super.ValidityCheck()
  }

  protected reportLine(): readonly unknown[] {
    const stored = this.stored()
    const { IsProtocol, BatchNo, Expiration, Quantity, UnitId, Units, Route, Course } = stored
    // The practice has always got it without a blank.
    const dose = `${Quantity ?? ''}${getUnitName(UnitId, Units)}`
    // Protocols leave six empty cells, so that the line has ten cells either way: the name, three
    // for day and animal, and these.
    const given = IsProtocol ? Array<string>(6).fill('') : [BatchNo, short(Expiration), dose, Route, withdrawalIn(stored), Course ? res.Yes : '']
    return [givenIn(stored, res, ','), ...this.dayAndAnimal(), ...given]
  }

  toPayload(ID?: string): string {
    const stored = this.stored()
    // A Set keeps the first place of a repeated name, so known fields stay in storedOrder and
    // others from the choice follow at the end.
    return this.write({ keys: [...new Set([...storedOrder, ...Object.keys(stored)])], dropped: [] }, { ...stored, DataID: ID })
  }
}
