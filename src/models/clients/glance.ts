// What a vet wants to know of an animal at first sight.
import { calendarDays, dayEnd, isLater, localText, minusDays, short, sameDay, startOfToday, type WallTime } from '@/core/dates'
import { format, res } from '@/core/texts'
import { daysAgo, kilograms } from '@/core/units'
import { compare, groupBy } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import { withItsComma } from '@/static/figures'
import { counted, daysSince } from '@/static/units'
import { daysPregnant, givenOn, latest, type Animal } from './animalStats'
import type { Client } from './Client'

export interface Figure {
  figure: string
  caption: string
  /** Calls for the vet's attention, or is as it should be. */
  look?: 'due' | 'good'
}

type Limits = Pick<Client, 'AGP' | 'SCC_Threshold'>

const dated = (caption: string, date: string, day?: WallTime): string => `${caption}, ${daysAgo(date, day)}`

/** Where the animal stands, then its last scores. What was never recorded is left out. */
export const figuresOf = (animal: Animal, limits: Limits): Figure[] =>
  [lactation(animal), pregnancy(animal, limits), ...milk(animal, limits), condition(animal), mobility(animal), weight(animal)].filter((figure) =>
    figure !== null
  )

interface Dose {
  name: string
  time: WallTime
}

/** What decides which medicine she may be given on a day, and how much of it. `given`: what the practice hasn't heard of yet. */
export const dosingFigures = (animal: Animal, limits: Limits, given: readonly Dose[] = [], day = startOfToday()): Figure[] =>
  [weight(animal, day), pregnancy(animal, limits, day), lactation(animal, day), ...givenLately(animal, given, day)].filter((figure) => figure !== null)

/** How she stood on a day, in words and numbers that keep their places from one animal to the next. The colour calls for another look. */
export function lastFigures(
  { FertilityStats: stats, LastBCSScore, LastWeight }: Pick<Animal, 'FertilityStats' | 'LastBCSScore' | 'LastWeight'>,
  day: WallTime,
): (readonly [label: string, value: string, colour?: string])[] {
  const since = (date: WallTime | null | undefined): string => (sameDay(date, day) ? res.Today : (daysSince(date, day) ?? '–'))
  const conceived = stats?.Result === '+' && daysSince(stats.Conception, day) ? calendarDays(stats.Conception, day) : ''
  const result = stats?.Result === '-' ? res.NotPregnant : `${stats?.Result ?? ''}${conceived}`
  return [
    [res.LastCalved, since(stats?.Calved)],
    [res.LastService, since(stats?.LastService)],
    [res.Services, String(stats?.Services || '–')],
    [res.LastHeat, since(stats?.Heat)],
    [res.LastScan, since(stats?.LastScan)],
    [res.LastResult, result || '–', stats?.RecheckRequired ? 'var(--due)' : undefined],
    [res.BCS, LastBCSScore ? LastBCSScore.toFixed(2) : '–'],
    [res.Weight, LastWeight ? kilograms(LastWeight) : '–'],
    [res.DryOff, since(stats?.DryOff)],
  ]
}

/** The last dose of each medicine in a week: more of the same could be too much. */
export function givenLately({ Treatments }: Pick<Animal, 'Treatments'>, given: readonly Dose[], day: WallTime): Figure[] {
  const now = sameDay(day, startOfToday()) ? localText() : dayEnd(day)!
  const begin = minusDays(now, 7)
  const known = (Treatments ?? []).map((treatment): Dose => ({ name: treatment.Treatment, time: givenOn(treatment, now) ?? '' }))
  const recent = [...known, ...given].filter(({ time }) => time && !isLater(begin, time)).sort((one, other) => compare(other.time, one.time))
  return [...groupBy(recent, ({ name }) => name).values()].flatMap(([last]) => (last ? { figure: last.name, caption: daysAgo(last.time, day) } : []))
}

function lactation({ FertilityStats: stats, TCMStats }: Animal, day?: WallTime): Figure | null {
  const milked = daysSince(stats?.Calved, day)
  if (!stats?.Calved || !milked) return null
  const dry = daysSince(stats.DryOff, day)
  if (dry && stats.DryOff! > stats.Calved) return { figure: dry, caption: res.Dry }
  const number = TCMStats?.Lactation
  return { figure: milked, caption: number ? format(res.InMilkLactationFORMATO0FORMATC, number) : res.InMilk }
}

/** What happened last says most: a service after a scan without a calf starts anew. */
function pregnancy({ FertilityStats: stats }: Animal, { AGP }: Limits, day?: WallTime): Figure | null {
  if (!stats) return null
  const { Calved, LastService, LastScan, Result, Conception, RecheckRequired } = stats
  if (Result === '+') {
    const days = daysPregnant(stats, day)
    const due = short(minusDays(Conception, -AGP))
    const words = due ? format(res.PregnantDueFORMATO0FORMATC, due) : res.Pregnant
    return days === null
      ? { figure: words, caption: LastScan ? format(res.ScannedFORMATO0FORMATC, daysAgo(LastScan, day)) : '', look: 'good' }
      : { figure: counted(days, 'Days'), caption: words, look: 'good' }
  }
  if (RecheckRequired && LastScan) return { figure: res.RecheckRequired, caption: format(res.ScannedFORMATO0FORMATC, daysAgo(LastScan, day)), look: 'due' }
  const served = daysSince(LastService, day)
  if (served && [LastScan, Calved].every((date) => LastService! > (date ?? ''))) return { figure: served, caption: res.SinceTheLastService }
  if (Result === '-' && LastScan) return { figure: res.NotPregnant, caption: format(res.ScannedFORMATO0FORMATC, daysAgo(LastScan, day)) }
  return Calved ? { figure: res.NotServed, caption: res.SinceTheLastCalving } : null
}

function milk({ ICSCCStats }: Animal, { SCC_Threshold }: Limits): Figure[] {
  const recording = latest(ICSCCStats, ({ DateAdded }) => DateAdded)
  if (!recording) return []
  const { DateAdded, Yield, Result } = recording
  const figures: Figure[] = []
  // Some laboratories count cells without knowing the yield.
  if (Yield) figures.push({ figure: kilograms(Yield), caption: dated(res.Milk, DateAdded) })
  // None at all is a result, too.
  if (Result !== null && Result !== undefined)
    figures.push({ figure: String(Result), caption: dated(res.CellCount, DateAdded), look: Result >= SCC_Threshold ? 'due' : undefined })
  return figures
}

const condition = ({ LastBCSDate, LastBCSScore }: Animal): Figure | null =>
  LastBCSDate && LastBCSScore ? { figure: withItsComma(LastBCSScore.toFixed(2)), caption: dated(res.Condition, LastBCSDate) } : null

/** From 2 on, a cow is lame. */
const mobility = ({ LastMobilityDate, LastMobilityScore }: Animal): Figure | null =>
  LastMobilityDate && LastMobilityScore
    ? { figure: LastMobilityScore, caption: dated(res.MobilityScore, LastMobilityDate), look: parseInt(LastMobilityScore) >= 2 ? 'due' : undefined }
    : null

const weight = ({ LastWeighDate, LastWeight }: Animal, day?: WallTime): Figure | null =>
  LastWeighDate && LastWeight ? { figure: kilograms(LastWeight), caption: dated(res.Weight, LastWeighDate, day) } : null

// ---------------------------------------------------------------- events

export interface AnimalEvent {
  date: string
  text: string
  detail: string
}

const joined = (...parts: (string | null | undefined)[]): string => parts.filter(Boolean).join(', ')

/** What was done to the animal and found lately, newest first. Milk recordings come every month and tell nothing of their own. */
export function latestEvents(animal: AnimalRecord): AnimalEvent[] {
  const now = localText()
  const events: AnimalEvent[] = [
    ...(animal.FertilityStats?.FertilityEvents ?? []).map(({ Date, Event, Details }) => ({ date: Date, text: Event, detail: Details })),
    // Planned ones lie among those that were given.
    ...(animal.Treatments ?? []).map((treatment) => ({
      date: givenOn(treatment, now) ?? '',
      text: treatment.Treatment,
      detail: joined(treatment.ProtocolName, treatment.TreatmentReason),
    })),
    ...(animal.ClinicalExaminations ?? []).map((found) => ({
      date: found.EventDate,
      text: joined(...(found.DiagnosesList ?? [])) || res.ClinicalExaminations,
      detail: joined(...(found.TreatmentList ?? []), found.Notes),
    })),
    ...(animal.LamenessScores ?? []).map(({ ScoreDate, LamenessScoreLimbs, CowComment }) => ({
      date: ScoreDate,
      text: res.HoofTrimming,
      detail: joined(...lesionsOf(LamenessScoreLimbs), CowComment),
    })),
    ...(animal.TCMStats?.Diagnoses ?? []).map(({ Date, Name }) => ({ date: Date, text: Name, detail: '' })),
    ...(animal.Labs ?? []).map(({ DateSubmitted, TestName, ResultText }) => ({ date: DateSubmitted, text: TestName, detail: ResultText })),
    ...(animal.Notes ?? []).map(({ Date, Notes }) => ({ date: Date, text: Notes, detail: '' })),
  ]
  return events.filter(({ date }) => date && date.slice(0, 10) <= now.slice(0, 10)).sort((one, other) => compare(other.date, one.date)).slice(0, 6)
}

const lesionsOf = (limbs: AnimalRecord['LamenessScores'][number]['LamenessScoreLimbs']): string[] =>
  limbs.flatMap(({ Limb, LamenessAreas }) => LamenessAreas.flatMap(({ Diagnoses }) => Diagnoses.map(({ Name }) => `${Name} (${res[Limb]})`)))
