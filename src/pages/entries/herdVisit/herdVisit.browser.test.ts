/*
 * Drives the herd visit by its buttons in a real browser and checks what reaches the store, the
 * note and the report. The app is opened once with three cows, and a new task becomes the current
 * one before each test. A test chooses kinds and sets defaults through the store, taps through the
 * recording screen and then mostly reads the records back from the store. Questions and errors
 * land in one shared list, and scripted answers are used up in order, so the sequence of taps
 * matters.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { long, minusDays, startOfToday } from '@/core/dates'
import { speaker, type ToastOffer } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { session } from '@/core/session'
import type { AnimalRecord } from '@/data/contract/animals'
import { res } from '@/core/texts'
import { moveHerdVisit } from '@/logic/entries/herdVisit/day'
import { withDefaults, withKind, withProduct } from '@/logic/entries/herdVisit/templates'
import { partsOf } from '@/logic/reports/report'
import { followWithNote } from '@/logic/notes/follow'
import { updateLookup } from '@/models/clients/animals'
import { blankFertility } from '@/models/clients/animalStats'
import { visitLists, type StoredAnimal, type VisitList } from '@/models/entries/herdVisit/herdVisit'
import { FreshCow, VetTech_BCS, VetTech_Diagnosis } from '@/models/entries/herdVisit/herdVisitParts'
import { groupsOf } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { payloadOf } from '@/models/tasks/DataEntry'
import { changeHerdVisit, herdVisitEntries } from '@/models/tasks/herdVisitStore'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { solutions } from '@/static/modules'
import { cellText, type Column } from '@/ui/tableRows'
import { openApp, showScreens } from '../../../../test/fixtures/app'
import { herdVisit } from './herdVisit'

/**
 * Holds errors as well as questions, so a test that compares the whole list also fails on an error
 * nobody expected.
 */
const asked: string[] = []
/**
 * Indexes of the buttons to press, taken from the front. Once the list is empty, a question gets
 * 0, its first button.
 */
let answers: number[] = []
/** What the last message offers. */
let offer: ToastOffer | undefined

/**
 * One step on day 0 with 2 ml of GnRH; the long test finds it again in the note and the calendar.
 */
const ovsynch = {
  ID: 'PR',
  Name: 'Ovsynch',
  Steps: [{ ID: 'S', Name: 'GnRH', StandardProductID: 'G', Volume: 2, Days: 0, Hours: 0, RouteID: 'IM', Route: 'Intramuscular', UnitID: 'ML', Unit: 'ml' }],
}

beforeAll(async () => {
  await openApp({ currentPractice: 'P' })
  // Each question is logged as "text | button | button", the form that the expectations below
  // compare with.
  speaker.ask = async (text, buttons) => (asked.push([text, ...buttons].join(' | ')), answers.shift() ?? 0)
  speaker.toast = (_kind, _text, _again, offered) => void (offer = offered)
  outlets.showError = (text) => void asked.push(text)
  // Gives cows a1 to a3 the management IDs 1 to 3, by which their tiles are tapped.
  updateLookup(
    [1, 2, 3].map((number) => ({ ID: `a${number}`, ManagementID: String(number), AnimalID: `UK 1 70000${number}`, Groups: [] as string[] }) as AnimalRecord),
  )
  showScreens()
  // The layout the app believes in and the real viewport have to agree on the size.
  Object.assign(layout, layoutFor(412, 915))
  await page.viewport(412, 915)
})

beforeEach(async () => {
  // The screen of the previous test is left first, so the task is exchanged while no visit is
  // open.
  await appRouting.run('#nowhere')
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // Emptied in place, because the speaker and the error outlet write to this very array.
  asked.length = 0
  answers = []
})

/**
 * Tiles are named by a pattern such as /^1\s/: the number and then white space, so that 1 can't
 * match 10 or 21.
 */
const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
/** Before the same tile is tapped again: sooner, it would be a thumb that trembles. */
const pause = () => new Promise((resolve) => setTimeout(resolve, 300))
/**
 * Looks inside the last group of that name only, so a button with the same label elsewhere isn't
 * hit.
 */
const kind = (name: string) => userEvent.click(page.getByRole('group', { name: 'Data Selection' }).last().getByRole('button', { name }))
/**
 * Folds withKind over the names within a single change, each call working on the visit that the
 * one before returned.
 */
const choose = (...names: string[]) => changeHerdVisit(taskModel.value!, (visit) => names.reduce((now, name) => withKind(now, name)!, visit))

/** What is on disk of each cow. */
const stored = async (): Promise<StoredAnimal[]> =>
  herdVisitEntries((await _getTaskModel(taskModel.value!.getID()))!).map((entry) => payloadOf<StoredAnimal>(entry))

test('a protocol and two diagnoses as defaults: the visit opens after a restart, and a cow gets all of them by Save', async () => {
  await choose('FreshCow', 'Diagnosis')
  await changeHerdVisit(
    taskModel.value!,
    (visit) => withDefaults(visit, 'FreshCow', [new FreshCow({ Protocols: [ovsynch], TreatmentProtocolIDs: ['PR'] } as never)]),
  )
  await changeHerdVisit(
    taskModel.value!,
    (visit) => withDefaults(visit, 'VTDiagnosis', ['Lame', 'Thin'].map((vtDiagnosis) => new VetTech_Diagnosis({ vtDiagnosis }))),
  )
  // Reading the task back takes the place of a restart: the visit opened below comes from what was
  // stored, not from the objects made above.
  taskModel.value = await _getTaskModel(taskModel.value!.getID())
  await appRouting.run('#VetTech')
  await tap('Record')
  await tap(/^1\s/)
  // Save agrees to the kind on the screen, so diagnoses and protocol need one each.
  await tap('Save')
  await kind('Fresh Cow')
  await tap('Save')
  await tap('Next')
  // Storing may finish after the tap, hence the polling. Sorting keeps the test independent of the
  // order of the two diagnoses.
  await expect.poll(async () =>
    (await stored()).map((
      { FreshCow: [scan] = [], VTDiagnosis = [] },
    ) => [scan?.TreatmentProtocolIDs, VTDiagnosis.map(({ vtDiagnosis }) => vtDiagnosis).toSorted()])
  ).toEqual([[['PR'], ['Lame', 'Thin']]])
})

test('scores that were entered before a cow join the record that she has, and of two scores the user says which one holds', async () => {
  await choose('Body Condition', 'Ketosis Milk')
  await appRouting.run('#VetTech')
  await tap('Record')
  const scores = async () => (await stored()).map(({ Animal, VetTechBCS, KetoMilk }) => [Animal.ManagementID, VetTechBCS?.[0]?.Score, KetoMilk?.[0]?.Result])
  await tap(/^1\s/)
  await kind('Body Condition')
  await tap('2.0')
  await tap('Next')
  // Cow 1 now has a record with 2.0 alone, which the next scores must join.
  await expect.poll(scores).toEqual([['1', '2.0', undefined]])

  // No cow is chosen at this point: 3.0 and 200 are entered first and wait for a tile to be
  // tapped.
  await tap('3.0')
  await kind('Ketosis Milk')
  await tap('200')
  // The first question is left with -1, which is no button, and the second gets 1, the button
  // "Score: 3.0".
  answers = [-1, 1]
  await tap(/^1\s/)
  await expect.poll(() => asked).toEqual(['Body Condition Scoring for 1: which one holds? | Score: 2.0 | Score: 3.0'])
  // A question that got no choice must not cost the user what was entered, so 200 is still pressed
  // and the tile can be tapped again.
  await expect.element(page.getByRole('button', { name: '200', exact: true })).toHaveAttribute('aria-pressed', 'true')
  await pause()
  await tap(/^1\s/)
  await expect.poll(() => asked.length).toBe(2)
  await tap('Save')
  // Only the score had a rival in the record. The milk result joins without a question, and still
  // there is one record for cow 1.
  await expect.poll(scores).toEqual([['1', '3.0', '200']])
})

test('a default that stands on the screen is asked about by Save, and Next offers it afterwards', async () => {
  await choose('Body Condition', 'Ketosis Milk')
  // The default is part of the visit, not of a cow; it counts for a cow only once somebody agrees
  // to it.
  await changeHerdVisit(taskModel.value!, (visit) => withDefaults(visit, 'VetTechBCS', [new VetTech_BCS({ Score: '3.0' })]))
  await appRouting.run('#VetTech')
  await tap('Record')
  const found = async () => (await stored()).map(({ Animal, VetTechBCS, KetoMilk }) => [Animal.ManagementID, VetTechBCS?.[0]?.Score, KetoMilk?.[0]?.Result])
  await tap(/^1\s/)
  await kind('Ketosis Milk')
  await tap('200')
  await tap('Next')
  // Next stores the 200 that was entered and leaves out the default score, which nobody has
  // confirmed.
  await expect.poll(found).toEqual([['1', undefined, '200']])

  await tap(/^1\s/)
  await kind('Body Condition')
  // The first one belongs to the default alone.
  const save = page.getByRole('button', { name: 'Save', exact: true }).last()
  // Index 1 is "Don't record". The list is empty after that, so the second Save gets 0, "Record",
  // and the score of 3.0 is stored.
  answers = [1]
  await userEvent.click(save)
  await expect.poll(() => asked).toEqual(["Body Condition Scoring for 1, too? | Record | Don't record"])
  await pause()
  await tap(/^1\s/)
  await kind('Body Condition')
  await userEvent.click(save)
  await expect.poll(found).toEqual([['1', '3.0', '200']])

  await tap(/^2\s/)
  await tap('Next')
  // Cow 2 was only tapped, so Next adds no record for her. Taking up the offer of the message then
  // records the default.
  expect(await found()).toHaveLength(1)
  offer!.go()
  await expect.poll(found).toEqual([['1', '3.0', '200'], ['2', '3.0', undefined]])
})

test('a cow for whom an amount was typed has been treated', async () => {
  const product = { ID: 'M', Description: 'Meloxicam', ProductId: 'P', IsProduct: true, Quantity: '20', UnitID: 'ML', Outer: 'ml', IsTreated: false }
  // The product starts as not treated, with 20 ml. Typing 25 has to set IsTreated by itself, as
  // the test taps nothing else before Next.
  await changeHerdVisit(taskModel.value!, (visit) => withProduct(visit, { ...product, OriginalIsTreated: false })!)
  await appRouting.run('#VetTech')
  await tap('Record')
  await tap(/^1\s/)
  await userEvent.fill(page.getByRole('textbox', { name: 'Quantity' }), '25')
  await tap('Next')
  await expect.poll(async () => (await stored()).map(({ Treatments: [given] = [] }) => [given?.IsTreated, given?.Quantity])).toEqual([[true, '25']])
})

test('a visit that was planned for some animals offers these first', async () => {
  const Animals = [{ UID: 'a2', ID: 'UK 1 700002', ManagementID: '2' }]
  await choose('Body Condition')
  // The planned group holds cow 2 alone, so the tiles must leave out the other two cows of the
  // lookup.
  await changeHerdVisit(taskModel.value!, (visit) => ({ ...visit, CustomGroups: [{ ID: 0, Name: 'Treated animals', Animals }] }))
  await appRouting.run('#VetTech')
  await tap('Record')
  // The first character is the whole management ID only because these IDs have one digit.
  const offered = (): string[] => [...document.querySelectorAll('.tiles .tile')].map(({ textContent }) => textContent.trim().slice(0, 1))
  await expect.poll(offered).toEqual(['2'])
})

/**
 * Ninety days before today; the visit is later moved back by seven, which is why the report tells
 * 83 days.
 */
const calved = minusDays(startOfToday(), 90)!
/** What a visit offers on each cow, and with what each begins. */
const offered: Partial<Record<VisitList, [name: string, defaults: object]>> = {
  VTDiagnosis: ['Diagnosis', { vtDiagnosis: 'Lame' }],
  KetoMilk: ['Ketosis Milk', { Result: '100' }],
  Mobility: ['Mobility', { Score: '2' }],
  VetTechBCS: ['Body Condition', { Score: '3.0' }],
  HeightWeight: ['Height & Weight', { Weight: '600' }],
  ExamNotes: ['Examination Notes', { ExaminationNotes: 'Bright' }],
  CalvingDate: ['Calving Date', { CalveDate: calved }],
  Scanning: ['Scanning', { Pregnant: false, RecheckRequired: true, Protocols: [ovsynch], TreatmentProtocolIDs: ['PR'], TreatmentProtocolNames: ['Ovsynch'] }],
}

test('ten things with defaults, and another product half-way: records, note, report and calendar tell the same', async () => {
  // Delivery notes are made accessible and followWithNote is started before the visit changes,
  // since the test reads the task's note at the end.
  session.myAccessibleSolutions = [solutions.NewDeliveryNotes, solutions.VetTech]
  followWithNote()
  const task = taskModel.value!
  const given = { UnitID: 'ML', Outer: 'ml', IsTreated: true, OriginalIsTreated: true }
  const meloxicam = { ...given, ID: 'M', Description: 'Meloxicam', ProductId: 'MELOXICAM', IsProduct: true, Quantity: '30', BN: 'B1', ExpDate: '12/30' }
  // A service, as IsProduct is false: it is expected among the note's Services and not in the
  // calendar.
  const trim = { ...given, UnitID: 'H', Outer: 'half hours', ID: 'T', Description: 'Foot trim', ProductId: 'TRIM', IsProduct: false, Quantity: '1' }
  await choose(...Object.values(offered).map(([name]) => name))
  // Changes are awaited one by one, so each builds on the visit that the last one left. visitLists
  // supplies the class that turns the plain defaults into an entry of that list.
  for (const [list, [, defaults]] of Object.entries(offered) as [VisitList, [string, object]][])
    await changeHerdVisit(task, (visit) => withDefaults(visit, list, [new visitLists[list](defaults)]))
  for (const product of [meloxicam, trim]) await changeHerdVisit(task, (visit) => withProduct(visit, product)!)
  const day = minusDays(startOfToday(), 7)!
  // The visit now lies a week back, and the report and the calendar have to follow it.
  await moveHerdVisit(task, day)

  await appRouting.run('#VetTech')
  await tap('Record')
  // Read anew at each call, because the strip changes with the products on offer and with the cow.
  const strip = () => page.getByRole('group', { name: 'Data Selection' }).last().getByRole('button').all()
  // Goes along the whole strip of one cow and agrees to each default with Save, then leaves her
  // with Next.
  async function agree(cow: RegExp): Promise<void> {
    await tap(cow)
    for (const thing of await strip()) {
      await userEvent.click(thing)
      await tap('Save')
    }
    await tap('Next')
  }
  await agree(/^1\s/)
  // Keeps the ID "M" that it takes over from meloxicam, so it replaces that product in the
  // selection instead of standing beside it.
  const ketoprofen = { ...meloxicam, Description: 'Ketoprofen', ProductId: 'KETOPROFEN', Quantity: '20', BN: 'K7' }
  await changeHerdVisit(task, (visit) => withProduct(visit, ketoprofen)!)
  await tap(/^2\s/)
  await kind('Ketoprofen')
  await tap('Save')
  await tap('Next')

  const rows = async () => (await stored()).map(({ Treatments = [] }) => Treatments.map(({ Description, Quantity }) => `${Description} ${Quantity}`))
  // Cow 1 keeps the meloxicam she was given although the visit now offers ketoprofen. Cow 2 has
  // ketoprofen alone, since nothing else was saved for her.
  await expect.poll(rows).toEqual([['Meloxicam 30', 'Foot trim 1'], ['Ketoprofen 20']])
  await tap(/^1\s/)
  // The eight kinds with defaults fill places 0 to 7. The offered products follow, and meloxicam
  // comes last because only the cow's record still has it.
  expect((await strip()).map((one) => one.element().textContent!.trim()).slice(8)).toEqual(['Ketoprofen', 'Foot trim', 'Meloxicam'])
  const note = task.Note!
  // GnRH 2 comes from the step of the protocol in cow 1's scanning default, so the note must count
  // protocols as well as single products.
  expect([...groupsOf(note).map(({ name, total }) => `${name} ${total}`), ...note.Services.map(({ Service }) => Service!.value)]).toEqual([
    'Meloxicam 30',
    'GnRH 2',
    'Ketoprofen 20',
    'Foot trim',
  ])

  const parts = partsOf(herdVisit.report!, (await herdVisit.report!.load()).parts, task, res)
  // Flattens the first table of a part into lines with a bar between cells, so empty cells show as
  // "||". Non-breaking spaces become plain ones, or the comparison would fail on characters that
  // look the same.
  const told = (title: string): string[] => {
    const { rows: lines, columns } = parts.find((part) => part.title === title)!.tables![0]!
    return lines.map((row) => (columns as readonly Column<object>[]).map((column) => cellText(column, row)).join('|').replaceAll('\u00a0', ' '))
  }
  // Foot trim stands before meloxicam here, while the record holds them the other way round.
  expect(told('Treatments')).toEqual([
    '1|UK 1 700001|Foot trim|||1|half hours',
    '1|UK 1 700001|Meloxicam|12/30|B1|30|ml',
    '2|UK 1 700002|Ketoprofen|12/30|K7|20|ml',
  ])
  // Keeps the second and third cell of each line, the kind and its result. Treatments were
  // compared above, and cow 2 has nothing else, so all these lines belong to cow 1.
  expect(told('Overview').filter((line) => !line.includes('Treatments')).map((line) => line.split('|').slice(1, 3).join(': '))).toEqual([
    'Diagnosis: Lame',
    `Calving Date: ${long(calved)} (83 days)`,
    'Ketosis Milk: Result: 100',
    'Mobility Scoring: Score: 2',
    'Body Condition Scoring: Score: 3.0',
    'Heights & Weights: Weight: 600 kg',
    'Examination Notes: Bright',
    'Scanning & PD: Not pregnant, Not Seen Bulling, Protocols: Ovsynch, Recheck Required',
  ])
  const calendar = parts.flatMap((part) => part.calendar ?? []).map((one) => [one.day, one.due.map(({ name }) => name).join()])
  // The protocol's step has zero days and hours, so GnRH falls on the day of the visit itself,
  // along with the two products.
  expect(calendar).toEqual([[day.slice(0, 10), 'Meloxicam,GnRH,Ketoprofen']])
}, 120_000)

test('on the way to 21, nobody has to answer for cow 2, who is pregnant; before she gets a protocol, they have to', async () => {
  // Cow 2 has a positive result and a conception 100 days ago, while cow 21 has no fertility data
  // at all.
  const FertilityStats = { ...blankFertility, Result: '+', Conception: minusDays(startOfToday(), 100), LastScan: minusDays(startOfToday(), 60) }
  updateLookup([
    { ID: 'a2', ManagementID: '2', AnimalID: 'UK 1 700002', Groups: [], FertilityStats } as Partial<AnimalRecord> as AnimalRecord,
    { ID: 'a21', ManagementID: '21', AnimalID: 'UK 1 700021', Groups: [] } as Partial<AnimalRecord> as AnimalRecord,
  ])
  await choose('FreshCow')
  await changeHerdVisit(
    taskModel.value!,
    (visit) => withDefaults(visit, 'FreshCow', [new FreshCow({ Protocols: [ovsynch], TreatmentProtocolIDs: ['PR'] } as never)]),
  )
  await appRouting.run('#VetTech')
  await tap('Record')
  // Taps the digits one by one, so that typing 21 passes through cow 2 on its way.
  const type = async (digits: string) => {
    for (const digit of digits) await tap(digit)
  }
  await type('21')
  await tap('Save')
  await tap('Next')
  await expect.poll(async () => (await stored()).map(({ Animal }) => Animal.ManagementID)).toEqual(['21'])
  // Cow 2 was matched for a moment after the first digit, and that alone must not raise the
  // question.
  expect(asked).toEqual([])
  await type('2')
  // This time the number ends at 2, so Next would give the protocol to a pregnant cow and has to
  // ask first.
  await tap('Next')
  await expect.poll(() => asked).toEqual([expect.stringContaining('recorded as pregnant')])
  // The question got its first button, and cow 2 has no record: the one that is stored belongs to
  // cow 21.
  expect((await stored()).length).toBe(1)
})
