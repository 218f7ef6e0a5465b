import { dayStart, localText, readDate, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { emptyGuid, newGuid, sameId } from '@/core/ids'
import { derived } from '@/core/model'
import { res } from '@/core/texts'
import { rounded, TryParseFloat } from '@/core/values'
import type { Copied, FarmCourse, MastitisFields, MedicineRecord } from '@/data/contract/farm'
import { _getAnimal } from '../clients/animals'
import type { Dose } from '../farm/doses'
import type { EntrySource } from '../tasks/DataEntry'
import { AnimalForm, type Mapping, type Waiting } from './AnimalForm'
import { byAnimal, withoutDoses } from './farmGiven'
import { TreatmentMedicine, type Receiver } from './TreatmentMedicine'

/** One medicine that a farmer has given to one animal. */
export interface TreatedAnimal extends MastitisFields, FarmCourse {
  /** The line's own ID: by it, what it took from the cupboard is found again. */
  TID: string
  PK: string
  /** The animal; `emptyGuid` for one that is known by its typed number alone. */
  UID: string
  ID: string
  ManagementID: string
  /** The product in the practice's library. */
  TreatmentID: string
  TreatmentName: string
  BatchNo: string
  Expiration: string
  Quantity: ''
  Dosage: number | string
  Unit: string
  UnitId: string | null
  Administer: string
  Reason: string
  ReasonId: string | null
  Route: string
  RouteId: string | null
  Treatment: null
  /** Preventative or treatment. */
  TreatmentMode?: 'P' | 'T' | null
  /** "YYYY-MM-DDTHH:mm" */
  TreatmentDate: string
  Withdrawal: string
  /** In days. */
  WithdrawalMeat: string | number
  /** In hours. */
  WithdrawalMilk: string | number
  Comment: string
  /** The record in the cupboard from which it was taken. */
  MedicineID: string
  Medicines: []
  Name: string
  Label: string
}

/** What a farmer has given on an event: as a rule to one animal. */
export interface FarmTreatments {
  EventDate: WallTime
  TreatedAnimals: TreatedAnimal[]
  /** What counts: lists, reports and the practice read these. */
  TreatedAnimalResults: TreatedAnimal[]
  /** Copies, which tell nothing of the stock. */
  ChosenProducts: (Partial<Copied<MedicineRecord>> & { MedicineID: string })[]
}

type Stored = Readonly<Partial<FarmTreatments>>

/** What an animal of the farm is given from its own cupboard. */
export class Treatments_Form extends AnimalForm {
  override UseTime = true
  ChosenProducts: TreatmentMedicine[] = []
  readonly TreatedAnimalResults = derived(() => this.linesFor(this))
  /** With those that were taken out since. */
  readonly TreatedAnimals = derived((): TreatedAnimal[] => {
    const isGiven = (line: TreatedAnimal): boolean => this.ChosenProducts.some(({ TID }) => sameId(TID, line.TID))
    return [...this.#given.filter((line) => !isGiven(line)), ...this.TreatedAnimalResults]
  })
  readonly TreatmentMode = derived(() => this.ChosenProducts[0]?.TreatmentMode ?? null)
  /** What the practice has asked for, where it is given for that. */
  AlertTreatment: unknown = null
  /** Left from an earlier form; the practice knows the fields. */
  TreatingGroup: unknown = null
  ChosenGroup: unknown = null
  CurrentMedicine: unknown = null
  CurrentMedicineGroup: unknown = null
  CurrentMedicines: unknown[] = []
  ManagementGroups: unknown[] = []
  UpdatedManagementGroups: unknown[] = []
  DeletedGroups: unknown[] = []
  TempDeletedAnimalGroup: unknown[] = []
  MedFilter = ''
  ReasonFilter = ''

  /** As it was stored. */
  #record: Stored
  /** What its animal got, as it was stored. */
  #given: readonly TreatedAnimal[] = []
  /** Older records hold many animals. One at a time is corrected, and gets a record of its own. */
  #hasOthers = false

  constructor(payload: object = {}) {
    super()
    this.#record = payload
    this.restore(payload)
    const [lines] = byAnimal(this.#record)
    if (lines) this.show(lines)
    else this.ChosenProducts = this.ChosenProducts.map((one) => new TreatmentMedicine(one))
  }

  private show(lines: readonly TreatedAnimal[]): void {
    const { UID, ID, ManagementID, TreatmentDate } = lines[0]!
    const { ChosenProducts = [], TreatedAnimalResults = [] } = this.#record
    this.#given = lines
    this.#hasOthers = lines.length < TreatedAnimalResults.length
    this.ChosenProducts = lines.map((line) => TreatmentMedicine.given(line, ChosenProducts.find(({ MedicineID }) => sameId(MedicineID, line.MedicineID))))
    const start = readDate(TreatmentDate)
    Object.assign(this, { UID: UID || emptyGuid(), ID, ManagementID, ...(start && { EventDate: localText(start) }) })
  }

  /** `dose`: one of those that its animal got, where the record holds many animals. */
  override opened(dose?: string): this {
    const lines = dose && byAnimal(this.#record).find((one) => one.some(({ TID }) => sameId(TID, dose)))
    if (lines) this.show(lines)
    return this
  }

  /** All that is given at once is given at the same time. */
  override moveTo(time: WallTime): void {
    super.moveTo(time)
    for (const medicine of this.ChosenProducts) medicine.TreatmentDate = ''
  }

  override carriedOver(): object {
    return { ChosenProducts: this.ChosenProducts.map((medicine) => medicine.forNext()) }
  }

  isBlank(): boolean {
    return !this.ChosenProducts.length && !this.#hasOthers
  }

  /** An animal alone is no record. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  /** Whoever goes on from an animal means to treat her. */
  override isWorthKeeping(): boolean {
    return !this.isBlank() || this.hasAnimal()
  }

  /** Those of a medicine stand under its place, "1.Dosage". */
  override problems(): Problems {
    return {
      ...super.problems(),
      ...(this.isBlank() && { ChosenProducts: res.ChooseAMedicine }),
      ...Object.fromEntries(this.ChosenProducts.flatMap((one, place) => Object.entries(one.problems()).map(([field, text]) => [`${place}.${field}`, text]))),
    }
  }

  /** What it takes from the cupboard for so many animals, and what it has taken already. */
  doses(animals: number): { before: readonly Dose[]; after: readonly Dose[] } {
    const after = this.ChosenProducts.map(({ TID, MedicineID, Dosage }) => ({ TID, MedicineID, Dosage: rounded(TryParseFloat(Dosage, 0) * animals) }))
    return { before: this.#given, after }
  }

  private linesFor({ UID, ID, ManagementID }: Receiver, keys?: () => Pick<TreatedAnimal, 'TID' | 'PK'>): TreatedAnimal[] {
    return this.ChosenProducts.map((medicine) => medicine.toLine({ UID, ID, ManagementID }, this.time, keys?.()))
  }

  private get time(): string {
    return readDate(this.EventDate)?.format('YYYY-MM-DDTHH:mm') ?? ''
  }

  override forEachAnimal(waiting: readonly Waiting[] = []): EntrySource[] {
    if (this.#hasOthers) return [this.others(), ...(this.ChosenProducts.length ? [this] : [])]
    return waiting.length < 2 ? [this] : waiting.map(({ UID, ID }) => {
      const PK = newGuid()
      const lines = this.linesFor({ UID, ID, ManagementID: _getAnimal(UID)?.ManagementID ?? '' }, () => ({ TID: newGuid(), PK }))
      return { UID, ID, toPayload: () => this.toPayload(undefined, lines) }
    })
  }

  /** What the stored record still says once its animal has gone from it. */
  private others(): EntrySource {
    return { UID: emptyGuid(), ID: '', toPayload: () => JSON.stringify(withoutDoses(this.#record, this.#given)) }
  }

  toPayload(_ID?: string, lines?: readonly TreatedAnimal[]): string {
    return this.write(Treatments_FormMapping, {
      EventDate: dayStart(this.EventDate) ?? '',
      TreatedAnimals: lines,
      TreatedAnimalResults: lines,
      ChosenProducts: this.ChosenProducts.map((medicine) => medicine.toChosen(this.time)),
    })
  }
}

export const Treatments_FormMapping: Mapping<Treatments_Form> = {
  keys: [
    'EventDate',
    'TreatedAnimals',
    'TreatedAnimalResults',
    'ChosenProducts',
    'TreatmentMode',
    'AlertTreatment',
    'TreatingGroup',
    'ChosenGroup',
    'CurrentMedicine',
    'CurrentMedicineGroup',
    'CurrentMedicines',
    'ManagementGroups',
    'UpdatedManagementGroups',
    'DeletedGroups',
    'TempDeletedAnimalGroup',
    'MedFilter',
    'ReasonFilter',
  ],
  dropped: [],
}
