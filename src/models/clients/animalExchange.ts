import { shallowRef } from 'vue'
import { dayjs, localText, startOfToday, toServerString, utcText, type UtcTime } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { ErrorToString, tryAddBreadcrumb } from '@/core/errors'
import { upper } from '@/core/ids'
import { fullScreenProgress, whileSaving } from '@/core/progress'
import { session } from '@/core/session'
import { libraryCulture, res } from '@/core/texts'
import { clientsChanged } from '@/data/clients'
import type { AnimalRecord } from '@/data/contract/animals'
import { registerIncoming, registerOutgoing } from '@/data/exchange'
import { editsAccepted } from '@/data/fields'
import { allRows, inTurn, ownRows, rowsOfAll, waitingRows } from '@/data/outbox'
import { commsErrorHandler, post, postForBytes } from '@/data/server'
import { read, work, write } from '@/data/store'
import { GlobalInfo, Modified_Animals, type Row } from '@/data/tables'
import { permissions } from '@/data/user/permissions'
import { settings } from '@/data/user/settings'
import { animalsMark, groupsMark, type MergedAnimals } from '@/data/worker/animals'
import { ANIMALLOAD } from '@/static/clients'
import type { OneOf } from '@/static/options'
import { expectAnimals, getAnimalsLastModifiedDate, loadLookup, lookupOwner, refreshLookup } from './animalStore'
import { Client_Animal } from './Client_Animal'
import { getCurrentClient, TamselClient } from './current'
import { animalName } from './names'
// It also has the log-in bring the clients before the animals, whose number goes into the client's row.
import { heldClient } from './store'

type AnimalLoad = OneOf<typeof ANIMALLOAD>

/** What the last download changed. Screens that show animals read them anew. */
export const mergedAnimals = shallowRef<MergedAnimals>({ changed: 0, counts: [] })

interface Herds {
  /** The practice's answer as it came. */
  source: ArrayBuffer
  clients: readonly string[]
  full: boolean
  /** For whom it was asked. */
  user: string
  /** Of the log-in's answer. */
  isPart?: boolean
}

/** Stores the practice's animals and brings everything on screen up to date. */
async function storeHerds({ source, ...asked }: Herds): Promise<void> {
  const saveDate = toServerString(new Date())
  const now = localText()
  const merged = await work('mergeAnimals', source, { ...asked, saveDate, now }).catch((failure: unknown) => {
    tryAddBreadcrumb('AnimalSyncError - updateDatabase', ErrorToString(failure))
    throw failure
  })
  for (const { ClientID, Animals } of merged.counts) {
    Object.assign(heldClient(ClientID) ?? {}, { Animals, LastGetAnimals: now })
  }
  if (merged.changed && merged.counts.some(({ ClientID }) => ClientID === lookupOwner.clientID)) await refreshLookup(saveDate)
  mergedAnimals.value = merged
  clientsChanged.value++
}

/** The practice's time of the client's last download; null when the whole herd has to come. */
async function lastDownload(clientID: string): Promise<UtcTime | null> {
  if (!(await getAnimalsLastModifiedDate(clientID))) return null
  const row = await GlobalInfo.find([animalsMark(clientID, libraryCulture())])
  return (row?.Value as UtcTime | undefined) ?? null
}

async function fetchHerd(clientID: string, anew = false): Promise<Herds> {
  const since = anew ? null : await lastDownload(clientID)
  const clients = [upper(clientID)]
  const user = session.currentUser
  const allGroups = (await GlobalInfo.find([groupsMark(clientID)]))?.Value !== user
  // Always all holdings: what a full download lacks is removed.
  const source = await postForBytes('GetAnimals', { clients, since, full: !since, allGroups, culture: libraryCulture() })
  return { source, clients, full: !since, user }
}

/** Fetches and stores what is new of a herd. */
export const updateHerd = async (clientID: string, anew = false): Promise<void> => storeHerds(await fetchHerd(clientID, anew))

/** Has the practice look into the national cattle register first. Without it, the herd comes as the practice knows it. */
async function askRegister(clientID: string): Promise<void> {
  if (!permissions?.getPermission('SyncBCMS', permissions.SyncBCMS)) return
  await post('SyncBCMS', { clients: [upper(clientID)] }).catch((failure: unknown) => commsErrorHandler(failure))
}

const turn = 'animals'
const waiting = new Map<string, Promise<boolean>>()

/** Downloads wait for each other, and a second wish for the same herd joins the first as long as that hasn't begun. True once it is stored. */
function enqueue(clientID: string, anew: boolean, quiet: boolean, byHand = false): Promise<boolean> {
  const key = `${upper(clientID)} ${anew} ${byHand}`
  const result = waiting.get(key) ?? begin()
  expectAnimals(clientID, result)
  return result

  function begin(): Promise<boolean> {
    const download = inTurn(turn, run)
    waiting.set(key, download)
    return download
  }

  async function run(): Promise<boolean> {
    waiting.delete(key)
    if (!permissions?.getPermission('GetAnimals', permissions.GetAnimals, byHand)) return false
    try {
      if (byHand) await askRegister(clientID)
      await whileSaving(quiet ? '' : res.GettingAnimals, updateHerd(clientID, anew))
      return true
    } catch (failure) {
      commsErrorHandler(failure, byHand)
      return false
    }
  }
}

async function behindSpinner<T>(download: Promise<T>): Promise<T> {
  fullScreenProgress(true, 'animals')
  try {
    return await download
  } finally {
    fullScreenProgress(false, 'animals')
  }
}

/** Fetches clients' animals, one client after the other. A wish resolves when they are stored and on screen: true, or false when that failed. */
export const GetAnimalsForClientsQueue = {
  add: (clientID: string, mode: AnimalLoad = ANIMALLOAD.UPDATE): Promise<boolean> => GetAnimalsForClientsQueue.addWithSyncDate(clientID, '', mode),

  /** Without a date, the whole herd comes anew. */
  addWithSyncDate(clientID: string, date: string | null, mode: AnimalLoad): Promise<boolean> {
    const download = enqueue(clientID, date === null, mode === ANIMALLOAD.NONE)
    return mode === ANIMALLOAD.AFTER_WITH_SPINNER ? behindSpinner(download) : download
  },

  /** The user wants it now, and is told why it fails. */
  addByHand: (clientID: string): Promise<boolean> => enqueue(clientID, false, false, true),
}

/** Makes a client's animals the lookup, then asks the practice for news of them unless that is to be left out. */
export async function _getAnimals(clientID: string, holdingIDs: readonly string[] = [], skipDownload = false): Promise<boolean> {
  await loadLookup(clientID, holdingIDs)
  return skipDownload || GetAnimalsForClientsQueue.add(clientID)
}

/** Opens a client's animals. Waits for the practice only when the device has none of them, or when forced. */
export async function getAnimalsAndWaitIfFullLoad(clientID: string, holdingIDs: readonly string[] = [], force = false): Promise<void> {
  const date = await getAnimalsLastModifiedDate(clientID)
  if (date && !force) return void _getAnimals(clientID, holdingIDs).catch(() => {})
  // The lookup knows whose herd it waits for, and the download fills it.
  await loadLookup(clientID, holdingIDs)
  await GetAnimalsForClientsQueue.addWithSyncDate(clientID, date, ANIMALLOAD.AFTER_WITH_SPINNER)
}

/** Makes sure that a farmer's own animals are at hand; a vet's come with the client. */
export async function ensureTamselHasAnimals(force = false): Promise<void> {
  const client = TamselClient.value
  if (session.isBrisvo || !client || (lookupOwner.clientID === upper(client.ID) && !force)) return
  await getAnimalsAndWaitIfFullLoad(client.ID, [], force)
}

/** The clients of today's visits and of those in the coming days, and the one on screen; a farmer's own herd. */
export async function clientsOfVisits(): Promise<string[]> {
  const client = getCurrentClient()
  const tasks = await read<{ ID: string }>(
    `SELECT ClientID AS ID FROM Tasks WHERE TaskManagerID = ?1 AND ((Scheduled >= ?2 AND Scheduled < ?3) OR (Due >= ?2 AND Due < ?3)) AND coalesce(SyncDate, '') = '' AND ClientID <> ''
      GROUP BY ClientID ORDER BY min(coalesce(Due, Scheduled))`,
    [session.currentUser, startOfToday(), localText(dayjs().add(Math.max(settings.AnimalTasksExpiration, 1), 'day'))],
  )
  const ids = session.isBrisvo ? tasks.map(({ ID }) => ID) : []
  return [...new Set(client ? [upper(client.ID), ...ids] : ids)]
}

/** The animals that will be needed next. The log-in brings them, later they are kept up to date. */
export const todaysAnimals = registerIncoming<{ herds: Herds[] }>({
  operation: 'GetTodaysAnimals',
  permission: 'GetAnimals',
  text: 'GettingAnimals',
  date: 'LastGetAnimalsDate',
  isOwnTime: true,
  async fetch(since) {
    const time = utcText()
    // Each is stored before the next is asked for: somebody may wait for a herd, or for a correction to leave.
    for (const client of await clientsOfVisits()) await inTurn(turn, () => updateHerd(client, !since))
    return { practice: 1, time, herds: [] }
  },
  fromLogin: ({ MyAnimals }) => ({ herds: [{ source: MyAnimals, clients: [], full: false, user: session.currentUser, isPart: true }] }),
  async store({ herds }) {
    for (const herd of herds) await storeHerds(herd)
  },
})

/** For visits to clients whose animals the device has never had: later it may be out of reach. */
export const fetchMissingHerds = (): Promise<void> => inTurn('missing herds', async () => {
  if (!session.isBrisvo) return
  for (const client of await clientsOfVisits()) {
    const isHere = (await getAnimalsLastModifiedDate(client)) ?? (await GlobalInfo.find([animalsMark(client, libraryCulture())]))
    // One at a time: somebody may open another client's visit meanwhile.
    if (!isHere && !(await GetAnimalsForClientsQueue.add(client, ANIMALLOAD.NONE))) return
  }
})

type Correction = Row<(typeof Modified_Animals)['columns']>

/** A vet sends what colleagues have left behind on the device too; a farmer may change only their own herd. */
const corrected = waitingRows(Modified_Animals, (table) => (session.isBrisvo ? allRows() : ownRows(table)))

/** Corrected animals, one for each request. */
export const modifiedAnimals = registerOutgoing<Correction>({
  operation: 'AutoSyncAnimal',
  permission: 'SyncAnimals',
  text: 'SyncingAnimal',
  turn,
  async news() {
    for (const client of await clientsOfCorrections()) await updateHerd(client)
  },
  ...corrected,
  async send([row]) {
    const animal = JSON.parse(new Client_Animal(JSON.parse(row!.Data) as AnimalRecord)._JSONify()) as AnimalRecord
    tryAddBreadcrumb('AutoSyncAnimal', animal.AnimalID)
    await post('AutoSyncAnimal', { animal, edits: { [animal.ID]: JSON.parse(String(row!.Edited)) as Edits }, userID: session.currentUser })
  },
  accepted: ([row]) => write(editsAccepted(Modified_Animals, row!), ''),
  name({ Data }) {
    return animalName(JSON.parse(Data) as AnimalRecord)
  },
  // The practice tells only what has changed there: its own copy comes with the whole herd.
  async givenUp({ ID }) {
    const [animal] = await read<{ ClientID: string }>('SELECT ClientID FROM Animals WHERE UPPER(ID) = UPPER(?)', [ID])
    if (!animal) return
    await write([{ sql: 'DELETE FROM GlobalInfo WHERE ID LIKE ?', params: [animalsMark(animal.ClientID, '%')] }])
    void GetAnimalsForClientsQueue.add(animal.ClientID, ANIMALLOAD.NONE)
  },
  everybodys: () => rowsOfAll(Modified_Animals, session.isBrisvo),
})

/** Whose herds hold the corrected animals. A herd that the device was freed of doesn't come back for them. */
async function clientsOfCorrections(): Promise<string[]> {
  const rows = await read<{ ID: string }>(
    'SELECT DISTINCT UPPER(ClientID) AS ID FROM Animals WHERE UPPER(ID) IN (SELECT UPPER(ID) FROM Modified_Animals WHERE ? OR UserID = ?)',
    [Number(session.isBrisvo), session.currentUser],
  )
  return rows.map(({ ID }) => ID)
}
