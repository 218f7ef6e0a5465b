/*
 * Finds entries of a list by ID or by name. A missing list or an ID that is null, undefined or
 * empty throws nothing: the result is then undefined, null, false or the caller's fallback. The
 * lookups by ID all compare through `comparable`.
 */
import type { LookupPair } from './lookups'

interface Entry {
  ID: string | number
  Name?: string | null
}

type Wanted = string | number | null | undefined

/**
 * Numbers become text, so '1' finds an entry with ID 1.
 */
const comparable = (id: string | number | null | undefined): string => String(id ?? '').toUpperCase()

/**
 * 0 counts as an ID, which a test for falsiness would lose.
 */
const isMissing = (id: Wanted): id is null | undefined | '' => id === null || id === undefined || id === ''

/** The entry with this ID, whatever the case of its letters. */
export const tryFindFromLookupId = <Item extends Entry>(lookup: readonly Item[] | null | undefined, id: Wanted): Item | undefined =>
  isMissing(id) ? undefined : lookup?.find((item) => comparable(item.ID).trim() === comparable(id))

/**
 * An entry whose name is null or empty gives the fallback too.
 */
export const tryFindNameFromLookupId = <Fallback>(lookup: readonly Entry[] | null | undefined, id: Wanted, fallback: Fallback): string | Fallback =>
  tryFindFromLookupId(lookup, id)?.Name || fallback

export const isIDInLookup = (lookup: readonly Entry[] | null | undefined, id: Wanted): boolean => !!tryFindFromLookupId(lookup, id)

/** The ID of the entry with exactly this name; blanks around it don't count. */
export const tryFindLookupIdFromName = <Item extends Entry>(lookup: readonly Item[] | null | undefined, name: string | null | undefined): Item['ID'] | null =>
  (name ? lookup?.find((item) => item.Name?.trim() === name.trim())?.ID : null) ?? null

export const tryFindNameFromLookupData = <Fallback>(lookup: readonly LookupPair[] | null | undefined, id: Wanted, fallback: Fallback): string | Fallback =>
  (!isMissing(id) && lookup?.find((pair) => comparable(pair.data).trim() === comparable(id))?.value) || fallback
