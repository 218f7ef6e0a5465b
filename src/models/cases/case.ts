import type { WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid, sameId, upper } from '@/core/ids'
import { format, missing, res } from '@/core/texts'
import { SyndromicCases } from '@/data/tables'
import { DataEntryFormTypes } from '@/static/forms'
import type { Animal } from '../clients/animals'
import type { Holding } from '../clients/Holding'
import { dataEntry, entriesOf, payloadOf, type DataEntry } from '../tasks/DataEntry'
import { registerHome } from '../tasks/homes'
import type { Task } from '../tasks/Task'
import { holdingTypesOf, idIn, otherSign, sexesOf, signs, speciesOffered, stagesOf } from './lists'

/** An animal of the herd, or one or several of which nobody has a record. */
export interface CaseAnimal {
  /** Of the herd's animal. */
  ID?: string
  /** The official number, or what was typed. */
  AnimalID: string
  /** ID of a stage. */
  Stage: string
  Quantity: number | null
  Sex: string
  IsUnknown: boolean
  /** Where the stage says too little. */
  OtherNotes: string
}

export interface CaseSign {
  ID: string
  Name: string
  SelectionState?: 'primary' | 'secondary'
}

/** A disease that a vet has seen on a holding: which animals have it, and by what signs it shows. */
export interface SyndromicCase {
  /** Empty until it is saved. */
  ID: string
  Name: string
  Ongoing: boolean
  /** "Cattle" */
  Species: string
  /** ID of a holding type. */
  HoldingType: string
  /** The holding's postcode. */
  OutCode: string
  CaseNotes: string
  Animals: CaseAnimal[]
  /** All that were offered. */
  Syndromes: CaseSign[]
  OtherSyndromeNote: string
  EventDate: WallTime
  /** The practice knows the field. */
  Edit: false
}

registerHome(DataEntryFormTypes.SyndromicSurveillance, {
  table: SyndromicCases,
  owner: (task) => task.getID(),
  animal: (payload) => ({ UID: '', ID: (payload as SyndromicCase).Name }),
})

const blank = (): SyndromicCase => ({
  ID: '',
  Name: '',
  Ongoing: false,
  Species: '',
  HoldingType: '',
  OutCode: '',
  CaseNotes: '',
  Animals: [],
  Syndromes: [],
  OtherSyndromeNote: '',
  EventDate: '',
  Edit: false,
})

const unselected = (): CaseSign[] => signs().map(({ ID, Name }) => ({ ID, Name }))

/** What others have written may lack some of it. */
function caseIn(entry: DataEntry): Readonly<SyndromicCase> {
  const known = Object.fromEntries(Object.entries(payloadOf<SyndromicCase>(entry)).filter(([, value]) => value !== null)) as Partial<SyndromicCase>
  const one = { ...blank(), ...known, ID: entry.ID }
  return { ...one, Syndromes: one.Syndromes.length ? one.Syndromes : unselected() }
}

/** The disease cases of a visit, in the order in which they were noted. */
export const casesOf = (task: Pick<Task, 'DataEntries'>): Readonly<SyndromicCase>[] => entriesOf(task, DataEntryFormTypes.SyndromicSurveillance).map(caseIn)

export const caseEntry = (one: SyndromicCase): DataEntry => {
  const ID = one.ID || upper(newGuid())
  return dataEntry(DataEntryFormTypes.SyndromicSurveillance, { UID: '', ID: one.Name, toPayload: () => JSON.stringify({ ...one, ID }) }, ID)
}

// ---------------------------------------------------------------- what goes in

/** "Case 6" after "Case 1" and "Case 5": no name comes twice, also when a case was deleted. */
export function nextName(names: readonly string[]): string {
  const numbers = names.map((name) => (name.startsWith(`${res.Case} `) ? parseInt(name.slice(res.Case.length)) || 0 : 0))
  return `${res.Case} ${Math.max(names.length, ...numbers) + 1}`
}

/** The usual type of that species' holdings, unless this one is among them. */
export function holdingTypeIn(species: string, type = ''): string {
  const types = holdingTypesOf(species)
  return (types.find(({ ID }) => sameId(ID, type)) ?? types.find(({ IsDefault }) => IsDefault))?.ID ?? ''
}

/** Where the case is, as far as the client's record of the holding says it. */
export function placeOf({ Species, Type, Address }: Holding): Pick<SyndromicCase, 'Species' | 'HoldingType' | 'OutCode'> {
  // Without the practice's lists, what the holding says is all there is.
  if (!speciesOffered().length) return { Species, HoldingType: Type, OutCode: Address.Postcode }
  const species = idIn(speciesOffered(), Species)
  return { Species: species, HoldingType: holdingTypeIn(species, Type), OutCode: Address.Postcode }
}

export const newCase = (names: readonly string[], holding?: Holding): SyndromicCase => ({
  ...blank(),
  Name: nextName(names),
  Syndromes: unselected(),
  ...(holding && placeOf(holding)),
})

/** One of the herd. */
export const knownAnimal = ({ ID, AnimalID, Sex }: Animal, { Species }: SyndromicCase, Stage: string): CaseAnimal => ({
  ID,
  AnimalID,
  Stage,
  Quantity: 1,
  Sex: idIn(sexesOf(Species), Sex),
  IsUnknown: false,
  OtherNotes: '',
})

export const unknownAnimal = (AnimalID: string, Stage: string): CaseAnimal => ({ AnimalID, Stage, Quantity: 1, Sex: '', IsUnknown: true, OtherNotes: '' })

export const countAnimals = ({ Animals }: Pick<SyndromicCase, 'Animals'>): number => Animals.reduce((sum, { Quantity }) => sum + (Number(Quantity) || 0), 0)

/** A tap after the other: there, the main one, and not there after all. */
export function turnOn(sign: CaseSign): void {
  const next = { none: 'secondary', secondary: 'primary', primary: undefined } as const
  sign.SelectionState = next[sign.SelectionState ?? 'none']
}

/** The main ones first. */
export const signsOf = ({ Syndromes }: Pick<SyndromicCase, 'Syndromes'>): CaseSign[] =>
  (['primary', 'secondary'] as const).flatMap((state) => Syndromes.filter(({ SelectionState }) => SelectionState === state))

export const hasOtherSign = ({ Syndromes }: SyndromicCase): boolean => signsOf({ Syndromes }).some(({ ID }) => sameId(ID, otherSign))

// ---------------------------------------------------------------- what has to be there

/** What a field lacks. Nobody can choose from a list that the practice hasn't sent. */
const choice = (id: string, name: string, offered: readonly { ID: string }[]): string | false => offered.length > 0 && !idIn(offered, id) && missing(name)

const withoutBlanks = (problems: Record<string, string | false>): Problems =>
  Object.fromEntries(Object.entries(problems).filter(([, problem]) => problem)) as Problems

/** Of its name and place. `others`: the names of the visit's other cases. */
export const basicProblems = ({ Name, Species, HoldingType, OutCode }: SyndromicCase, others: readonly string[]): Problems => withoutBlanks({
  Name: Name.trim()
    ? others.some((other) => other.trim() === Name.trim()) && format(res.CannotHaveMultipleFORMATO0FORMATCWithTheSameFORMATO1FORMATC, res.Cases, res.Name)
    : missing(res.Name),
  Species: choice(Species, res.Species, speciesOffered()),
  HoldingType: choice(HoldingType, res.HoldingType, holdingTypesOf(Species)),
  OutCode: !OutCode.trim() && missing(res.OutCodePostcode),
})

export const caseProblems = (one: SyndromicCase): Problems => withoutBlanks({
  Animals: !one.Animals.length && missing(res.Animal),
  Syndromes: one.Syndromes.length > 0 && !signsOf(one).length && missing(res.Syndromes),
  OtherSyndromeNote: hasOtherSign(one) && !one.OtherSyndromeNote.trim() && missing(res.OtherNotes),
})

export const animalProblems = ({ Stage, Quantity, Sex }: CaseAnimal, { Species }: SyndromicCase): Problems => withoutBlanks({
  Stage: choice(Stage, res.Stage, stagesOf(Species)),
  Quantity: !(Number.isInteger(Quantity) && Quantity! >= 1) && missing(res.Quantity),
  Sex: Sex === 'Mixed' && Quantity === 1 ? res.SingleAnimalCannotHaveMixedSex : choice(Sex, res.Sex, sexesOf(Species)),
})
