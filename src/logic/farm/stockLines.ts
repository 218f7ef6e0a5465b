/*
 * Turns medicine and feed records into lines of ready text, then searches, groups and orders them.
 * Both kinds of record pass through `lineOf`, which judges emptiness and expiry; `medicineLine`
 * and `feedLine` only work out the dates for it. `stockGroups` sees nothing but finished lines, so
 * whatever it should find or sort by must already be in them.
 */
import { chosenDay, long, monthYear, short, startOfToday, type WallTime } from '@/core/dates'
import { format, res } from '@/core/texts'
import { compare, groupBy } from '@/core/values'
import type { FeedRecord, MedicineRecord, StockRecord } from '@/data/contract/farm'
import { getID } from '@/data/farmLists'
import { lastDay, unitOf } from '@/models/farm/medicine'
import { amount, intlNo } from '@/models/treatments/names'
import { fold } from '@/ui/fields/matching'

/** What lies in a farm's store, as a list shows it. */
export interface StockLine {
  key: string
  name: string
  /** "19 of 62 ml" */
  quantity: string
  /**
   * Also true below zero, as more may have been taken than was entered.
   */
  isEmpty: boolean
  /** Batch, expiry and the day on which it came. */
  facts: string
  /**
   * The last good day, or empty where none is known.
   */
  expires: WallTime
  /** "Expired 05/26" */
  expired: string
  /** In a premix. */
  medicine: string
}

interface Description {
  expires: WallTime
  /** As it stands on the label. */
  expiry: string
  came: string | null
  medicine?: string
}

function lineOf(record: StockRecord, { expires, expiry, came, medicine = '' }: Description): StockLine {
  const { Name, BatchNo, Quantity, StartQuantity } = record
  const whole = amount(StartQuantity, unitOf(record))
  const isEmpty = Quantity <= 0
  // The day of expiry itself is still good, and a record without one never expires.
  const hasExpired = !!expires && expires < startOfToday()
  return {
    key: getID(record),
    name: Name.trim(),
    quantity: Quantity === StartQuantity ? whole : format(res.FORMATO0FORMATCOfFORMATO1FORMATC, intlNo(Quantity, 2), whole),
    isEmpty,
    facts: [BatchNo, !hasExpired && expiry && `${res.Exp} ${expiry}`, came && format(res.BoughtFORMATO0FORMATC, came)].filter(Boolean).join(' · '),
    expires,
    expired: hasExpired ? format(res.ExpiredFORMATO0FORMATC, expiry) : '',
    medicine,
  }
}

export function medicineLine(medicine: MedicineRecord): StockLine {
  // A label names a month only, and the medicine is good until that month's last day.
  const day = lastDay(medicine)
  return lineOf(medicine, { expires: day, expiry: monthYear(day), came: short(medicine.TransactionDate) })
}

export function feedLine(feed: FeedRecord): StockLine {
  const day = chosenDay(feed.Expiration) ?? ''
  return lineOf(feed, { expires: day, expiry: long(day) ?? '', came: short(chosenDay(feed.Date)), medicine: feed.isMedicine ? feed.Medicine : '' })
}

/** By name, those that are used up last; of each, what expires first comes first. */
export function stockGroups(lines: readonly StockLine[], typed = ''): StockLine[][] {
  // With nothing typed this is empty, and every line matches.
  const wanted = fold(typed.trim())
  const found = lines.filter(({ name, facts, medicine }) => fold(`${name} ${facts} ${medicine}`).includes(wanted))
  // A missing expiry counts as "9", which sorts behind a year such as 2027, so those lines follow
  // the dated ones.
  const byExpiry = (one: StockLine, other: StockLine): number =>
    Number(one.isEmpty) - Number(other.isEmpty) || compare(one.expires || '9', other.expires || '9')
  // Lines are sorted within their group first: a group then counts as used up just when its first
  // line is empty.
  return [...groupBy(found, ({ name }) => fold(name)).values()]
    .map((group) => group.toSorted(byExpiry))
    .toSorted(([one], [other]) => Number(one!.isEmpty) - Number(other!.isEmpty) || one!.name.localeCompare(other!.name))
}
