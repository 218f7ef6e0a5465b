import { localText } from '@/core/dates'
import { changedParts, type Edits } from '@/core/edits'
import { tryAddBreadcrumb } from '@/core/errors'
import { upper } from '@/core/ids'
import { load } from '@/core/model'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { clientColumns, fullName, renameOnVisits } from '@/data/clientRow'
import { clientsChanged, countClients } from '@/data/clients'
import type { ClientRecord, ClientsPayload, HerdData } from '@/data/contract/clients'
import type { FarmEventRecord } from '@/data/contract/tasks'
import { download, fetchKind, registerIncoming, registerLoader, registerOutgoing } from '@/data/exchange'
import { withWaiting } from '@/data/farmEvents'
import { editRecord, editsAccepted } from '@/data/fields'
import { drain, waitingRows, type Selection } from '@/data/outbox'
import { post, postInParts, type InParts } from '@/data/server'
import { Batch, read, work, write, type Statement } from '@/data/store'
import { Animals, Clients, type Row } from '@/data/tables'
import { animalsMark } from '@/data/worker/animals'
import { viewModel } from '../user/TaskManager'
import { Client } from './Client'
import { clientOfTask, currentClient, TamselClient } from './current'
import { Holding } from './Holding'
import { openPasswords, sealPasswords } from './secrets'

// ---------------------------------------------------------------- one client

interface Opened {
  Data: string
  Figures: string | null
  /** Farm events that the practice doesn't have yet. */
  Events: string
}

/** One record for each client, for as long as anybody holds it: what is corrected on one screen holds on all of them. */
const held = new Map<string, WeakRef<Client>>()

/** The client's record, if anybody holds it. */
export const heldClient = (id: string): Client | undefined => held.get(upper(id))?.deref()

/** A practice may leave out lists that are empty. */
export const noFigures = (): HerdData => ({
  ...{ LatestSCC: [], SCCRanges: [], Chronics: [], Pathogens: [], MastitisCasesPer100CowsLastYear: 0 },
  Tubes: { LactatingTubes: 0, DryCowTubes: 0, TeatSealant: 0 },
})

async function openClient(condition: string, params: string[]): Promise<Client | null> {
  const version = clientsChanged.value
  const [row] = await read<Opened>(
    `SELECT Clients.Data, ClientData.Data AS Figures,
      (SELECT json_group_array(json(FarmEvents.Data)) FROM FarmEvents WHERE UPPER(FarmEvents.Data ->> 'ClientID') = UPPER(Clients.ID)) AS Events
      FROM Clients LEFT JOIN ClientData ON UPPER(ClientData.ClientID) = UPPER(Clients.ID) WHERE ${condition} ORDER BY Clients.rowid DESC, ClientData.rowid LIMIT 1`,
    params,
  )
  if (!row) return null
  const stored = new Client(await openPasswords(JSON.parse(row.Data) as ClientRecord))
  if (row.Figures) stored.Data = load(noFigures(), JSON.parse(row.Figures) as HerdData)
  stored.Events = withWaiting(stored.Events, JSON.parse(row.Events) as FarmEventRecord[])
  // Something was saved in between: what was read is old.
  if (version !== clientsChanged.value) return openClient(condition, params)
  const known = heldClient(stored.ID)
  // In place: dialogs over the client keep what is being typed.
  if (known) return Object.assign(known, stored)
  held.set(upper(stored.ID), new WeakRef(stored))
  return stored
}

/** The client with the practice's figures on its herd; null when the device doesn't have it. */
export const _getClient = (id: string): Promise<Client | null> => openClient('UPPER(Clients.ID) = ?', [upper(id)])

export const _getClientViaHoldings = (holdingID: string): Promise<Client | null> => openClient('instr(UPPER(HoldingIDs), ?)', [upper(holdingID)])

type Fields = { -readonly [Field in keyof ClientRecord]?: Client[Field & keyof Client] }

/** Writes what has changed. The record takes it over once it is on disk. */
export async function saveClient(client: Client, changes: Fields): Promise<void> {
  const batch = new Batch()
  const finish = await changeClient(client, changes, batch)
  if (!batch.size) return
  await write(batch.take())
  if (!(await Clients.find([client.ID]))) throw new Error(`Client ${client.ID} has left the practice`)
  finish()
}

/**
 * Adds what has changed to a batch, which marks the client: the practice gets it as soon as the connection allows. Gives what
 * brings the record up to date once that is on disk.
 */
export async function changeClient(client: Client, changes: Fields, batch: Batch): Promise<() => void> {
  const before = Object.fromEntries(Object.keys(changes).map((field) => [field, client[field as keyof Client]]))
  const parts = changedParts(plain(before), plain(changes))
  if (!parts.length) return () => {}
  const columns: Partial<ReturnType<typeof clientColumns>> = clientColumns({ ...client, ...changes })
  // A download may have counted them anew since the record was read.
  delete columns.Animals
  const stamp = localText()
  const name = fullName({ ...client, ...changes })
  batch.add(editRecord(Clients, client.ID, await sealPasswords(changes as Partial<ClientRecord>), parts, columns, stamp))
  if (name !== client.FullName) batch.add(renameOnVisits(client.ID, client.FullName, name))
  return () => {
    Object.assign(client, changes, { DateModified: stamp, Dirty: true })
    clientsChanged.value++
    tryAddBreadcrumb('Update Client', client.FullName)
    void drain(changedClients)
  }
}

/**
 * Remembers bulls with the client's first holding: the next service offers them. The practice takes no bulls, so that the
 * client needn't go up for them. The record has them once what this gives was called.
 */
export function addBulls(client: Client, names: readonly string[], batch: Batch): () => void {
  for (const name of names)
    batch.add({ sql: "UPDATE Clients SET Data = json_insert(Data, '$.Holdings[0].Bulls[#]', ?) WHERE UPPER(ID) = ?", params: [name, upper(client.ID)] })
  return () => {
    client.Holdings[0]?.Bulls.push(...names)
    clientsChanged.value++
  }
}

export const updateFavourite = (client: Client): Promise<void> => saveClient(client, { Favourite: !client.Favourite })

/**
 * Frees the device of the client's animals, and forgets that it had them: before a visit they come again. Corrections on their
 * way to the practice stay.
 */
export async function deleteAnimals(client: Client): Promise<void> {
  await write([
    Animals.deletion(['ClientID'], [client.ID]),
    { sql: 'DELETE FROM GlobalInfo WHERE ID LIKE ?', params: [animalsMark(client.ID, '%')] },
    { sql: "UPDATE Clients SET Data = json_set(Data, '$.LastGetAnimals', NULL) WHERE UPPER(ID) = ?", params: [upper(client.ID)] },
  ], res.Deleting)
  client.LastGetAnimals = null
  clientsChanged.value++
}

// ---------------------------------------------------------------- exchange

/** A vet sends what was changed on the device, a farmer only their own client: others may use the same device. */
const changed = (): Selection => ({
  sql: "PracticeID = ? AND Dirty = 'true' AND (? = 1 OR UPPER(Data ->> 'UserID') = ?)",
  params: [session.currentPractice, Number(session.isBrisvo), session.currentUser],
})

/** Clients that were changed here, one for each request. */
export const changedClients = registerOutgoing<Row<(typeof Clients)['columns']>>({
  operation: 'SyncClients',
  permission: 'SyncClients',
  text: 'SyncClients',
  turn: 'clients',
  news: () => fetchKind(clientsDownload),
  ...waitingRows(Clients, changed),
  async send([row]) {
    const stored = await openPasswords(JSON.parse(row!.Data) as ClientRecord)
    const client = { ...new Client(stored).sent(), ResetPassword: !!stored.ResetPassword }
    await post('SyncClients', { clients: { Clients: [client] }, edits: { [client.ID]: JSON.parse(String(row!.Edited)) as Edits }, userID: session.currentUser })
  },
  async accepted([row]) {
    await write([...editsAccepted(Clients, row!), withoutPasswords(row!)], '')
    await clientsWereStored()
  },
  name: ({ FullName }) => String(FullName),
  everybodys: () =>
    read(
      `SELECT *, coalesce(CASE WHEN ?2 = 0 THEN UPPER(Data ->> 'UserID') WHEN PracticeID <> ?1 THEN (SELECT UPPER(ID) FROM TaskManagers WHERE UPPER(Data ->> 'PracticeID') = PracticeID) END, '') AS Owner
      FROM Clients WHERE Dirty = 'true' ORDER BY rowid`,
      [session.currentPractice, Number(session.isBrisvo)],
    ),
  // The practice adds what it knows, and may have refused a user name.
  finished: async () => void (await download(clientsDownload)),
})

/** The practice has the passwords now, or the wish for a new one. Sent once more with some later correction, they would undo newer ones. */
function withoutPasswords({ ID, Data }: Row<(typeof Clients)['columns']>): Statement {
  const holdings = (JSON.parse(Data) as ClientRecord).Holdings ?? []
  const passwords = [
    '$.Password',
    '$.ConfirmedPassword',
    ...holdings.flatMap((_, index) => [`$.Holdings[${index}].CTS_Password`, `$.Holdings[${index}].CTS_ConfirmedPassword`]),
  ]
  return {
    sql: `UPDATE Clients SET Data = json_replace(Data, '$.ResetPassword', json('false')${", ?, ''".repeat(passwords.length)}) WHERE ID = ? AND Edited = '{}'`,
    params: [...passwords, ID],
  }
}

export const clientsDownload = registerIncoming<InParts<ClientsPayload, 'Clients'>>({
  operation: 'GetClients',
  permission: 'GetClients',
  text: 'UpdatingClients',
  turn: 'clients',
  date: 'LastGetClientsDate',
  fetch: (since) => postInParts('GetClients', { since }, ['Clients']),
  fromLogin: ({ MyClients }) => MyClients,
  async store({ Clients: list, DeletedClients: left }, since) {
    // A farmer's list is never complete: others may use the same device.
    await work('mergeClients', list, { practice: session.currentPractice, left: left ?? [], isComplete: session.isBrisvo && !since }, blank())
    await clientsWereStored()
  },
})

const blank = (): ClientRecord => plain(Object.assign(new Client(), { Holdings: [new Holding()] })) as unknown as ClientRecord
const plain = <T>(record: T): T => JSON.parse(JSON.stringify(record)) as T

/** Brings the menu's count, the lists and the open client up to date. */
async function clientsWereStored(): Promise<void> {
  if (session.isBrisvo) viewModel.Clients = await countClients()
  else await loadTamselClient()
  await refreshOpenClient()
  clientsChanged.value++
}

/** Reads the clients on screen anew: that of the open visit, and the one to whom the vet has turned meanwhile. */
export async function refreshOpenClient(): Promise<void> {
  const open = currentClient.value
  for (const client of new Set([open, clientOfTask.client()])) {
    if (client && !(await _getClient(client.ID)) && client === currentClient.value) currentClient.value = null
  }
}

/** The farm edition's own client is the one that belongs to the farmer's account. */
async function loadTamselClient(): Promise<void> {
  const stored = await openClient("Clients.PracticeID = ? AND UPPER(Clients.Data ->> 'UserID') = ?", [session.currentPractice, session.currentUser])
  TamselClient.value = stored
  viewModel.TamselAnimals = stored?.Animals ?? 0
}

registerLoader(clientsWereStored)
