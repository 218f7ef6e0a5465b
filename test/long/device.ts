// The app's own code without a page: its database lies in memory, and its papers stay plain data.
import { vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { branch } from '@/data/branch'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { Static } from '@/data/tables'
import { reportLanguages } from '@/data/user/reportLanguages'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { Database, loadEngine } from '@/data/worker/database'
import { tasks, type Task as Job } from '@/data/worker/jobs'
import type { Message, PackedStatements, Request } from '@/data/worker/messages'
import { readRecorded } from '@/data/worker/recorded'
import { applySchema } from '@/data/worker/schema'
import { aboutClient } from '@/logic/documents/about'
import type { Section } from '@/logic/documents/content'
import type { DocumentKind } from '@/logic/documents/kinds'
import { followWithNote } from '@/logic/notes/follow'
import { Client } from '@/models/clients/Client'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { solutions } from '@/static/modules'
import { makeDemo } from '../../practice/demo'
import type { Copy } from '../../practice/recorded'

export const demo = makeDemo(false)
export const library = demo.library('en')
export const client = Object.assign(new Client(), { ID: 'A0000000-0000-0000-0000-000000000001', Surname: 'Hill', Forename: 'Ann' })

const engine = await loadEngine()
/**
 * One database stands for the whole device, shared by the played worker, `tablesNow` and `copyOf`.
 * It is unset until `useDevice` has run, and `startApp` does not open it, so `useDevice` has to
 * come before the first query.
 */
let database: Database

/** Answers at once, as the app's own worker would. */
class PlayedWorker {
  onmessage = (_event: { data: Message }): void => {}

  /**
   * The answer is worked out within this call but delivered in a microtask, so `onmessage` does
   * not run before `postMessage` has returned. An error does not leave this method: it goes back
   * as a message of kind 'failed' with its stack as the text.
   */
  postMessage({ id, name, args }: Request): void {
    try {
      const value = this.answer(name, ...(args as [never, never]))
      queueMicrotask(() => this.onmessage({ data: { id, value } }))
    } catch (failure) {
      queueMicrotask(() => this.onmessage({ data: { id, failure: { kind: 'failed', message: String((failure as Error).stack) } } }))
    }
  }

  private answer(name: string, first: never, second: never[]): unknown {
    if (name === 'read') return database.query(first, second)
    if (name === 'write') {
      // A statement holds only the place of its SQL in `texts`. With texts ['A', 'B'], the
      // statement [1, params] becomes { sql: 'B', params }.
      const { texts, statements } = first as PackedStatements
      return database.write(statements.map(([text, params]) => ({ sql: texts[text]!, params })))
    }
    const slices = (tasks[first] as Job)(database, ...second)
    // A job is a generator. It is run to its end in one go, so no other request comes between two
    // slices. What it yields on the way is dropped, and only its return value is the answer.
    for (;;) {
      const slice = slices.next()
      if (slice.done) return slice.value
    }
  }
}

/**
 * Worked out once and used twice: `startApp` fills the lookups in memory from it, and `useDevice`
 * the database, so both hold the same lists. A library that the demo lacks counts as empty.
 */
const lists = libraryNames.map((name) => ({ name, list: libraries[name].from(library) ?? [] }))

export async function startApp(): Promise<void> {
  usePlatform(scriptedPlatform())
  vi.stubGlobal('Worker', PlayedWorker)
  // Just enough of a page for code that asks for one: no root element, listeners that are dropped,
  // and black for each style property.
  vi.stubGlobal('document', { documentElement: null, addEventListener: () => {} })
  vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => '#000000' }))
  await _setRes('en')
  useSettings(new SettingsModel())
  reportLanguages.ReportRes = 'en'
  Object.assign(session, { isBrisvo: true, currentUser: 'F1000000-0000-0000-0000-000000000001' })
  viewModel.FullName = 'Maeve Thornbury'
  branch.value = demo.branch as typeof branch.value
  for (const { name, list } of lists) mapLibrary(staticData[name], list as never)
  // Imported for its effects alone, and here rather than at the top, so that session, branch and
  // libraries are set by the time this import is reached.
  await import('@/app/forms')
  followWithNote()
}

// ---------------------------------------------------------------- what lies on a device

type Tables = readonly (readonly [name: string, rows: readonly Readonly<Record<string, string | number | null>>[]])[]

/**
 * A snapshot in the shape that `useDevice` takes, without the tables that SQLite keeps for itself.
 * The rows are read at once, so it outlives the database.
 */
export const tablesNow = (): Tables =>
  database.query<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite%'").map(({ name }) =>
    [name, database.query(`SELECT * FROM "${name}"`)] as const
  )

/** A new device, or one with these tables: as another one was when they parted. */
export function useDevice(tables?: Tables): void {
  // A database in memory is gone once it is closed. Whoever wants to go on with its content has to
  // call `tablesNow` before this.
  database?.close()
  database = new Database(new engine.oo1.DB(':memory:'))
  applySchema(database, { edition: 'vet', base: '', live: '', culture: 'en', takeOver: false })
  // Given tables bring their own library rows along, so the libraries are written only for a new
  // device.
  if (!tables) {
    for (const { name, list } of lists) {
      const { sql, params } = Static.insertion([staticData[name], 'en', JSON.stringify(list), ''])
      database.run(sql, params)
    }
  }
  for (const [name, rows] of tables ?? []) {
    // Emptied first, so that nothing already in the new database collides with the copied rows or
    // stays beside them.
    database.run(`DELETE FROM "${name}"`)
    for (const row of rows)
      database.run(`INSERT INTO "${name}" (${Object.keys(row).join()}) VALUES (${Object.keys(row).map(() => '?').join()})`, Object.values(row))
  }
}

/**
 * The way through JSON turns instances into bare objects, drops fields that are undefined, and
 * shares no object with the value given.
 */
export const plain = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** What this device sends of a visit once it is complete. */
export function copyOf(visit: string): Copy {
  const copy = plain({ Complete: true, ...readRecorded(database, visit) }) as Copy
  if (copy.DeliveryNotes) copy.DeliveryNotes.IsFinalised = true
  return copy
}

/**
 * The order decides which field wins: what lies in the database replaces equal fields of the
 * completed task, and the last two replace both.
 */
export const sent = (task: Task): Copy => ({
  ...(plain(task.completed()) as Copy),
  ...copyOf(task.getID()),
  SyncDate: task.ActualStartDate,
  ClientID: client.ID,
})

// ---------------------------------------------------------------- how the practice charges

const { FrenchDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote } = solutions
const { NewBeefFertility, InternationalMobility, SyndromicSurveillanceTreatments, NewDeliveryNotes } = solutions
/** Each takes the place of other modules. */
const special: readonly number[] = [
  ...[FrenchDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote],
  ...[NewBeefFertility, InternationalMobility],
]

/** With what each adds, and what it takes away. `cases`: only disease cases have deliverables. */
const ways = {
  standard: {},
  level1: { adds: OperatorDeliveryNote, lacks: [SyndromicSurveillanceTreatments] },
  level2: { adds: CommunicatorDeliveryNote, lacks: [SyndromicSurveillanceTreatments] },
  level3: { adds: AdvisorDeliveryNote, lacks: [SyndromicSurveillanceTreatments] },
  level4: { adds: AdvocateDeliveryNote, lacks: [SyndromicSurveillanceTreatments] },
  france: { adds: FrenchDeliveryNotes },
  cases: { lacks: [SyndromicSurveillanceTreatments, NewDeliveryNotes] },
} satisfies Record<string, { adds?: number; lacks?: number[] }>
export type Way = keyof typeof ways
export const wayNames = Object.keys(ways) as Way[]

/** The way in which the practice charges now. */
export const charging = { way: 'standard' as Way }

/**
 * A module that is added stays even though it is in `special`, since `adds` is asked first. With
 * 'level1' the vet has OperatorDeliveryNote, but neither the six other special modules nor
 * SyndromicSurveillanceTreatments. With 'standard' all seven special ones are missing.
 */
export function chargeBy(way: Way): void {
  charging.way = way
  const { adds, lacks = [] }: { adds?: number; lacks?: readonly number[] } = ways[way]
  session.myAccessibleSolutions = Object.values(solutions).filter((module) => module === adds || ![...special, ...lacks].includes(module))
}

// ---------------------------------------------------------------- papers, as a reader takes them

export const written = async (kind: DocumentKind, task: Task): Promise<readonly Section[]> =>
  kind.sections({ about: aboutClient(client, task), texts: res, locale: 'en-gb', notes: '' })

/**
 * Spaces that do not break become ordinary ones, so that texts can be compared with what is typed
 * in a test. A missing text becomes an empty one.
 */
export const words = (text = ''): string => text.replaceAll('\u00a0', ' ').trim()
/** "12.5 ml" */
export const number = (text = ''): number => Number(/-?[\d.]+/.exec(text.replaceAll(',', '.'))?.[0] ?? 0)

/** "12 (UK 740001 101)" */
export const animalIn = (text = ''): string => /\((.+)\)$/.exec(text)?.[1] ?? text

/** Each line of the tables with the names of its columns, below which heading it stands, and in which table. */
export type Row = Record<string, string> & { heading: string; title: string }

export const rowsIn = (sections: readonly Section[]): Row[] =>
  sections.flatMap((section) => {
    if (section.kind !== 'table') return []
    // Begins anew with each table, so that the last heading of one does not reach into the next.
    let heading = ''
    return section.lines.flatMap((line): Row[] => {
      // A heading holds for the lines after it until the next one, and gives no row itself. A
      // number in brackets at its end is cut off: "Cows (12)" becomes "Cows".
      if (line.heading !== undefined) heading = words(line.heading).replace(/ \(\d+\)$/, '')
      if (line.heading !== undefined || line.isRemark) return []
      return [{
        heading,
        title: section.title ?? '',
        ...Object.fromEntries(section.columns.map(({ label }, place) => [label, words(line.cells[place]?.text)])),
      }]
    })
  })
