import { readDate, utcText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { upper } from '@/core/ids'
import type { FarmRecord, FeedStorePayload, MedicineCupboardPayload, MedicineRecord } from '@/data/contract/farm'
import { farmLists, getID, leftFor, withQuantities, type FarmList } from '@/data/farmLists'
import type { User } from './accounts'
import type { Fields } from './http'
import { checked, forbid, object, type Office } from './office'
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
function waitingPurchases({ store }: Office, user: User): FarmRecord[] {
  const own = [...store.all('farmRecord')].filter(({ owner }) => owner === user.id).map(({ value }) => value)
  const isPurchase = ({ list }: Kinds['farmRecord']): boolean => list === 'Purchases'
  const seen = new Set(own.filter((value) => !isPurchase(value)).map(({ record }) => upper((record as MedicineRecord).PurchaseID)))
  return own.filter(isPurchase).map(({ record }) => record).filter((record) => !seen.has(upper((record as MedicineRecord).PurchaseID)))
}

/** Takes over what a device has changed: of a stock, what was taken from it or came to it. */
export async function syncStore(office: Office, user: User, fields: Fields): Promise<void> {
  const sent = Object.entries(object(fields.store, 'store')).flatMap(([list, records]) =>
    (records as object[]).map((record) => ({ list: list as FarmList, record: checked<FarmRecord>(record as Record<string, unknown>, farmShape) }))
  )
  forbid(sent.every(({ list, record }) => list in farmLists && list !== 'Purchases' && !!getID(record) && (held(office, record)?.owner ?? user.id) === user.id))
  await office.store.save(() => sent.flatMap(({ list, record }) => {
    const edits = editsIn(fields, getID(record))
    const before = held(office, record)
    // What has left its list stays away: whoever has changed it since didn't know.
    if (before && hasLeft(before.value.list) && !hasLeft(list)) return []
    return [
      {
        kind: 'farmRecord',
        id: getID(record),
        value: { list, record: merged(before, record, edits) },
        owner: user.id,
        saves: Object.values(edits),
      } satisfies Change,
    ]
  }))
}

const held = ({ store }: Office, record: FarmRecord): Held<Kinds['farmRecord']> | undefined => store.get('farmRecord', getID(record))

const hasLeft = (list: FarmList): boolean => Object.values<readonly FarmList[]>(leftFor).some((lists) => lists.includes(list))

/** Later than every copy that the practice has seen: devices take over nothing else. */
function merged(before: Held<Kinds['farmRecord']> | undefined, sent: FarmRecord, edits: Edits): FarmRecord {
  const record = withQuantities(edited(before && { ...before, value: withQuantities(before.value.record) }, withQuantities(sent), edits))
  const latest = Math.max(Date.now(), ...[before?.value.record, sent].map((copy) => (readDate(copy?.DateModified)?.valueOf() ?? 0) + 1))
  return { ...record, DateModified: utcText(new Date(latest)) }
}
