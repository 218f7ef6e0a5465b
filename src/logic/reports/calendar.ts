import { dayjs, dayStart, hourSpan, isWholeDay, localText, readDate, startOfToday, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { groupBy, type Named } from '@/core/values'
import type { ScheduledTreatment } from '@/data/contract/animals'
import type { LookupPair } from '@/data/libraries/lookups'
import { getNameFromId, getNameFromName } from '@/data/libraries/names'
import { isOfLine } from '@/data/noteKeys'
import { _getAnimal, animalsLookup } from '@/models/clients/animals'
import { getAnimalIDString } from '@/models/clients/names'
import { saidElsewhere, trackerEntries } from '@/models/treatments/tracker'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { dosage, getRouteName, getUnitName, inUnits } from '@/models/treatments/names'
import { latestUpdates, updatesIn } from '@/models/treatments/scheduled'
import { applicationName, type Application } from '@/models/treatments/treating'
import { whole } from '@/ui/tableRows'
import type { ReportPart } from './report'
import type { Treated } from './treated'

export const dayKey = 'YYYY-MM-DD'

/** What some animals are given together: the same product or procedure, dose and route. */
export interface Due {
  /** "14:30 – 15:10", or nothing where only the day counts. */
  time: string
  name: string
  dose: string
  animals: readonly string[]
  /** "Administered" once they have got it, so that nobody gives it again. */
  given?: string
}

export interface CalendarDay {
  /** "2027-01-31" */
  day: string
  due: readonly Due[]
}

/** One animal's part of it. */
interface Dose extends Omit<Due, 'animals' | 'time'> {
  day: string
  /** Null where only the day counts. */
  moment: WallTime | null
  /** Which dose of its course or protocol it is: cows that are treated one after the other get each of them together. */
  turn: string
  animal: Pick<Treated, 'ID' | 'ManagementID'>
}

/** What was due on the day of the visit, or on its record's own, is no longer to be done. What a record dated ahead tells of is. */
function isPast(time: WallTime, { EventDate }: Treated, visit: WallTime): boolean {
  const recorded = [dayStart(EventDate) ?? '', startOfToday()].sort()[0]!
  const due = dayStart(time) ?? ''
  return due <= visit || due <= recorded
}

/** Rather than left for the farmer to give. The products of a herd visit are those that its animals got there. */
const isAdministered = (one: Application, { DataEntryType }: Treated): boolean =>
  one.kind === 'product' && (one.Dispensed ? one.Dispensed === 'Administered' : DataEntryType === DataEntryFormTypes.VetTech && isOfLine(one))

/** Whether a dose that is due then was given by now. Of a course that is recorded as one dose, nobody knows more than the first. */
function isGiven(one: Application, due: WallTime, record: Treated, visit: WallTime): boolean {
  const isOver = [record.EventDate, localText()].some((moment) => !readDate(due)?.isAfter(readDate(moment)))
  return isAdministered(one, record) && (one.courseDates?.[0] ?? due) === due && isPast(due, record, visit) && isOver
}

function dosesOf(record: Treated, visit: WallTime, texts: Texts): Dose[] {
  // Nobody knows yet when it begins.
  if (record.UnknownDelay) return []
  // Some forms know the day alone, and store its start.
  const isHourless = record.EventDate === dayStart(record.EventDate)
  const hasHour = (due: WallTime): boolean => !isWholeDay(due) && !(isHourless && due === dayStart(due))
  return record.applications.filter(({ kind, time }) => kind === 'product' || !isPast(time, record, visit)).flatMap((one) => {
    const { kind, quantity, Units, Route, showTime, time, day, courseDates = [] } = one
    const much = kind === 'procedure' && !Units ? (quantity === 1 ? '' : `× ${quantity}`) : dosage(quantity, Units, texts)
    const dose = [much, getRouteName(Route, texts)].filter(Boolean).join(' ')
    const moments = courseDates.length ? courseDates : [showTime ? time : day]
    const given = (due: WallTime): string | undefined => (isGiven(one, due, record, visit) ? texts.Administered : undefined)
    return moments.filter(Boolean).map((due, index) => ({
      day: due.slice(0, 10),
      moment: showTime && hasHour(due) ? due : null,
      turn: `${day} ${index}`,
      name: applicationName(one, texts),
      dose,
      animal: record,
      given: given(due),
    }))
  })
}

/**
 * What a visit has given stands on the day of the visit, the rest when it is due. What was missed is no longer planned, unless the
 * visit says something else of it: then it is still to be done, from that day on.
 */
function scheduledDoses(task: Task, texts: Texts): Dose[] {
  const [said, elsewhere] = [latestUpdates(trackerEntries(task).flatMap(updatesIn)), saidElsewhere(task)]
  const given = [...said.values()].filter(({ Confirmed }) => Confirmed)
  const today = dayjs().startOf('day')
  const open = animalsLookup.value.flatMap(({ TrackedTreatments = [] }) => TrackedTreatments).flatMap((planned) => {
    const id = upper(planned.TreatmentID)
    const [own, other] = [said.get(id), elsewhere.get(id)]
    const isMissed = readDate(planned.StartDate)?.isBefore(today)
    if (planned.confirmed || own?.Confirmed || other?.Confirmed || (isMissed && !own)) return []
    const update = own ?? other
    return {
      ...planned,
      StartDate: isMissed ? own!.StartDate : planned.StartDate,
      Route: update?.Route || planned.Route,
      VolumeType: update?.VolumeType ?? planned.VolumeType,
    }
  })
  return [
    ...open.flatMap((treatment) => scheduledDose(treatment, texts) ?? []),
    ...given.flatMap((treatment) => scheduledDose(treatment, texts) ?? []).map((dose) => ({ ...dose, given: texts.Administered })),
  ]
}

/** As it was planned. Only another language asks the lists. */
const plannedName = (
  { data, value }: LookupPair,
  texts: Texts,
): string => (texts === res ? value : (getNameFromId(['StandardProducts_Library', 'StandardServices_Library'], data, texts) ?? value))

type Scheduled = Pick<ScheduledTreatment, 'AnimalID' | 'TreatmentText' | 'StandardProductID' | 'StartDate' | 'Volume' | 'Route'> & {
  VolumeType?: string | Named
}

function scheduledDose({ AnimalID, TreatmentText, StandardProductID, StartDate, Volume, VolumeType, Route }: Scheduled, texts: Texts): Dose | null {
  const day = readDate(StartDate)?.format(dayKey)
  if (!day) return null
  const animal = _getAnimal(AnimalID)
  const unit = typeof VolumeType === 'string' ? getNameFromName('Units', VolumeType, texts) : getUnitName(VolumeType, '', texts)
  return {
    day,
    moment: null,
    turn: '',
    name: typeof TreatmentText === 'string' ? plannedName({ data: StandardProductID, value: TreatmentText }, texts) : plannedName(TreatmentText, texts),
    dose: [inUnits(Volume, unit, undefined, texts), getNameFromName('Route', Route, texts)].filter(Boolean).join(' '),
    animal: { ID: animal?.AnimalID || texts.Unknown, ManagementID: animal?.ManagementID ?? '' },
  }
}

const inOrder = new Intl.Collator(undefined, { numeric: true }).compare

function together(doses: readonly Dose[], texts: Texts): Due {
  const { name, dose, given } = doses[0]!
  const time = hourSpan(doses.flatMap(({ moment }) => moment ?? []))
  const animals = doses.map(({ animal }) => animal).sort((one, other) => inOrder(one.ManagementID, other.ManagementID) || inOrder(one.ID, other.ID))
  return { time, name, dose, animals: animals.map(({ ID, ManagementID }) => whole(getAnimalIDString(ID, ManagementID, texts))), given }
}

/** What is given on which day, the first day first. */
function calendarOf(doses: readonly Dose[], texts: Texts): CalendarDay[] {
  const days = groupBy(doses, ({ day }) => day)
  return [...days].sort(([one], [other]) => inOrder(one, other)).map(([day, ofDay]) => {
    const due = [...groupBy(ofDay, ({ moment, turn, name, dose, given }) => [moment && turn, name, dose, given].join('\n')).values()].map((alike) =>
      together(alike, texts)
    )
    return { day, due: due.sort((one, other) => inOrder(one.time, other.time)) }
  })
}

/** All that a visit has begun or dealt with, and what the practice has planned besides. */
export function calendarPart(records: readonly Treated[], task: Task, texts: Texts): ReportPart {
  const visit = dayStart(visitDate(task)) ?? ''
  return {
    title: 'Calendar',
    orientation: 'l',
    calendar: calendarOf([...records.flatMap((record) => dosesOf(record, visit, texts)), ...scheduledDoses(task, texts)], texts),
  }
}
