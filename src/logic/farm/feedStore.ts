import type { EventInput } from '@fullcalendar/vue3'
import { ref } from 'vue'
import { chosenDay, dayjs, localText, long, readDate, type Dayjs } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { format, res } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import type { Copied, FeedingRecord, MedicineRecord, StockRecord } from '@/data/contract/farm'
import type { FeedingCourse, FeedingLine } from '@/data/feedingRow'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { ensureTamselHasAnimals } from '@/models/clients/animalExchange'
import { _getAnimal, animalsLookup } from '@/models/clients/animals'
import { groupOf, groupRecord, membersOf } from '@/models/clients/groups'
import { courseEnd, Feeding, timesBetween, timesOf } from '@/models/farm/feeding'
import { longestPeriods, unitOf } from '@/models/farm/medicine'
import type { PlannedFeeding } from '@/models/farm/schedule'
import { batchesOf, type StockBatch } from '@/models/farm/stock'
import { getCourseStringFromDxTx } from '@/models/treatments/course'
import { amount } from '@/models/treatments/names'
import type { Choice } from '@/static/options'
import type { StockLine } from './stockLines'

/** The tab that was open last. */
export const feedTab = ref<'FeedStore' | 'Feeding'>('FeedStore')

export async function openFeedStore(): Promise<void> {
  void ensureTamselHasAnimals().catch(BrisvoErrorHandler)
  await applyDatabaseDataForPage('FeedStore')
}

// ---------------------------------------------------------------- words

/** "140 kg" */
export const amountOf = (quantity: number | string, stock: Pick<StockRecord, 'Unit' | 'UnitId'> | null): string =>
  amount(TryParseFloat(quantity, 0), stock ? unitOf(stock) : '')

const units = { m: 'Minutes', h: 'Hours', d: 'Days', w: 'Weeks' } as const

/** "Every 3 Days for 3 weeks" */
export const courseWords = ({ Course_Every, Course_Every_Duration, Course_For, Course_For_Duration }: FeedingCourse): string =>
  getCourseStringFromDxTx({
    Course: true,
    Course_Every,
    Course_Every_Duration: units[Course_Every_Duration],
    Course_For,
    Course_For_Duration: units[Course_For_Duration],
  })

// ---------------------------------------------------------------- the calendar

/** More often than one reads each time: its days say enough. */
const isDaily = (course: FeedingCourse): boolean => timesOf(course) > 1 && (TryParseFloat(course.Course_Every, 0) <= 1 || course.Course_Every_Duration === 'm')

const titleOf = ({ Name, Feed, Medicine }: FeedingLine): string => {
  const feed = Medicine ? format(res.FORMATO0FORMATCWithFORMATO1FORMATC, Feed, Medicine) : Feed
  return `${Name} - ${feed}`
}

/** One event for a feeding of every day, else one for each time, between two days. */
export const feedingEvents = (planned: readonly PlannedFeeding[], from: Date, to: Date): EventInput[] =>
  planned.flatMap((feeding) => timesOn(feeding, dayjs(from), dayjs(to)).map((times) => ({ ...lookOf(feeding), ...times })))

const lookOf = (feeding: PlannedFeeding): EventInput => ({
  id: feeding.key,
  title: titleOf(feeding),
  color: feeding.isMedicated ? '#dff0d8' : '#d9edf7',
  contrastColor: '#000',
  extendedProps: { feeding },
})

function timesOn(course: FeedingCourse, from: Dayjs, to: Dayjs): EventInput[] {
  if (!isDaily(course)) return timesBetween(course, from, to).map((time) => ({ start: localText(time), allDay: course.Course_Every_Duration === 'd' }))
  const [start, end] = [readDate(chosenDay(course.Date)), courseEnd(course)]
  if (!start?.isBefore(to) || !end?.isAfter(from)) return []
  // The calendar leaves out the day on which an event ends.
  const lastDay = end.subtract(1, 'millisecond')
  return [{ start: start.format('YYYY-MM-DD'), end: lastDay.add(1, 'day').format('YYYY-MM-DD'), allDay: true }]
}

// ---------------------------------------------------------------- what is fed, and to whom

/** What a dialog offers of a store: all of which something is left, by name. */
export const offered = <T extends StockRecord & { Expiration: string }>(stock: readonly T[]): StockBatch<T>[] =>
  batchesOf(stock).filter(({ Quantity }) => Quantity > 0).toSorted((one, other) => one.records[0]!.Name.localeCompare(other.records[0]!.Name))

/** `line` says whether it has expired. */
export function offerOf<T extends StockRecord & { Expiration: string }>(
  { ID, records, Quantity }: StockBatch<T>,
  line: (record: T) => StockLine,
): Choice<string> {
  const record = records[0]!
  const expiry = line(record).expired || (long(chosenDay(record.Expiration)) ?? record.Expiration)
  return { ID, Name: `${record.Name} (${[record.BatchNo, expiry, amountOf(Quantity, record)].filter(Boolean).join(', ')})` }
}

/** A copy of what was chosen, which tells nothing of the stock. */
export const copyOf = <T extends StockRecord>(record: T): Copied<T> => ({ ...record, Moves: undefined })

/** The same of a medicine, which may have been bought twice. */
export const medicineIn = ({ records }: StockBatch<MedicineRecord>): Copied<MedicineRecord> => ({ ...copyOf(records[0]!), ...longestPeriods(records) })

type FedGroup = FeedingRecord['ManagementGroups'][number]

/** A group with its present members; all animals where none is named. */
export function fedGroup(id: string | null): FedGroup {
  const members = id ? membersOf(id) : animalsLookup.value
  const record = groupOf(id)?.record ?? groupRecord({ id: emptyGuid(), name: res.AllAnimals })
  return { ...record, total: members.length, animals: members.map(({ ID }) => ID) }
}

/** A stored feeding with its animals and groups as they are now. One that is over was fed to those that it names. */
export const asOfNow = (stored: FeedingRecord): Feeding =>
  new Feeding({
    ...stored,
    Animals: stored.Animals.map((animal) => _getAnimal(animal.ID) ?? animal).map(identityOf),
    ManagementGroups: courseEnd(stored)?.isBefore(dayjs())
      ? stored.ManagementGroups
      : stored.ManagementGroups.map((group) => (groupOf(group.id) ? fedGroup(group.id) : group)),
  })

/** Of an animal, a feeding keeps by what it is found again. */
export const identityOf = (
  { ID, AnimalID, ManagementID }: { ID: string; AnimalID?: string | null; ManagementID?: string | null },
): FeedingRecord['Animals'][number] => ({
  ID,
  AnimalID: AnimalID ?? '',
  ManagementID: ManagementID ?? '',
})
