import { convertMonthYearDate, dayStart, long, monthYear, readDate, startOfToday, utcText, type UtcTime, type WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { load, Model } from '@/core/model'
import { TryParseFloat } from '@/core/values'
import { branch } from '@/data/branch'
import type { MedicineRecord, Move } from '@/data/contract/farm'
import { nameInMemory, stdProductsJSONUpperMap } from '@/data/libraries/lookups'
import { getDefaultUnitForProduct, withdrawalOf } from '../treatments/ProductApplication'
import type { ProductChoice } from '../treatments/names'

/** A medicine in the farm's cupboard, as a dialog edits it. Its quantities follow from its moves. */
export class Medicine extends Model implements MedicineRecord {
  PurchaseID = ''
  Tamsel = ''
  ID = ''
  UID = emptyGuid()
  Name = ''
  BatchNo = ''
  Expiration = ''
  Quantity = 0
  Dosage: string | number = ''
  Unit = ''
  Administer = ''
  Place = branch.value?.Name ?? ''
  StartQuantity = 0
  DosageText = ''
  Withdrawal = ''
  ExpHolder = ''
  IsStdProduct = false
  DateModified: UtcTime = utcText()
  TransactionDate: UtcTime | '' = utcText()
  Reason = ''
  MastitisLF = false
  MastitisRF = false
  MastitisLH = false
  MastitisRH = false
  MastitisScore = ''
  MastitisMilk = ''
  MastitisMode = false
  Route = ''
  TreatmentDate = ''
  WithdrawalMeat: string | number = ''
  WithdrawalMilk: string | number = ''
  Course = false
  Course_Every: number | string = ''
  Course_Every_Duration: number | string = 4
  Course_For: number | string = ''
  Course_For_Duration: number | string = 2
  UnitId: string | null = null
  Moves: readonly Move[] = []

  constructor(stored?: Partial<MedicineRecord> | null) {
    super()
    load(this, stored)
  }

  /** A product of the practice's list, with what that says of it, or a name that was typed. What belongs to another product goes. */
  chooseProduct(choice: ProductChoice | undefined): void {
    const { value, data } = choice && typeof choice === 'object' ? choice : { value: choice ?? '', data: emptyGuid() }
    this.Name = value
    if (sameId(data, this.UID || emptyGuid())) return
    const product = stdProductsJSONUpperMap.value.get(upper(data))
    const { meat, milk } = withdrawalOf(product)
    const unit = product && getDefaultUnitForProduct(product)
    Object.assign(this, { UID: data, IsStdProduct: !!product, Withdrawal: product?.withdrawal ?? '', WithdrawalMeat: meat, WithdrawalMilk: milk })
    if (unit) Object.assign(this, { Unit: unit.Name, UnitId: unit.ID })
  }

  expireAfter(month: WallTime | null): void {
    this.Expiration = monthYear(month)
    this.ExpHolder = long(convertMonthYearDate(this.Expiration)) ?? ''
  }
}

/** The last day of a medicine. What is stored beside the month counts where it lies in that month. */
export function lastDay({ Expiration, ExpHolder }: Pick<MedicineRecord, 'Expiration' | 'ExpHolder'>): WallTime {
  const end = convertMonthYearDate(Expiration)
  return end && !readDate(ExpHolder)?.isSame(end, 'month') ? end : (dayStart(ExpHolder) ?? '')
}

export function hasExpired(medicine: Pick<MedicineRecord, 'Expiration' | 'ExpHolder'>): boolean {
  const day = lastDay(medicine)
  return !!day && day < startOfToday()
}

type Periods = Pick<MedicineRecord, 'WithdrawalMeat' | 'WithdrawalMilk'>

/** Of one batch that was bought twice: nobody may sell milk too early because one purchase says less, or nothing. */
export const longestPeriods = (records: readonly Periods[]): Periods => ({
  WithdrawalMeat: longest(records.map(({ WithdrawalMeat }) => WithdrawalMeat)),
  WithdrawalMilk: longest(records.map(({ WithdrawalMilk }) => WithdrawalMilk)),
})

const longest = (periods: readonly (string | number)[]): string | number =>
  periods.reduce((one, other) => (TryParseFloat(other, -1) > TryParseFloat(one, -1) ? other : one))

/** The unit in the language on screen. */
export const unitOf = ({ UnitId, Unit }: { UnitId: string | null; Unit: string }): string => (UnitId && nameInMemory('Units', UnitId)) || Unit
