import { calendarDays, chosenDay, localText, onTheWall, startOfToday, type WallTime } from '@/core/dates'
import { TryParseInt } from '@/core/values'
import type { AnimalRecord, AnimalTreatment, FertilityStats } from '@/data/contract/animals'
import { animalName } from './names'

/** What pickers, forms and group rules read of an animal, worked out once when it enters the lookup. */
export interface AnimalStats {
  Name: string
  /** The tag as it is read on the animal: the last four digits, or the first letters and digits. */
  MGT: string
  Selected: boolean
  LastWeighDate: WallTime | null
  LastWeight: number
  LastMobilityDate: WallTime | null
  LastMobilityScore: string | null
  LastLamenessDate: WallTime | null
  /** The day on which the trimmed hoof has to be looked at again. */
  LamenessRecheckRequired?: WallTime | null
  LastBCSDate: WallTime | null
  LastBCSScore: number | null
  LastTreatmentDate: WallTime | null
  LastTreatmentName: string | null
  NextTreatmentDate: WallTime | null
  NextTreatmentName: string | null
  LastProtocolDate: WallTime | null
  LastProtocolName: string | null
  LastSCC: WallTime | null
  LastSCCScore: number | null
  /** Days since; 0 when it never happened. */
  LastHeat: number
  LastCalved: number
  LastService: number
  LastDry: number
  LastScan: number
  Services: number
  /** "+" with the days since the conception, or what the practice wrote. */
  Result: string
  RecheckRequired: boolean | null
  LastProtocol: string
}

/** An animal of the lookup. */
export type Animal = AnimalRecord & AnimalStats

/** Of an animal of which nobody has told anything yet. */
export const blankFertility: FertilityStats = {
  Calved: null,
  Heat: null,
  ServiceDates: [],
  Services: 0,
  LastService: null,
  LastScan: null,
  DryOff: null,
  Conception: null,
  Result: '',
  DaysPregnant: 0,
  Scans: [],
  RecheckRequired: false,
  LastProtocol: '',
  IsRecheckFertilityTag: false,
  RecheckFertilityTag: null,
  IgnoringRecheckFertilityTag: null,
  FertilityEvents: [],
}

/** Counted on from the last scan; null for an animal that isn't known to be pregnant, or whose scan is dated ahead. The practice may write numbers as texts. */
export function daysPregnant(stats: AnimalRecord['FertilityStats'], day = startOfToday()): number | null {
  const scanned = calendarDays(stats?.LastScan, day)
  return stats && scanned !== null && scanned >= 0 && stats.DaysPregnant > 0 ? Number(stats.DaysPregnant) + scanned : null
}

export function createMGTTag(text: string): string {
  if (/[a-z]/i.test(text)) return text.replace(' ', '').slice(0, 16).toUpperCase()
  return text.slice(-4).padStart(4, '0').toUpperCase()
}

/** The entry of the latest day; of several, the one recorded last. Some have an hour, and some don't. */
export function latest<T>(list: readonly T[] | null | undefined, date: (entry: T) => string): T | undefined {
  let found: T | undefined
  for (const entry of list ?? []) if (!found || date(entry).slice(0, 10) >= date(found).slice(0, 10)) found = entry
  return found
}

/** Gives a record from the practice its flat fields. Figures that the practice has sent itself are kept. */
export function addFlatAnimalStats(record: AnimalRecord & Partial<AnimalStats>, now: WallTime = localText()): Animal {
  const animal = record as Animal
  const fertility = animal.FertilityStats
  const since = (date: string | null | undefined): number => calendarDays(date, now) ?? 0
  // A correction stores the moment at which the day began where it was made.
  if (animal.DOB?.endsWith('Z')) animal.DOB = chosenDay(animal.DOB) ?? ''
  animal.Name = animalName(animal)
  animal.MGT = createMGTTag((animal.ManagementID || animal.AnimalID || '').replace(/\s/g, ''))
  animal.Selected = false
  animal.FinalLactation ??= false
  animal.Johnes ??= null
  animal.FertilityStatus ??= null
  animal.SCCCategory ??= null
  animal.DryOffDue ??= null
  animal.DryOffSCC ??= null
  animal.Groups ??= []
  addLastScores(animal)
  addTreatments(animal, now)
  animal.LastHeat = since(fertility?.Heat)
  animal.LastCalved = since(fertility?.Calved)
  animal.LastService = since(fertility?.LastService)
  animal.LastDry = since(fertility?.DryOff)
  animal.LastScan = Math.max(0, since(fertility?.LastScan))
  animal.Services = TryParseInt(fertility?.Services, 0)
  animal.Result = (fertility?.Result ?? '') + (fertility?.Result === '+' && fertility.Conception ? since(fertility.Conception) : '')
  animal.RecheckRequired = fertility?.RecheckRequired ?? null
  animal.LastProtocol = fertility?.LastProtocol || 'N/A'
  return animal
}

function addLastScores(animal: Animal): void {
  if (animal.LastWeight == null) {
    const weighing = latest(animal.HeightWeights, (entry) => entry.WeighDate)
    animal.LastWeighDate = weighing?.WeighDate ?? null
    animal.LastWeight = weighing?.Weight ?? 0
  }
  if (animal.LastMobilityDate == null) {
    const score = latest(animal.MobilityScores, (entry) => entry.ScoreDate)
    animal.LastMobilityDate = score?.ScoreDate ?? null
    animal.LastMobilityScore = score?.Score ?? null
  }
  if (animal.LastLamenessDate == null) {
    const score = latest(animal.LamenessScores, (entry) => entry.ScoreDate)
    animal.LastLamenessDate = score?.ScoreDate ?? null
    const [limb] = score?.LamenessScoreLimbs ?? []
    if (!score || limb) animal.LamenessRecheckRequired = limb?.Recheck ?? null
  }
  if (animal.LastBCSDate == null) {
    const score = latest(animal.BCSStats?.LatestScores, (entry) => entry.Date)
    animal.LastBCSDate = score?.Date ?? null
    animal.LastBCSScore = score?.Score ?? null
  }
  if (animal.LastBCSScore) animal.LastBCSScore = Number(animal.LastBCSScore)
  const recording = latest(animal.ICSCCStats, (entry) => entry.DateAdded)
  animal.LastSCC = recording?.DateAdded ?? null
  animal.LastSCCScore = recording?.Result ?? null
}

/**
 * When an animal was given a treatment, and a course the last time by now; null while that is still to come. Today the hour tells, and
 * where nobody has planned one, only the confirmation.
 */
export function givenOn(treatment: Pick<AnimalTreatment, 'StartDate' | 'EndDate' | 'Confirmed' | 'Recurrances'>, now: WallTime): WallTime | null {
  const { StartDate, EndDate, Confirmed } = treatment
  const isPast = (date: WallTime): boolean => {
    const hour = date.slice(11, 16)
    return date.slice(0, 10) < now.slice(0, 10) || (date.slice(0, 10) === now.slice(0, 10) && (!!Confirmed || (hour > '00:00' && hour <= now.slice(11, 16))))
  }
  if (!StartDate || !isPast(StartDate)) return null
  if (!EndDate || EndDate <= StartDate) return StartDate
  return isPast(EndDate) ? EndDate : (dosesAround(treatment, now).find(isPast) ?? StartDate)
}

/** Of a course, the dose that is due now and the one before. All lie at equal distances. */
function dosesAround({ StartDate, EndDate, Recurrances }: Pick<AnimalTreatment, 'StartDate' | 'EndDate' | 'Recurrances'>, now: WallTime): WallTime[] {
  const [first, last, moment] = [StartDate, EndDate, now].map(onTheWall) as [number, number, number]
  const step = (last - first) / ((Recurrances ?? 1) - 1)
  if (!(step > 0 && step < Infinity)) return []
  const done = Math.floor((moment - first) / step)
  return [done, done - 1].map((place) => `${new Date(first + place * step).toISOString().slice(0, 23)}0000`)
}

/** The treatments in one of the animal's texts, each once. Their own commas stand before a blank or a digit. */
export const namesIn = (text: string | null): string[] => [...new Set(text?.split(/,(?=[^\s\d])/))]

/** Those of the last day on which something was given, and of the next one on which something is due. */
function addTreatments(animal: Animal, now: WallTime): void {
  const days = { last: '', next: '', protocol: '' }
  const names = { last: [] as string[], next: [] as string[], protocol: [] as string[] }
  const enter = (kind: keyof typeof days, day: string, name: string): void => {
    const isNearer = !days[kind] || (kind === 'next' ? day < days[kind] : day > days[kind])
    if (isNearer) [days[kind], names[kind]] = [day, [name]]
    else if (day === days[kind]) names[kind].push(name)
  }
  for (const treatment of animal.Treatments ?? []) {
    const { StartDate, Treatment, ProtocolName } = treatment
    const given = givenOn(treatment, now)
    const day = (given ?? StartDate ?? '').slice(0, 10)
    if (!day) continue
    enter(given ? 'last' : 'next', day, Treatment)
    if (given && ProtocolName) enter('protocol', day, ProtocolName)
  }
  const date = (day: string): WallTime | null => (day ? `${day}T00:00:00.0000000` : null)
  const text = (list: string[]): string | null => (list.length ? list.join(',') : null)
  animal.LastTreatmentDate = date(days.last)
  animal.LastTreatmentName = text(names.last)
  animal.NextTreatmentDate = date(days.next)
  animal.NextTreatmentName = text(names.next)
  animal.LastProtocolDate = date(days.protocol)
  animal.LastProtocolName = text(names.protocol)
}
