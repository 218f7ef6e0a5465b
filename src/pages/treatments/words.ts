import { isWholeDay, long, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { format, res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import { emptyPeriod, isSamePair, lengthInBook, type Periods } from '@/models/treatments/withdrawalBook'
import { getCourseStringFromDxTx, hourOn, type Course } from '@/models/treatments/course'
import { getPracticeProductName, getProductName, getRouteName, getUnitName, inUnits, isNullOrEmpty, type ProductChoice } from '@/models/treatments/names'
import type { Period, ProductApplication } from '@/models/treatments/ProductApplication'
import type { Begun, DT_Treatment } from '@/models/treatments/TreatmentLine'
import { country } from '@/static/countries'
import { orderTypeJSON, serviceOrderTypeJSON } from '@/static/orderTypes'
import { counted } from '@/static/units'

// What a folded part of a treatment says of itself.

export const joined = (...parts: readonly (string | false | null | undefined)[]): string => parts.filter(Boolean).join(' · ')

export const productWords = ({ Product, PracticeProduct }: { Product?: ProductChoice; PracticeProduct?: ProductChoice }): string =>
  PracticeProduct ? getPracticeProductName(PracticeProduct) : getProductName(Product)

type Dose = Partial<Course & Pick<DT_Treatment, 'Course'>> & { Quantity?: number | string | null; Units?: Named; Route?: Named | null }

/** "20 ml · Intramuscular · Every 12 hours for 3 days" */
export const doseWords = ({ Quantity, Units, Route, ...course }: Dose): string =>
  joined(
    !isNullOrEmpty(Quantity) && inUnits(Quantity!, getUnitName(Units)),
    getRouteName(Route),
    !!course.Course && getCourseStringFromDxTx(course as Course & { Course: boolean }),
  )

type Withdrawal = Pick<ProductApplication, 'WithdrawalMeat' | 'WithdrawalMilk' | 'IsCascadeWithdrawal'>

/** "Meat: 28 days · Milk: 72 hours" */
export function withdrawalWords({ WithdrawalMeat, WithdrawalMilk, IsCascadeWithdrawal }: Withdrawal): string {
  function period(name: string, value: Period, unit: 'Days' | 'Hours'): string {
    const count = TryParseFloat(value, null)
    return `${name}: ${isNullOrEmpty(value) || Number.isNaN(value) ? emptyPeriod() : count === null ? value : counted(count, unit)}`
  }
  return joined(period(res.Meat, WithdrawalMeat, 'Days'), period(res.Milk, WithdrawalMilk, 'Hours'), IsCascadeWithdrawal && res.CascadeUse)
}

/** A period that nobody knows, or that is shorter than the product's own. */
export function isWithdrawalDoubtful(
  { WithdrawalMeat: meat, WithdrawalMilk: milk, periods }: Pick<ProductApplication, 'WithdrawalMeat' | 'WithdrawalMilk' | 'periods'>,
): boolean {
  // What the book says is never doubtful, also when it forbids the milk.
  if (country().hasWithdrawalBook && periods.some((pair) => isSamePair(pair, { meat, milk }))) return false
  const least = (own: string): number => (country().hasWithdrawalBook ? lengthInBook(own) : TryParseFloat(own, 0))
  const isShort = (own: Periods): boolean => TryParseFloat(meat, 0) < least(own.meat) || TryParseFloat(milk, 0) < least(own.milk)
  return isNullOrEmpty(meat) || isNullOrEmpty(milk) || (periods.length > 0 && periods.every(isShort))
}

/** As options of records that have the names alone. One that the list has lost is still on offer. */
export const namesIn = (list: readonly Named[], held: string): Named[] =>
  [...new Set([...list.map(({ Name }) => Name), held])].filter(Boolean).map((name) => ({ ID: name, Name: name }))

interface Supply {
  batchNo?: string
  expiration?: WallTime
  dispensed?: string | null
  prescription?: string
  administer: string
}

export const supplyWords = ({ batchNo, expiration, dispensed, prescription, administer }: Supply): string =>
  joined(
    batchNo,
    long(expiration),
    [...orderTypeJSON(), ...serviceOrderTypeJSON()].find(({ ID }) => ID === dispensed)?.Name,
    dispensed === 'Other' && prescription,
    administer,
  )

/** From when a treatment counts, on a day that was chosen alone. */
export const hourHint = (time: WallTime): string | undefined =>
  isWholeDay(time) ? format(res.WithoutATimeDosesCountFromFORMATO0FORMATCWithdrawalPeriodsFromTheEndOfTheDay, hourOn(time)) : undefined

/** Nothing for one that begins with its record. */
export const delayWords = ({ Delay }: DT_Treatment, { UnknownDelay }: Begun): string =>
  UnknownDelay ? res.StartNotKnownYet : TryParseFloat(Delay, 0) > 0 ? format(res.InFORMATO0FORMATCDays, Delay) : ''

export const startWords = (line: DT_Treatment, record: Begun): string =>
  joined(line.TreatmentMode === 'P' ? res.Prevention : res.Treatment, line.TreatmentMode === 'P' && line.Reason && line.Reason.Name, delayWords(line, record))

/** Those of one part of a record: "0.Route" as "Route". */
export const problemsUnder = (problems: Problems, place: string | number): Problems =>
  Object.fromEntries(
    Object.entries(problems).filter(([field]) => field.startsWith(`${place}.`)).map(([field, text]) => [field.slice(`${place}.`.length), text]),
  )
