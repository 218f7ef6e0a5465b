import type { ClientRecord } from '@/data/contract'
import type { Accounts, User } from './accounts'
import type { Demo } from './demo'
import { Refused, type Fields } from './http'
import type { Store } from './store'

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

/** Whether a client other than the farmer has this holding. */
export const isAnothers = ({ store }: Office, user: User, holdingID: string): boolean =>
  [...store.all('client')].some(({ value }) => value.ID.toUpperCase() !== user.clientID && value.Holdings.some((holding) => holding.ID.toUpperCase() === holdingID.toUpperCase()))

export const forbid = (allowed: boolean): void => {
  if (!allowed) throw new Refused('forbidden', 'This record belongs to somebody else.')
}

// ---------------------------------------------------------------- reading what devices send

type Json = Record<string, unknown>

export const text = (fields: Fields, name: string): string => (typeof fields[name] === 'string' ? fields[name] : '')

export function object(value: unknown, name: string): Json {
  if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value as Json
  throw new Refused('request', `${name} is missing.`)
}

/** The list's records, each of which must carry the ID that keeps it from being held twice. A missing list is empty. */
export function records<T>(value: unknown, idField: keyof T & string): T[] {
  if (value === undefined || value === null) return []
  const found = Array.isArray(value) ? (value as Json[]) : null
  if (found?.every((record) => /^\S{1,100}$/.test(String(record?.[idField] ?? '')))) return found as T[]
  throw new Refused('request', `A record without its ${idField}.`)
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
