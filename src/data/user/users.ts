import { localText } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { newGuid, upper } from '@/core/ids'
import { restartAt } from '@/core/routing'
import { session } from '@/core/session'
import { platform } from '@/platform'
import type { ModuleLists } from '../contract/login'
import { editsOf } from '../fields'
import { inBatch, read, write, type Batch } from '../store'
import { Emails, Modified_Animals, Treatments, Users, Users_Data, type Row } from '../tables'
import type { Theme } from './settings'

/** Somebody who has logged in on this device. */
export type User = Row<typeof Users.columns>

// ---------------------------------------------------------------- passwords

/** Slow on purpose, so that a stolen device gives no password away. Stored with each hash: it can grow. */
const rounds = 600_000

const toText = (bytes: Uint8Array): string => btoa(String.fromCharCode(...bytes))
const toBytes = (text: string): Uint8Array<ArrayBuffer> => Uint8Array.from(atob(text), (character) => character.charCodeAt(0))

async function derive(password: string, salt: Uint8Array<ArrayBuffer>, iterations: number): Promise<string> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits'])
  return toText(new Uint8Array(await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, key, 256)))
}

/** Rounds, salt and hash of a password in one text. */
export async function hashPassword(password: string): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  return `${rounds}:${toText(salt)}:${await derive(password, salt, rounds)}`
}

export async function passwordFits(password: string, stored: unknown): Promise<boolean> {
  const [iterations = '', salt = '', hash = ''] = String(stored ?? '').split(':')
  return !!hash && (await derive(password, toBytes(salt), Number(iterations))) === hash
}

// ---------------------------------------------------------------- users

/** Phones begin a name with a capital letter and end it with a blank. */
export async function userNamed(name: string): Promise<User | null> {
  const rows = await read<User>('SELECT * FROM Users WHERE LOWER(TRIM(Username)) = LOWER(TRIM(?)) ORDER BY rowid DESC LIMIT 1', [name])
  return rows[0] ?? null
}

export async function activeUser(): Promise<User | null> {
  const rows = await read<User>("SELECT * FROM Users WHERE Active = 'true' ORDER BY rowid DESC LIMIT 1")
  return rows[0] ?? null
}

/** Who used the app last, with the look that they had chosen. */
export async function lastUser(): Promise<{ username: string; theme: Theme } | null> {
  const [last] = await read<{ Username: string; Data: string }>(
    'SELECT Username, Data FROM UserSettings JOIN Users ON UPPER(Users.ID) = UPPER(UserSettings.ID) ORDER BY DateModified DESC LIMIT 1',
  )
  return last ? { username: last.Username, theme: (JSON.parse(last.Data) as { Theme?: Theme }).Theme ?? 'dark' } : null
}

/** The one who is logged in without asking at the next start, or nobody. */
export const setActive = (id: string | null): Promise<void> =>
  write([{ sql: "UPDATE Users SET Active = CASE WHEN UPPER(ID) = ? THEN 'true' ELSE 'false' END", params: [upper(id)] }])

/** Keeps a user whom the practice has let in. They are the only active one, if they want to stay logged in. */
export async function _logUserIn(
  [ID, Name, Username, password, Active]: readonly [string, string, string, string, boolean],
  modules: ModuleLists,
): Promise<void> {
  const hash = await hashPassword(password)
  await inBatch('', (batch) => {
    batch.add({ sql: "UPDATE Users SET Active = 'false'", params: [] })
    // The same person may be stored under an ID in other letters.
    Users.remove([ID], batch)
    Users.put([upper(ID), Name, Username, hash, Active], batch)
    putModules(upper(ID), modules, batch)
  })
}

/** The practice doesn't let this user in any more. Their password goes only when it was typed right: a typing error must not end logging in offline. */
export const refuseUser = (id: unknown, forgetPassword: boolean): Promise<void> =>
  write([{ sql: `UPDATE Users SET Active = 'false'${forgetPassword ? ", Password = ''" : ''} WHERE UPPER(ID) = ?`, params: [upper(String(id))] }])

const tokenOf = (id: unknown): string => `token ${upper(String(id))}`
export const loadToken = (id: unknown): Promise<string | null> => platform.secrets.get(tokenOf(id))
export const saveToken = (id: unknown, token: string): Promise<void> => platform.secrets.set(tokenOf(id), token)

export async function _getCurrentUser(): Promise<(Omit<User, 'Active'> & { Active: boolean }) | null> {
  const row = await Users.find([session.currentUser])
  return row && { ...row, Active: row.Active === 'true' }
}

/** Starts anew where the user is: at home, or at the log-in when nobody stays logged in. */
export async function restartApp(): Promise<void> {
  try {
    const user = await _getCurrentUser()
    restartAt(user?.Active ? '#Home' : '#Login')
  } catch (failure) {
    RecordError(failure)
    restartAt('#Home')
  }
}

// ---------------------------------------------------------------- the user's lists

/** The lists kept for a user, by the number under which they are stored. */
export const userData = { Emails: 0, Solutions: 1, Animals: 2, Treatments: 3, AccessibleSolutions: 4 } as const

/** Queues that an older version kept as one list each. */
const oldQueues = new Map<unknown, (row: [user: string, id: string, data: string, date: string], batch: Batch) => void>([
  [userData.Emails, (row, batch) => Emails.put(row, batch)],
  [userData.Animals, (row, batch) => Modified_Animals.put([...row, editsOf()], batch)],
  [userData.Treatments, (row, batch) => Treatments.put(row, batch)],
])

/** Loads the module lists, and moves what still waits in an old list into its queue. */
export async function _getUsersData(): Promise<void> {
  const rows = await Users_Data.load(session.currentUser)
  const listOf = (id: number): number[] => numbersIn(JSON.parse(rows.find((row) => Number(row.ID) === id)?.Data ?? '[]') as unknown[]) ?? []
  // None stands in for the other: the first names what is switched off.
  session.mySolutions = listOf(userData.Solutions)
  session.myAccessibleSolutions = listOf(userData.AccessibleSolutions)
  await inBatch('', (batch) => {
    for (const { ID, Data, DateModified } of rows) {
      const queue = oldQueues.get(Number(ID))
      const items = queue ? (JSON.parse(Data) as object[]) : []
      for (const item of items.reverse()) queue?.([session.currentUser, upper(newGuid()), JSON.stringify(item), String(DateModified)], batch)
      if (items.length) Users_Data.put([session.currentUser, ID, '[]', localText()], batch)
    }
  })
}

/** The practice has changed what the user may use. */
export async function saveModules(modules: Partial<ModuleLists>): Promise<void> {
  await inBatch('', (batch) => putModules(session.currentUser, modules, batch))
  session.mySolutions = numbersIn(modules.Solutions) ?? session.mySolutions
  session.myAccessibleSolutions = numbersIn(modules.AccessibleSolutions) ?? session.myAccessibleSolutions
}

/** A list that the practice leaves out stays as it is. */
function putModules(user: string, modules: Partial<ModuleLists>, batch: Batch): void {
  for (const name of ['Solutions', 'AccessibleSolutions'] as const) {
    const numbers = numbersIn(modules[name])
    if (numbers) Users_Data.put([user, userData[name], JSON.stringify(numbers), localText()], batch)
  }
}

/** Some practices write them as texts. */
const numbersIn = (list: readonly unknown[] | null | undefined): number[] | undefined => list?.map(Number)
