import type { AbsenceRecord, ClientRecord, TaskRecord } from '@/data/contract'
import type { User } from '../accounts'
import { Chance } from './chance'
import { addDays, Calendar, dateText, dayNumber } from './days'
import { idOf } from './texts'

type Kind = readonly [title: string, type: number, hours: number]

const visits: Kind[] = [
  ['Routine fertility visit', 4, 2], ['Fresh cow checks', 4, 1], ['Lame cows to look at', 6, 2], ['Off her food since yesterday', 2, 1], ['Disbudding', 5, 1],
  ['Herd health plan review', 7, 1], ['Calf pneumonia', 5, 1], ['Mobility scoring', 6, 2], ['Blood samples', 8, 1], ['Quarterly visit', 3, 1],
]
const emergencies: Kind[] = [['Difficult calving', 1, 2], ['Cow down, can’t rise', 1, 1], ['Bloated calf', 1, 1]]
const farmJobs: Kind[] = [['Dry off group', 3, 1], ['Weigh the heifers', 5, 2], ['Vaccinate the calves', 5, 1], ['Foot bath', 6, 1]]

const hour = (days: Calendar, at: number, minute: number): string => days.ago(0, at, minute)

/**
 * The user's tasks of one day. They depend on that day alone, so that a task stays the same when the practice
 * is started again later. What was due before the practice opened is done; the rest is for devices to complete.
 */
export function visitsOn(date: Date, user: User, place: number, count: number, clients: ClientRecord[], opened: string): TaskRecord[] {
  const chance = new Chance(`${dateText(date)} ${user.id}`)
  const isWeekend = date.getDay() % 6 === 0
  const kinds = user.clientID ? farmJobs : isWeekend ? emergencies : visits
  const calendar = new Calendar(date)
  return Array.from({ length: isWeekend ? Math.ceil(count / 6) : count }, (_, index): TaskRecord => {
    const [Title, Type, hours] = chance.pick(kinds)
    const client = date.getDay() === 2 && index === 0 ? clients[0]! : chance.pick(clients)
    const start = 8 + Math.floor((index * 9) / Math.max(count, 9))
    const minute = chance.pick([0, 15, 30, 45])
    const done = dateText(date) < opened && chance.is(0.95)
    const Brisvo = idOf(`visit ${dateText(date)} ${user.id} ${index}`)
    const finished = done ? hour(calendar, start + hours, minute) : null
    return {
      ID: dayNumber(date) * 10_000 + place * 1000 + index,
      Brisvo,
      UserID: user.id,
      ClientID: client.ID,
      ClientName: `${client.Forename} ${client.Surname}`,
      ClientAddress: client.Address.Line1,
      HoldingID: client.Holdings[0]?.ID ?? '',
      HoldingName: client.Holdings[0]?.Name ?? '',
      HoldingIDs: client.Holdings.slice(0, 1).map((holding) => holding.ID),
      Title,
      Type,
      Notes: chance.is(0.2) ? 'Please ring half an hour before.' : '',
      Location: client.Address.Line2,
      ScheduledStartDate: hour(calendar, start, minute),
      ActualStartDate: done ? hour(calendar, start, minute) : '',
      ActualFinishDate: finished ?? '',
      DurationType: 2,
      DurationValue: hours,
      FlexabilityType: '',
      FlexabilityValue: '',
      CreatedByUserID: user.id,
      CreatedByUserName: user.fullName,
      Unscheduled: false,
      OverdueDateTime: null,
      IsReported: false,
      PrescriptionSent: false,
      Complete: done,
      DateTimeComplete: finished,
      SyncDate: finished,
      DateCreated: new Calendar(addDays(date, -chance.whole(1, 14))).ago(0),
      DateModified: finished ?? new Calendar(addDays(date, -1)).ago(0),
    }
  })
}

export function absencesOf(user: User, week: Date): AbsenceRecord[] {
  const day = new Calendar(addDays(week, 8))
  return [{ Id: idOf(`absence ${dateText(week)} ${user.id}`), Name: 'Training course', DateTimeStart: day.ago(0, 9), DateTimeEnd: day.ago(0, 17), DateModified: new Calendar(week).ago(0) }]
}
