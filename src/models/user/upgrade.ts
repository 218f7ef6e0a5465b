import { RecordError } from '@/core/errors'
import { appVersion, session } from '@/core/session'
import { deleteResources } from '@/data/resources'
import { write } from '@/data/store'
import type { SyncDate } from '@/data/user/settings'

/** All digits of a version as one number, as they have always been compared: v3.40.1 is 3401. */
const wholeNumber = (version: string): number => Number(version.replace(/\D/g, ''))

/** The first two numbers of a version as one: v3.36.2 is 336. */
export function getVersionToMinor(version: string): number {
  const [, major, minor] = /^v(\d+)\.(\d+)/.exec(version) ?? []
  if (minor !== undefined) return Number(`${major}${minor}`)
  RecordError(`${version} is no version`)
  return 999999
}

/** Downloads that versions before these stored in a way that no longer serves. */
const outdated: readonly (readonly [number, SyncDate])[] = [[316, 'LastGetClientsDate'], [319, 'LastGetTasksDate'], [336, 'LastGetAbsencesDate']]

/** Prepares what an older version of the app has left. Gives the downloads that have to be complete again. */
export async function upgradeFrom(version: string | null): Promise<SyncDate[]> {
  if (version === null || wholeNumber(version) >= wholeNumber(appVersion())) return []
  session.firstTime = true
  await deleteResources()
  const minor = getVersionToMinor(version)
  // Every animal then counts as older than the practice's.
  if (minor < 333) await write([{ sql: 'UPDATE Animals SET DateModified = ?', params: ['2010-01-01T00:00:00.0000000'] }])
  return outdated.filter(([before]) => minor < before).map(([, date]) => date)
}
