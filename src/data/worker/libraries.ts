import type { WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import type { Named } from '@/core/values'
import type { Culture } from '../contract/answers'
import type { Libraries, Library } from '../contract/libraries'
import { libraries, libraryNames, type LibraryName, type Own } from '../libraries/list'
import type { Statement } from '../statements'
import { Static, Users_Static, Vets } from '../tables'
import type { TaskDatabase } from './jobs'

export interface LibraryOwner {
  user: string
  practice: string
  now: WallTime
}

export interface StoredLibraries {
  /** What was renewed, by culture. */
  renewed: Record<Culture, LibraryName[]>
  supportEmail: string
}

/** A list whose text is longer is worth a slice of its own. */
const long = 1_000_000

/**
 * Stores the libraries that hold something, each language in one transaction. A list that is empty or missing changes
 * nothing. They come as they were received, so that the screen never has to read them.
 */
export function* storeLibraries(database: TaskDatabase, source: ArrayBuffer, owner: LibraryOwner): Generator<void, StoredLibraries> {
  const received = JSON.parse(new TextDecoder().decode(source)) as Libraries
  yield
  const result: StoredLibraries = { renewed: {}, supportEmail: '' }
  for (const [culture, library] of Object.entries(received)) {
    if (!library) continue
    const names: LibraryName[] = []
    const statements = vetsOf(library, owner)
    for (const name of libraryNames) {
      const list = libraries[name].from(library)
      if (!list?.length) continue
      const data = JSON.stringify(withOwn(database, name, list, library, culture, owner))
      names.push(name)
      statements.push(insertion(name, culture, data, owner))
      if (data.length > long) yield
    }
    for (const { sql, params } of statements) database.run(sql, params)
    result.renewed[culture] = names
    result.supportEmail = library.VetQuarvelSupportEmail || result.supportEmail
    yield
  }
  return result
}

/** What the user has added to a list stays in it until the practice has it itself. What the practice has archived there already is no longer offered. */
function withOwn(
  database: TaskDatabase,
  name: LibraryName,
  list: readonly unknown[],
  payload: Library,
  culture: Culture,
  { user }: LibraryOwner,
): readonly unknown[] {
  const { id, listed } = libraries[name]
  if (!listed) return list
  const known = new Set(listed(payload)?.map(({ ID }) => upper(ID)))
  const rows = database.query<{ Data: string }>('SELECT Data FROM Users_Static WHERE UserID = ? AND ID = ? AND Culture = ? AND json_valid(Data)', [
    user,
    id,
    culture,
  ])
  const own = rows.flatMap(({ Data }) => JSON.parse(Data) as Own<Named>[]).filter(({ ID, IsOwn }) => IsOwn && !known.has(upper(ID)))
  const sent = list as readonly (Named & { IsArchived?: boolean })[]
  return [
    ...sent.filter(({ ID }) => !own.some((one) => sameId(one.ID, ID))),
    ...own.map((one) => ({ ...one, ...(sent.some(({ ID, IsArchived }) => IsArchived && sameId(ID, one.ID)) && { IsArchived: true }) })),
  ]
}

function insertion(name: LibraryName, culture: Culture, data: string, { user, now }: LibraryOwner): Statement {
  const { id, shared } = libraries[name]
  return shared ? Static.insertion([id, culture, data, now]) : Users_Static.insertion([user, id, culture, data, now])
}

/** The practice's vets come with the libraries, but have no language. */
function vetsOf({ PracticeVets }: Library, { practice, now }: LibraryOwner): Statement[] {
  return PracticeVets?.VetDetails?.length ? [Vets.insertion([practice, JSON.stringify(PracticeVets.VetDetails), now])] : []
}
