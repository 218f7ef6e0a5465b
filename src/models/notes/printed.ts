import { calendarDays, dayAndHour, isLater, isWholeDay, localText, long, onTheWall, readDate, utcText, type UtcTime, type WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { format, res, withinSentence, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { stdProductsActiveSubstanceJSON } from '@/data/libraries/lookups'
import { getNameFromId } from '@/data/libraries/names'
import { orderTypeName } from '@/static/orderTypes'
import { counted } from '@/static/units'
import { getAnimalIDString } from '../clients/names'
import { courseIn, everyWords, laterBy, repeatedWords } from '../treatments/course'
import { amount, dosage, getDayPeriod, getProductId, getRouteName, getUnitName, intlNo, keyify, type ProductChoice } from '../treatments/names'
import { applicationName, type Treating } from '../treatments/treating'
import { getGroupKey, inGroups, isDelivered, productName, quantityOf, sum, type DN_Product, type Note } from './note'
import { contentOf, packCount, packName } from './packs'
import { treatedOn, whose, type DN_Prescription, type NotedDose, type Treated } from './prescriptions'

// What a French prescription says: the page and what the practice keeps of it are made of the same.

/** A line of the document, as the practice takes it. */
export interface PrescriptionLine {
  ProductID: string
  ProductName: string
  RouteID: string | null
  RouteName: string | null
  Advice: string
  UnitID: string | null
  PackSizeID: string | null
  Dispensed: string | null
  ChildPrescription: string | null
  TreatmentQuantity: number
  /** In hours and days. Null forbids. */
  WithdrawalMilk: number | null
  WithdrawalMeat: number | null
  ApplicationInfos: { index: number; date: UtcTime; ProductAppID: string; quantity: number }[]
  /** 0 for a single application. */
  IntervalMinutes: number
  LineNo: number
  DeliveredQuantityPacks?: number
}

/** When milk or meat may be sold again. */
export interface Release {
  /** From the first treatment on, in whole hours or days. Null forbids it. */
  period: number | null
  date: WallTime
}

export interface Printed {
  /** Who is treated, and why. */
  animals: string
  rows: readonly { text: string; delivered: string; milk: number | null; meat: number | null }[]
  milk: Release
  meat: Release
  /** Nobody knows yet when a protocol begins: the document counts days in place of dates. */
  isDelayUnknown: boolean
  isCascade: boolean
  /** From which batches it was taken. */
  batches: string
  Lines: readonly PrescriptionLine[]
}

// ---------------------------------------------------------------- animals

const numbered = (label: string, value: string | number): string => `${label}: ${intlNo(value, 2)}`

function clinicalNotes({ Weight, Temp, Temperature, Celsius, Heart, HeartRate, Resp, RespRate, Notes }: Treating, texts: Texts): string {
  const found = [
    Weight ? numbered(texts.WeightKg, Weight) : '',
    Temp && Temperature ? `${numbered(texts.Temperature, Temperature)} ${Celsius ? '°C' : '°F'}` : '',
    Heart && HeartRate ? numbered(texts.HeartRateBeatsPM, HeartRate) : '',
    Resp && RespRate ? numbered(texts.RespiratoryRateBreathsPM, RespRate) : '',
  ].filter(Boolean).join(', ')
  return [found, Notes].filter(Boolean).join('. ')
}

const diagnosesOf = ({ Diagnoses }: Treated['animal'], texts: Texts): string =>
  (Diagnoses ?? []).map((one) => (getNameFromId('DxTx_Diagnoses', one.data, texts) ?? one.value)).filter(Boolean).join(', ')

/** What was noted of one animal stands behind it; the others are listed. */
function animalText(treated: readonly Treated[], { RenewalProhibited }: DN_Prescription, species: string, texts: Texts): string {
  const animals = [...groupBy(treated, ({ animal, id }) => whose(animal, id)).values()].map((same) => {
    const { animal } = same[0]!
    return {
      ...animal,
      // Treated alike twice, she has got two such doses.
      name: getAnimalIDString(animal.ID, animal.ManagementID) + (same.length > 1 ? ` (${same.length} ×)` : ''),
      notes: [...new Set(same.flatMap(({ parts }) => parts.map((part) => clinicalNotes(part, texts))))].filter(Boolean).join('. '),
    }
  })
  const [known, unknown] = [animals.filter(({ IsBulk }) => !IsBulk), animals.filter(({ IsBulk }) => IsBulk)]
  const alike = groupBy(unknown.filter(({ notes }) => notes), ({ notes }) => notes)
  const heading = format(texts.ForFORMATO0FORMATCAnimals, animals.length) + (species && ` (${species})`)
  const listed = known.filter(({ notes }) => !notes).map(({ name }) => name).join(', ')
  const paragraphs = [
    listed ? `${heading}: ${listed}` : heading,
    known.filter(({ notes }) => notes).map(({ name, notes }) => `${name}: ${notes}`).join('\n'),
    [...alike].map(([notes, { length }]) => (length === animals.length ? notes : `${format(texts.FORMATO0FORMATCUnknownAnimals, length)}: ${notes}`)).join(
      '\n',
    ),
    diagnosesOf(treated[0]!.animal, texts),
  ].filter(Boolean).join('\n\n')
  return RenewalProhibited ? `${paragraphs}\n${texts.RenewalProhibited}` : paragraphs
}

// ---------------------------------------------------------------- quantities

/** A quantity of a line of the note, which stands behind a dose. */
interface Share {
  place: number
  line: DN_Product
  /** Of the dose, which may have none though its line has that of others. */
  batch: string
  quantity: number
}

/** What is charged beyond the doses: the rest of a bottle. The prescriptions of those for whom something was left share it. */
function restFor({ Products, Prescriptions }: Note, key: string, one: DN_Prescription): number {
  const lines = Products.filter((line) => getGroupKey(line) === key)
  const rest = sum([lines[0]?.GroupDeliveredQuantity, ...lines.filter(isDelivered).map((line) => -quantityOf(line))])
  const withAnyOf = (some: readonly DN_Product[]): DN_Prescription[] => {
    const records = new Set(some.flatMap(({ DataEntries }) => DataEntries.map(upper)))
    return Prescriptions.filter(({ DataEntries }) => DataEntries.some((id) => records.has(upper(id))))
  }
  const left = withAnyOf(lines.filter(({ Dispensed }) => Dispensed === 'Dispensed'))
  const sharing = left.length ? left : withAnyOf(lines)
  return rest > 0 && sharing.some(({ ID }) => ID === one.ID) ? rest / sharing.length : 0
}

// ---------------------------------------------------------------- doses

/** One dose of all animals, or a course that isn't cut into steps. */
interface Given {
  dose: NotedDose
  at: WallTime
  end: WallTime
  /** In seconds from the first, by the clock on the wall and as time that passes. */
  since: readonly [onTheWall: number, passed: number]
  isCascade: boolean
  shares: readonly Share[]
  /** Of all animals, with what it has of the rest. */
  quantity: number
  what: string
  when: string
  advice: string
}

/** When the treatments of a record begin: a planned one that has a day alone does so at its end. */
const beginsOf = ({ Protocols, ProtocolStartDate, MultiTreatments }: Treating): WallTime[] => [
  ...(Protocols.length ? [ProtocolStartDate] : []),
  ...MultiTreatments.map(({ StartDate }) => StartDate),
]

/** "14:30", the latest at which one of them was treated: counted from an earlier time, her meat would be sold too early. */
const timeOfDay = (treated: readonly Treated[]): string =>
  treated.flatMap(({ parts }) => parts.flatMap(beginsOf).map((begin) => readDate(begin)?.format('HH:mm') ?? '')).toSorted().at(-1) || '00:00'

/** By the clock on the wall, also on the day on which it changes. */
function atTime(day: WallTime, time: string): WallTime {
  const [date, [hours, minutes]] = [readDate(day), time.split(':').map(Number) as [number, number]]
  return date ? localText(date.hour(date.hour() + hours).minute(date.minute() + minutes)) : day
}

const latestOf = (times: readonly WallTime[]): WallTime => times.reduce((latest, time) => (onTheWall(time) > onTheWall(latest) ? time : latest))

const secondsBetween = (from: WallTime, to: WallTime): number => readDate(to)?.diff(readDate(from), 'second') ?? 0

function dosesOf(treated: readonly Treated[], note: Note, one: DN_Prescription, texts: Texts): Given[] {
  const agreed = new Set(note.header.CascadeWithdrawalDataEntriesConfirmed.map(upper))
  const time = timeOfDay(treated)
  const isDayAlone = time === '23:59'
  const batchOf = batchesOn(note)
  const [template] = treated as [Treated]
  const shares = template.doses.flatMap(({ application }, place) =>
    treated.flatMap(({ doses }): Share[] => {
      const dose = doses[place]
      return dose?.line ? [{ place, line: dose.line, batch: batchOf(dose), quantity: application.totalQuantity }] : []
    })
  )
  const rest = restsAmong(shares, note, one)
  const start = template.doses.map(({ application }) => application.day).toSorted((a, b) => onTheWall(a) - onTheWall(b))[0]!
  return template.doses.map((dose, place): Given => {
    const { application, line } = dose
    // Of a begin without an hour only the days of later doses are known, as everywhere else.
    const at = isDayAlone ? latestOf(treated.map(({ doses }) => doses[place]!.application.time)) : atTime(application.day, time)
    const isCascade = treated.some(({ id, doses }) => agreed.has(upper(id)) && doses[place]?.application.isCascade)
    const own = [...shares, ...rest].filter((share) => share.place === place)
    return {
      dose,
      at,
      end: application.lastDay === application.day ? at : atTime(application.lastDay, time),
      since: [(onTheWall(application.day) - onTheWall(start)) / 1000, secondsBetween(start, application.day)],
      isCascade,
      shares: own,
      quantity: sum([application.totalQuantity * treated.length, ...rest.filter((share) => share.place === place).map(({ quantity }) => quantity)]),
      what: whatIs(dose, texts),
      when: whenIs(dose, at, start, treated.some(({ parts }) => parts.some(({ UnknownDelay }) => UnknownDelay)), texts),
      advice: [line?.Advice, isCascade && texts.CascadeUseConsented].filter(Boolean).join('\n'),
    }
  })
}

/** One that was typed on the line holds for all of it, one that was recorded with a dose for that dose alone. */
function batchesOn({ Products }: Note): (dose: NotedDose) => string {
  const groups = inGroups(Products)
  return ({ application, line }) => {
    const isTyped = line && groups.get(getGroupKey(line))?.some(({ IsBatchRecorded }) => !IsBatchRecorded)
    return isTyped || application.BatchNo ? (line?.BatchNo ?? '') : ''
  }
}

/** Stands with the last dose that was left for somebody. */
const restsAmong = (shares: readonly Share[], note: Note, one: DN_Prescription): Share[] =>
  [...groupBy(shares, ({ line }) => getGroupKey(line))].flatMap(([key, own]) => {
    const left = own.filter(({ line }) => line.Dispensed === 'Dispensed')
    const last = left.find(({ place }) => place === left.at(-1)!.place)
    const quantity = last ? restFor(note, key, one) : 0
    return last && quantity ? [{ ...last, quantity }] : []
  })

const nameOf = ({ application, line }: NotedDose, texts: Texts): string => (line ? productName(line, texts) : applicationName(application, texts))

const substancesOf = (product: ProductChoice, texts: Texts): string =>
  texts === res
    ? stdProductsActiveSubstanceJSON.value.filter(({ StdProductID }) => sameId(StdProductID, getProductId(product))).map(({ Name }) => Name).join(', ')
    : getNameFromId('StandardProducts_ActiveSubstances', getProductId(product), texts) ?? ''

function whatIs(dose: NotedDose, texts: Texts): string {
  const { application, line } = dose
  const { Product, PackSize, Dispensed, ChildPrescription, Units } = line ?? application
  const substances = substancesOf(Product, texts)
  const route = getRouteName(application.Route, texts)
  const name = [
    nameOf(dose, texts),
    substances && `(${substances})`,
    packName(PackSize, texts),
    Dispensed && `(${orderTypeName(Dispensed, ChildPrescription ?? '', texts)})`,
  ]
  const given = [dosage(application.quantity, Units, texts), route && `${texts.ByWay} ${withinSentence(route, texts)}`]
  return [name, given].map((words) => words.filter(Boolean).join(' ')).join('\n')
}

const dayAndPart = (date: WallTime, texts: Texts): string =>
  `${long(date) ?? ''}${isWholeDay(date) ? '' : ` (${withinSentence(getDayPeriod(date, texts), texts)})`}`

function whenIs({ application, course }: NotedDose, at: WallTime, first: WallTime, isDelayUnknown: boolean, texts: Texts): string {
  const day = isDelayUnknown
    ? withinSentence(format(texts.DayFORMATO0FORMATC, (calendarDays(first, application.day) ?? 0) + 1), texts)
    : application.showTime
    ? (dayAndHour(at) ?? '')
    : dayAndPart(at, texts)
  const span = course && repeatedWords(courseIn(course), texts)
  return [texts.At, day, span].filter(Boolean).join(' ')
}

// ---------------------------------------------------------------- series

/** Doses that repeat each other at the same interval are one line. */
interface Series {
  doses: Given[]
  /** In seconds: on the wall, and as time that passes. A change of the clocks breaks one of them at most. */
  intervals: readonly (number | null)[]
}

const isSameDose = (one: Given, other: Given): boolean => {
  const said = ({ what, advice, dose: { application, course } }: Given): string =>
    keyify(what, advice, application.WithdrawalMeat, application.WithdrawalMilk, !!course)
  return !one.dose.course && said(one) === said(other)
}

function inSeries(doses: readonly Given[]): Series[] {
  const all: Series[] = []
  for (const dose of doses) {
    const series = all.findLast(({ doses: [before] }) => isSameDose(before!, dose))
    const last = series?.doses.at(-1)
    const steps = dose.since.map((passed, clock) => (last ? passed - last.since[clock]! : null))
    const intervals = series?.doses.length === 1 ? steps : steps.map((step, clock) => (step === series?.intervals[clock] ? step : null))
    if (series && intervals.some((interval) => interval !== null)) {
      series.doses.push(dose)
      series.intervals = intervals
    } else all.push({ doses: [dose], intervals: [] })
  }
  return all
}

const dayLength = 86_400

/** In seconds, 0 for a single dose. */
const intervalOf = ({ intervals }: Series): number =>
  intervals.find((one) => one !== null && one % dayLength === 0) ?? intervals.find((one) => one !== null) ?? 0

const units = [[dayLength, 'Days'], [3600, 'Hours'], [60, 'Minutes']] as const

/** "every 36 hours", "every 9 days 8 hours". No language says "every 1 day 12 hours". */
function intervalWords(interval: number, texts: Texts): string {
  let left = interval
  const [first, ...others] = units.flatMap(([length, unit]): [count: number, unit: 'Days' | 'Hours' | 'Minutes'][] => {
    const count = left === length || left >= 2 * length ? Math.floor(left / length) : 0
    left -= count * length
    return count ? [[count, unit]] : []
  })
  if (!first) return ''
  const every = others.length ? format(texts[`EveryFORMATO0FORMATC${first[1]}`], first[0]) : everyWords(...first, texts)
  return [every, ...others.map((part) => counted(...part, texts))].join(' ')
}

function wordsOf(series: Series, isDelayUnknown: boolean, texts: Texts): string {
  const { doses } = series
  const { what, when, advice } = doses[0]!
  const repeated = doses.length > 1
    ? [
      intervalWords(intervalOf(series), texts),
      `${texts.For} ${format(texts.FORMATO0FORMATCTreatments, doses.length)}`,
      isDelayUnknown ? '' : `${texts.Until} ${dayAndPart(doses.at(-1)!.at, texts)}`,
    ]
    : []
  return [[what, when, ...repeated].filter(Boolean).join(' '), advice].filter(Boolean).join('\n')
}

function lineOf(series: Series, LineNo: number, texts: Texts): PrescriptionLine {
  const first = series.doses[0]!
  const { application, line } = first.dose
  const { Units, PackSize, Dispensed, ChildPrescription, Product } = line ?? application
  const quantity = sum(series.doses.map((dose) => dose.quantity))
  const content = contentOf(PackSize)
  return {
    ProductID: getProductId(Product),
    ProductName: nameOf(first.dose, texts),
    RouteID: application.Route?.ID ?? null,
    RouteName: application.Route ? getRouteName(application.Route, texts) : null,
    Advice: first.advice,
    UnitID: Units?.ID ?? null,
    PackSizeID: PackSize?.data ?? null,
    Dispensed,
    ChildPrescription,
    TreatmentQuantity: application.quantity,
    WithdrawalMilk: application.WithdrawalMilk,
    WithdrawalMeat: application.WithdrawalMeat,
    ApplicationInfos: series.doses.flatMap(({ at, shares }, index) =>
      [...groupBy(shares, (share) => share.line.ID)].map(([ProductAppID, own]) => ({
        index,
        date: utcText(readDate(at) ?? undefined),
        ProductAppID,
        quantity: sum(own.map((share) => share.quantity)),
      }))
    ),
    IntervalMinutes: intervalOf(series) / 60,
    LineNo,
    ...(content && { DeliveredQuantityPacks: quantity / content }),
  }
}

function deliveredWords({ doses }: Series, { DeliveredQuantityPacks }: PrescriptionLine, texts: Texts): string {
  const { application, line } = doses[0]!.dose
  if (DeliveredQuantityPacks !== undefined) return packCount(DeliveredQuantityPacks)
  return amount(sum(doses.map(({ quantity }) => quantity)), getUnitName((line ?? application).Units, '', texts), texts)
}

// ---------------------------------------------------------------- periods and batches

/** Periods end with the last of them, counted from the end of each course. What is begun counts whole, or it would be sold too early. */
function releaseOf(doses: readonly Given[], first: WallTime, unit: 'Hours' | 'Days'): Release {
  const periodOf = ({ dose: { application } }: Given): number | null => (unit === 'Hours' ? application.WithdrawalMilk : application.WithdrawalMeat)
  if (doses.some((dose) => periodOf(dose) === null)) return { period: null, date: '' }
  const ends = doses.filter(periodOf).map((dose) => laterBy(dose.end, periodOf(dose)!, unit))
  const last = ends.reduce((latest, end) => (onTheWall(end) > onTheWall(latest) ? end : latest), first)
  const passed = unit === 'Hours' ? secondsBetween(first, last) / 3600 : (onTheWall(last) - onTheWall(first)) / (1000 * dayLength)
  const period = Math.ceil(passed)
  return { period, date: laterBy(first, period, unit) }
}

function batchWords(doses: readonly Given[], note: Note, one: DN_Prescription, date: WallTime, vet: string, texts: Texts): string {
  const groups = groupBy(doses.flatMap(({ shares }) => shares), ({ line }) => getGroupKey(line))
  return [...groups].flatMap(([key, shares]) => {
    const left = shares.filter(({ line }) => line.Dispensed === 'Dispensed')
    const delivered = left.length ? left : [{ ...shares[0]!, quantity: restFor(note, key, one) }]
    return [...groupBy(delivered, ({ batch }) => batch)].flatMap(([batch, own]) => {
      const quantity = sum(own.map((share) => share.quantity))
      if (!(quantity > 0)) return []
      const { line } = own[0]!
      const content = contentOf(line.PackSize)
      const many = content ? packCount(quantity / content) : amount(quantity, getUnitName(line.Units, '', texts), texts)
      const what = [many, productName(line, texts), packName(line.PackSize, texts), `[${texts.BN}: ${batch || texts.NotSpecified}]`].filter(Boolean).join(' ')
      return `${format(texts.BatchDeliveredTheFORMATO0FORMATCByFORMATO1FORMATC, long(date) ?? '', vet)}\n${what}`
    })
  }).join('\n')
}

/** All that a prescription says. Null when none of its animals is treated any more. */
export function printed(
  note: Note,
  records: readonly Treating[],
  one: DN_Prescription,
  now: WallTime,
  texts: Texts,
  { species = '', vet = '' }: { species?: string; vet?: string } = {},
): Printed | null {
  const own = new Set(one.DataEntries.map(upper))
  const treated = treatedOn(note, records.filter(({ DataEntryID }) => own.has(upper(DataEntryID))))
  if (!treated.length) return null
  const doses = dosesOf(treated, note, one, texts).sort((a, b) => onTheWall(a.at) - onTheWall(b.at))
  const isDelayUnknown = treated.some(({ parts }) => parts.some(({ UnknownDelay }) => UnknownDelay))
  const first = doses[0]!.at
  const all = inSeries(doses)
  const Lines = all.map((series, place) => lineOf(series, place, texts))
  return {
    animals: animalText(treated, one, species, texts),
    rows: all.map((series, place) => ({
      text: wordsOf(series, isDelayUnknown, texts),
      delivered: deliveredWords(series, Lines[place]!, texts),
      milk: Lines[place]!.WithdrawalMilk,
      meat: Lines[place]!.WithdrawalMeat,
    })),
    milk: releaseOf(doses, first, 'Hours'),
    meat: releaseOf(doses, first, 'Days'),
    isDelayUnknown,
    isCascade: doses.some(({ isCascade }) => isCascade),
    batches: batchWords(doses, note, one, isLater(first, now) ? now : first, vet, texts),
    Lines,
  }
}
