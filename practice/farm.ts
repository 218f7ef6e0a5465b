import { readDate, utcText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { sameId, upper } from '@/core/ids'
import type { FarmRecord, FeedStorePayload, MedicineCupboardPayload, Move, StockRecord } from '@/data/contract/farm'
import { farmLists, getID, laterOf, leftFor, purchaseIDOf, withQuantities, type FarmList, type ListInUse } from '@/data/farmLists'
import type { User } from './accounts'
import type { Fields } from './http'
import { checked, forbid, object, type Office } from './office'
import { purchasesOfVisits } from './purchases'
import { farmShape } from './shapes'
import type { Change, Held, Kinds } from './store'
import { edited, editsIn } from './uploads'

export const cupboardLists = ['Medicines', 'DisposedMedicines', 'DeletedMedicines', 'Purchases'] as const satisfies (keyof MedicineCupboardPayload)[]
export const feedLists = ['Feeds', 'DisposedFeeds', 'DeletedFeeds', 'FeedingSchedule', 'DeletedFeedings'] as const satisfies (keyof FeedStorePayload)[]

type Payload = MedicineCupboardPayload & FeedStorePayload

/** What has changed in these lists of the farmer's, with all purchases that wait. */
export function farmDownload<List extends keyof Payload>(office: Office, user: User, since: number, lists: readonly List[]): Pick<Payload, List> {
  const changed = [...office.store.all('farmRecord')].filter((held) => held.owner === user.id && held.changed > since).map(({ value }) => value)
  const recordsOf = (list: List): FarmRecord[] =>
    list === 'Purchases' ? waitingPurchases(office, user) : changed.filter((value) => value.list === list).map(({ record }) => record)
  return Object.fromEntries(lists.map((list) => [list, recordsOf(list)])) as Pick<Payload, List>
}

/** Purchases that the farmer has neither confirmed nor discarded. */
function waitingPurchases(office: Office, user: User): FarmRecord[] {
  const own = [...office.store.all('farmRecord')].filter(({ owner }) => owner === user.id).map(({ value }) => value)
  const isPurchase = ({ list }: Kinds['farmRecord']): boolean => list === 'Purchases'
  const others = own.filter((value) => !isPurchase(value)).map(({ record }) => record)
  const seen = new Set(others.flatMap((record) => [purchaseIDOf(record), ...movesOf(record).map(({ ID }) => upper(ID))]))
  const isSeen = (PurchaseID: string): boolean => seen.has(upper(PurchaseID))
  const sold = own.filter(isPurchase).map(({ record }) => record).filter((record) => !isSeen(purchaseIDOf(record)))
  return [...sold, ...purchasesOfVisits(office, user, isSeen)]
}

/** Takes over what a device has changed: of a stock, what was taken from it or came to it. */
export async function syncStore(office: Office, user: User, fields: Fields): Promise<void> {
  const sent = Object.entries(object(fields.store, 'store')).flatMap(([list, records]) =>
    (records as object[]).map((record) => ({ list: list as FarmList, record: checked<FarmRecord>(record as Record<string, unknown>, farmShape) }))
  )
  forbid(sent.every(({ list, record }) => list in farmLists && list !== 'Purchases' && !!getID(record) && (held(office, record)?.owner ?? user.id) === user.id))
  for (const { list, record } of sent) {
    const edits = editsIn(fields, getID(record))
    const changes = (): Kinds['farmRecord'][] => (isInUse(list) ? kept(office, user, list, record, edits) : left(office, list, record, edits))
    await office.store.save(() =>
      changes().map((value): Change => ({ kind: 'farmRecord', id: getID(value.record), value, owner: user.id, saves: Object.values(edits) }))
    )
  }
}

const held = ({ store }: Office, record: FarmRecord): Held<Kinds['farmRecord']> | undefined => store.get('farmRecord', getID(record))

/** A confirmed purchase may come under the ID that it had while it waited. */
function stockHeld(office: Office, record: FarmRecord): Held<Kinds['farmRecord']> | undefined {
  const known = held(office, record)
  return known?.value.list === 'Purchases' ? undefined : known
}

const isInUse = (list: FarmList): list is ListInUse => list in leftFor

const movesOf = (record: FarmRecord): readonly Move[] => (record as Partial<StockRecord>).Moves ?? []

const hasMove = (record: FarmRecord, ID: string): boolean => movesOf(record).some((move) => sameId(move.ID, ID))

/** Two phones may have confirmed the same purchase: then what each has taken from the new record counts. */
function partsOf(sent: FarmRecord, { '': whole, ...edits }: Edits): Edits {
  if (!whole) return edits
  const parts = [...Object.keys(sent).filter((field) => field !== 'Moves'), ...movesOf(sent).map(partOf)]
  return { ...Object.fromEntries(parts.map((part) => [part, whole])), ...edits }
}

const partOf = ({ ID }: Move): string => `Moves.${upper(ID)}`

function merged(before: Held<Kinds['farmRecord']> | undefined, sent: FarmRecord, edits: Edits): FarmRecord {
  const known = before && { ...before, value: withQuantities(before.value.record) }
  const parts = partsOf(sent, edits)
  const record = edited(known, withQuantities(sent), parts)
  return stamped(known ? withLater(withEdited(record, known, parts), movesOf(known.value)) : withQuantities(record), before?.value.record, sent)
}

/**
 * Two phones may have corrected the same dose. The one that arrives last counts, as with the record that says what was given: its move
 * is the later one from now on, whatever their clocks say. What came along from another record is as old as it says.
 */
function withEdited(record: FarmRecord, { value, saves = [] }: Held<FarmRecord>, parts: Edits): FarmRecord {
  const moves = movesOf(record)
  const isJoined = ({ ID, start }: Move): boolean => !!start && !sameId(ID, getID(record))
  const savesOf = (move: Move): string[] => Object.entries(parts).flatMap(([part, save]) => (`${part}.`.startsWith(`${partOf(move)}.`) ? [save] : []))
  const known = new Set([...saves, ...moves.filter(isJoined).flatMap(savesOf)])
  const latest = (move: Move): Move => {
    const before = movesOf(value).find(({ ID }) => sameId(ID, move.ID))
    return before && savesOf(move).some((save) => !known.has(save)) ? { ...move, at: Math.max(move.at ?? 0, (before.at ?? 0) + 1) } : move
  }
  return moves.length ? ({ ...record, Moves: moves.map(latest) } as FarmRecord) : record
}

/** A phone that makes one of two records sends all their moves, also those that another one has corrected since. */
function withLater(record: FarmRecord, others: readonly Move[]): FarmRecord {
  const later = (move: Move): Move => others.filter(({ ID }) => sameId(ID, move.ID)).reduce(laterOf, move)
  return withQuantities({ ...record, ...('Moves' in record && { Moves: movesOf(record).map(later) }) })
}

/** Later than every copy that the practice has seen: devices take over nothing else. */
function stamped(record: FarmRecord, ...copies: readonly (FarmRecord | undefined)[]): FarmRecord {
  const latest = Math.max(Date.now(), ...copies.map((copy) => (readDate(copy?.DateModified)?.valueOf() ?? 0) + 1))
  return { ...record, DateModified: utcText(new Date(latest)) }
}

// Two phones may each make one record of two, or of a purchase and what was there, while the other one goes on with both. Whoever
// takes over a record takes over the move that bears its key: by that, nothing counts twice, and no dose is lost.

/** A record that has been changed, and what else changes with it. */
function kept(office: Office, user: User, list: ListInUse, sent: FarmRecord, edits: Edits): Kinds['farmRecord'][] {
  const before = stockHeld(office, sent)
  const others = [...office.store.all('farmRecord')].filter(({ value, owner }) =>
    owner === user.id && value.list === list && !sameId(getID(value.record), getID(sent))
  )
  const gone = leftFor[list][0]
  const heir = others.find(({ value }) => hasMove(value.record, getID(sent)))
  // Whoever has changed it since didn't know that it was thrown away: it is told again.
  if (!heir && before && !isInUse(before.value.list)) return [before.value]
  const record = heir ? withEditedMoves(heir, sent, edits) : merged(before, sent, edits)
  const stock = others.filter((other) => other !== heir).map(({ value }) => value.record)
  const parts = stock.filter((other) => hasMove(record, getID(other)))
  const joined = stock.filter((other) => !parts.includes(other) && movesOf(record).some(({ ID, start }) => start && hasMove(other, ID)))
  const taken = [...parts, ...(heir ? [before?.value.record ?? sent] : [])]
  return [
    { list, record: united(record, parts, joined, edits) },
    ...joined.map((other) => ({ list, record: stamped(withLater(other, movesOf(record)), other) })),
    ...taken.map((part) => ({ list: gone, record: part })),
  ]
}

/** What was taken from a record counts for the one of which it has become part. */
function withEditedMoves(heir: Held<Kinds['farmRecord']>, sent: FarmRecord, edits: Edits): FarmRecord {
  const moves = Object.entries(partsOf(sent, edits)).filter(([part]) => part.startsWith('Moves.'))
  return moves.length ? merged(heir, sent, Object.fromEntries(moves)) : heir.value.record
}

/** With what others have taken from its parts, and without what another record has taken over first, such as a purchase. */
function united(record: FarmRecord, parts: readonly FarmRecord[], joined: readonly FarmRecord[], edits: Edits): FarmRecord {
  const theirs = parts.flatMap(movesOf)
  const more = theirs.filter((move) => !hasMove(record, move.ID) && !(partOf(move) in edits))
  const own = movesOf(withLater(record, theirs)).filter(({ ID }) => !joined.some((other) => hasMove(other, ID)))
  return parts.length || own.length < movesOf(record).length ? withQuantities({ ...record, Moves: [...own, ...more] } as FarmRecord) : record
}

/**
 * A record that was thrown away. It stays if that device didn't know of all that has become part of it, and if it was meant to go on
 * as part of another one: that one would have taken it along.
 */
function left(office: Office, list: FarmList, sent: FarmRecord, edits: Edits): Kinds['farmRecord'][] {
  const before = held(office, sent)
  const isMore = ({ ID, start }: Move): boolean => !!start && !hasMove(withQuantities(sent), ID)
  if (before && isInUse(before.value.list) && (sent.PartOf || movesOf(before.value.record).some(isMore)))
    return [{ ...before.value, record: stamped(before.value.record, before.value.record, sent) }]
  return [{ list, record: merged(before, sent, edits) }]
}
