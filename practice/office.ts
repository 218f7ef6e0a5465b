import type { ClientRecord } from '@/data/contract/clients'
import type { TaskRecord } from '@/data/contract/tasks'
import { localText } from '@/core/dates'
import { newGuid, sameId, upper } from '@/core/ids'
import type { Accounts, User } from './accounts'
import type { Demo } from './demo'
import { Refused, type Fields } from './http'
import { misfit, type Shape } from './shapes'
import type { Held, Store } from './store'

/** What every action works with. */
export interface Office {
  store: Store
  accounts: Accounts
  demo: Demo
  dataDir: string | undefined
}

/** The clients whose records the user may see and change: a farmer only themselves. */
export function clientsOf({ store }: Office, user: User): ClientRecord[] {
  const held = user.clientID ? [store.get('client', user.clientID)] : [...store.all('client')]
  return held.flatMap((client) => (client && !client.deleted ? [client.value] : []))
}

export function clientOfHolding(office: Office, user: User, holdingID: string): ClientRecord | undefined {
  const id = holdingID.toUpperCase()
  return clientsOf(office, user).find((client) => client.Holdings.some((holding) => holding.ID.toUpperCase() === id))
}

/** Whether another client has this holding. */
export const isAnothers = ({ store }: Office, clientID: string, holdingID: string): boolean =>
  [...store.all('client')].some(({ value }) => !sameId(value.ID, clientID) && value.Holdings.some((holding) => sameId(holding.ID, holdingID)))

/** All vets have the items of the practice's inbox, a farmer has their own. */
export const hasItem = (user: User, { owner }: Held<unknown>): boolean => owner === (user.clientID ? user.id : '')

export const forbid = (allowed: boolean): void => {
  if (!allowed) throw new Refused('forbidden', 'This record belongs to somebody else.')
}

/** Farmers record for their own client alone, on a visit as in its delivery note. */
export const forbidOthersClients = ({ clientID }: User, tasks: readonly TaskRecord[]): void =>
  forbid(!clientID || tasks.flatMap(({ ClientID, DeliveryNotes }) => [ClientID, DeliveryNotes?.ClientID]).every((id) => !id || sameId(String(id), clientID)))

// ---------------------------------------------------------------- tasks

/** The finished visits to a client, with what was recorded there. */
export const finishedVisits = ({ store, accounts }: Office, client: ClientRecord): Held<TaskRecord>[] =>
  [...store.all('task')].filter(({ value, owner, deleted }) => {
    if (deleted || !value.SyncDate || !value.DataEntries || !sameId(value.ClientID, client.ID)) return false
    const farmer = accounts.byID(owner)?.clientID
    return !farmer || sameId(farmer, client.ID)
  })

const firstOwnNumber = 1_000_000_000

/** Tasks that don't come from the demo are numbered far above it. */
export const nextNumber = (store: Store): number =>
  [...store.all('task')].reduce((highest, task) => Math.max(highest, Number(task.value.ID)), firstOwnNumber) + 1

/** By the device's own ID or by the practice's number. */
export function findTask(store: Store, id: number | string): Held<TaskRecord> | undefined {
  if (!/^\d+$/.test(String(id))) return store.get('task', String(id))
  return [...store.all('task')].find((task) => String(task.value.ID) === String(id))
}

/** A visit to the client as it stands in the user's calendar before anybody has been there. */
export const planVisit = (
  user: User,
  client: ClientRecord,
  fields: Partial<TaskRecord> & Pick<TaskRecord, 'ID' | 'Brisvo' | 'ScheduledStartDate'>,
): TaskRecord => ({
  UserID: user.id,
  ClientID: client.ID,
  ClientName: `${client.Forename} ${client.Surname}`,
  ClientAddress: client.Address.Line1,
  HoldingID: client.Holdings[0]?.ID ?? '',
  HoldingName: client.Holdings[0]?.Name ?? '',
  HoldingIDs: client.Holdings.slice(0, 1).map((holding) => holding.ID),
  Title: 'Visit',
  Type: 3,
  Notes: '',
  Location: client.Address.Line2,
  ActualStartDate: '',
  ActualFinishDate: '',
  DurationType: 2,
  DurationValue: 1,
  FlexabilityType: '',
  FlexabilityValue: '',
  CreatedByUserID: user.id,
  CreatedByUserName: user.fullName,
  Unscheduled: false,
  OverdueDateTime: null,
  IsReported: false,
  PrescriptionSent: false,
  Complete: false,
  DateTimeComplete: null,
  SyncDate: null,
  DateCreated: localText(),
  DateModified: localText(),
  ...fields,
})

export type Planner = ReturnType<typeof openPlanner>

export const userNamed = ({ accounts }: Office, username: string): User => accounts.byName(username) ?? fail(`Nobody is called ${username}.`)

/** What the office does with the calendars of its vets and farmers. A task goes by its number or its `Brisvo`. */
export function openPlanner(office: Office) {
  const { store } = office
  const update = (id: number | string, fields: Partial<TaskRecord>, deleted = false): Promise<void> => store.save(() => {
    const held = findTask(store, id)
    if (!held || held.deleted) return fail(`There is no task ${id}.`)
    const value = { ...held.value, ...fields, DateModified: localText() }
    return [{ kind: 'task', id: value.Brisvo, value, owner: upper(value.UserID), deleted }]
  })
  return {
    async create(username: string, clientID: string, fields: Partial<TaskRecord> = {}): Promise<TaskRecord> {
      const user = userNamed(office, username)
      const client = store.get('client', clientID)?.value ?? fail(`There is no client ${clientID}.`)
      const Brisvo = newGuid()
      await store.save(
        () => [{
          kind: 'task',
          id: Brisvo,
          value: planVisit(user, client, { ID: nextNumber(store), Brisvo, ScheduledStartDate: localText(), ...fields }),
          owner: user.id,
        }],
      )
      return store.get('task', Brisvo)!.value
    },
    change: (id: number | string, fields: Partial<TaskRecord>) => update(id, fields),
    reassign: (id: number | string, username: string) => update(id, { UserID: userNamed(office, username).id }),
    complete: (id: number | string) => update(id, { Complete: true, DateTimeComplete: localText(), SyncDate: localText() }),
    delete: (id: number | string) => update(id, {}, true),
  }
}

export function fail(message: string): never {
  throw new Error(message)
}

// ---------------------------------------------------------------- reading what devices send

type Json = Record<string, unknown>

export const text = (fields: Fields, name: string): string => (typeof fields[name] === 'string' ? fields[name] : '')

export function object(value: unknown, name: string): Json {
  if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value as Json
  throw new Refused('request', `${name} is missing.`)
}

/** The list's records, each of which must carry the ID that keeps it from being held twice. A missing list is empty. */
export function records<T>(value: unknown, idField: keyof T & string, shape: Shape<T>): T[] {
  if (value === undefined || value === null) return []
  const found = Array.isArray(value) ? (value as Json[]) : null
  if (!found?.every((record) => /^\S{1,100}$/.test(String(record?.[idField] ?? '')))) throw new Refused('request', `A record without its ${idField}.`)
  return found.map((record) => checked(record, shape))
}

export function checked<T>(record: Json, shape: Shape<T>): T {
  const wrong = misfit(record, shape)
  if (wrong) throw new Refused('request', `${wrong}.`)
  return record as T
}

export function list(value: unknown, name: string): string[] {
  if (Array.isArray(value)) return value.map(String)
  throw new Refused('request', `${name} is not a list.`)
}

/** The moment after which changes are asked for. A text without its zone is refused: read as the wrong hour, it would hide changes. */
export function since(fields: Fields, name = 'since'): number {
  const value = text(fields, name)
  if (!value) return -Infinity
  const time = /Z$|[+-]\d\d:\d\d$/.test(value) ? Date.parse(value) : NaN
  if (Number.isNaN(time)) throw new Refused('request', `${name} must be a time that the practice gave, like 2027-01-31T09:05:00.000Z.`)
  return time
}
