import { isSetBack, type DublinTime, type UtcTime, type WallTime } from '@/core/dates'
import type { AnimalRecord, AnimalsPayload, HoldingEntry } from '../contract/animals'
import type { GroupRecord } from '../contract/groups'
import { isAnswer } from '../contract/answers'
import { applyQueued } from '../fields'
import { Animals, AnimalSummaries, Management_Groups, Modified_Animals, Sync_Management_Groups } from '../tables'
import type { Statement, Value } from '../statements'
import { cutOut } from './cut'
import type { TaskDatabase } from './jobs'

export interface AnimalsMerge {
  /** The clients that were asked for, in upper case. */
  clients: readonly string[]
  /** The payload holds every live animal of these clients: those that it lacks have left. */
  full: boolean
  /** The payload is part of an answer that was looked at before. */
  isPart?: boolean
  /** For whom it was asked. */
  user: string
  /** Marks the rows of this download. */
  saveDate: DublinTime
  now: WallTime
}

export interface MergedAnimals {
  /** Animals that were written or have left. */
  changed: number
  /** The clients' live animals now. */
  counts: { ClientID: string; Animals: number }[]
}

/** Where the practice's time of a client's last complete download is kept. */
export const animalsMark = (clientID: string, culture: string): string => `Animals ${clientID.toUpperCase()} ${culture}`

/** Where it is kept whose groups of a client the device has: others may not see the same ones. */
export const groupsMark = (clientID: string): string => `Animals ${clientID.toUpperCase()} groups`

/** A slice is written when it has taken this long, so that no tap waits for it. */
const sliceTime = 15

/** An entry whose animals are still as they came. */
type Entry = Omit<HoldingEntry, 'Animals'> & { Animals: Uint8Array[] }
type Payload = Omit<AnimalsPayload, 'AnimalsList' | 'HistoricList'> & { AnimalsList: Entry[]; HistoricList: Entry[]; time?: UtcTime }

/**
 * Stores what the practice knows of some clients' animals, from its answer as it was received. Corrections that have not
 * been sent yet stay.
 */
export function* mergeAnimals(database: TaskDatabase, answer: ArrayBuffer, merge: AnimalsMerge): Generator<void, MergedAnimals> {
  const payload = yield* readPayload(answer, merge.isPart)
  yield
  const rows: Write[] = []
  yield* inSlices(writes(payload, merge), (write) => void rows.push(write))
  yield
  // In order of their keys, the animals of a slice lie on few pages of each index; otherwise each has one of its own.
  rows.sort((one, other) => (one.animal === other.animal ? 0 : one.animal < other.animal ? -1 : 1))
  yield
  let changed = 0
  let waiting: Set<string>
  const store = ({ sql, params, animal, leaves }: Write): void => {
    const isWaiting = waiting.has(animal)
    if (isWaiting && leaves) return
    database.run(sql, params)
    if (isWaiting) applyCorrection(database, animal)
    if (animal) changed++
  }
  // The user may correct an animal between two slices.
  yield* inSlices(rows, store, () => (waiting = waitingIn(database, 'Modified_Animals')))
  yield
  mergeGroups(database, payload.AnimalsList, merge.user)
  const answered = new Set([...merge.clients, ...payload.AnimalsList.map(({ ClientID }) => ClientID)])
  for (const client of answered) database.run('INSERT OR REPLACE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [groupsMark(client), merge.user])
  if (merge.full) changed += removeUnseen(database, merge)
  const counts = countAnimals(database, payload, merge)
  if (payload.time) {
    for (const client of merge.clients) {
      const mark = animalsMark(client, payload.Culture)
      const [known] = database.query<{ Value: UtcTime }>('SELECT Value FROM GlobalInfo WHERE ID = ?', [mark])
      if (!merge.full && isSetBack(payload.time, known?.Value)) database.run('DELETE FROM GlobalInfo WHERE ID = ?', [mark])
      else database.run('INSERT OR REPLACE INTO GlobalInfo (ID, Value) VALUES (?, ?)', [mark, payload.time])
    }
  }
  return { changed, counts }
}

/** Yields whenever a slice has taken long enough. */
function* inSlices<T>(items: Iterable<T>, work: (item: T) => void, begin: () => void = () => {}): Generator<void> {
  begin()
  let started = performance.now()
  for (const item of items) {
    work(item)
    if (performance.now() - started < sliceTime) continue
    yield
    begin()
    started = performance.now()
  }
}

function* readPayload(answer: ArrayBuffer, isPart = false): Generator<void, Payload> {
  const { rest, pieces } = yield* cutOut(new Uint8Array(answer), 'Animals')
  const payload: unknown = JSON.parse(rest)
  if (!isPart && !isAnswer(payload)) throw new Error('Not an answer of the practice')
  const { AnimalsList, HistoricList, ...others } = payload as unknown as AnimalsPayload
  const filled = (list: HoldingEntry[]): Entry[] =>
    (list ?? []).map((entry) => ({ ...entry, Animals: ((entry.Animals ?? []) as unknown as number[]).map((place) => pieces[place]!) }))
  return { ...others, AnimalsList: filled(AnimalsList), HistoricList: filled(HistoricList) }
}

const waitingIn = (database: TaskDatabase, queue: 'Modified_Animals' | 'Sync_Management_Groups'): Set<string> =>
  new Set(database.query<{ ID: string }>(`SELECT UPPER(ID) AS ID FROM ${queue}`).map(({ ID }) => ID))

function applyCorrection(database: TaskDatabase, id: string): void {
  for (const { sql, params } of [...applyQueued(Animals, Modified_Animals, id), animalColumns(id)]) database.run(sql, params)
}

interface Write {
  sql: string
  params: readonly (Value | Uint8Array)[]
  /** The key of the one whose row it changes; empty for a summary. */
  animal: string
  /** The animal is no longer in the herd. */
  leaves?: boolean
}

function* writes({ AnimalsList, HistoricList, PreviousHistoricAnimals, Culture }: Payload, { saveDate, now }: AnimalsMerge): Generator<Write> {
  for (const { ID } of PreviousHistoricAnimals ?? [])
    yield { sql: 'DELETE FROM Animals WHERE UPPER(ID) = ? AND Historic = 0', params: [ID.toUpperCase()], animal: ID.toUpperCase(), leaves: true }
  for (const entry of HistoricList) for (const animal of entry.Animals) yield row(entry, animal, 1, Culture, saveDate)
  for (const entry of AnimalsList) {
    if (entry.Animals.length)
      yield { ...AnimalSummaries.insertion([entry.ClientID.toUpperCase(), entry.HoldingID.toUpperCase(), JSON.stringify(entry.Summary), now]), animal: '' }
    for (const animal of entry.Animals) yield row(entry, animal, 0, Culture, saveDate)
  }
}

const decoder = new TextDecoder()
const insertion = `INSERT OR REPLACE INTO Animals (${Animals.columns.join(', ')}) VALUES (${
  Animals.columns.map((column) => (column === 'Data' ? 'CAST(? AS TEXT)' : '?')).join(', ')
})`

/** The columns that repeat fields of the record. */
const copies = ['AnimalID', 'ManagementID', 'DOB', 'BreedCode', 'Status', 'Johnes'] as const

function row({ ClientID, HoldingID }: Entry, data: Uint8Array, historic: 0 | 1, culture: string, saveDate: DublinTime): Write {
  const record = JSON.parse(decoder.decode(data)) as AnimalRecord
  const animal = record.ID.toUpperCase()
  return {
    sql: insertion,
    params: [
      ClientID.toUpperCase(),
      HoldingID.toUpperCase(),
      animal,
      data,
      historic,
      record.DateModified,
      ...copies.map((field) => record[field] ?? ''),
      culture,
      saveDate,
    ],
    animal,
  }
}

/** For an animal whose record was changed in its row. */
export const animalColumns = (id: string): Statement => ({
  sql: `UPDATE Animals SET ${copies.map((field) => `${field} = COALESCE(Data ->> '${field}', '')`).join(', ')} WHERE UPPER(ID) = UPPER(?)`,
  params: [id],
})

/** The management groups that came with the animals. One that was changed here and not sent yet stays. */
function mergeGroups(database: TaskDatabase, entries: readonly Entry[], user: string): void {
  const waiting = waitingIn(database, 'Sync_Management_Groups')
  for (const { Criteria } of entries.flatMap((entry) => (entry.Groups ?? []).toReversed())) {
    const group = JSON.parse(Criteria) as GroupRecord
    const id = group.id.toUpperCase()
    if (waiting.has(id) && group.Historic) continue
    const { sql, params } = group.Historic
      ? leaving(id, user)
      : Management_Groups.insertion([group.UserID.toUpperCase(), id, Criteria, group.DateModified, user])
    database.run(sql, params)
    if (waiting.has(id)) { for (const own of applyQueued(Management_Groups, Sync_Management_Groups, id)) database.run(own.sql, own.params) }
  }
}

/** What a colleague keeps to themselves is gone for everybody else, and stays for them. */
const leaving = (id: string, user: string): Statement => ({
  sql: "DELETE FROM Management_Groups WHERE UPPER(ID) = ? AND (Maker IS NULL OR Maker = ? OR Data ->> 'Visible')",
  params: [id, user],
})

const marks = (list: readonly unknown[]): string => list.map(() => '?').join(', ')

function removeUnseen(database: TaskDatabase, { clients, saveDate }: AnimalsMerge): number {
  database.run(
    `DELETE FROM Animals WHERE UPPER(ClientID) IN (${
      marks(clients)
    }) AND Historic = 0 AND SaveDate IS NOT ? AND UPPER(ID) NOT IN (SELECT UPPER(ID) FROM Modified_Animals)`,
    [...clients, saveDate],
  )
  return database.query<{ count: number }>('SELECT changes() AS count')[0]!.count
}

/** Changes these two fields alone: the client may have been edited since anybody read it. */
function countAnimals(database: TaskDatabase, { AnimalsList, HistoricList, Culture }: Payload, { clients, now }: AnimalsMerge): MergedAnimals['counts'] {
  const all = [...new Set([...clients, ...[...AnimalsList, ...HistoricList].map((entry) => entry.ClientID.toUpperCase())])]
  return all.map((ClientID) => {
    const [live] = database.query<{ count: number }>('SELECT COUNT(*) AS count FROM Animals WHERE UPPER(ClientID) = ? AND Historic = 0 AND Culture = ?', [
      ClientID,
      Culture,
    ])
    const Count = live!.count
    database.run("UPDATE Clients SET Animals = ?1, Data = json_set(Data, '$.Animals', ?1, '$.LastGetAnimals', ?2) WHERE UPPER(ID) = ?3", [Count, now, ClientID])
    return { ClientID, Animals: Count }
  })
}
