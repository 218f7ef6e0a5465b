/*
 * Checks how a feeding course turns into a total, a last feeding and calendar events, and what
 * becomes of a feeding that is ended early or read back later. The table tests build a `Feeding`
 * from a short tuple with `planned`; `drawn` sends it through `feedingEvents` and cuts each event
 * down to day and hour. The last two tests fill the shared animal and group lookups or a small
 * stock, and check what the store module makes of them.
 */
import { expect, test } from 'vitest'
import { dayjs, localText, utcText } from '@/core/dates'
import type { AnimalRecord } from '@/data/contract/animals'
import type { FeedingCourse } from '@/data/feedingRow'
import { updateLookup } from '@/models/clients/animals'
import { groupOfAnimals, visitGroups } from '@/models/clients/groups'
import { endedOn, Feeding } from '@/models/farm/feeding'
import { Medicine } from '@/models/farm/medicine'
import { asOfNow, feedingEvents, medicineIn, offered } from './feedStore'

type Every = [every: number, unit: FeedingCourse['Course_Every_Duration'], length: number, lengthUnit: FeedingCourse['Course_For_Duration']]

// Two days before the clocks go forward.
const start = dayjs('2027-03-26T00:00')

/**
 * Each feeding gives 10, so a total reads as ten times the number of feedings: every 3 days for 3
 * weeks is 21 / 3 = 7 feedings, or 70.
 */
const planned = ([Course_Every, Course_Every_Duration, Course_For, Course_For_Duration]: Every): Feeding =>
  new Feeding({ Date: utcText(start), Quantity: '10', Course_Every, Course_Every_Duration, Course_For, Course_For_Duration })

/** What the calendar draws in so many days. */
const drawn = (feeding: Feeding, days: number, skipped = 0): string[] => {
  // The added fields only complete the line for its title and colour, which the result leaves out.
  const line = { ...feeding, key: 'K', Feed: 'Hay', Unit: 'kg', UnitId: null, Medicine: '', isMedicated: false }
  return feedingEvents([line], start.add(skipped, 'day').toDate(), start.add(skipped + days, 'day').toDate()).map(({ start: from, end }) =>
    [from, end].filter(Boolean).map((time) => dayjs(String(time)).format('DD HH')).join(' to ')
  )
}

// Feedings needn't come out even. Every 5 hours for a day is 24 / 5 = 4.8 feedings, so 48 in total
// with the end at 19, yet the calendar still draws a fifth one at 20. Courses of every day or more
// often become one bar, whose second date is the day after the last: 36 hours from the 26th reach
// into the 27th and read "to 28".
test.each<[Every, total: number, last: string, events: string[]]>([
  [[3, 'd', 3, 'w'], 70, '13 00', ['26 00', '29 00', '01 00']],
  [[1, 'd', 1, 'w'], 70, '01 00', ['26 00 to 02 00']],
  [[8, 'h', 2, 'd'], 60, '27 16', ['26 00', '26 08', '26 16', '27 00', '27 08', '27 16']],
  [[5, 'h', 1, 'd'], 48, '26 19', ['26 00', '26 05', '26 10', '26 15', '26 20']],
  [[2, 'd', 12, 'h'], 2.5, '26 00', ['26 00']],
  [[2, 'm', 4, 'w'], 201_600, '23 00', ['26 00 to 23 00']],
  [[1, 'h', 36, 'h'], 360, '27 11', ['26 00 to 28 00']],
])('every %o', (course, total, last, events) => {
  const feeding = planned(course)
  expect([feeding.TotalQuantity, dayjs(feeding.EndDate).format('DD HH'), drawn(feeding, 7)]).toEqual([total, last, events])
})

test('a later week shows what is due then', () => {
  // The window runs from 2 to 9 April, so only the fourth and fifth feedings fall into it.
  expect(drawn(planned([3, 'd', 3, 'w']), 7, 7)).toEqual(['04 00', '07 00'])
  // Nothing is drawn after the last feeding, from the very moment a daily course ends, or up to
  // the moment it starts.
  expect([drawn(planned([3, 'd', 3, 'w']), 7, 21), drawn(planned([1, 'd', 1, 'w']), 7, 7), drawn(planned([1, 'd', 1, 'w']), 7, -7)]).toEqual([[], [], []])
})

// The day on which a feeding is ended counts in full: every 8 hours, ended on its first day, still
// makes three feedings. Ending it after the course is over, as on day 40, adds nothing to the
// planned 70.
test.each<[Every, day: number, total: number]>([
  [[3, 'd', 3, 'w'], 9, 40],
  [[3, 'd', 3, 'w'], 10, 40],
  [[3, 'd', 3, 'w'], 0, 10],
  [[3, 'd', 3, 'w'], 40, 70],
  [[1, 'd', 1, 'w'], 2, 30],
  [[8, 'h', 2, 'd'], 0, 30],
  [[30, 'm', 2, 'd'], 0, 480],
])('every %o, ended after %i days', (course, day, total) => {
  const feeding = planned(course)
  expect(new Feeding({ ...feeding, ...endedOn(feeding, localText(start.add(day, 'day'))) }).TotalQuantity).toBe(total)
})

test('a feeding that is over names who was fed, one that goes on the group as it is now', () => {
  // `asOfNow` reads both shared lookups, so they have to be filled before it is called.
  updateLookup([{ ID: 'a', ManagementID: '1' }, { ID: 'b', ManagementID: '2' }] as AnimalRecord[])
  visitGroups.value = [groupOfAnimals('g', 'Heifers', ['a', 'b'])]
  const ManagementGroups = [{ id: 'g', name: 'Heifers', total: 7, animals: [] }]
  const fedSince = (days: number) => asOfNow(new Feeding({ Date: utcText(dayjs().startOf('day').subtract(days, 'day')), Course_For: 7, ManagementGroups }))
  // Begun seven days ago, the course ended at midnight today and keeps its stored total of 7.
  // Begun six days ago it still runs, and its group is counted anew with two members.
  expect([7, 6].map((days) => fedSince(days).FeedersCount)).toEqual([7, 2])
})

test('a medicine that was bought twice is withheld for as long as one of its purchases says', () => {
  const bought = (ID: string, WithdrawalMeat: string) => new Medicine({ ID, Name: 'Abc', BatchNo: 'B1', WithdrawalMeat, Quantity: 5 })
  // Name and batch number agree, so both purchases come back as one batch under the first one's
  // ID. Only the second states a period, which must not get lost.
  const [batch] = offered([bought('M1', ''), bought('M2', '28')])
  expect(medicineIn(batch!)).toMatchObject({ ID: 'M1', WithdrawalMeat: '28' })
})
