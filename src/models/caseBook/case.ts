import type { WallTime } from '@/core/dates'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import { rounded, TryParseFloat } from '@/core/values'
import { withWords } from '@/data/caseBook'
import { ExamTreat } from '@/data/tables'
import { DataEntryFormTypes } from '@/static/forms'
import { nextName } from '../cases/case'
import type { Animal } from '../clients/animals'
import { animalName } from '../clients/names'
import { dataEntry, entriesOf, payloadOf, type DataEntry } from '../tasks/DataEntry'
import { registerHome } from '../tasks/homes'
import type { Task } from '../tasks/Task'
import { blankTreatment, listedProducts, notGiven, productAsStored, treatmentAsStored, unsaid, type CaseProduct, type CaseTreatment } from './treatments'

export interface Symptom {
  ID: string
  CaseID: string
  DxID: string
  Name: string
  Type: string
  Selected: boolean
}

export interface CaseDiagnosis {
  UID: string
  /** Of the practice's list. One that was typed has its place among the others, from 1. */
  ID: string | number
  Name: string
  Unknown: boolean
  Symptoms: readonly Symptom[]
}

/** In this order, and under names that are English in every language. */
const measures = { Temperature: { celsius: 'Temp °C', fahrenheit: 'Temp °F' }, HeartRate: 'Heart rate', RespRate: 'Respiratory rate' } as const

/** What somebody has measured, and nothing else. */
export interface Measure {
  ID: string
  Name: string
  Value: string
  Default: false
}

/** An animal of the herd, or one that was typed. */
export interface BookAnimal {
  /** The empty ID for one that nobody knows. */
  UID: string
  /** The official number, or what was typed. A calf may still lack it. */
  ID: string
  ManagementID: string
  Name: string
  CaseID: string
  Notes: string
  /** In kg, as typed. */
  Weight: string | null
  /** The practice knows the field. */
  Products: readonly never[]
  Treatments: readonly CaseTreatment[]
  Parameters: readonly Measure[]
}

/** A problem of a whole group: what ails these animals, and what each was given. Nobody changes one in place. */
export interface BookCase {
  ID: string
  Name: string
  Diagnoses: readonly CaseDiagnosis[]
  Notes: string
  Animals: readonly BookAnimal[]
  Products: readonly CaseProduct[]
  /** The unit in which the last temperature was taken. */
  CelsiusDefault: boolean
  /** How the last product was given to all. */
  CurrentProductSplit: boolean
  CurrentProductReplicate: boolean
  EventDate: WallTime
}

export const mostDiagnoses = 3

registerHome(DataEntryFormTypes.ExDxTxPx, {
  table: ExamTreat,
  owner: (task) => task.getID(),
  animal: (payload) => ({ UID: '', ID: (payload as BookCase).Name }),
})

const blank: Omit<BookCase, 'ID'> = {
  Name: '',
  Diagnoses: [],
  Notes: '',
  Animals: [],
  Products: [],
  CelsiusDefault: true,
  CurrentProductSplit: false,
  CurrentProductReplicate: false,
  EventDate: '',
}

export const newBookCase = (names: readonly string[]): BookCase => ({ ...blank, ID: upper(newGuid()), Name: nextName(names) })

// ---------------------------------------------------------------- as it is stored

/** Other devices and the practice may leave out what says nothing. */
const filled = <T extends object>(defaults: Partial<T>, stored: T): T => ({
  ...defaults,
  ...(Object.fromEntries(Object.entries(stored).filter(([, value]) => value !== null && value !== undefined)) as T),
})

export function storedCase(record: BookCase): BookCase {
  const stored = filled(blank, record)
  const Animals = stored.Animals.map((one) => {
    const animal = filled({ UID: emptyGuid(), ID: '', ManagementID: '', Name: '', Notes: '', Weight: null, Treatments: [], Parameters: [] }, one)
    return { ...animal, Treatments: animal.Treatments.map((treatment) => filled(notGiven, treatment)) }
  })
  return {
    ...stored,
    Diagnoses: stored.Diagnoses.map((diagnosis) => filled({ Symptoms: [] }, diagnosis)),
    Animals,
    Products: listedProducts(stored.Products, Animals).map((product) => filled(unsaid, product)),
  }
}

const read = new WeakMap<DataEntry, BookCase>()

function caseIn(entry: DataEntry): BookCase {
  const one = read.get(entry) ?? storedCase({ ...payloadOf<BookCase>(entry), ID: entry.ID })
  read.set(entry, one)
  return one
}

/** From what a page has at hand. */
export const casesIn = (entries: readonly DataEntry[]): BookCase[] => entries.map(caseIn)

/** The cases of a visit's book, in the order in which they were noted. */
export const bookOf = (task: Pick<Task, 'DataEntries'>): BookCase[] => casesIn(entriesOf(task, DataEntryFormTypes.ExDxTxPx))

const animalAsStored = ({ UID, ID, ManagementID, Name, CaseID, Notes, Weight, Treatments, Parameters }: BookAnimal) => ({
  UID,
  ID,
  ManagementID,
  Name,
  CaseID,
  Notes,
  Weight,
  Products: [],
  Treatments: Treatments.map(treatmentAsStored),
  Parameters: Parameters.map(({ ID: id, Name: name, Value, Default }) => ({ ID: id, Name: name, Value, Default, ParamText: `${name}: ${Value}` })),
  IsHighlighted: false,
  ClinicalCSV: '',
  WeightText: Weight ? `${Weight}kg ` : '',
})

function asStored(one: BookCase): object {
  const { ID, Name, Diagnoses, Notes, Animals, Products, CelsiusDefault, CurrentProductSplit, CurrentProductReplicate, EventDate } = one
  return withWords({
    ID,
    Name,
    Diagnoses,
    Notes,
    Animals: Animals.map(animalAsStored),
    Products: Products.map(productAsStored),
    Parameters: [],
    CelsiusDefault,
    IsCollapsed: false,
    CurrentProductSplit,
    CurrentProductReplicate,
    DxCSV: '',
    ProductsCSV: '',
    NumAnimals: '',
    NumAnimalsLight: '',
    EventDate,
  })
}

export function bookEntry(one: BookCase): DataEntry {
  const entry = dataEntry(DataEntryFormTypes.ExDxTxPx, { UID: '', ID: one.Name, toPayload: () => JSON.stringify(asStored(one)) }, one.ID)
  // A large case needn't be parsed to show what was just entered.
  read.set(entry, one)
  return entry
}

// ---------------------------------------------------------------- diagnoses

/** One from the practice's list, or the name of another one. */
export function withDiagnosis(one: BookCase, chosen: { data: string; value: string } | string): BookCase {
  const isTyped = typeof chosen === 'string'
  const Name = (isTyped ? chosen : chosen.value).trim()
  const isThere = one.Diagnoses.some((known) => known.Name === Name)
  if (!Name || isThere || one.Diagnoses.length >= mostDiagnoses) return one
  const ID = isTyped ? one.Diagnoses.length + 1 : chosen.data
  return { ...one, Diagnoses: [...one.Diagnoses, { UID: newGuid(), ID, Name, Unknown: isTyped, Symptoms: [] }] }
}

export const withoutDiagnosis = (one: BookCase, uid: string): BookCase => ({ ...one, Diagnoses: one.Diagnoses.filter(({ UID }) => UID !== uid) })

/** `chosen`: of those that the practice's list names for it. */
export function withSymptoms(one: BookCase, uid: string, chosen: readonly { ID: string; name: string; type: string }[]): BookCase {
  const symptomsOf = ({ ID: dx }: CaseDiagnosis): Symptom[] =>
    chosen.map(({ ID, name: Name, type: Type }) => ({ ID, CaseID: one.ID, DxID: String(dx), Name, Type, Selected: true }))
  return { ...one, Diagnoses: one.Diagnoses.map((diagnosis) => (diagnosis.UID === uid ? { ...diagnosis, Symptoms: symptomsOf(diagnosis) } : diagnosis)) }
}

// ---------------------------------------------------------------- animals

/** What tells the animals of a case apart: calves without an official number are several. */
export const keyOfAnimal = ({ UID, ID }: Pick<BookAnimal, 'UID' | 'ID'>): string => (!UID || sameId(UID, emptyGuid()) ? ID : upper(UID))

const numbersOf = (animal: Animal | string): Pick<BookAnimal, 'UID' | 'ID' | 'ManagementID' | 'Name'> =>
  typeof animal === 'string'
    ? { UID: emptyGuid(), ID: animal, ManagementID: animal, Name: animal }
    : { UID: animal.ID, ID: animal.AnimalID, ManagementID: animal.ManagementID, Name: animalName(animal) }

/** Of the herd, or what was typed. Who comes late still has to be given everything. */
export function withAnimals(one: BookCase, added: readonly (Animal | string)[]): BookCase {
  const known = new Set(one.Animals.map(keyOfAnimal))
  const fresh = added.map(numbersOf).filter((animal) => !known.has(keyOfAnimal(animal)))
  const Animals = fresh.map((animal): BookAnimal => ({
    ...animal,
    CaseID: one.ID,
    Notes: '',
    Weight: null,
    Products: [],
    Treatments: one.Products.map((product) => blankTreatment(animal.ID, product)),
    Parameters: [],
  }))
  return { ...one, Animals: [...one.Animals, ...Animals] }
}

export const withoutAnimals = (one: BookCase, keys: readonly string[]): BookCase => ({
  ...one,
  Animals: one.Animals.filter((animal) => !keys.includes(keyOfAnimal(animal))),
})

export const changeAnimal = (one: BookCase, key: string, change: (animal: BookAnimal) => BookAnimal): BookCase => ({
  ...one,
  Animals: one.Animals.map((animal) => (keyOfAnimal(animal) === key ? change(animal) : animal)),
})

/** What was measured on an animal. Null is what nobody has taken. */
export interface Measured {
  Celsius: boolean
  Temperature: number | null
  HeartRate: number | null
  RespRate: number | null
}

export function measuredOn({ Parameters }: Pick<BookAnimal, 'Parameters'>, CelsiusDefault = true): Measured {
  const valueOf = (name: string): number | null => TryParseFloat(Parameters.find(({ Name }) => Name === name)?.Value, null)
  const { celsius, fahrenheit } = measures.Temperature
  const [inCelsius, inFahrenheit] = [valueOf(celsius), valueOf(fahrenheit)]
  return {
    Celsius: inCelsius !== null || (inFahrenheit === null && CelsiusDefault),
    Temperature: inCelsius ?? inFahrenheit,
    HeartRate: valueOf(measures.HeartRate),
    RespRate: valueOf(measures.RespRate),
  }
}

/** Those that were there keep their IDs: another device may have them, too. */
export function withMeasures(animal: BookAnimal, { Celsius, Temperature, HeartRate, RespRate }: Measured): BookAnimal {
  const taken: [name: string, value: number | null][] = [
    [measures.Temperature[Celsius ? 'celsius' : 'fahrenheit'], Temperature],
    [measures.HeartRate, HeartRate],
    [measures.RespRate, RespRate],
  ]
  const Parameters = taken.flatMap(([Name, value]): Measure[] => {
    const ID = animal.Parameters.find((known) => known.Name === Name)?.ID ?? newGuid()
    return value === null ? [] : [{ ID, Name, Value: String(rounded(value)), Default: false }]
  })
  return { ...animal, Parameters }
}
