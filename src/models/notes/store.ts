import { localText } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { load } from '@/core/model'
import { NewDeliveryNote, NewDeliveryNote_ActivityItem, NewDeliveryNote_ClinicalNote, NewDeliveryNote_Product, NewDeliveryNote_Service } from '@/data/tables'
import type { Statement, Value } from '@/data/store'
import { getDeliveryNoteLevel, getDeliveryNoteMode } from '../treatments/mode'
import { readItem, storedItem } from './activityRow'
import { getGroupKey, newNote, newProduct, newService, quantityOf, sum, type DN_ClinicalNote, type DN_Service, type Header, type Note } from './note'
import { packSizesOf } from './packs'

/** A note that is put together never changes. Frozen, it also stays plain data inside a record that screens watch. */
export const freeze = (note: Note): Note => Object.freeze(note)

// ---------------------------------------------------------------- stored lines

type Line = Readonly<{ ID: string }>
type List = Exclude<keyof Note, 'header'>

interface OlderService extends Partial<DN_Service> {
  _Quantity?: number
}

/** The quantity that counts is the edited one. Once a service named its records alone: each was for one. */
function readService(stored: OlderService): DN_Service {
  const { DataEntries = [], AnimalServiceMap = Object.fromEntries(DataEntries.map((id) => [id, { quantity: 1 }])) } = stored
  const AutoQuantity = stored.AutoQuantity ?? sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity))
  return load(newService(), { ...stored, AnimalServiceMap, AutoQuantity, Quantity: stored._Quantity ?? stored.Quantity })
}

/** What the practice alone reads was once all that there was. */
const readHeader = (stored: Partial<Header> & { Notes?: string }): Header => load<Header>({ ...newNote().header, MigrationNo: 0 }, { ...stored, PracticeNotes: stored.PracticeNotes ?? stored.Notes ?? '' })

/** The practice knows each edited field a second time, under its name with "_" before it. */
const twice = (line: object): object => ({ ...line, ...Object.fromEntries(Object.entries(line).map(([name, value]) => [`_${name}`, value])), IsValid: [], Underscore: {} })

const lists: { readonly [Name in List]: { table: typeof NewDeliveryNote_Product | typeof NewDeliveryNote_ClinicalNote; read: (stored: object) => Note[Name][number]; stored: (line: Note[Name][number]) => object } } = {
  Products: { table: NewDeliveryNote_Product, read: (stored) => load(newProduct({ MigrationNo: 0 }), stored), stored: (line) => ({ ...twice({ ...line, PackSizes: packSizesOf(line.Product) }), GroupKey: getGroupKey(line), Quantity: quantityOf(line) }) },
  Services: { table: NewDeliveryNote_Service, read: readService, stored: twice },
  ClinicalNotes: { table: NewDeliveryNote_ClinicalNote, read: (stored) => load<DN_ClinicalNote>({ ID: '', Note: '', ClientNote: false, Position: 0 }, stored), stored: twice },
  ActivityItems: { table: NewDeliveryNote_ActivityItem, read: readItem, stored: storedItem },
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
  const parts = await Promise.all(names.map(async (name) => [name, (await lists[name].table.load(task)).reverse().flatMap((line) => readRow<unknown>(line, lists[name].read))] as const))
  const [header = newNote().header] = readRow(row, readHeader)
  return freeze({ header, ...(Object.fromEntries(parts) as unknown as Omit<Note, 'header'>) })
}

// ---------------------------------------------------------------- what an edit writes

const params = (line: Line, task: string, stored: object): Value[] => [task, line.ID, JSON.stringify(stored), localText()]

function lineChanges<Name extends List>(name: Name, task: string, before: Note | null, after: Note): Statement[] {
  const { table, stored } = lists[name]
  const [old, now] = [before?.[name] ?? [], after[name]] as readonly [readonly Line[], readonly Line[]]
  if (old === now) return []
  const [kept, left] = [new Set(old), new Set(now.map(({ ID }) => ID))]
  const columns = table.columns.filter((column) => column !== 'ParentID')
  return [
    ...now.filter((line) => !kept.has(line)).map((line) => ({
      sql: `INSERT INTO ${table.name} (${columns.join(', ')}) VALUES (?, ?, ?, ?) ON CONFLICT (ID) DO UPDATE SET Data = excluded.Data, DateModified = excluded.DateModified`,
      params: params(line, task, stored(line as never)),
    })),
    ...old.filter(({ ID }) => !left.has(ID)).map(({ ID }) => ({ sql: `DELETE FROM ${table.name} WHERE UPPER(ID) = UPPER(?)`, params: [ID] })),
  ]
}

/** How the practice works with its notes. It is told with each, and never read back. */
const variant = (): object => ({ Mode: getDeliveryNoteMode(), Level: getDeliveryNoteLevel(), SolutionVersion: 1 })

/** Writes a header whole. */
export const headerInsertion = (task: string, header: Header): Statement => NewDeliveryNote.insertion([task, task, JSON.stringify({ ...header, ...variant() }), localText()])

/** Only the fields that changed: the header holds documents of megabytes. */
function headerChanges(task: string, before: Header | undefined, after: Header): Statement[] {
  if (!before) return [headerInsertion(task, after)]
  const fields = (Object.keys(after) as (keyof Header)[]).filter((field) => after[field] !== before[field]).map((field) => [field, after[field]] as const)
  if (!fields.length) return []
  const changed = [...fields, ...Object.entries(variant())]
  return [{
    sql: `UPDATE NewDeliveryNote SET DateModified = ?, Data = json_set(Data, ${changed.map(([field]) => `'$.${field}', json(?)`).join(', ')}) WHERE UPPER(ID) = UPPER(?)`,
    params: [localText(), ...changed.map(([, value]) => JSON.stringify(value)), task],
  }]
}

/** What has to be written for a task's note to become another one. */
export const changes = (task: string, before: Note | null, after: Note): Statement[] => [
  ...headerChanges(task, before?.header, after.header),
  ...names.flatMap((name) => lineChanges(name, task, before, after)),
]
