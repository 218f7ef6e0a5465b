import { computed } from 'vue'
import { localText } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { getAllResCodes, libraryCulture, localeOf, onLanguage, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { read, write, type Statement } from '../store'
import { libraries, libraryNames, staticData, type LibraryName, type Naming } from './list'
import { forgetLibraries, mapLibrary, removeRedundantStaticData } from './lookups'
import { addNames, type Names } from './names'

/** In memory from the log-in on. */
export const always = [staticData.Task_Types, staticData.LabTest_Labs, staticData.LabTest_Samples, staticData.LabTest_Categories, staticData.Units]

/** Whose libraries are in memory, and in which culture. */
let owner = ''
const present = (): string => `${session.currentUser} ${libraryCulture()}`

const queryFor = (ids: readonly number[]): string => {
  const places = ids.map(() => '?').join(', ')
  return `SELECT ID, Data, DateModified FROM Static WHERE Culture = ? AND ID IN (${places})
    UNION ALL SELECT ID, Data, DateModified FROM Users_Static WHERE UPPER(UserID) = ? AND ID IN (${places}) AND Culture = ? ORDER BY DateModified`
}

/** Reads those of the libraries into memory that aren't there yet; all of them when `again` is set. */
export async function _getStaticData(ids: readonly number[], again = false): Promise<true> {
  if (owner !== present()) {
    forgetLibraries()
    owner = present()
  }
  const wanted = again ? ids : removeRedundantStaticData(ids)
  if (!wanted.length) return true
  const [asked, culture] = [owner, libraryCulture()]
  const params = [culture, ...wanted, session.currentUser, ...wanted, culture]
  const rows = await read<{ ID: number; Data: string }>(queryFor(wanted), params, true).catch((failure: unknown) => {
    RecordError(failure)
    throw failure
  })
  // The language has changed meanwhile.
  if (asked !== present()) return _getStaticData(ids, again)
  for (const row of rows) mapLibrary(row.ID, row.Data)
  return true
}

// What is in memory follows the language.
onLanguage(() => {
  if (owner === present()) return
  const known = forgetLibraries()
  void _getStaticData(known).catch(() => {})
})

/** The cultures of the libraries on the device. */
export const _getStaticCultures = async (): Promise<string[]> =>
  (await read<{ Culture: string }>('SELECT DISTINCT Culture FROM Static ORDER BY Culture')).map((row) => row.Culture)

// ---------------------------------------------------------------- names in other languages

/** A large practice has 17 MB of products in each language: nothing but IDs and names leaves the database. */
const namesQuery = ({ id = 'ID', name = 'Name', inner, isShared }: Naming): string => `
  WITH lists AS (
    SELECT Data FROM Static WHERE Culture = ?1 AND ID = ?2 UNION ALL SELECT Data FROM Users_Static WHERE Culture = ?1 AND ID = ?2 AND UPPER(UserID) = ?3
  ), entries AS (
    SELECT value ->> '${id}' AS ID, value ->> '${name}' AS Name FROM lists, json_each(Data)
    ${
      inner
        ? `UNION ALL SELECT part.value ->> 'ID', part.value ->> 'Name' FROM lists, json_each(Data) AS entry, json_each(entry.value, '$.${inner}') AS part`
        : ''
    }
  )
  SELECT json_group_object(coalesce(upper(ID), ''), Name) AS Names
    FROM ${isShared ? "(SELECT ID, group_concat(Name, ', ') AS Name FROM entries GROUP BY upper(ID))" : 'entries'}`

/** For a document in that language: its texts can then name the entries of all lists. */
export async function readNames(texts: Texts): Promise<void> {
  const culture = libraryCulture(localeOf(texts))
  if (culture === libraryCulture()) return
  const names = new Map<LibraryName, Names>()
  // One after the other: what a screen reads meanwhile waits for one of them at most.
  for (const library of libraryNames) {
    const { named = {} } = libraries[library]
    if (!named) continue
    const [row] = await read<{ Names: string }>(namesQuery(named), [culture, staticData[library], session.currentUser])
    names.set(library, computed(() => JSON.parse(row!.Names) as Record<string, string | null>))
  }
  addNames(texts, names)
}

// ---------------------------------------------------------------- entries of the user's own

const append = `INSERT INTO Users_Static (UserID, ID, Culture, Data, DateModified) VALUES (?1, ?2, ?3, json_array(json(?4)), ?5)
  ON CONFLICT DO UPDATE SET Data = json_insert(Data, '$[#]', excluded.Data -> 0), DateModified = excluded.DateModified
  WHERE NOT EXISTS (SELECT 1 FROM json_each(Users_Static.Data) WHERE upper(value ->> 'ID') = upper(?4 ->> 'ID'))`

const remove =
  `UPDATE Users_Static SET Data = (SELECT json_group_array(json(value)) FROM json_each(Data) WHERE value ->> 'IsOwn' IS NULL OR upper(value ->> 'ID') <> ?), DateModified = ?
  WHERE UserID = ? AND ID = ?`

/** Takes an entry of the user's own out of a library, in every language. */
export const withoutOwnEntry = (id: number, entry: string): Statement => ({ sql: remove, params: [upper(entry), localText(), session.currentUser, id] })

const archiveNamesakes =
  `UPDATE Users_Static SET Data = (SELECT json_group_array(json(CASE WHEN value ->> 'IsOwn' IS NULL OR upper(value ->> 'ID') = ?1 OR trim(value ->> 'Name') <> trim(?2) COLLATE NOCASE THEN value
  ELSE json_set(value, '$.IsArchived', json('true')) END)) FROM json_each(Data)), DateModified = ?3 WHERE UserID = ?4 AND ID = ?5`

/** Archives the user's own entries that have the name of this one: they stay replaced when this one is deleted. */
export const withoutNamesakes = (id: number, { ID, Name }: Named): Statement => ({
  sql: archiveNamesakes,
  params: [upper(ID), Name, localText(), session.currentUser, id],
})

/** Puts one in, in place of what it was before. One that the practice lists itself by now stays as it is there. */
export function withOwnEntry(id: number, entry: Named): Statement[] {
  const [data, now] = [JSON.stringify({ ...entry, IsOwn: true }), localText()]
  return [
    withoutOwnEntry(id, entry.ID),
    ...getAllResCodes().split(',').map((culture) => ({ sql: append, params: [session.currentUser, id, culture, data, now] })),
  ]
}

/** The same at once, on screen too. */
export async function _addEntryToUsersStatic(id: number, entry: Named): Promise<void> {
  await write(withOwnEntry(id, entry))
  await _getStaticData([id], true)
}
