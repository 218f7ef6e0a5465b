/*
 * Plays whole rounds of recording in a real browser, cow after cow, and compares what is read back
 * from the store with what was tapped. The body condition form serves for the rules about
 * choosing, leaving and correcting animals; two other forms add their own cases. `begin` gives a
 * test its own stored task and opens the form on it. Questions and errors gather in `asked`,
 * `answer` is what a question gets, and `offer` holds what the latest toast lets one do, so a test
 * sets the answer before the tap that leads to the question.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, expect, test } from 'vitest'
import { h, type Component } from 'vue'
import { dayjs, localText } from '@/core/dates'
import { speaker, type ToastOffer } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { addRoute, appRouting } from '@/core/routing'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { AnimalRecord, FertilityStats } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { read, write } from '@/data/store'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import type { Fertility_Form } from '@/models/entries/breeding/scanning'
import type { TCM_Form } from '@/models/entries/breeding/transition'
import { taskModel } from '@/models/tasks/current'
import { registerLock } from '@/models/tasks/locks'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { openApp, showScreens } from '../../../test/fixtures/app'
import { bodyCondition } from './bodyCondition/bodyCondition'
import EntryPage from './EntryPage.vue'
import './scanning/scanning'
import './transition/transition'

/** What the app asks, and the answers of the test. */
const asked: string[] = []
/**
 * What it means depends on the question. When nothing was entered for a cow, 0 records her, 1
 * leaves without a record and -1 stays on the form; before details are removed, 0 removes them and
 * 1 keeps them.
 */
let answer = 0
/** What the last message offers. */
let offer: ToastOffer | undefined

beforeAll(async () => {
  await openApp()
  speaker.ask = async (text) => (asked.push(text), answer)
  speaker.toast = (_kind, _text, _again, now) => void (offer = now)
  outlets.showError = (text) => void asked.push(text)
  // The number runs one ahead of the animal ID: cow 7 is `UK 1 700006`, so she is '06' in the
  // expected rows.
  updateLookup(
    Array.from({ length: 60 }, (_, index) => ({ ID: `a${index + 1}`, ManagementID: String(index + 1), AnimalID: `UK 1 ${700_000 + index}` }) as AnimalRecord),
  )
  showScreens()
})

const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
/**
 * Reads the task back from the store, not from memory, and gives the end of the entry's name with
 * its score. A record without a score shows null.
 */
const scored = async () =>
  (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Name, Payload }) => [Name.slice(-2), (JSON.parse(Payload) as { Score: string }).Score])

/** A task without anything, and the form on it. */
async function begin(form = '#BCS'): Promise<void> {
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // An animal that the test before has only chosen would hold its form open.
  answer = 1
  await appRouting.run(form)
  // Emptied after the route has changed, since leaving the form before may have asked; 0 is the
  // answer that tests start with.
  asked.length = 0
  answer = 0
}

test('cow after cow is scored, corrected and never lost', async () => {
  await begin()
  await tap('Done')
  expect([asked, await scored()]).toEqual([[], []])

  await begin()
  await tap('7')
  await tap('2.75')
  await tap('Next')
  await tap(/^8/)
  await tap('3.00')
  await tap('Next')
  await expect.poll(scored).toEqual([['06', '2.75'], ['07', '3.00']])

  // The cow before is one tap back; her entry stays the same one.
  await tap(/^8\s*3.00/)
  await isScored('3.00')
  expect(document.body.textContent, 'what she has now is no earlier score').not.toContain('Last 3.00')
  await tap('2.50')
  await tap('Save')
  await expect.poll(scored).toEqual([['06', '2.75'], ['07', '2.50']])

  // A second tap on the score takes it back.
  await tap('9')
  await tap('4.00')
  await tap('4.00')
  await tap('Done')
  expect(asked).toEqual(['Nothing entered for 9. Record her all the same?'])
  await expect.poll(scored).toEqual([['06', '2.75'], ['07', '2.50'], ['08', null]])

  // Scored once more by mistake: with her score her record goes.
  await appRouting.run(`#BCS/${taskModel.value!.DataEntries[1]!.ID}`)
  await tap('2.50')
  await tap('Save')
  await expect.poll(scored).toEqual([['06', '2.75'], ['08', null]])
})

test('an animal that was only looked at is recorded by Next, or after a question by its name', async () => {
  await begin()
  await tap('7')
  answer = -1
  await tap('Done')
  await expect.element(page.getByRole('textbox', { name: /^Animal ID/ })).toHaveValue('7')
  answer = 1
  await tap('Done')
  // 8 is answered with 1 and not recorded, 9 with 0 and recorded. 11 is recorded by Next without a
  // question, which is why the list of questions ends with 9 and the rows are '08' and '10'.
  for (const [cow, step, next] of [['8', 'More Data', 1], ['9', 'More Data', 0], ['11', 'Next', 0]] as const) {
    await expect.poll(() => location.hash).not.toBe('#BCS')
    await appRouting.run('#BCS')
    answer = next
    for (const digit of cow) await tap(digit)
    await tap(step)
  }
  await expect.poll(scored).toEqual([['08', null], ['10', null]])
  expect(asked).toEqual(['7', '7', '8', '9'].map((cow) => `Nothing entered for ${cow}. Record her all the same?`))

  await appRouting.run('#BCS')
  await tap('2')
  await tap('3.25')
  await tap('Done')
  expect(asked.at(-1)).toBe('Are you sure?\n2: Score 3.25')
})

test('a number ends when its animal is looked at, and one that nobody wears is named', async () => {
  await begin()
  const card = page.getByRole('textbox', { name: /^Animal ID/ })
  await tap('4')
  // Looking at her history ends the number, so the 8 begins a new one instead of making 48. The
  // same goes for 46 after the refused 905.
  await tap('History')
  await tap('8')
  await expect.element(card).toHaveValue('8')
  await tap('Next')
  for (const digit of '905') await tap(digit)
  await tap('Next')
  await expect.element(page.getByRole('alert')).toHaveTextContent('No animal 905')
  for (const digit of '46') await tap(digit)
  await expect.element(card).toHaveValue('46')
})

test('a record goes to the animal that is typed after “Wrong animal”', async () => {
  await begin()
  for (const cow of ['3', '5']) for (const name of [cow, '2.75', 'Next']) await tap(name)
  await expect.poll(scored).toEqual([['02', '2.75'], ['04', '2.75']])
  await appRouting.run(`#BCS/${taskModel.value!.DataEntries[0]!.ID}`)
  await tap('Wrong animal')
  const search = page.getByPlaceholder(/^Animal ID/)
  await userEvent.fill(search, '5')
  await tap(/^5\b.*2\.75/)
  await expect.element(search).toHaveValue('')
  const told: string[] = []
  speaker.toast = (_kind, text, _again, now) => void (told.push(text), (offer = now))
  // 905 is unknown and 5 has a record, so both saves are refused with a message; 47 is accepted
  // without one. The record keeps its first place under its new animal, '46'.
  for (const number of ['905', '5', '47']) {
    await userEvent.fill(search, number)
    await tap('Save')
  }
  await expect.poll(scored).toEqual([['46', '2.75'], ['04', '2.75']])
  expect(told).toEqual([expect.stringMatching(/^No animal 905/), '5 has a record already.'])
})

const isScored = (score: string) => expect.element(page.getByRole('button', { name: score, exact: true })).toHaveAttribute('aria-pressed', 'true')
const isBlank = () => expect.poll(() => document.querySelector('.fields .chosen')).toBeNull()

test('what was entered stays with its cow, and one that has a record is opened', async () => {
  await begin()
  await tap('9')
  await tap('2.75')
  await tap(/^10/)
  await isBlank()
  await expect.poll(scored).toEqual([['08', '2.75']])
  expect(offer?.label).toBe('It was for 10')
  offer!.go()
  await isScored('2.75')
  await expect.poll(scored).toEqual([['09', '2.75']])

  // On the way to 57 stands 5, whose score this is.
  await tap('5')
  await tap('3.00')
  for (const digit of ['5', '7']) await tap(digit)
  await isBlank()
  expect(offer?.label).toBe('It was for 57')
  // The offer lasts until something is entered for the next cow. Once 3.25 is given to 57 its
  // signal is aborted, so the score of 5 is no longer offered to her.
  const { until } = offer!
  await tap('3.25')
  await expect.poll(() => until!.aborted).toBe(true)
  await tap('Next')
  // The first digit opens the record of 5, the second turns the number into 57 and opens hers.
  // Looking at 5 on the way must not change her 3.00.
  await tap('5')
  await isScored('3.00')
  await tap('7')
  await isScored('3.25')
  await tap('4.00')
  await tap(/^1\D/)
  await expect.poll(scored).toEqual([['09', '2.75'], ['04', '3.00'], ['56', '4.00']])

  // Scored before anybody was chosen: the whole number counts.
  await tap('Next')
  await tap('2.50')
  for (const digit of ['5', '8']) await tap(digit)
  await tap('Next')
  await expect.poll(async () => (await scored()).at(-1)).toEqual(['57', '2.50'])
})

test('a form may ask for whom its record is', async () => {
  // The usual form except for one setting: going to another animal with something entered asks
  // instead of storing at once.
  const form = { ...bodyCondition, otherAnimal: 'asks' as const }
  const score = ({ record }: { record: BCS_Form }) => h('button', { onClick: () => (record.Score = '1.00') }, `Score ${record.Score ?? ''}`)
  addRoute('#Asks', {
    page: async () => ({
      default: () => h(EntryPage as Component, { form, id: null, parts: { make: (payload?: object) => new BCS_Form(payload), fields: score } }),
    }),
    title: () => '',
  })
  await begin('#Asks')
  for (const digit of ['2', '1']) await tap(digit)
  await tap('Score')
  // With the answer 0 the score given for 21 goes on to 5, and nothing is stored yet. With 1,
  // below, it is stored for 5 and the form for 6 starts blank.
  await tap(/^5\D/)
  expect([asked, await scored()]).toEqual([['Which animal is this record for?'], []])
  await expect.element(page.getByRole('button', { name: 'Score 1.00' })).toBeVisible()
  answer = 1
  await tap(/^6\D/)
  await expect.poll(scored).toEqual([['04', '1.00']])
  await expect.element(page.getByRole('button', { name: 'Score', exact: true })).toBeVisible()
  await tap('Score')
  answer = 0
  await tap('7')
  await tap('Next')
  await expect.poll(() => asked).toHaveLength(3)
  await tap('Next')
  await expect.poll(scored).toEqual([['04', '1.00'], ['06', '1.00']])

  // Scored before anybody was chosen: on the way to 58 stands 5, about whom there is nothing to ask.
  await tap('Score')
  for (const digit of ['5', '8']) await tap(digit)
  await tap('Next')
  await expect.poll(scored).toEqual([['04', '1.00'], ['06', '1.00'], ['57', '1.00']])
  expect(asked).toHaveLength(3)
})

test('a cow served since her last scan meets a protocol only after a question, whichever came first', async () => {
  const day = (count: number) => localText(dayjs().subtract(count, 'day').startOf('day'))
  // Served 9 days ago, last scanned 30 days ago: the service is the later of the two, which is
  // what brings up the question for her.
  updateLookup([{ ..._getAnimal('a8')!, FertilityStats: { ServiceDates: [day(9)], LastScan: day(30) } as FertilityStats }])
  session.isBrisvo = false
  try {
    await begin('#Fertility')
    mapLibrary(staticData.Fertility_TreatmentProtocols, [
      { ID: 'P', Name: 'Prostaglandin', IsArchived: false },
      { ID: 'Q', Name: 'Outdated', IsArchived: true },
    ])
    await tap('3')
    await tap('Not pregnant')
    await userEvent.click(page.getByLabelText('Protocols').first().element().closest('.q-field')!)
    await expect.element(page.getByRole('option', { name: 'Prostaglandin' })).toBeVisible()
    expect(page.getByRole('option', { name: 'Outdated' }).query()).toBeNull()
    await userEvent.click(page.getByRole('option', { name: 'Prostaglandin' }))
    await userEvent.keyboard('{Escape}')
    await tap(/^8\D/)
    expect(asked).toEqual([])
    // The protocol was recorded for 3 without a question. Moving that record to 8 brings protocol
    // and served cow together, and now it has to be asked.
    offer!.go()
    await expect.poll(() => asked).toEqual([res.ServedCowProceed])
    await tap('Save')
    await expect.element(page.getByRole('button', { name: 'Next', exact: true })).toBeVisible()
  } finally {
    // The session is shared with the tests below, so it is set back even if this one fails.
    session.isBrisvo = true
  }
})

test('on a slow device the next cow is scored while the one before is being stored', async () => {
  await begin()
  // Counts to six million in the database to keep it occupied, so that a save started meanwhile
  // has to wait. It isn't awaited at first, as the taps must go on during that time.
  const keepBusy = () => read('WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n WHERE x < 6000000) SELECT count(*) FROM n')
  const busy = keepBusy()
  await tap('7')
  await tap('2.75')
  await tap('Next')
  // The first one offered is the cow after that, not herself again.
  await userEvent.click(document.querySelector('.tile')!)
  await tap('3.00')
  await tap('Next')
  await busy
  await expect.poll(scored).toEqual([['06', '2.75'], ['07', '3.00']])

  await tap(/^8\s*3.00/)
  await tap('2.50')
  const busyAgain = keepBusy()
  await tap('Save')
  await tap(/^9\D/)
  await tap('4.00')
  await busyAgain
  // 9 isn't stored yet, but her 4.00 must still be on the form: the late end of the save for 8 may
  // not wipe what was entered since.
  await expect.poll(scored).toEqual([['06', '2.75'], ['07', '2.50']])
  await isScored('4.00')
})

test('a save that fails says so, keeps the cow and the one after her, and works the next time', async () => {
  await begin()
  // Makes the database refuse new entries until the trigger is dropped. The failed one must be
  // missing from the task in memory too, yet 5 keeps her 2.25 on the screen.
  await write([{ sql: "CREATE TRIGGER broken BEFORE INSERT ON DataEntries BEGIN SELECT RAISE(ABORT, 'broken'); END", params: [] }], '')
  await tap('5')
  await tap('2.25')
  await tap('Next')
  await expect.poll(() => asked.length).toBe(1)
  expect([await scored(), taskModel.value!.DataEntries]).toEqual([[], []])
  await expect.element(page.getByRole('button', { name: /^5\s*2.25/ })).toBeVisible()
  await tap('6')
  await tap('3.50')

  await write([{ sql: 'DROP TRIGGER broken', params: [] }], '')
  await tap('Next')
  await expect.poll(scored).toEqual([['04', '2.25'], ['05', '3.50']])
})

test('a cow is scanned, the result corrected, and only looked at once a document holds it', async () => {
  const stored = async () => (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Payload }) => {
    const { EventDate, Pregnant, Days, BCS } = JSON.parse(Payload) as Fertility_Form
    return [EventDate, Pregnant, Days, BCS]
  })
  const day = (count: number) => localText(dayjs().subtract(count, 'day').startOf('day'))
  // Services 35 and 9 days ago give one length of pregnancy above the minimum of 10 days and one
  // below it.
  updateLookup([{ ..._getAnimal('a7')!, FertilityStats: { ServiceDates: [day(35), day(9)] } as FertilityStats }])
  Object.assign(entryState, { currentDateTime: null })
  await begin('#Fertility')
  const begun = localText()
  await tap('7')
  await tap('Pregnant')
  await tap('Use Last Service (9 days)')
  await tap('Next')
  await expect.element(page.getByText('Minimum 10 days Pregnant')).toBeVisible()
  // What can't be saved stays with its cow.
  await tap(/^8\D/)
  await expect.element(page.getByRole('textbox', { name: /^Animal ID/ })).toHaveValue('7')
  expect(await stored()).toEqual([])
  await tap('Use Prior Service (35 days)')
  await tap('Next')
  await expect.poll(stored).toEqual([[expect.any(String), true, 35, null]])
  const time = (await stored())[0]![0] as string
  expect(time >= begun && time <= localText()).toBe(true)

  await tap(/^7\s*\+35/)
  answer = 1
  await tap('Not pregnant')
  await expect.element(page.getByRole('textbox', { name: 'Days Pregnant' })).toHaveValue('35')
  answer = 0
  await tap('Not pregnant')
  await tap('2.75')
  await tap('Save')
  // After the answer 0 the 35 days are gone, stored as 0, but the record keeps the time at which
  // it was first made.
  await expect.poll(stored).toEqual([[time, false, 0, '2.75']])
  expect(asked).toEqual(Array(2).fill('Are you sure? This will remove the details you entered.'))

  const [{ ID }] = taskModel.value!.DataEntries as [DataEntry]
  // The lock names this task and its first entry, so other tasks aren't held by it. The tap on
  // 'Pregnant' must then change nothing.
  registerLock((task) => task === taskModel.value && task.DataEntries[0]?.ID === ID)
  await appRouting.run(`#Fertility/${ID}`)
  await tap('Pregnant')
  await expect.element(page.getByRole('textbox', { name: 'Days Pregnant' })).toBeDisabled()
  await expect.element(page.getByRole('button', { name: 'Not pregnant' })).toHaveAttribute('aria-pressed', 'true')
  expect(page.getByRole('button', { name: 'Save' }).query()).toBeNull()
})

test('the scale on which cows are scored stays for the next one, also after a correction', async () => {
  await begin('#TCM')
  const monitored = async () =>
    (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map(({ Payload }) => JSON.parse(Payload) as TCM_Form).map(({ BCS, BCSLevel }) =>
      `${BCS} ${BCSLevel}`
    )
  await tap('7')
  await tap('½ scores')
  await tap('2.5')
  await tap('Next')
  await tap(/^8/)
  await tap('3.0')
  await tap('Next')
  // Correcting 8 must not set the scale back: 9 is scored with 4.0 without choosing half scores
  // again, and is stored as halves.
  await tap(/^8\s*3.00/)
  await tap('3.5')
  await tap('Save')
  await tap('9')
  await tap('4.0')
  await tap('Next')
  await expect.poll(monitored).toEqual(['2.50 halves', '3.50 halves', '4.00 halves'])
})

test('a prevention that was only typed goes with its cow', async () => {
  await begin('#TCM')
  const prevented = async () =>
    (await _getTaskModel(taskModel.value!.getID()))!.DataEntries.map((
      { Name, Payload },
    ) => [Name.slice(-2), ...(JSON.parse(Payload) as TCM_Form).Preventions.map((one) => one.Name)])
  const type = async (name: string) => {
    await tap(/Ketosis prevention/)
    await userEvent.fill(page.getByRole('textbox', { name: 'Ketosis prevention treatment' }), name)
  }
  await tap('7')
  await type('Bolus')
  // The first name is left open when 8 is tapped, the second is folded away before Next; neither
  // was confirmed, and both have to be stored with their own cow.
  await tap(/^8/)
  await type('Drench')
  await tap(/Ketosis prevention/)
  await tap('Next')
  await expect.poll(prevented).toEqual([['06', 'Bolus'], ['07', 'Drench']])
})
