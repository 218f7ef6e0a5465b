/*
 * Runs the treatment tracker in a real browser, from planned treatments in the herd to stored
 * records and the delivery note. The first test confirms, corrects and deletes treatments and
 * follows what is charged; the second follows typed and ticked input on a wide screen and a phone.
 * Both share the failed, asked and answer variables, which the setup connects to the error outlet
 * and the question dialog. Steps build on each other within a test, so their order matters.
 */
import { page, userEvent } from 'vitest/browser'
import { beforeAll, expect, test } from 'vitest'
import { goBack } from '@/core/back'
import { dayEnd, dayjs, localText, minusDays, startOfToday } from '@/core/dates'
import { speaker } from '@/core/dialogs'
import { updateCurrentDateTime } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { res } from '@/core/texts'
import type { AnimalRecord, ScheduledTreatment, TrackedTreatmentDTO } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { followWithNote } from '@/logic/notes/follow'
import { animalRows, rowsOf } from '@/logic/notes/rows'
import { updateLookup } from '@/models/clients/animals'
import { trackerEntries } from '@/models/treatments/tracker'
import { taskModel } from '@/models/tasks/current'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { applicationsOfTracker, updatesIn } from '@/models/treatments/scheduled'
import { solutions } from '@/static/modules'
import '@/ui/theme.css'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import { treatmentTracker } from './treatmentTracker'

/**
 * days counts from today and may be negative for an overdue treatment. The TreatmentID joins
 * animal and name, such as "1-Calcium", and the tests look treatments up by it. The fields come
 * last and so override the defaults.
 */
const planned = (AnimalID: string, days: number, name: string, Volume: number, fields: Partial<ScheduledTreatment> = {}): ScheduledTreatment => ({
  AnimalID,
  TreatmentID: `${AnimalID}-${name}`,
  TreatmentText: { value: name, data: name },
  StandardProductID: name,
  ProdProcCode: '',
  ProdProcName: '',
  IsProduct: true,
  StartDate: dayjs().add(days, 'day').format('DD/MM/YYYY'),
  Volume,
  VolumeType: 'ml',
  Route: 'Oral',
  BatchNo: '',
  Expiration: '',
  WithdrawalMeat: '',
  WithdrawalMilk: '',
  PersonAdministered: '',
  Dispensed: 'ToBeDelivered',
  confirmed: false,
  ...fields,
})

/**
 * Reads each card as its due text followed by the animal: "1 Day overdue 3" is animal 3, one day
 * late.
 */
const cards = (): string[] =>
  [...document.querySelectorAll('li > .open')].map((card) =>
    [...card.querySelectorAll('.due > *, .animal strong')].map(({ textContent }) => textContent).join(' ')
  )
/**
 * Takes the last match, as a button of the same name may stand earlier on the page.
 */
const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).last())
const animal = (ID: string, ...TrackedTreatments: ScheduledTreatment[]) =>
  ({ ID, ManagementID: ID, AnimalID: `UK ${ID}`, Groups: [], TrackedTreatments }) as unknown as AnimalRecord

/**
 * Errors shown to the user are collected here, and each test ends by expecting none.
 */
const failed: string[] = []
const asked: string[] = []
/**
 * What speaker.ask replies to the next questions, as the place of the button. It stays in force
 * until it is set again, so a test puts it back to 0 after using another.
 */
let answer = 0

beforeAll(async () => {
  // Only delivery notes and the tracker are open to this user.
  await openApp({ myAccessibleSolutions: [solutions.NewDeliveryNotes, solutions.TreatmentTracker] })
  // The expectations about task.Note below rely on the note following the entries.
  followWithNote()
  outlets.showError = (text) => void failed.push(text)
  speaker.ask = async (text) => {
    asked.push(text)
    return answer
  }
  showScreens()
})

test('planned treatments are confirmed together and charged once, however often they are corrected', async () => {
  updateLookup([
    animal('1', planned('1', 3, 'Calcium', 100)),
    animal('2', planned('2', 0, 'Calcium', 50)),
    animal('3', planned('3', -1, 'Vitamin', 20)),
    // Handed over on an earlier visit; and one whose route is in no list.
    { ...animal('4', planned('4', 9, 'Iodine', 5, { Dispensed: 'Dispensed' })), AnimalID: 'UK 54' },
    animal('5', planned('5', 10, 'Zinc', 5, { Route: 'By ear' })),
  ])
  const task = (taskModel.value = Object.assign(new Task(), { ClientID: 'CLIENT' }))
  await addTask(task)
  // Worked out afresh at each call, and limited to products, so the service for the work is
  // checked on its own.
  const note = () => rowsOf(task.Note!).filter(({ kind }) => kind === 'product').map(({ name, quantity, quantities }) => [name, quantity, quantities])
  // begun is taken before anything is saved. Start times must later lie between it and the time of
  // the check, both compared as text.
  const [begun, starts] = [localText(), () => trackerEntries(task).flatMap(updatesIn).map(({ StartDate }) => StartDate)]
  // Loads the task from the store again, so it proves what was saved. There is one inner list per
  // entry: a single list means that all treatments share one record.
  const said = async () =>
    trackerEntries((await _getTaskModel(task.getID()))!).map((entry) =>
      updatesIn(entry).map(({ TreatmentID, Confirmed }: TrackedTreatmentDTO) => `${TreatmentID} ${Confirmed}`)
    )

  await appRouting.run('#TreatmentTracker')
  // These are the only route and the only unit known, so "By ear" of animal 5 matches nothing.
  mapLibrary(staticData.Route, [{ ID: 'R', Name: 'Oral' }])
  mapLibrary(staticData.Units, [{ ID: 'U', Name: 'ml' }])
  // The most overdue comes first, then the nearest date.
  await expect.poll(cards).toEqual(['1 Day overdue 3', '0 Days due 2', '3 Days due 1', '9 Days due 4', '10 Days due 5'])
  const search = page.getByPlaceholder(res.AnimalOrTreatment)
  await userEvent.fill(search, '5')
  // Animal 4 is found through its number "UK 54". Animal 5 stands ahead of it although it is due a
  // day later, so the closer match outranks the date.
  await expect.poll(cards).toEqual(['10 Days due 5', '9 Days due 4'])
  await userEvent.fill(search, '')
  for (const name of ['3 Vitamin', '2 Calcium', '1 Calcium']) await userEvent.click(page.getByRole('checkbox', { name: `Select ${name}` }))
  await tap('Update 3 treatments')
  await tap('Save')
  // The three confirmed treatments have left the list.
  await expect.poll(cards).toEqual(['9 Days due 4', '10 Days due 5'])

  // The second card is animal 5, whose unknown route keeps it from being saved.
  await userEvent.click(document.querySelectorAll('li > .open')[1]!)
  await tap('Save')
  await expect.element(page.getByRole('alert')).toHaveTextContent(/route/)
  await tap('Cancel')
  await userEvent.click(document.querySelector('li > .open')!)
  // Picks the second button, which records the treatment of animal 4 without confirming it. It is
  // then counted with the three before: "4 to save".
  answer = 1
  await tap('Save')
  answer = 0
  await expect.element(page.getByText('4 to save')).toBeVisible()
  await tap('Done')
  await expect.poll(said).toEqual([['3-Vitamin true', '2-Calcium true', '1-Calcium true', '4-Iodine false']])
  expect(starts().filter((time) => time < begun || time > localText()), 'withdrawal periods count from the hour').toEqual([])
  // Calcium is 50 + 100 = 150 for animals 2 and 1. Iodine was recorded unconfirmed and adds no
  // line.
  expect(note()).toEqual([['Vitamin', 20, { Administered: 20 }], ['Calcium', 150, { Administered: 150 }]])
  expect(animalRows(task, task.Note!.Products).map(({ animal: shown, quantity }) => `${shown}: ${quantity}`).sort()).toEqual([
    '1 (UK 1): 100',
    '2 (UK 2): 50',
    '3 (UK 3): 20',
  ])

  // It was another batch, and for one of them a mistake.
  const given = starts().sort()
  // The address names the entry and, after the dot, the treatment in it, which opens a single
  // stored treatment for correction.
  await appRouting.run(`#TreatmentTracker/${trackerEntries(task)[0]!.ID}.2-Calcium`)
  await userEvent.fill(page.getByRole('combobox', { name: 'Person Administering' }), 'Jo')
  await tap('Save')
  // Only the second of the four updates gets the person; the others in the same record must stay
  // untouched.
  await expect.poll(() => trackerEntries(task).flatMap(updatesIn).map(({ PersonAdministered }) => PersonAdministered)).toEqual(['', 'Jo', '', ''])
  expect(await said(), 'in the record where it stood').toEqual([['3-Vitamin true', '2-Calcium true', '1-Calcium true', '4-Iodine false']])
  expect(task.Note!.Services.map(({ Service, Quantity }) => [Service!.value, Quantity]), 'recording them was work once').toEqual([['Treatment Tracker', 1]])
  // A correction must not move the start times, or withdrawal periods would count from the wrong
  // hour.
  expect(starts().sort()).toEqual(given)
  expect(note()).toEqual([['Vitamin', 20, { Administered: 20 }], ['Calcium', 150, { Administered: 150 }]])

  const items = treatmentTracker.records.items(task)
  // The list of records has IDs of its own, so the item is looked up by its TreatmentID first.
  await treatmentTracker.records.remove(task, items.find(({ payload }) => payload.TreatmentID === '1-Calcium')!.ID)
  // Saving another treatment of the record makes the note follow once more after the deletion.
  await appRouting.run(`#TreatmentTracker/${trackerEntries(task)[0]!.ID}.3-Vitamin`)
  await tap('Save')
  await expect.poll(said).toEqual([['3-Vitamin true', '2-Calcium true', '4-Iodine false']])
  // Administered falls to the 50 of animal 2, while the quantity on the note remains 150.
  expect(note(), 'what a deleted record brought stays until the user takes it off').toEqual([
    ['Vitamin', 20, { Administered: 20 }],
    ['Calcium', 150, { Administered: 50 }],
  ])

  // The next visit knows before the practice does.
  taskModel.value = Object.assign(new Task(), { ClientID: 'CLIENT' })
  // A second task for the same client, with the herd still saying what it said at the start.
  await addTask(taskModel.value)
  await appRouting.run('#TreatmentTracker')
  // Animals 2 and 3 stay away because the earlier task confirmed them. Animal 1 is back since its
  // record was deleted, and animal 4 was never confirmed.
  await expect.poll(cards).toEqual(['3 Days due 1', '9 Days due 4', '10 Days due 5'])
  expect(failed).toEqual([])
})

test('what is typed or ticked reaches the treatments it was meant for, and is never lost without a question', async () => {
  const task = (taskModel.value = Object.assign(new Task(), { ClientID: 'OTHER' }))
  await addTask(task)
  updateLookup([
    animal('6', planned('6', 0, 'Selenium', 20), planned('6', 1, 'Cloprostenol', 2)),
    animal('7', planned('7', 2, 'Copper', 5), planned('7', 3, 'Iron', 5)),
  ])
  // Entry time is set to yesterday, so treatments saved from here on are expected to carry that
  // day.
  updateCurrentDateTime(minusDays(startOfToday(), 1))
  const said = () =>
    trackerEntries(task).flatMap((entry) =>
      updatesIn(entry).map(({ TreatmentText, BatchNo, WithdrawalMeat }) => [TreatmentText, BatchNo, WithdrawalMeat].join(' '))
    )
  const row = (name: string) => page.getByRole('button', { name: new RegExp(name) })
  const tick = (name: string) => page.getByRole('checkbox', { name: `Select ${name}` })
  // Brings up a screen size and a page, then puts a single route name into the library. Questions
  // and answer are cleared at the end, so each part of the test counts from zero; the array is
  // emptied in place because speaker.ask pushes into that same one.
  async function show(width: number, height: number, hash: string, route: string): Promise<void> {
    Object.assign(layout, layoutFor(width, height))
    await page.viewport(width, height)
    await appRouting.run(hash)
    mapLibrary(staticData.Route, [{ ID: 'R', Name: route }])
    asked.length = answer = 0
  }

  await show(1280, 800, '#TreatmentTracker', 'Oral')
  // Nobody asks about what was typed and taken back.
  await userEvent.click(row('Copper'))
  // Typed and emptied again, the batch equals what was there before, so moving on to Selenium
  // raises no question.
  for (const batch of ['C-1', '']) await userEvent.fill(page.getByRole('combobox', { name: res.BatchNo }), batch)
  await userEvent.click(row('Selenium'))
  await userEvent.fill(page.getByRole('combobox', { name: res.BatchNo }), 'VIT-1')
  // A negative number of days is refused with an alert, and the field stays open to be put right.
  await userEvent.fill(page.getByRole('textbox', { name: res.MeatDays }), '-3')
  await tap('Save')
  await expect.element(page.getByRole('alert')).toHaveTextContent('At least 0')
  expect(asked).toEqual([])
  await userEvent.fill(page.getByRole('textbox', { name: res.MeatDays }), '28')
  await userEvent.click(tick('6 Cloprostenol'))
  await userEvent.click(row('Copper'))
  await tap('Cancel')
  // The clicks from the tick to Cancel raise this question twice in all. Answered with 0 each
  // time, what was typed is kept, as the saved texts below show.
  await expect.poll(() => asked).toEqual([res.YourChangesAreNotSavedYet, res.YourChangesAreNotSavedYet])
  await tap('Done')
  // The two blanks after Cloprostenol are its empty batch and meat days: what was typed for
  // Selenium did not spill over to the treatment ticked along with it.
  await expect.poll(said).toEqual(['Selenium VIT-1 28', 'Cloprostenol  '])
  const days = () => trackerEntries(task).flatMap(updatesIn).map(({ StartDate }) => StartDate).sort()
  // With a day chosen instead of the present moment, the start is the end of that day.
  const [yesterday, today] = [dayEnd(minusDays(startOfToday(), 1)), dayEnd(startOfToday())]
  expect(days()).toEqual([yesterday, yesterday])
  // Past the two questions about unsaved changes there is just one more, although two treatments
  // were saved.
  expect(asked.slice(2)).toEqual([res.DoYouWantToSaveAndConfirmTheTreatmentAsAdministeredOrJustUpdateTheTreatment])

  // On a phone a look leaves nothing behind.
  await show(412, 915, '#TreatmentTracker', 'Oral')
  await userEvent.click(row('Copper'))
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // After a look at Copper and a step back, ticking Iron must count one treatment and not two.
  goBack()
  await userEvent.click(tick('7 Iron'))
  await expect.element(page.getByRole('button', { name: 'Update 1 treatment' })).toBeVisible()
  await userEvent.click(tick('7 Iron'))

  // Only the date was wrong, and the lists are in another language by now.
  await show(412, 915, `#TreatmentTracker/${trackerEntries(task)[0]!.ID}.6-Selenium`, 'Zum Eingeben')
  // The library now knows only the other name, so the dialog has to show the route as it was
  // recorded.
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Oral')
  goBack()
  await userEvent.click(page.getByLabelText(res.DateOfRecording))
  await tap('Today')
  await tap('Cancel')
  // Cancel asks because the date was changed, and the answer 0 leaves the change in place for
  // Save.
  await expect.poll(() => asked).toEqual([res.YourChangesAreNotSavedYet])
  await tap('Save')
  // Only Selenium moves to today; Cloprostenol in the same entry keeps its day.
  await expect.poll(days).toEqual([yesterday, today])
  expect(treatmentTracker.records.items(task).map(({ payload }) => payload.EventDate), 'View Data has the day of each').toEqual([
    startOfToday(),
    minusDays(startOfToday(), 1),
  ])
  // Both treatments still have their route, though the library no longer holds one named Oral.
  expect(trackerEntries(task).flatMap(applicationsOfTracker).map(({ name, Route }) => `${name} ${Route?.Name}`).sort()).toEqual([
    'Cloprostenol Oral',
    'Selenium Oral',
  ])
  expect(failed).toEqual([])
})
