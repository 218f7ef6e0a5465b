import { computed, shallowReactive, watch } from 'vue'
import { localText, readDate, type WallTime } from '@/core/dates'
import { entryState } from '@/core/entryState'
import { emptyGuid, upper } from '@/core/ids'
import { whileSaving } from '@/core/progress'
import { libraryCulture, res } from '@/core/texts'
import { pause } from '@/core/values'
import type { AnimalRecord, HerdSummary } from '@/data/contract/animals'
import { read, type Value } from '@/data/store'
import { Animals, type Row } from '@/data/tables'
import { animalsBeside, animalsLookup, digits, emptyLookup, inOrder, keepBeside, updateLookup } from './animals'
import { clientOfTask } from './current'

/** Whose animals the lookup holds. */
export const lookupOwner = { clientID: '', holdingIDs: [] as readonly string[] }

/** What may still bring the first animals of this herd: the device, or a download. */
const expected = shallowReactive(new Set<Promise<unknown>>())

/** An empty list alone doesn't tell a herd that is still on its way from a client without animals. */
export const lookupState = computed(() => (animalsLookup.value.length ? 'ready' : expected.size ? 'loading' : 'empty'))

/** Resolves once the open client's animals are known, or known to be none. */
export async function lookupLoaded(): Promise<void> {
  while (lookupState.value === 'loading') await new Promise((changed) => void watch(lookupState, changed, { once: true, flush: 'sync' }))
}

/** The lookup counts as loading until this has ended, unless it holds animals or has turned to another client by then. */
export function expectAnimals(clientID: string, coming: Promise<unknown>): void {
  if (upper(clientID) !== lookupOwner.clientID) return
  expected.add(coming)
  const end = (): void => void expected.delete(coming)
  coming.then(end, end)
}

const marks = (list: readonly unknown[]): string => list.map(() => '?').join(', ')

interface Condition {
  sql: string
  params: Value[]
}

function ofHerd(clientID: string, holdingIDs: readonly string[]): Condition {
  const client = { sql: 'UPPER(ClientID) = ?', params: [upper(clientID)] }
  if (!holdingIDs.length) return client
  return { sql: `${client.sql} AND UPPER(HoldingID) IN (${marks(holdingIDs)})`, params: [...client.params, ...holdingIDs.map(upper)] }
}

/** A few hundred animals are read in the time in which nobody notices a pause. */
const portion = 250

export async function readRecords(where: Condition): Promise<AnimalRecord[]> {
  const records: AnimalRecord[] = []
  let last = Number.MAX_SAFE_INTEGER
  for (;;) {
    const found = await readPortion(where, last).catch((failure: unknown) => {
      if (failure instanceof SyntaxError) return readPortion(where, last, false)
      throw failure
    })
    for (const { record } of found) records.push(record)
    if (found.length < portion) return records
    last = found.at(-1)!.row
    await pause()
  }
}

async function readPortion({ sql, params }: Condition, before: number, isLong = true): Promise<{ row: number; record: AnimalRecord }[]> {
  const rows = await read<{ row: number; Data: string }>(
    `SELECT rowid AS row, Data FROM Animals WHERE ${sql} AND Historic = 0 AND rowid < ? ORDER BY rowid DESC LIMIT ${portion}`,
    [...params, before],
    isLong,
  )
  return rows.map(({ row, Data }) => ({ row, record: JSON.parse(Data) as AnimalRecord }))
}

/** The animal on screen and those that the visit has recorded, as far as they aren't among the live ones of its farms. */
async function readBeside(isLive: (id: string) => boolean): Promise<AnimalRecord[]> {
  const wanted = [entryState.currentAnimalUID, ...animalsBeside(), ...clientOfTask.recorded()].map(upper)
  const ids = [...new Set(wanted)].filter((id) => id && id !== emptyGuid() && !isLive(id))
  if (!ids.length) return []
  const rows = await read<{ Data: string }>(`SELECT Data FROM Animals WHERE UPPER(ClientID) = ? AND ID IN (${marks(ids)})`, [lookupOwner.clientID, ...ids])
  return rows.map(({ Data }) => JSON.parse(Data) as AnimalRecord)
}

let loads = 0
let loading: Promise<void> = Promise.resolve()

/** Makes a client's live animals the lookup, of all holdings or of some. When two are asked for, the later one stays. */
export function loadLookup(clientID: string, holdingIDs: readonly string[] = []): Promise<void> {
  closeLookup()
  Object.assign(lookupOwner, { clientID: upper(clientID), holdingIDs })
  const load = loads
  loading = fill()
  expectAnimals(clientID, loading)
  return loading

  async function fill(): Promise<void> {
    try {
      const records = await whileSaving(res.GettingAnimals, readRecords(ofHerd(clientID, holdingIDs)))
      if (load !== loads) return
      const live = new Set(records.map(({ ID }) => upper(ID)))
      const others = await readBeside((id) => live.has(id))
      if (load !== loads) return
      keepBeside(others)
      updateLookup(records)
    } catch (failure) {
      // Half a herd would pass for the whole one.
      if (load === loads) closeLookup()
      throw failure
    }
  }
}

/** No client is open any more. */
export function closeLookup(): void {
  loads++
  otherFarms = null
  expected.clear()
  emptyLookup()
  Object.assign(lookupOwner, { clientID: '', holdingIDs: [] })
}

/** Brings the lookup up to date after a download: reads only the rows that it wrote. */
export async function refreshLookup(saveDate: string): Promise<void> {
  const load = loads
  await loading.catch(() => {})
  const herd = ofHerd(lookupOwner.clientID, lookupOwner.holdingIDs)
  const records = await readRecords({ sql: `${herd.sql} AND SaveDate = ?`, params: [...herd.params, saveDate] })
  const live = new Set((await read<{ ID: string }>(`SELECT UPPER(ID) AS ID FROM Animals WHERE ${herd.sql} AND Historic = 0`, herd.params)).map(({ ID }) => ID))
  const others = await readBeside((id) => live.has(id))
  if (load !== loads) return
  keepBeside(others)
  updateLookup(records, (id) => !live.has(id))
  otherFarms = null
}

let otherFarms: Promise<readonly AnimalRow[]> | null = null

/** The live animals of the client's farms that the lookup leaves out, read once. */
export function readOtherFarms(): Promise<readonly AnimalRow[]> {
  const { clientID, holdingIDs } = lookupOwner
  if (!holdingIDs.length) return Promise.resolve([])
  const own = new Set(holdingIDs.map(upper))
  const isElsewhere = ({ Status, HoldingID }: AnimalRow): boolean => Status === 'Live' && !own.has(upper(String(HoldingID)))
  return (otherFarms ??= readHerd(clientID).then((rows) => rows.filter(isElsewhere)).catch((failure: unknown) => {
    otherFarms = null
    throw failure
  }))
}

/** Who wears an electronic tag on them. It stands in the record alone. */
export async function findTagElsewhere(tag: string): Promise<AnimalRecord | null> {
  const { clientID, holdingIDs } = lookupOwner
  if (!holdingIDs.length) return null
  const rows = await read<{ ID: string; tag: string | null }>(
    "SELECT ID, JSON_EXTRACT(Data, '$.RFID') AS tag FROM Animals WHERE UPPER(ClientID) = ? AND Historic = 0",
    [upper(clientID)],
  )
  const wearer = rows.find((row) => row.tag && digits(row.tag) === digits(tag))
  return wearer ? _getAnimalFromDB(wearer.ID) : null
}

export async function _getAnimalFromDB(id: string | null): Promise<AnimalRecord | null> {
  const row = await Animals.find([id])
  return row && (JSON.parse(row.Data) as AnimalRecord)
}

/** The client's animals on this device, live and historic. */
export async function _getClientAnimalCount(clientID: string): Promise<number> {
  const [row] = await read<{ count: number }>('SELECT COUNT(*) AS count FROM Animals WHERE UPPER(ClientID) = ?', [upper(clientID)])
  return row?.count ?? 0
}

/** Live animals by client, in the language of the libraries. */
export async function getClientsLiveAnimalCount(clientIDs: readonly string[]): Promise<Map<string, number>> {
  const rows = await read<{ ID: string; count: number }>(
    `SELECT UPPER(ClientID) AS ID, COUNT(*) AS count FROM Animals WHERE UPPER(ClientID) IN (${
      marks(clientIDs)
    }) AND Historic = 0 AND Culture = ? GROUP BY UPPER(ClientID)`,
    [...clientIDs.map(upper), libraryCulture()],
  )
  return new Map(rows.map(({ ID, count }) => [ID, count]))
}

/** An update of the app stamps every row with this day to have all animals fetched anew. */
const fetchAnew = '2010-01-01'

/** When the practice last changed one of the client's animals; null when all have to be fetched. */
export async function getAnimalsLastModifiedDate(clientID: string): Promise<WallTime | null> {
  const [row] = await read<{ last: string | null }>('SELECT MAX(DateModified) AS last FROM Animals WHERE UPPER(ClientID) = ? AND Culture = ?', [
    upper(clientID),
    libraryCulture(),
  ])
  const last = readDate(row?.last)
  return last && last.format('YYYY-MM-DD') !== fetchAnew ? localText(last) : null
}

type AnimalColumn = 'ClientID' | 'HoldingID' | 'ID' | 'DateModified' | 'AnimalID' | 'ManagementID' | 'DOB' | 'BreedCode' | 'Status' | 'Johnes'

/** A line of the animals screen: the row's columns, without the record. */
export type AnimalRow = Pick<Row<(typeof Animals)['columns']>, AnimalColumn>

/** All animals of a client, live and historic, in the order of their IDs. A search then needs no database. */
export async function readHerd(clientID: string): Promise<AnimalRow[]> {
  const rows = await read<AnimalRow>(
    'SELECT ClientID, HoldingID, ID, DateModified, AnimalID, ManagementID, DOB, BreedCode, Status, Johnes FROM Animals WHERE UPPER(ClientID) = ?',
    [upper(clientID)],
  )
  return inOrder(rows)
}

/** The practice's figures on the client's herd, of the first holding that has any. */
export async function _getAnimalSummary(clientID: string): Promise<HerdSummary | null> {
  const [row] = await read<{ Data: string }>('SELECT Data FROM AnimalSummaries WHERE UPPER(ClientID) = ? ORDER BY rowid LIMIT 1', [upper(clientID)])
  return row ? (JSON.parse(row.Data) as HerdSummary | null) : null
}
