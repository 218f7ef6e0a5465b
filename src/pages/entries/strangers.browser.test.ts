/*
 * Checks how records made with a typed number find their animal once the herd is known. Entries
 * are stored first, then updateLookup brings four animals, and the stored task is polled until the
 * names have settled. Two animals share a number on purpose, so that completing the task has to
 * ask which one was meant.
 */
import { expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import type { AnimalRecord } from '@/data/contract/animals'
import { updateLookup } from '@/models/clients/animals'
import { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { bodyCondition } from '@/pages/entries/bodyCondition/bodyCondition'
import { farmTreatments } from '@/pages/entries/farmTreatments/farmTreatments'
import { openApp } from '../../../test/fixtures/app'
import { CompleteTask } from '@/logic/tasks/completion'
import '@/logic/entries/strangers'

/**
 * Builds an entry as if the number had been typed with no animal chosen. Passing an ID makes it
 * the next state of an existing entry instead of a new one.
 */
const scored = (typed: string, Score = '2.75', ID?: string) => {
  const form = new BCS_Form()
  form.addAnimal(null, typed)
  form.Score = Score
  return dataEntry(bodyCondition.type, form, ID)
}

/** Without an animal of its own: each line names one. */
const given = (typed: string) => {
  const TreatedAnimalResults = [{ TID: 't', UID: '', ID: typed, ManagementID: '', TreatmentName: 'Calcium' }]
  return dataEntry(farmTreatments.type, { UID: '', ID: typed, toPayload: () => JSON.stringify({ TreatedAnimalResults }) })
}

/** Comes from another farm, where one had the same last digits. */
const bought = 'UK 5 500020'

test('what was recorded before the herd was there belongs to whoever wears the typed number', async () => {
  await openApp()
  const said: string[] = []
  speaker.toast = (_kind, text) => void said.push(text)
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // Each number tries another case: a leading zero, the last digits of a full number, a number
  // nobody wears, one worn by two, a full number from elsewhere, and a full number with another
  // country code.
  await changeEntries(task, ['020', '700021', '99', '12', bought, 'GB 1 700022'].map((typed) => ({ after: scored(typed) })))
  await changeEntries(task, [{ after: given('20') }, { after: scored('20') }])
  // Kept from before the herd arrives, so that the correction below starts from an entry that does
  // not know its animal yet.
  const [before] = task.DataEntries

  // The full number is counted up from 700020, so place 3 becomes "UK 1 700023".
  const animal = (ManagementID: string, ID: string, place: number) => ({ ID, ManagementID, AnimalID: `UK 1 ${700_020 + place}`, FertilityStats: null })
  updateLookup([animal('20', 'a', 0), animal('21', 'b', 1), animal('12', 'c', 2), animal('12', 'd', 3)] as unknown as AnimalRecord[])
  // The vet is just correcting one.
  await changeEntries(task, [{ before, after: scored('020', '3.00', before!.ID) }])
  // Reads the stored task and not the one in memory. A UID made only of zeros and hyphens is shown
  // as empty, so entries without an animal compare alike.
  const stored = async () => (await _getTaskModel(task.getID()))!.DataEntries.map(({ UID, Name }) => [UID.replace(/^[0-]+$/, ''), Name])
  const hers = ['a', 'UK 1 700020']
  // Eight entries in the order they were added. 99, 12 and the bought animal stay as typed: the
  // first fits nobody, the second fits two, and the third shares only its last digits with animal
  // a.
  await expect.poll(stored).toEqual([hers, ['b', 'UK 1 700021'], ['', '99'], ['', '12'], ['', bought], ['c', 'UK 1 700022'], hers, hers])
  // Both changes have to survive: the animal found for the entry and the score corrected from 2.75
  // to 3.00.
  expect(payloadOf(task.DataEntries[0]!)).toMatchObject({ UID: 'a', ManagementID: '20', Score: '3.00' })
  // Here the animal is filled in on the line inside the payload, since this form names its animals
  // there.
  expect(payloadOf(task.DataEntries[6]!)).toMatchObject({ TreatedAnimalResults: [{ UID: 'a', ID: 'UK 1 700020', ManagementID: '20' }] })
  expect([said[0], said.at(-1)]).toEqual([expect.stringMatching(/: 20, 21, 12\.$/), '20 has more than one record: Body Condition Scoring. All are kept.'])

  // Two wear it: the vet knows which one it was.
  const asked: (readonly string[])[] = []
  // push returns the new length, so the first question is answered with 1, which is the second
  // button: animal d.
  speaker.ask = async (_text, buttons) => asked.push(buttons)
  await CompleteTask(task)
  expect(asked[0]).toEqual(['12 (UK 1 700022)', '12 (UK 1 700023)', 'Unknown Animal', 'Cancel'])
  await expect.poll(async () => (await stored())[3]).toEqual(['d', 'UK 1 700023'])
})
