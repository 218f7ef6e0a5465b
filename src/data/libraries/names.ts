import { session } from '@/core/session'
import { libraryCulture } from '@/core/texts'
import { read } from '../store'

/** The entries of some libraries, those within others too, by their IDs. */
function collect(content: unknown, names: Map<string, string>): void {
  if (!content || typeof content !== 'object') return
  const { ID, Name } = content as { ID?: unknown; Name?: unknown }
  if (typeof ID === 'string' && typeof Name === 'string') names.set(ID.toUpperCase(), Name)
  for (const inner of Object.values(content)) collect(inner, names)
}

/** What the entries of these libraries are called in a language, which needn't be the one on screen: the device has them in all. */
export async function libraryNames(code: string, ids: readonly number[]): Promise<ReadonlyMap<string, string>> {
  const places = ids.map(() => '?').join(', ')
  const rows = await read<{ Data: string }>(
    `SELECT Data FROM Static WHERE Culture = ? AND ID IN (${places}) UNION ALL SELECT Data FROM Users_Static WHERE Culture = ? AND ID IN (${places}) AND UPPER(UserID) = ?`,
    [libraryCulture(code), ...ids, libraryCulture(code), ...ids, session.currentUser],
  )
  const names = new Map<string, string>()
  for (const { Data } of rows) collect(JSON.parse(Data), names)
  return names
}
