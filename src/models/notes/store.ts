import { localText } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { keyIn, sameId } from '@/core/ids'
import { load } from '@/core/model'
import {
  NewDeliveryNote,
  NewDeliveryNote_ActivityItem,
  NewDeliveryNote_ClinicalNote,
  NewDeliveryNote_Prescription,
  NewDeliveryNote_Product,
  NewDeliveryNote_Service,
  NewDeliveryNote_SubService,
} from '@/data/tables'
import type { Statement, Value } from '@/data/store'
import { getDeliveryNoteLevel, getDeliveryNoteMode } from '../treatments/mode'
import { readItem, storedItem } from './activityRow'
import {
  getGroupKey,
  newNote,
  newProduct,
  newService,
  quantityOf,
  sum,
  type DN_ClinicalNote,
  type DN_Product,
  type DN_Service,
  type DN_SubService,
  type Header,
  type Note,
  type TreatMap,
} from './note'
import { packSizesOf } from './packs'
import { readPrescription } from './prescriptions'
import { branchOf } from './stock'

/** A note that is put together never changes. Frozen, it also stays plain data inside a record that screens watch. */
export const freeze = (note: Note): Note => Object.freeze(note)

// ---------------------------------------------------------------- stored lines

type Line = Readonly<{ ID: string; ParentID?: string }>

/** The lines of a note by their tables. */
interface Lists extends Omit<Note, 'header'> {
  SubServices: readonly DN_SubService[]
}
type List = keyof Lists

const listOf = <Name extends List>(note: Note | null, name: Name): Lists[Name] =>
  (name === 'SubServices' ? note?.Services.flatMap(({ SubServices }) => SubServices) : note?.[name as keyof Note]) as Lists[Name] ?? []

interface OlderService extends Partial<DN_Service> {
  _Quantity?: number
}

type Parts = Readonly<Record<string, object>>

/** A record that was opened again once came onto its line a second time, under its ID in capitals. */
function withOneOfEach<Map extends Parts>(map: Map, joined: (one: Map[string], other: Map[string]) => Map[string]): Map {
  const single: Record<string, object> = {}
  for (const [id, part] of Object.entries(map) as [string, Map[string]][]) {
    const key = keyIn(single, id)
    single[key] = single[key] ? joined(single[key] as Map[string], part) : part
  }
  return single as Map
}

/** Steps of one protocol may have come under either. */
const together = (one: TreatMap[string], other: TreatMap[string]): TreatMap[string] => ({
  ...one,
  ...Object.fromEntries(Object.entries(other).map(([protocol, steps]) => [protocol, { ...one[protocol], ...steps }])),
})

function readProduct(stored: object): DN_Product {
  const line = load(newProduct({ MigrationNo: 0 }), stored)
  return { ...line, AnimalTreatMap: withOneOfEach(line.AnimalTreatMap, together) }
}

/** The quantity that counts is the edited one. Once a service named its records alone: each was for one. */
function readService(stored: OlderService): DN_Service {
  const { DataEntries = [], AnimalServiceMap = Object.fromEntries(DataEntries.map((id) => [id, { quantity: 1 }])) } = stored
  const AutoQuantity = stored.AutoQuantity ?? sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity))
  return load(newService(), {
    ...stored,
    AnimalServiceMap: withOneOfEach(AnimalServiceMap, (_, later) => later),
    AutoQuantity,
    Quantity: stored._Quantity ?? stored.Quantity,
  })
}

/** What the practice alone reads was once all that there was. */
const readHeader = (stored: Partial<Header> & { Notes?: string }): Header =>
  load<Header>({ ...newNote().header, MigrationNo: 0 }, { ...stored, PracticeNotes: stored.PracticeNotes ?? stored.Notes ?? '' })

/** The practice knows each edited field a second time, under its name with "_" before it. */
const twice = (line: object): object => ({
  ...line,
  ...Object.fromEntries(Object.entries(line).map(([name, value]) => [`_${name}`, value])),
  IsValid: [],
  Underscore: {},
})

const lists: {
  readonly [Name in List]: {
    table: typeof NewDeliveryNote_Product | typeof NewDeliveryNote_SubService
    read: (stored: object) => Lists[Name][number]
    stored: (line: Lists[Name][number]) => object
  }
} = {
  Products: {
    table: NewDeliveryNote_Product,
    read: readProduct,
    stored: (line) => ({
      ...twice({ ...line, PackSizes: packSizesOf(line.Product) }),
      GroupKey: getGroupKey(line),
      Quantity: quantityOf(line),
      BranchLocation: branchOf(line) || undefined,
    }),
  },
  Services: {
    table: NewDeliveryNote_Service,
    read: readService,
    stored: ({ SubServices: _, ...line }) => ({ ...twice(line), _ActionableCaseID: line.CaseID }),
  },
  SubServices: {
    table: NewDeliveryNote_SubService,
    read: (stored) =>
      load<DN_SubService>({ ID: '', ParentID: '', Service: { ID: '', Name: '' }, ChildService: null, AnimalServiceMap: {}, Quantity: 0 }, stored),
    stored: (line) => line,
  },
  ClinicalNotes: {
    table: NewDeliveryNote_ClinicalNote,
    read: (stored) => load<DN_ClinicalNote>({ ID: '', Note: '', ClientNote: false, Position: 0 }, stored),
    stored: twice,
  },
  ActivityItems: { table: NewDeliveryNote_ActivityItem, read: readItem, stored: storedItem },
  Prescriptions: { table: NewDeliveryNote_Prescription, read: readPrescription, stored: (line) => line },
}

const names = Object.keys(lists) as List[]

/** One line that can't be read must not hide the others. */
function readRow<T>({ Data }: { Data: unknown }, read: (stored: object) => T): T[] {
  try {
    return [read(JSON.parse(String(Data)) as object)]
  } catch (failure) {
    RecordError(failure)
    return []
  }
}

/** A task's note; null when it has none. */
export async function loadNote(task: string): Promise<Note | null> {
  const row = await NewDeliveryNote.find([task])
  if (!row) return null
  const parts = await Promise.all(
    names.map(async (name) => [name, (await lists[name].table.load(task)).reverse().flatMap((line) => readRow<unknown>(line, lists[name].read))] as const),
  )
  const [header = newNote().header] = readRow(row, readHeader)
  const { SubServices, ...lines } = Object.fromEntries(parts) as unknown as Lists
  const Services = lines.Services.map((line) => ({ ...line, SubServices: SubServices.filter(({ ParentID }) => sameId(ParentID, line.ID)) }))
  return freeze({ header, ...lines, Services })
}

// ---------------------------------------------------------------- what an edit writes

function lineChanges<Name extends List>(name: Name, task: string, before: Note | null, after: Note): Statement[] {
  const { table, stored } = lists[name]
  const [old, now] = [listOf(before, name), listOf(after, name)] as readonly [readonly Line[], readonly Line[]]
  if (old === now) return []
  const [kept, left] = [new Set(old), new Set(now.map(({ ID }) => ID))]
  const valueOf = (line: Line): Readonly<Record<string, Value>> => ({
    DeliveryNoteID: task,
    ParentID: line.ParentID ?? null,
    ID: line.ID,
    Data: JSON.stringify(stored(line as never)),
    DateModified: localText(),
  })
  const insertion = `INSERT INTO ${table.name} (${table.columns.join(', ')}) VALUES (${
    table.columns.map(() => '?').join(', ')
  }) ON CONFLICT (ID) DO UPDATE SET Data = excluded.Data, DateModified = excluded.DateModified`
  return [
    ...now.filter((line) => !kept.has(line)).map((line) => {
      const values = valueOf(line)
      return { sql: insertion, params: table.columns.map((column) => values[column]!) }
    }),
    ...old.filter(({ ID }) => !left.has(ID)).map(({ ID }) => ({ sql: `DELETE FROM ${table.name} WHERE UPPER(ID) = UPPER(?)`, params: [ID] })),
  ]
}

/** How the practice works with its notes. It is told with each, and never read back. */
const variant = (): object => ({ Mode: getDeliveryNoteMode(), Level: getDeliveryNoteLevel(), SolutionVersion: 1 })

/** Writes a header whole. */
export const headerInsertion = (task: string, header: Header): Statement =>
  NewDeliveryNote.insertion([task, task, JSON.stringify({ ...header, ...variant() }), localText()])

/** Only the fields that changed: the header holds documents of megabytes. */
function headerChanges(task: string, before: Header | undefined, after: Header): Statement[] {
  if (!before) return [headerInsertion(task, after)]
  const fields = (Object.keys(after) as (keyof Header)[]).filter((field) => after[field] !== before[field]).map((field) => [field, after[field]] as const)
  if (!fields.length) return []
  const changed = [...fields, ...Object.entries(variant())]
  return [{
    sql: `UPDATE NewDeliveryNote SET DateModified = ?, Data = json_set(Data, ${
      changed.map(([field]) => `'$.${field}', json(?)`).join(', ')
    }) WHERE UPPER(ID) = UPPER(?)`,
    params: [localText(), ...changed.map(([, value]) => JSON.stringify(value)), task],
  }]
}

/** What has to be written for a task's note to become another one. */
export const changes = (task: string, before: Note | null, after: Note): Statement[] => [
  ...headerChanges(task, before?.header, after.header),
  ...names.flatMap((name) => lineChanges(name, task, before, after)),
]
