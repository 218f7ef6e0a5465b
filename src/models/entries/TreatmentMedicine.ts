import { hasProblems, type Problems } from '@/core/editing'
import { newGuid, sameId, upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived, dropNames, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import type { FarmCourse, MastitisFields, MedicineRecord } from '@/data/contract/farm'
import { idInMemory, nameInMemory, treatDiagnoses } from '@/data/libraries/lookups'
import { animalName } from '../clients/names'
import { longestPeriods } from '../farm/medicine'
import { getID, type StockBatch } from '../farm/stock'
import { getNumberOfTreatments } from '../treatments/course'
import { GetMeatMilkWithdrawalString } from '../treatments/ProductApplication'
import { courseProblems } from '../treatments/TreatmentLine'
import { viewModel } from '../user/TaskManager'
import { farmersCourse } from './farmGiven'
import type { TreatedAnimal } from './farmTreatments'

/** The reasons for which the udder is described, too. */
const mastitisReasons: ReadonlySet<string> = new Set([
  '4CF1CCC9-7A51-4861-8EC6-4D88CE942363',
  '6174B85B-686B-4794-99B0-581B699E9357',
  '4C2F49CF-49D3-44D9-B685-6C95C4ECE97A',
  'D7A05513-2EED-4BE4-9BC7-A7D9A1A4CC63',
  'D3300D87-A86B-45D9-9EC8-B5AD64ABEA82',
])

export const isMastitisReason = (reason: string): boolean =>
  treatDiagnoses.value.some(({ ID, Name }) => mastitisReasons.has(upper(ID)) && Name.trim() === reason.trim())

/** What was found on one animal, and isn't carried on to the next. */
const unfound = { MastitisLF: false, MastitisRF: false, MastitisLH: false, MastitisRH: false, MastitisScore: '0', MastitisMilk: '0', Comment: '' }

/** Whom a medicine is given to. */
export type Receiver = Pick<TreatedAnimal, 'UID' | 'ID' | 'ManagementID'>

/** A medicine from the farm's cupboard, as it is given: how much, how often, why. It stands by itself, so that any screen can edit it. */
export class TreatmentMedicine extends Model implements FarmCourse, MastitisFields {
  /** Of the dose that it becomes. */
  TID = newGuid()
  PK = newGuid()
  /** The product in the practice's library. */
  UID = ''
  Name = ''
  BatchNo = ''
  Expiration = ''
  /** What was left when it was chosen. */
  Quantity: number | string = ''
  Dosage: number | string = ''
  /** What one animal gets as a rule: the next one begins with it. */
  OriginalDosage: number | string = ''
  Unit = ''
  UnitId: string | null = null
  Administer = ''
  Reason = ''
  ReasonId: string | null = null
  ExpHolder = ''
  Place = ''
  MastitisLF = false
  MastitisRF = false
  MastitisLH = false
  MastitisRH = false
  MastitisScore = '0'
  MastitisMilk = '0'
  readonly MastitisMode = derived(() => isMastitisReason(this.Reason))
  TreatmentMode: 'P' | 'T' | null = null
  Route = ''
  RouteId: string | null = null
  /** Where it isn't that of its record. */
  TreatmentDate = ''
  readonly Withdrawal = derived(() => GetMeatMilkWithdrawalString(this.WithdrawalMeat, this.WithdrawalMilk, { blank: true }))
  WithdrawalMeat: string | number = ''
  WithdrawalMilk: string | number = ''
  Course = false
  Course_Every: number | string = ''
  Course_Every_Duration: number | string = 4
  Course_For: number | string = ''
  Course_For_Duration: number | string = 2
  Comment = ''
  /** The record in the cupboard. */
  MedicineID = ''

  constructor(stored: object = {}) {
    super()
    load(this, stored)
    // In the language on screen. Older records have names alone.
    this.UnitId ??= idInMemory('Units', this.Unit) ?? null
    this.RouteId ??= idInMemory('Route', this.Route) ?? null
    this.ReasonId ??= treatDiagnoses.value.find(({ Name }) => this.Reason && Name.trim() === this.Reason.trim())?.ID ?? null
    this.Unit = (this.UnitId && nameInMemory('Units', upper(this.UnitId))) || this.Unit
    this.Route = (this.RouteId && nameInMemory('Route', upper(this.RouteId))) || this.Route
    this.Reason = treatDiagnoses.value.find(({ ID }) => sameId(ID, this.ReasonId))?.Name ?? this.Reason
  }

  /** From a batch in the cupboard, as it is given as a rule. */
  static from(batch: StockBatch<MedicineRecord>): TreatmentMedicine {
    const record = batch.records.find(({ Quantity }) => Quantity > 0) ?? batch.records[0]!
    const known = <Field extends keyof MedicineRecord>(field: Field): MedicineRecord[Field] => batch.records.find((one) => one[field])?.[field] ?? record[field]
    const { UID, Name, BatchNo, Expiration, Unit, UnitId, ExpHolder, Place } = record
    return new TreatmentMedicine({
      UID,
      Name,
      BatchNo,
      Expiration,
      Unit,
      UnitId,
      ExpHolder,
      Place,
      Quantity: batch.Quantity,
      Dosage: known('Dosage'),
      OriginalDosage: known('Dosage'),
      Administer: known('Administer') || viewModel.FullName,
      ...longestPeriods(batch.records),
      MedicineID: getID(record),
    })
  }

  /** From what an animal got. `chosen` says what is given as a rule. */
  static given(line: TreatedAnimal, chosen: { Quantity?: number | string } = {}): TreatmentMedicine {
    const { Quantity = '' } = chosen
    return new TreatmentMedicine({ OriginalDosage: line.Dosage, ...chosen, ...line, Quantity, UID: line.TreatmentID, Name: line.TreatmentName })
  }

  /** What the next animal begins with. */
  forNext(): object {
    const usual = this.OriginalDosage || this.Dosage
    return { ...this.copied('TreatmentDate'), ...unfound, Dosage: usual, OriginalDosage: usual }
  }

  /** One that was typed has no ID. */
  chooseReason(reason: Named | undefined): void {
    this.Reason = reason?.Name ?? ''
    this.ReasonId = reason?.ID || null
  }

  chooseRoute(route: Named | undefined): void {
    this.Route = route?.Name ?? ''
    this.RouteId = route?.ID ?? null
  }

  /** How often a course gives it. */
  get NumberTreatments(): number {
    return this.Course && !Object.keys(this.courseProblems()).length ? getNumberOfTreatments(farmersCourse(this)) : 0
  }

  problems(): Problems {
    return {
      ...(!TryParseFloat(this.Dosage, 0) && { Dosage: res.QuantityIsRequired }),
      ...numberProblems(this, { Dosage: { min: 0 }, OriginalDosage: { min: 0 }, WithdrawalMeat: { min: 0 }, WithdrawalMilk: { min: 0 } }),
      ...this.courseProblems(),
    }
  }

  private courseProblems(): Problems {
    if (!this.Course) return {}
    const wrong = (value: number | string, required: string, number: string): string | undefined =>
      Number.isNaN(TryParseFloat(value, value === '' ? 0 : NaN)) ? number : TryParseFloat(value, 0) > 0 ? undefined : required
    const [Course_Every, Course_For] = [
      wrong(this.Course_Every, res.EveryIsRequired, res.EveryIsANumber),
      wrong(this.Course_For, res.ForIsRequired, res.ForIsANumber),
    ]
    const missing = { ...(Course_Every && { Course_Every }), ...(Course_For && { Course_For }) }
    return hasProblems(missing) ? missing : courseProblems({ Course: true, ...farmersCourse(this) })
  }

  /** As its record lists it among the medicines. A copy, which tells nothing of the stock. */
  toChosen(time: string): object {
    return { AnimalID: '', ...this.copied(), TreatmentDate: this.TreatmentDate || time, Medicines: [] }
  }

  /** Without what belongs to a single dose. */
  private copied(...dropped: (keyof this & string)[]): object {
    return JSON.parse(JSON.stringify(this, dropNames(['TID', 'PK', ...dropped]))) as object
  }

  /** As an animal got it. `TID` and `PK` are the medicine's own, but for several animals at once. */
  toLine(animal: Receiver, time: string, { TID, PK }: Pick<TreatedAnimal, 'TID' | 'PK'> = this): TreatedAnimal {
    const name = animalName({ ManagementID: animal.ManagementID, AnimalID: animal.ID })
    return {
      TID,
      PK,
      ...animal,
      TreatmentID: this.UID,
      TreatmentName: this.Name,
      BatchNo: this.BatchNo,
      Expiration: this.Expiration,
      Quantity: '',
      Dosage: this.Dosage,
      Unit: this.Unit,
      Administer: this.Administer,
      Reason: this.Reason,
      MastitisLF: this.MastitisLF,
      MastitisRF: this.MastitisRF,
      MastitisLH: this.MastitisLH,
      MastitisRH: this.MastitisRH,
      MastitisScore: this.MastitisScore,
      MastitisMilk: this.MastitisMilk,
      MastitisMode: this.MastitisMode,
      Treatment: null,
      TreatmentMode: this.TreatmentMode,
      Route: this.Route,
      TreatmentDate: this.TreatmentDate || time,
      Withdrawal: this.Withdrawal,
      WithdrawalMeat: this.WithdrawalMeat,
      WithdrawalMilk: this.WithdrawalMilk,
      Course: this.Course,
      Course_Every: this.Course_Every,
      Course_Every_Duration: this.Course_Every_Duration,
      Course_For: this.Course_For,
      Course_For_Duration: this.Course_For_Duration,
      Comment: this.Comment,
      MedicineID: this.MedicineID,
      Medicines: [],
      ReasonId: this.ReasonId,
      RouteId: this.RouteId,
      UnitId: this.UnitId,
      Name: name,
      Label: name,
    }
  }
}
