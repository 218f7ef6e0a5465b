import { localText, readDate, type WallTime } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import type { Statement } from '@/data/statements'
import { VetTechs } from '@/data/tables'
import { DataEntryFormTypes } from '@/static/forms'
import type { DataEntry } from './DataEntry'
import { visitDate, type RecordedVisit } from './state'

/** An animal as a herd visit stores it. */
export interface VetTech_Animal {
  /** The empty ID for one that is not in the herd's list. */
  UID: string
  /** The official one, or what was typed. */
  ID: string
  ManagementID: string
  Quantity?: number
  Diagnosis?: string
  DOB?: string
  Gender?: string
  BreedCode?: string
  Colour?: string
}

export interface VetTech_Group {
  ID: number | string
  Name: string
  Animals: readonly VetTech_Animal[]
}

/** A product or service that may be given to each animal. Missing fields are those that nobody has filled. */
export interface StoredProduct {
  ID: string
  Description: string
  ProductId: string
  /** False for a service. Empty where nobody knew. */
  IsProduct: boolean | ''
  /** Given, and not only offered. */
  IsTreated: boolean
  /** As it was offered. */
  OriginalIsTreated: boolean
  Quantity?: number | string
  UnitID?: string
  /** The unit's name. */
  Outer?: string
  BN?: string
  /** "MM/YY". */
  ExpDate?: string
  Administer?: string
}

/** What a visit records on each of its animals. */
export interface VetTech_Template {
  /** Empty for a selection that belongs to one visit. */
  ID: string
  Name: string
  /** With what each kind begins: the lists of an animal's record, by their names. */
  Wrap: Readonly<Record<string, unknown>> | null
  /** Everything that was chosen, in that order: names of kinds, and products as `labelOf` names them. */
  TechSelectionGroup: readonly string[]
  DataSelectionProducts: readonly StoredProduct[]
  /** The names of the kinds alone. */
  DataSelectionGroup: readonly string[]
}

/** What a visit to a whole herd is about. Its animals are entries of the task. Nobody changes it in place. */
export interface HerdVisit {
  readonly ID: string
  /** That of its first animal; null before. */
  readonly EventDate: WallTime | null
  /** Animals that were chosen for it beforehand. */
  readonly CustomGroups: readonly VetTech_Group[]
  readonly TaskTemplate: VetTech_Template
  /** The user's own selection that is in use, by its name; empty for that of the visit. */
  readonly CurrentTemplateID: string
  /** That of the visit, while one of the user's is in use. */
  readonly OwnTemplate?: VetTech_Template
}

export const newTemplate = (): VetTech_Template => ({ ID: '', Name: '', Wrap: null, TechSelectionGroup: [], DataSelectionProducts: [], DataSelectionGroup: [] })

/** It is stored with the first choice, or the first animal. */
export const newHerdVisit = (visit: Partial<HerdVisit> = {}): HerdVisit => ({
  EventDate: null,
  CustomGroups: [],
  TaskTemplate: newTemplate(),
  CurrentTemplateID: '',
  ...visit,
  ID: newGuid(),
})

/** What is recorded on a task that has split off goes on as before. */
export const anotherHerdVisit = (visit: HerdVisit): HerdVisit => newHerdVisit({ ...visit, EventDate: null })

/** Older ones say "NA" for a missing day. */
function restored({ EventDate, ...stored }: Partial<HerdVisit> & { ID: string }): HerdVisit {
  const day = readDate(EventDate)
  return { ...newHerdVisit(), ...stored, TaskTemplate: { ...newTemplate(), ...stored.TaskTemplate }, EventDate: day && localText(day) }
}

export async function loadHerdVisit(task: string): Promise<HerdVisit> {
  const [row] = await VetTechs.load(task)
  if (!row) return newHerdVisit()
  try {
    return restored({ ...(JSON.parse(row.Data) as Partial<HerdVisit>), ID: row.ID })
  } catch (failure) {
    RecordError(failure)
    return { ...newHerdVisit(), ID: row.ID }
  }
}

/** When it took place. */
export const dayOfHerdVisit = ({ HerdVisit, ...task }: RecordedVisit & { HerdVisit: HerdVisit }): WallTime => HerdVisit.EventDate ?? visitDate(task)

/** Its animals lie in rows that belong to the visit's own. */
export const isOfHerdVisit = ({ DataEntryType }: Pick<DataEntry, 'DataEntryType'>): boolean => DataEntryType === DataEntryFormTypes.VetTech

export const storingHerdVisit = (task: string, visit: HerdVisit): Statement => VetTechs.insertion([task, upper(visit.ID), JSON.stringify(visit), localText()])
