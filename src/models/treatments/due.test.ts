/*
 * Checks which task, if any, dueTreatments gives for a single treatment on a fixed day. A helper
 * turns the answers into a map with answersFrom, puts the treatment in a herd of one and keeps
 * just the tasks. The table varies dates and what the practice knows; the last test lays answers
 * over that.
 */
import { expect, it, test } from 'vitest'
import type { AnimalTreatment, TreatmentAnswer } from '@/data/contract/animals'
import { answersFrom, dueTreatments } from './due'

const today = '2027-03-10T16:30:00.0000000'
const on = (day: string) => `${day}T08:00:00.0000000`

const listed = (fields: Partial<AnimalTreatment>, ...said: Pick<TreatmentAnswer, 'Task' | 'Value'>[]): string[] => {
  // Begins and ends today with nothing confirmed, so a case names just what differs.
  const treatment = { ID: 'T', StartDate: on('2027-03-10'), EndDate: on('2027-03-10'), Confirmed: null, Success: null, ...fields } as AnimalTreatment
  // Practices write their IDs as they like.
  const answers = answersFrom(said.map((answer) => ({ AnimalID: 'C0', TreamentID: 't', ...answer })))
  return dueTreatments([{ ID: 'c0', Treatments: [treatment] }], today, answers).map(({ task }) => task)
}

// Thirty days before 10 March is 8 February, the earliest end that is still asked about. Without
// an EndDate the start is counted from.
it.each<[string, Partial<AnimalTreatment>, string[]]>([
  ['is due today', {}, ['Treatment']],
  ['was given today', { Confirmed: true }, ['Outcome']],
  ['goes on for days', { StartDate: on('2027-03-09'), EndDate: on('2027-03-14') }, ['Outcome']],
  ['begins tomorrow', { StartDate: on('2027-03-11'), EndDate: on('2027-03-14') }, []],
  ['ended 30 days ago', { StartDate: on('2027-02-01'), EndDate: on('2027-02-08') }, ['Outcome']],
  ['ended 31 days ago', { StartDate: on('2027-02-01'), EndDate: on('2027-02-07') }, []],
  ['was one dose', { StartDate: on('2027-03-01'), EndDate: null }, ['Outcome']],
  ['has failed', { Confirmed: true, Success: false }, []],
  ['has no day', { StartDate: '', EndDate: null }, []],
])('what is said of a treatment that %s', (_which, fields, tasks) => expect(listed(fields)).toEqual(tasks))

test('an answer counts before the practice knows it, and takes nothing back that the practice knows', () => {
  expect(listed({}, { Task: 'Treatment', Value: true })).toEqual(['Outcome'])
  // False is an answer as well: ?? keeps it, so Success is no longer null and nothing is left to
  // ask.
  expect(listed({}, { Task: 'Treatment', Value: true }, { Task: 'Outcome', Value: false })).toEqual([])
  expect(listed({ Confirmed: true, Success: null }, { Task: 'Outcome', Value: true })).toEqual([])
})
