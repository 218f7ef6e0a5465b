/*
 * Keeps a cow's fertility record up to date from events and pregnancy scans. Events are sorted by
 * date and applied one by one: each new one adds a line to the history, then consequences decides
 * what it changes. Scans take a path of their own, but both end in settled, which carries the
 * outcome over to the status, the tag and the other statistics. Dates are compared as strings, so
 * they must be written in a form that sorts by time. The animal passed in is left as it was;
 * callers must use the one returned.
 */
import type { AnimalRecord, BCSStats, FertilityStats } from '@/data/contract/animals'
import { dayStart, minusDays, sameDay, type WallTime } from '@/core/dates'
import { blankFertility } from '@/models/clients/animalStats'
import type { Scan } from '@/models/entries/findings'
import type { HeatService_Data } from '@/models/entries/breeding/breedingEvents'
import type { BreedingEventType } from '@/static/breeding'
import type { Words } from './histories'

// Where a cow stands between two calvings, worked out anew from each event and scan. They may come in any order: a calving of
// last week is often told after the service of yesterday.

const gestation = 282
/**
 * Days before the expected calving. A conception on 27 April gives a calving on 3 February, 282
 * days later, and drying off on 9 December, 226 days later.
 */
const dryPeriod = 56

/**
 * The state that a calving brings back, unless the last scan is as late as the calving or later.
 */
const unscanned = { LastScan: null, Conception: null, Result: '', DaysPregnant: 0, Scans: [], RecheckRequired: false, LastProtocol: '' }

export const unscored: BCSStats = { Scores: [], AllBackFat: [], LatestScores: [], DryOff: null, PredictedCalving: null }

/** The names of events in histories. */
const names: Record<BreedingEventType, string> = { 'Calving': 'Calved', 'Heat': 'Heat', 'Service': 'Served', 'Dry Off': 'Dried off' }

type Event = Pick<HeatService_Data, 'Type' | 'Date'> & Partial<Pick<HeatService_Data, 'BCS' | 'Comment' | 'BullName' | 'CalvingCode' | 'CalfHealth'>>

const latest = (...dates: (WallTime | null | undefined)[]): WallTime | null => dates.filter(Boolean).sort().at(-1) ?? null

export const withEvents = (animal: AnimalRecord, events: readonly Event[], words: Words): AnimalRecord =>
  events.toSorted((one, other) => (one.Date < other.Date ? -1 : 1)).reduce((known, event) => withEvent(known, event, words), animal)

function withEvent(animal: AnimalRecord, event: Event, words: Words): AnimalRecord {
  const { Type, Date } = event
  const stats = animal.FertilityStats ?? blankFertility
  // An unfinished form changes nothing.
  if (!Type || !Date) return animal
  // The history keeps the name as said, and the check for duplicates compares that: the same type
  // must be given the same name each time.
  const Event = words.say(names[Type])
  // Two forms may tell of the same calving.
  if (stats.FertilityEvents.some((known) => known.Event === Event && sameDay(known.Date, Date))) return animal
  const Details = [event.BullName, event.CalvingCode, event.CalfHealth, event.Comment].filter(Boolean).join(', ')
  const told = { ...stats, FertilityEvents: [...stats.FertilityEvents, { Date, Event, BCS: Number(event.BCS) || null, Details, Source: words.source }] }
  // The consequences are worked out from the state before this event and laid over it. If there
  // are none, the line in the history still stays.
  return settled(animal, { ...told, ...consequences[Type](stats, Date) }, words)
}

/** What each kind of event changes. One from before the last calving changes nothing any more. */
const consequences: Record<BreedingEventType, (stats: FertilityStats, date: WallTime) => Partial<FertilityStats>> = {
  'Calving': (stats, date) => {
    // A calving told late clears only what came before it: with services on 10 December and 20
    // April, one of 1 March leaves the April service, and Services becomes 1. The same calving
    // again stops here.
    if (date <= (stats.Calved ?? '')) return {}
    return {
      Calved: date,
      Heat: (stats.Heat ?? '') > date ? stats.Heat : null,
      ...servedOn(stats.ServiceDates.filter((day) => day > date)),
      ...((stats.LastScan ?? '') < date && unscanned),
    }
  },
  'Heat': ({ Calved, Heat }, date) => (date < (Calved ?? '') ? {} : { Heat: latest(Heat, date) }),
  'Service': ({ Calved, ServiceDates, LastScan, Result }, date) => {
    if (date < (Calved ?? '')) return {}
    // Who is served again isn't pregnant from before.
    const isLost = Result === '+' && date > (LastScan ?? '')
    // Sorted because a service may be told late: 10 May added to 3 and 24 May makes three, and the
    // last is still 24 May. Scans stay listed even if the pregnancy is lost.
    return { ...servedOn([...ServiceDates, date].sort()), ...(isLost && { Result: '', Conception: null, DaysPregnant: 0 }) }
  },
  'Dry Off': ({ DryOff }, date) => ({ DryOff: latest(DryOff, date) }),
}

/**
 * Sets the three fields together so that they agree. The dates must come in ascending order, as
 * the last one is taken for the latest.
 */
const servedOn = (dates: WallTime[]): Partial<FertilityStats> => ({ ServiceDates: dates, Services: dates.length, LastService: dates.at(-1) ?? null })

const sexes: Readonly<Record<string, string>> = { F: 'Female', M: 'Male' }

export function withScan(animal: AnimalRecord, record: Scan, words: Words): AnimalRecord {
  const stats = animal.FertilityStats ?? blankFertility
  const { EventDate, Pregnant = null, RecheckRequired = false } = record
  const Days = Number(record.Days) || 0
  const LastProtocol = (record.TreatmentProtocolNames ?? []).filter(Boolean).join(', ')
  // Must be later than both the last scan and the last calving; a scan with the same time as
  // either doesn't count as the latest.
  const isLatest = EventDate > (latest(stats.LastScan, stats.Calved) ?? '')
  // Without a result there is no line in the history: only the recheck and the protocol change,
  // and an empty protocol leaves the earlier one.
  if (Pregnant === null) return isLatest ? settled(animal, { ...stats, RecheckRequired, LastProtocol: LastProtocol || stats.LastProtocol }, words) : animal
  const FertilityEvents = [...stats.FertilityEvents, {
    Date: EventDate,
    Event: words.say(Pregnant ? 'Pregnant' : 'Not pregnant'),
    BCS: Number(record.BCS) || null,
    Details: record.Comments ?? '',
    Source: words.source,
  }]
  // An older scan is kept as history but mustn't overturn a newer result or calving.
  if (!isLatest) return { ...animal, FertilityStats: { ...stats, FertilityEvents } }
  // One entry for each sex that is known by its code; other codes drop out.
  const Multiple = Pregnant ? (record.Sex ?? []).flatMap(({ ID }) => sexes[ID] ?? []) : []
  // Conception is counted back from the day of the scan: 35 days on 1 June give 27 April.
  return settled(animal, {
    ...stats,
    FertilityEvents,
    LastScan: EventDate,
    RecheckRequired,
    LastProtocol,
    Result: Pregnant ? '+' : '-',
    DaysPregnant: Pregnant ? Days : 0,
    Conception: Pregnant ? minusDays(dayStart(EventDate), Days) : null,
    Scans: [{ Date: EventDate, Multiple }, ...(stats.Scans ?? [])],
  }, words)
}

/** What other parts of the record repeat. */
function settled(animal: AnimalRecord, stats: FertilityStats, { say }: Words): AnimalRecord {
  const { Calved, DryOff, Conception, Result, Services, RecheckRequired } = stats
  // Compared with the copy in TCMStats before that is overwritten below, so a calving raises the
  // lactation once and later events leave it alone.
  const hasCalved = !!Calved && Calved > (animal.TCMStats?.Calved ?? '')
  // A drying off from before the last calving belongs to the lactation that is over. Being dry
  // comes before being pregnant in the status, as a dry cow is often both.
  const isDry = !!DryOff && DryOff > (Calved ?? '')
  return {
    ...animal,
    FertilityStats: stats,
    FertilityStatus: say(isDry ? 'Dried off' : Result === '+' ? 'Pregnant' : Services ? 'Served' : 'Calved'),
    Tag: RecheckRequired ? say('Recheck') : null,
    BCSStats: { ...(animal.BCSStats ?? unscored), Calved, DryOff, PredictedCalving: minusDays(Conception, -gestation) },
    TCMStats: animal.TCMStats && { ...animal.TCMStats, Calved, DryOff, Lactation: animal.TCMStats.Lactation + Number(hasCalved) },
    DryOffDue: minusDays(Conception, dryPeriod - gestation),
  }
}
