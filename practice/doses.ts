import { utcText } from '@/core/dates'
import { upper } from '@/core/ids'
import { TryParseFloat } from '@/core/values'
import type { AskedTreatment } from '@/data/contract/alerts'
import type { MedicineRecord } from '@/data/contract/farm'
import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import { getID } from '@/data/farmLists'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { batchesOf, batchesWith, withDose } from '@/models/farm/stock'
import { DataEntryFormTypes } from '@/static/forms'
import type { User } from './accounts'
import type { Office } from './office'
import type { Change } from './store'

// Two phones that are online at the same time send their records and their cupboards in turns. A dose is what the record says that stands.

interface Dose {
  medicine: string
  quantity: number
}
/** By the line's own ID, with which its moves in the cupboard begin. */
type Doses = ReadonlyMap<string, Dose>

function dosesIn(records: readonly unknown[]): Doses {
  const doses = new Map<string, Dose>()
  for (const record of records) {
    for (const { TID, MedicineID, Dosage } of readRecord(record).TreatedAnimalResults ?? [])
      if (TID) doses.set(upper(TID), { medicine: upper(MedicineID), quantity: TryParseFloat(Dosage, 0) + (doses.get(upper(TID))?.quantity ?? 0) })
  }
  return doses
}

/** One that can't be read tells of no dose, and is kept all the same. */
function readRecord(record: unknown): Partial<FarmTreatments> {
  try {
    return ((typeof record === 'string' ? JSON.parse(record) : record) ?? {}) as Partial<FarmTreatments>
  } catch {
    return {}
  }
}

export const dosesOfEvent = (event: TaskRecord | undefined): Doses =>
  dosesIn(
    ((event?.DataEntries ?? []) as DataEntryRecord[]).flatMap((
      { DataEntryType, Payload },
    ) => (DataEntryType === DataEntryFormTypes.Treatments ? [Payload] : [])),
  )

export const dosesOfDecision = (decision: Partial<AskedTreatment> | undefined): Doses => dosesIn([decision?.EditPayload])

/** What has to change in a farmer's cupboard once other doses stand than before. The phones send what has left it first. */
export function settledDoses({ store }: Office, user: User, before: Doses, after: Doses): Change[] {
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter((id) => JSON.stringify(before.get(id)) !== JSON.stringify(after.get(id)))
  if (!changed.length) return []
  const held = [...store.all('farmRecord')].filter(({ owner, value }) => owner === user.id && value.list === 'Medicines')
  const known = held.map(({ value }) => value.record as MedicineRecord)
  const now = changed.reduce((stock, id) => withStanding(stock, id, after.get(id)), known)
  return now.flatMap((record, place): Change[] => {
    if (record === known[place]) return []
    const DateModified = utcText(new Date(Math.max(Date.now(), Date.parse(record.DateModified) + 1)))
    return [{ kind: 'farmRecord', id: getID(record), value: { list: 'Medicines', record: { ...record, DateModified } }, owner: user.id }]
  })
}

function withStanding(stock: readonly MedicineRecord[], id: string, dose: Dose | undefined): MedicineRecord[] {
  const holding = batchesWith(batchesOf(stock), id)
  const meant = holding.find(({ records }) => records.some((record) => getID(record) === dose?.medicine)) ?? holding[0]
  const moved = new Map(
    holding.flatMap((batch) => withDose(batch, batch === meant ? (dose?.quantity ?? 0) : 0, id).records).map((record) => [getID(record), record]),
  )
  return stock.map((record) => moved.get(getID(record)) ?? record)
}
