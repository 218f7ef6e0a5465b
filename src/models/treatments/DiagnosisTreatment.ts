import type { Problems } from '@/core/editing'
import { emptyGuid, sameId } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import { pick, TryParseFloat, type Named } from '@/core/values'
import { DxTxDiagnosisJSON, routeJSONUpperMap, treatDiagnoses, type LookupPair } from '@/data/libraries/lookups'
import type { Animal } from '../clients/animals'
import { unknownID } from '../clients/names'
import type { EntrySource } from '../tasks/DataEntry'
import { repeatedWords } from './course'
import { getUnitName, inUnits, isNullOrEmpty } from './names'
import { cascadeProblems, found, toggleCascade, type Period, type ProductApplication } from './ProductApplication'
import { problemsOf, restoreProtocols, startOtherwise, updateSelectedProtocolIDs, type PD_Protocol, type ProtocolHost } from './protocols'
import { DT_Treatment } from './TreatmentLine'
import { AnimalForm } from '../entries/AnimalForm'

/** A procedure that was done. */
export class Note_Service extends Model {
  /** Of the service; the empty ID for one that was typed by hand. */
  data = emptyGuid()
  value = ''
  Quantity: number | string = 1
  IsConsentRequired = false

  constructor(stored: object = {}) {
    super()
    load(this, stored)
    this.Quantity ||= 1
  }

  isValid(): boolean {
    return TryParseFloat(this.Quantity, 0) >= 1
  }
}

/** What can be measured on a cow that lives. */
export const limits = {
  Weight: { min: 0 },
  HeartRate: { min: 10, max: 200 },
  RespRate: { min: 10, max: 120 },
  Celsius: { min: 35, max: 44 },
  Fahrenheit: { min: 95, max: 110 },
} as const

const toCelsius = (fahrenheit: number): number => (5 * (fahrenheit - 32)) / 9
const toFahrenheit = (celsius: number): number => (9 * celsius) / 5 + 32
/** A temperature that was taken in the other unit. */
export const converted = (temperature: number, celsius: boolean): number => Math.round((celsius ? toCelsius : toFahrenheit)(temperature) * 100) / 100

/** Records from before there could be several treatments hold one in their own fields. */
const singleTreatment = [
  'Product',
  'Quantity',
  'Units',
  'Course',
  'Course_Every',
  'Course_Every_Duration',
  'Course_For',
  'Course_For_Duration',
  'BatchNo',
  'Expiration',
  'Dispensed',
  'ChildPrescription',
  'Route',
  'Reason',
  'WithdrawalMeat',
  'WithdrawalMilk',
  'Administer',
  'TreatmentMode',
  'CourseSteps',
  'UnknownDelay',
] as const

interface Stored {
  MultiTreatments?: readonly object[] | null
  Protocols?: Parameters<typeof restoreProtocols>[0]
}

/** A stored record in today's form. */
export function migrateDxTxToMultiTreatments<Payload extends object>(payload: Payload): Payload {
  const { MultiTreatments, IsProtocol, ...fields } = payload as Partial<Record<string, unknown>>
  if (MultiTreatments || typeof IsProtocol !== 'boolean') return payload
  if (IsProtocol) return { ...payload, MultiTreatments: [] }
  return { ...payload, MultiTreatments: [pick(fields, singleTreatment)], Protocols: [] }
}

/** What a copy of another animal's record takes over. What was measured and noted belongs to that animal alone. */
const copied = [
  'Diagnoses',
  'Services',
  'Protocols',
  'MultiTreatments',
  'ProtocolDelay',
  'UnknownDelay',
  'Route',
  'Reason',
  'WithdrawalMeat',
  'WithdrawalMilk',
  'IsCascadeWithdrawal',
  'Administer',
  'TreatmentMode',
] as const satisfies readonly (keyof DiagnosisTreatment)[]

/** What ails an animal, what was done about it, and what it is given. */
export class DiagnosisTreatment extends AnimalForm {
  override UseTime = true
  /** Left from an earlier form; the practice knows the fields. */
  IsCase = false
  Case: unknown = null
  Diagnoses: LookupPair[] = []
  Services: Note_Service[] = []
  CaseNotes = ''
  Cases: unknown[] = []
  ClinicalDetails = true
  /** In kg, as typed. */
  Weight: number | string | null = null
  /** Whether a temperature was taken; until then `Temperature` is where the slider stands. */
  Temp = false
  Celsius = true
  Temperature = 38
  Heart = false
  HeartRate = 90
  Resp = false
  RespRate = 65
  Notes: string | null = null
  Protocols: PD_Protocol[] = []
  MultiTreatments: DT_Treatment[] = []
  /** Days from the record to the start of the protocols. */
  ProtocolDelay: number | string = 0
  /** The start isn't fixed yet, for protocols and treatments alike. */
  UnknownDelay = false
  Route: Named | '' | undefined = ''
  /** Of protocols that prevent. */
  Reason: Named | '' = ''
  WithdrawalMeat: Period = ''
  WithdrawalMilk: Period = ''
  IsCascadeWithdrawal = false
  BeforeCascade: ProductApplication['BeforeCascade'] = null
  /** Who gives the first step of a protocol. */
  Administer = ''
  TreatmentMode: 'T' | 'P' = 'T'
  /** One of many unknown animals that got the same. */
  IsBulk = false
  /** How many unknown animals the record stands for; 0 for an ordinary one. */
  BulkUnknowns = 0
  /** The name of the record from which it was copied. As long as one is chosen, animal after animal gets the same. */
  PreviousTreatment = ''
  readonly Name = derived(() => [...this.Protocols, ...this.MultiTreatments].map(({ Name }) => Name).join(', '))
  readonly CaseID = derived(() => this.Diagnoses.map(({ value }) => value).join(', '))
  readonly IsDorVexDiagnosis = derived(() => (DxTxDiagnosisJSON.value.length ? DxTxDiagnosisJSON.value.some(({ dorVexId }) => dorVexId) : null))

  constructor(payload: object = {}) {
    super()
    const { Protocols, MultiTreatments, ...fields } = migrateDxTxToMultiTreatments<Stored>(payload)
    this.restore(fields)
    this.Services = this.Services.map((service) => new Note_Service(service))
    this.Diagnoses = [...this.Diagnoses]
    this.Route = found(this.Route || undefined, (id) => routeJSONUpperMap.value.get(id)) ?? ''
    this.Reason = found(this.Reason || undefined, (id) => treatDiagnoses.value.find(({ ID }) => sameId(ID, id))) ?? ''
    this.Protocols = restoreProtocols(Protocols)
    this.MultiTreatments = (MultiTreatments ?? []).map((line) => new DT_Treatment(line))
  }

  /** Takes over how another animal was treated; without one the record is free for something else. */
  copyFrom(previous: Partial<DiagnosisTreatment> | null): void {
    Object.assign(this, pick(new DiagnosisTreatment(previous ?? { Administer: this.Administer }), copied))
    this.PreviousTreatment = previous ? treatmentWords(previous) : ''
  }

  /** Who gives the treatment stays the same all day. */
  override carriedOver(): object {
    const { PreviousTreatment, Administer } = this
    if (!PreviousTreatment) return { Administer }
    return { ...pick(JSON.parse(this.toPayload()) as this, copied), ProtocolDelay: 0, PreviousTreatment: treatmentWords(this) || PreviousTreatment }
  }

  /** Makes the record stand for many animals that nobody knows. */
  startBatch(count: number): void {
    this.addAnimal(null, unknownID(1))
    this.BulkUnknowns = count
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    super.addAnimal(animal, id)
    this.BulkUnknowns = 0
    if (animal) this.IsBulk = false
  }

  override forEachAnimal(): EntrySource[] {
    if (!this.BulkUnknowns) return [this]
    const payload = { ...(JSON.parse(this.toPayload()) as object), IsBulk: true }
    return Array.from({ length: this.BulkUnknowns }, (_, index) => {
      const ID = unknownID(index + 1)
      return { UID: this.UID, ID, toPayload: () => JSON.stringify({ ...payload, ID }) }
    })
  }

  /** The choice of protocols. One alone brings its withdrawal periods. */
  chooseProtocols(ids: readonly string[]): void {
    this.Protocols = updateSelectedProtocolIDs(this.Protocols, ids, this.protocolHost())
    if (this.IsCascadeWithdrawal) return
    const [only, ...others] = this.Protocols
    this.WithdrawalMeat = (!others.length && only?.WithdrawalMeat) || ''
    this.WithdrawalMilk = (!others.length && only?.WithdrawalMilk) || ''
  }

  protocolHost(): ProtocolHost {
    return { delay: TryParseFloat(this.ProtocolDelay, 0), isOpen: this.UnknownDelay, administer: this.Administer, EventDate: this.EventDate }
  }

  /** A dose isn't given today any more when its treatment begins later. What somebody has changed in the steps stays. */
  changeStart(change: () => void): void {
    const before = this.protocolHost()
    change()
    startOtherwise(this.Protocols, before, this.protocolHost())
    for (const line of this.MultiTreatments) if (line.Course) line.confirmCourse(this)
  }

  toggleIsCascadeWithdrawal(): void {
    toggleCascade(this)
  }

  /** The same temperature in the other unit. */
  setCelsius(celsius: boolean): void {
    if (celsius === this.Celsius) return
    this.Temperature = converted(this.Temperature, celsius)
    this.Celsius = celsius
  }

  addTreatment(stored: object = {}): DT_Treatment {
    this.MultiTreatments.push(new DT_Treatment(stored))
    return this.MultiTreatments.at(-1)!
  }

  /** The same one again counts once more. One that was typed by hand goes by its name. */
  addService(chosen: LookupPair | string): void {
    const service = typeof chosen === 'string' ? { data: emptyGuid(), value: chosen.trim() } : chosen
    if (!service.value) return
    const isTyped = sameId(service.data, emptyGuid())
    const plain = (text: string): string => text.trim().toLowerCase()
    const known = this.Services.find(({ data, value }) => sameId(data, service.data) && (!isTyped || plain(value) === plain(service.value)))
    if (known) known.Quantity = TryParseFloat(known.Quantity, 0) + 1
    else this.Services.push(new Note_Service(service))
  }

  addDiagnosis(chosen: LookupPair | string): void {
    const diagnosis = typeof chosen === 'string' ? { data: emptyGuid(), value: chosen.trim() } : { data: chosen.data, value: chosen.value }
    if (diagnosis.value) this.Diagnoses.push(diagnosis)
  }

  IsTreatmentPresent(): boolean {
    return this.MultiTreatments.some((line) => !line.isDefault())
  }

  AreClinicalNotesPresent(): boolean {
    return !isNullOrEmpty(this.Notes) || !isNullOrEmpty(this.Weight) || this.Temp || this.Heart || this.Resp || this.Diagnoses.length > 0
  }

  isBlank(): boolean {
    return !this.IsTreatmentPresent() && !this.AreClinicalNotesPresent() && !this.Protocols.length && !this.Services.length
  }

  /** An animal alone is no record. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  /** A course counts as it stands in its fields, also without the tap that shows its steps. */
  override ValidityCheck(): boolean {
    for (const line of this.MultiTreatments) if (!line.Course) line.confirmCourse(this)
    return super.ValidityCheck()
  }

  /** Those of a treatment stand under its place, "1.Route"; those of a protocol under its ID. */
  override problems(): Problems {
    return {
      ...super.problems(),
      ...cascadeProblems(this),
      ...(this.Services.some((service) => !service.isValid()) && { Services: res.QuantityIsRequired }),
      ...numberProblems(this, {
        Weight: limits.Weight,
        Temperature: this.Celsius ? limits.Celsius : limits.Fahrenheit,
        HeartRate: limits.HeartRate,
        RespRate: limits.RespRate,
        ProtocolDelay: { min: 0 },
      }),
      ...problemsOf(this.Protocols),
      ...Object.fromEntries(this.MultiTreatments.flatMap((line, index) => Object.entries(line.problems()).map(([field, text]) => [`${index}.${field}`, text]))),
    }
  }

  toPayload(): string {
    return this.write(DiagnosisTreatmentMapping, { MultiTreatments: this.MultiTreatments.map((line) => line.toStored(this)) })
  }
}

/** "Iodine 5 ml every day for 3 days": one dose of a product isn't the same treatment as a course of it. */
export const treatmentWords = ({ Protocols = [], MultiTreatments = [] }: Partial<Pick<DiagnosisTreatment, 'Protocols' | 'MultiTreatments'>>): string =>
  [
    ...Protocols.map(({ Name }) => Name),
    ...MultiTreatments.filter(({ Name }) => Name).map((line) =>
      [line.Name, line.Quantity && inUnits(line.Quantity, getUnitName(line.Units)), line.Course && repeatedWords(line)].filter(Boolean).join(' ')
    ),
  ].join(', ')

export const DiagnosisTreatmentMapping = {
  keys: [
    'UID',
    'ManagementID',
    'ID',
    'EventDate',
    'CategoriseAnimals',
    'ShowCategoriseOption',
    'UseTime',
    'ChildDataEntries',
    'IsCase',
    'Case',
    'Diagnoses',
    'Services',
    'CaseNotes',
    'Cases',
    'ClinicalDetails',
    'Weight',
    'Temp',
    'Celsius',
    'Temperature',
    'Heart',
    'HeartRate',
    'Resp',
    'RespRate',
    'Notes',
    'Protocols',
    'MultiTreatments',
    'ProtocolDelay',
    'UnknownDelay',
    'Route',
    'Reason',
    'WithdrawalMeat',
    'WithdrawalMilk',
    'IsCascadeWithdrawal',
    'Administer',
    'TreatmentMode',
    'IsBulk',
    'Name',
    'CaseID',
    'IsDorVexDiagnosis',
  ],
  dropped: [],
} as const
