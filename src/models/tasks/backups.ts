import { localText, type WallTime } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { newGuid, sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import { deleteArchives } from '@/data/archive'
import type { TaskFields } from '@/data/contract/tasks'
import { registerLoader } from '@/data/exchange'
import type { OwnedRows } from '@/data/owned'
import { inTurn } from '@/data/outbox'
import { expiredBy, putBy } from '@/data/user/settings'
import { platform } from '@/platform'

// Visits that the user has deleted stay for some weeks in a file beside the database, a line for each.

export interface Backup {
  /** Under which the visit comes back: restored twice, it is still one. The practice takes no open visit under an ID that was deleted. */
  ID: string
  Deleted: WallTime
  rows: OwnedRows
}

/** What is deleted while the file is written anew goes behind the rest. */
const turn = 'backups'

const file = (): string => `Delete_${session.currentUser}`

/** A line that breaks off takes no other along. */
const lineOf = (backup: Backup): string => `\n${JSON.stringify(backup)}`

const backupOf = (rows: OwnedRows): Backup => ({ ID: upper(newGuid()), Deleted: localText(putBy()), rows })

export const keepDeleted = (rows: OwnedRows): Promise<void> => inTurn(turn, () => platform.files.append(file(), lineOf(backupOf(rows))))

export const fieldsIn = ({ rows }: Pick<Backup, 'rows'>): TaskFields => JSON.parse(String(rows.Tasks![0]!.Data)) as TaskFields
export const keyIn = ({ rows }: Pick<Backup, 'rows'>): string => String(rows.Tasks![0]!.ID)

function parseLine(line: string): Backup[] {
  try {
    const stored = JSON.parse(line) as Backup | OwnedRows
    // Once the rows were all that a line held.
    const backup = 'Deleted' in stored ? (stored as Backup) : backupOf(stored)
    return fieldsIn(backup) && [backup]
  } catch (failure) {
    RecordError(failure)
    return []
  }
}

const parse = (text: string): Backup[] => text.split('\n').filter(Boolean).flatMap(parseLine)

const readFile = async (): Promise<string> => (await (await platform.files.read(file()))?.text()) ?? ''

/** The user's deleted visits, the latest first. One that was restored and deleted again counts as it was last. */
export async function listBackups(): Promise<Backup[]> {
  const all = parse(await readFile())
  return all.filter(({ ID }) => !all.some((other) => sameId(keyIn(other), ID))).reverse()
}

/** Keeps those that fit. Written anew only if that changes anything: a line from before gets its ID by it. */
const keepOnly = (isKept: (backup: Backup) => boolean): Promise<void> =>
  inTurn(turn, async () => {
    const before = await readFile()
    const after = parse(before).filter(isKept).map(lineOf).join('')
    if (after !== before) await platform.files.write(file(), after)
  })

export const deleteBackup = ({ ID }: Backup): Promise<void> => keepOnly((backup) => backup.ID !== ID)

const dayOf = (date: WallTime): string => date.slice(0, 10)

/** Deletes deleted visits, and copies of the database, that are older than the user wants. */
export async function clearHistoricBackups(): Promise<void> {
  const expired = expiredBy()
  if (!expired) return
  const last = dayOf(expired)
  await keepOnly(({ Deleted }) => dayOf(Deleted) > last)
  await deleteArchives(({ date }) => dayOf(localText(date)) <= last)
}

registerLoader(async () => void clearHistoricBackups().catch(RecordError))
