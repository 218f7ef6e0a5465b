import type { WallTime } from '@/core/dates'
import type { ClientRecord } from '@/data/contract/clients'
import type { AbsenceRecord, TaskRecord } from '@/data/contract/tasks'
import type { User } from '../accounts'
import { planVisit } from '../office'
import { Chance } from './chance'
import { addDays, Calendar, dateText, dayNumber } from './days'
import { idOf } from './texts'

type Kind = readonly [title: string, type: number, hours: number]

const visits: Kind[] = [
  ['Routine fertility visit', 4, 2],
  ['Fresh cow checks', 4, 1],
  ['Lame cows to look at', 6, 2],
  ['Off her food since yesterday', 2, 1],
  ['Disbudding', 5, 1],
  ['Herd health plan review', 7, 1],
  ['Calf pneumonia', 5, 1],
  ['Mobility scoring', 6, 2],
  ['Blood samples', 8, 1],
  ['Quarterly visit', 3, 1],
]
const emergencies: Kind[] = [['Difficult calving', 1, 2], ['Cow down, can’t rise', 1, 1], ['Bloated calf', 1, 1]]
const farmJobs: Kind[] = [['Dry off group', 3, 1], ['Weigh the heifers', 5, 2], ['Vaccinate the calves', 5, 1], ['Foot bath', 6, 1]]
/** To be done by a day, at no set time. */
const errands = ['Ring about the blood results', 'Look at the new bull', 'Bring the vaccine', 'Write the herd report']

/**
 * The user's tasks of one day. They depend on that day alone, so that a task stays the same when the practice
 * is started again later. What was due before the practice opened is done but for a few; the rest is for devices to complete.
 */
export function tasksOn(date: Date, user: User, place: number, count: number, clients: ClientRecord[], opened: string): TaskRecord[] {
  const chance = new Chance(`${dateText(date)} ${user.id}`)
  const isWeekend = date.getDay() % 6 === 0
  const kinds = user.clientID ? farmJobs : isWeekend ? emergencies : visits
  const calendar = new Calendar(date)
  const numbered = (index: number) => ({ ID: dayNumber(date) * 10_000 + place * 1000 + index, Brisvo: idOf(`visit ${dateText(date)} ${user.id} ${index}`) })
  // On the day before it opened, something of each kind was left: a visit to complete, one never made, an errand.
  const isEve = dateText(addDays(date, 1)) === opened
  const isDone = (isLeft: boolean): boolean => chance.is(0.95) && dateText(date) < opened && !(isEve && isLeft)

  const tasks = Array.from({ length: isWeekend ? Math.ceil(count / 6) : count }, (_, index): TaskRecord => {
    const [Title, Type, hours] = chance.pick(kinds)
    const client = date.getDay() === 2 && index === 0 ? clients[0]! : chance.pick(clients)
    const start = 8 + Math.floor((index * 9) / Math.max(count, 9))
    const minute = chance.pick([0, 15, 30, 45])
    const [begun, finished] = [calendar.ago(0, start, minute), calendar.ago(0, start + hours, minute)]
    const done = isDone(index < 2)
    const visited = done || (isEve && index === 0)
    return planVisit(user, client, {
      ...numbered(index),
      Title,
      Type,
      Notes: chance.is(0.2) ? 'Please ring half an hour before.' : '',
      ScheduledStartDate: begun,
      DurationValue: hours,
      ...(visited && { ActualStartDate: begun, ActualFinishDate: finished }),
      ...(done && finishedAt(finished)),
      DateCreated: calendar.ago(chance.whole(1, 14)),
      DateModified: done ? finished : calendar.ago(1),
    })
  })
  return user.clientID ? tasks : [
    ...tasks,
    planVisit(user, chance.pick(clients), {
      ...numbered(999),
      Title: chance.pick(errands),
      Unscheduled: true,
      OverdueDateTime: calendar.ago(0, 17),
      // Somebody may have had a day in mind, or none.
      ScheduledStartDate: chance.pick([null, calendar.ago(chance.whole(1, 40))]),
      ...(isDone(true) && finishedAt(calendar.ago(0, 16))),
      DateCreated: calendar.ago(41),
      DateModified: calendar.ago(1),
    }),
  ]
}

const finishedAt = (time: WallTime) => ({ Complete: true, DateTimeComplete: time, SyncDate: time })

export function absencesOf(user: User, week: Date): AbsenceRecord[] {
  const day = new Calendar(addDays(week, 8))
  return [{
    Id: idOf(`absence ${dateText(week)} ${user.id}`),
    Name: 'Training course',
    DateTimeStart: day.ago(0, 9),
    DateTimeEnd: day.ago(0, 17),
    DateModified: new Calendar(week).ago(0),
  }]
}
