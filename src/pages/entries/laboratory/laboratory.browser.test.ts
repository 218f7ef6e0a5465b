/*
 * Takes laboratory samples through the screen and compares them with the entries on disk. A store,
 * four calves and a small library of tests are set up once. Each test then starts with a new task,
 * no current animal and the group "Scour set" chosen, ready for a calf to be tapped. Some tests
 * also use Laboratory directly on the same task, to prepare or inspect what the screen doesn't
 * show.
 */
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { outlets } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { LabPackage } from '@/data/contract/libraries'
import { staticData } from '@/data/libraries/list'
import { _addEntryToUsersStatic } from '@/data/libraries/load'
import { openStore } from '@/data/opening'
import { wordsOf } from '@/logic/entries/forms'
import { caseSetup, Laboratory } from '@/logic/laboratory/laboratory'
import { updateLookup } from '@/models/clients/animals'
import type { LabResult } from '@/models/laboratory/case'
import { taskModel } from '@/models/tasks/current'
import { labCaseDataTypes } from '@/models/tasks/ownTables'
import { _getTaskModel, addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { showScreens } from '../../../../test/fixtures/app'
import './labCase'
import { labSamples } from './labSamples'

/**
 * Questions, messages and errors all end up here, which is why some tests look at the last text
 * only.
 */
const said: string[] = []
/**
 * Stays in force for all questions until it is changed; 0 is the first button.
 */
let answer = 0

/**
 * The second test is written in lower case while the library below has F, B and K. Culture is
 * found only if IDs are compared without regard to case.
 */
const group: LabPackage = {
  ID: 'P',
  Name: 'Scour set',
  Private: false,
  Tests: [{ Sample: 'F', Category: 'P', Test: 'C' }, { Sample: 'f', Category: 'b', Test: 'k' }],
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  Object.assign(session, { currentUser: 'VET', isBrisvo: true })
  speaker.ask = async (text) => (said.push(text), answer)
  speaker.toast = (_kind, text) => void said.push(text)
  outlets.showError = (text) => void said.push(text)
  // The last calf has no official ID yet.
  updateLookup(
    [1, 2, 3, 4].map((number) =>
      ({ ID: `a${number}`, ManagementID: String(number), AnimalID: number < 4 ? `UK 1 ${number}` : '', Groups: [] as string[] }) as unknown as AnimalRecord
    ),
  )
  // The library is a chain of IDs: sample F names categories P and B, and these name the tests.
  // The group's F, P, C therefore leads to Crypto, and its f, b, k to Culture.
  await _addEntryToUsersStatic(
    staticData.LabTest_Samples,
    { ID: 'F', Name: 'Faeces', Categories: [{ ID: 'P', Name: 'Parasites' }, { ID: 'B', Name: 'Bacteriology' }] } as never,
  )
  await _addEntryToUsersStatic(staticData.LabTest_Categories, { ID: 'P', Name: 'Parasites', Tests: [{ ID: 'C', Name: 'Crypto' }] } as never)
  await _addEntryToUsersStatic(
    staticData.LabTest_Categories,
    { ID: 'B', Name: 'Bacteriology', Tests: [{ ID: 'K', Name: 'Culture' }, { ID: 'S', Name: 'Sensitivity' }] } as never,
  )
  await _addEntryToUsersStatic(staticData.LabTest_Packages, group)
  await _addEntryToUsersStatic(staticData.LabTest_Labs, { ID: 'H', Name: 'Hillside Diagnostics' })
  // One protocol in each of two lists, so that a later test can tell which list is offered.
  for (const [list, Name] of [[staticData.LabTest_MastitisProtocols, 'Tubes'], [staticData.LabTest_DryOffProtocols, 'Sealant']] as const)
    await _addEntryToUsersStatic(list, { ID: Name, Name, Steps: [{ ID: 'S', Days: 0, Hours: 0, IsProduct: false }] } as never)
  showScreens()
  Object.assign(layout, layoutFor(360, 740))
  await page.viewport(360, 740)
})

const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
const field = (name: string, place = 0) => page.getByRole('textbox', { name, exact: true }).nth(place)
async function pick(list: string, entry: string): Promise<void> {
  // Waits for the list, since element() on the next line throws if it isn't there yet.
  await expect.element(page.getByRole('combobox', { name: list })).toBeInTheDocument()
  await userEvent.click(page.elementLocator(page.getByRole('combobox', { name: list }).element().closest('label')!))
  await userEvent.click(page.getByRole('option', { name: entry }))
}
/**
 * Compares the whole number on the tile, and looks just once without waiting, so the tiles must
 * already be on the screen.
 */
const cow = (number: number) =>
  userEvent.click(page.elementLocator([...document.querySelectorAll('.tile .number')].find(({ textContent }) => textContent === String(number))!))

beforeEach(async () => {
  // One of the tests turns this off, so it is set again before each.
  session.isBrisvo = true
  await appRouting.run('#nowhere')
  const task = new Task()
  await addTask(task)
  taskModel.value = task
  // The current animal outlives a page, so without this the calf of the previous test would still
  // be chosen.
  Object.assign(entryState, { currentAnimalUID: emptyGuid(), currentAnimalID: null })
  said.length = 0
  answer = 0
  await appRouting.run('#LabCase')
  await pick('Test group', 'Scour set')
  await tap('Assign animals')
})

/** What is on disk of each sample, oldest first: "a1 Crypto 41". */
async function stored(): Promise<LabResult[]> {
  // The case and its samples are entries of the same task; the row tells them apart.
  const { DataEntries } = (await _getTaskModel(taskModel.value!.getID()))!
  return DataEntries.filter(({ Row }) => Row === labCaseDataTypes.Lab_Result).map(({ Payload }) => JSON.parse(Payload) as LabResult)
}
/**
 * An animal that isn't known has the empty GUID, so its typed ID is shown instead.
 */
const inShort = async (): Promise<string[]> =>
  (await stored()).map(({ UID, ID, Test, SampleID }) => `${UID === emptyGuid() ? ID : UID} ${Test!.Name} ${SampleID}`)

test('samples are numbered in sequence, corrected and deleted', async () => {
  await pick('Sample IDs', 'In sequence')
  await field('Next').fill('41')
  await cow(4)
  await tap('Save samples')
  await expect.poll(inShort).toEqual(['a4 Crypto 41', 'a4 Culture 41'])
  // Both tests of the calf got 41, yet the next number is 42: the sequence counts animals, not
  // tests.
  await expect.element(field('Next')).toHaveValue('42')

  // Unticked tests stay so for the next animal.
  await cow(1)
  await userEvent.click(page.getByRole('checkbox', { name: /Culture/ }))
  await tap('Save samples')
  await cow(4)
  // Place 1 is the field of Culture. Saving again corrects its 41 to 7 and adds no further sample.
  await field('Sample ID', 1).fill('7')
  await tap('Save samples')
  await cow(2)
  await tap('Save samples')
  // Calf 1 took 42, the correction of calf 4 used up no number, and so calf 2 has 43. Neither 1
  // nor 2 has a Culture, as it was unticked.
  await expect.poll(inShort).toEqual(['a4 Crypto 41', 'a4 Culture 7', 'a1 Crypto 42', 'a2 Crypto 43'])

  await cow(4)
  await tap('Delete Culture')
  await expect.poll(inShort).toEqual(['a4 Crypto 41', 'a1 Crypto 42', 'a2 Crypto 43'])
})

test('what was said of samples and taken back leaves no case, and whoever goes on finds the same tests', async () => {
  const task = new Task()
  await addTask(task)
  const laboratory = new Laboratory(task, caseSetup)
  // Taken before anything is stored, to compare with after each change.
  const { ID } = laboratory.labCase.Tests[0]!
  const cases = async (): Promise<number> => {
    // The tests must keep their IDs even while the case isn't on disk, or whoever goes on would
    // work with different ones.
    expect(laboratory.labCase.Tests).toMatchObject([{ ID }])
    return (await _getTaskModel(task.getID()))!.DataEntries.length
  }
  // The empty history in the middle takes back all that was said, so the number of entries goes
  // from 1 to 0 and to 1 again.
  for (const [History, count] of [['Scour', 1], ['', 0], ['Scour since Monday', 1]] as const) {
    await laboratory.change({ History })
    expect(await cases()).toBe(count)
  }
})

test('what was typed for one animal is never given to another one unseen', async () => {
  await cow(1)
  await field('Sample ID').fill('tube 5')
  // Picks the second button of the question, after which the typed ID is stored for calf 1, who
  // was open when it was typed.
  answer = 1
  await cow(2)
  expect(said).toEqual(['Which animal is this record for?'])
  // Nothing was typed for Culture, so it got the suggested number, the management ID 1.
  await expect.poll(inShort).toEqual(['a1 Crypto tube 5', 'a1 Culture 1'])
  await expect.element(field('Sample ID')).toHaveValue('2')

  // One that was only tapped isn't sampled, and the user hears of it.
  await cow(3)
  // For calf 2 the screen held nothing but suggestions, so there is a message where typed input
  // brought a question.
  expect(said.at(-1)).toBe('Not saved for 2.')
  await tap('Save samples')
  // Two samples each of calves 1 and 3, and none of calf 2.
  await expect.poll(async () => (await inShort()).length).toBe(4)
})

test('unknown animals stay apart though they are called the same, and a pool’s samples belong together', async () => {
  for (const tube of ['8', '9']) {
    await userEvent.fill(page.getByRole('textbox', { name: 'Animal ID/Management ID' }), 'calf')
    await tap('Unknown ID')
    await field('Sample ID').fill(tube)
    await tap('Save samples')
    await expect.poll(async () => (await inShort()).includes(`calf Crypto ${tube}`)).toBe(true)
  }
  // Four samples show that the second calf didn't overwrite the first. Only the first field was
  // filled each time, so Culture fell back on the typed name.
  expect(await inShort()).toEqual(['calf Crypto 8', 'calf Culture calf', 'calf Crypto 9', 'calf Culture calf'])

  await tap('Pooled')
  await field('Number sampled').fill('12')
  await field('Age from').fill('2')
  await field('Sample ID', 0).fill('P1')
  await field('Sample ID', 1).fill('P2')
  await tap('Save samples')
  // The name of a pool is made of its number and age: 12 animals from 2 months give "Pooled (12):
  // 2 months".
  await expect.poll(async () => (await stored()).filter(({ IsPooled }) => IsPooled).map(({ ID, SampleID }) => `${ID} ${SampleID}`)).toEqual([
    'Pooled (12): 2 months P1',
    'Pooled (12): 2 months P2',
  ])
  // The calves share the empty GUID and the two samples of the pool share one of their own, which
  // makes two.
  expect(new Set((await stored()).map(({ UID }) => UID)).size).toBe(2)
})

test('a test group that comes back with its visit after a reset can be chosen again', async () => {
  const Tests = [...group.Tests, { Sample: 'F', Category: 'B', Test: 'S' }]
  // The new group is kept in the case and not in the library, so after the page is left it can
  // come back only with the visit.
  await new Laboratory(taskModel.value!, caseSetup).change({ NewPackages: [{ ...group, ID: 'OWN', Name: 'My own', Tests }] })
  await appRouting.run('#nowhere')
  await appRouting.run('#LabCase')
  await pick('Test group', 'My own')
  await expect.element(page.getByText('Sensitivity')).toBeInTheDocument()
  await tap('Assign animals')
  await cow(1)
  await tap('Save samples')
  // What both groups ask for is sampled once.
  await expect.poll(inShort).toEqual(['a1 Crypto 1', 'a1 Culture 1', 'a1 Sensitivity 1'])
})

test('a sample that is taken or deleted later makes the form that was sent a wrong one, and a test takes its samples along', async () => {
  const laboratory = new Laboratory(taskModel.value!, caseSetup)
  // The mark for a sent form is kept for each test, so one can lose it while the other stays sent.
  const isSent = () => laboratory.labCase.Tests.map(({ Submitted }) => !!Submitted)
  const send = () => laboratory.change({ Tests: laboratory.labCase.Tests.map((one) => ({ ...one, Submitted: true })) })
  await tap('Pooled')
  await field('Number sampled').fill('12')
  await field('Sample ID', 0).fill('P1')
  await field('Sample ID', 1).fill('P2')
  await tap('Save samples')
  await expect.poll(inShort).toHaveLength(2)
  await send()
  await tap('Pooled (12)')
  await tap('Save samples')
  // The empty field shows that saving is over. The pool was saved unchanged, so both marks must
  // still stand.
  await expect.element(field('Number sampled')).toHaveValue('')
  expect(isSent()).toEqual([true, true])
  await tap('Pooled (12)')
  await tap('Delete Culture')
  // Only the test whose sample was deleted loses its mark.
  await expect.poll(isSent).toEqual([true, false])
  await tap('Delete Crypto')
  await expect.poll(inShort).toEqual([])
  await tap('Single animal')

  await send()
  await cow(1)
  await userEvent.click(page.getByRole('checkbox', { name: /Culture/ }))
  await userEvent.click(field('Sample ID'))
  // Puts the official ID into the field that was clicked just before, in place of the suggested
  // number.
  await tap('Animal ID UK 1 1')
  await tap('Save samples')
  await expect.poll(inShort).toEqual(['a1 Crypto UK 1 1'])
  // Culture was unticked for this calf, so the new sample concerns Crypto alone and Culture still
  // counts as sent.
  expect(isSent()).toEqual([false, true])

  await userEvent.click(page.getByRole('tab', { name: 'Tests' }))
  // First the deletion is declined with the second button. The question has to name the sample
  // that would go, and nothing may change. With 0 both the test and its sample are deleted.
  answer = 1
  await tap('Delete Crypto')
  expect(said.at(-1)).toContain('1 (UK 1 1) · UK 1 1')
  expect(await inShort()).toHaveLength(1)
  answer = 0
  await tap('Delete Crypto')
  await expect.poll(inShort).toEqual([])
  expect(laboratory.labCase.Tests.map(({ Test }) => Test?.Name)).toEqual(['Culture'])
})

test('samples that are tested without a laboratory are those of the case, and farmers treat by the protocols for mastitis alone', async () => {
  // Set before the route is opened, because the page works out its setup while it loads.
  session.isBrisvo = false
  await appRouting.run('#LabTests')
  expect(page.getByRole('tab').elements().map(({ textContent }) => textContent)).toEqual(['Tests', 'Animals', 'Results'])
  await tap('Assign animals')
  await cow(1)
  await tap('Save samples')
  await expect.poll(inShort).toEqual(['a1 Crypto 1', 'a1 Culture 1'])

  await userEvent.click(page.getByRole('tab', { name: 'Results' }))
  await tap('Treat Animal')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // Farmers are offered protocols only, so the button for single products must be missing.
  expect(page.getByRole('button', { name: 'Product/Service' }).elements()).toHaveLength(0)
  await userEvent.click(page.elementLocator(page.getByRole('dialog').getByRole('combobox').first().element().closest('label')!))
  await expect.element(page.getByRole('option', { name: 'Tubes' })).toBeVisible()
  // Sealant is in the list for drying off and mustn't turn up here.
  expect(page.getByRole('option').elements().map(({ textContent }) => textContent)).toEqual(['Tubes'])
  await userEvent.click(page.getByRole('option', { name: 'Tubes' }))
  await userEvent.click(page.getByRole('button', { name: 'Done' }).last())
  await tap('Save')
  await expect.poll(async () => (await stored()).flatMap(({ Treatment }) => Treatment?.Protocols?.map(({ Protocol }) => Protocol))).toEqual(['Tubes'])
})

test('samples for a laboratory are listed under its name, and open again with all that was entered', async () => {
  const held = () => labSamples.records.items(taskModel.value!)
  await appRouting.run('#LabSamples')
  expect(held()).toEqual([])
  await userEvent.click(page.getByRole('combobox', { name: 'Laboratory' }))
  await userEvent.click(page.getByRole('option', { name: 'Hillside Diagnostics' }))
  await tap('Add animals')
  // Typed before a calf is tapped, so it goes to the next one, calf 4, and shows later as "41 ·
  // 4".
  await field('Sample ID').fill('41')
  await cow(4)
  await cow(1)
  await userEvent.click(page.getByRole('dialog').getByRole('button', { name: 'Done' }))
  await expect.poll(() => held().map(({ payload }) => wordsOf(labSamples, payload, true))).toEqual(['Laboratory Hillside Diagnostics, Animal Count 2'])

  await appRouting.run('#nowhere')
  // Opening by ID has to bring back the laboratory and the samples from the stored entry.
  await appRouting.run(`#LabSamples/${held()[0]!.ID}`)
  await expect.element(page.getByRole('combobox', { name: 'Laboratory' })).toHaveValue('Hillside Diagnostics')
  await expect.element(page.getByText('41 · 4')).toBeVisible()

  // Each has one list.
  await appRouting.run('#LabSamples')
  await userEvent.click(page.getByRole('combobox', { name: 'Laboratory' }))
  await userEvent.click(page.getByRole('option', { name: 'Hillside Diagnostics' }))
  await expect.element(page.getByText('41 · 4')).toBeVisible()
  // Choosing the same laboratory again, this time without an ID in the route, leads to its
  // existing list and adds no second one.
  expect(held()).toHaveLength(1)

  // Who has opened the wrong one doesn't take its samples along.
  await page.getByRole('combobox', { name: 'Laboratory' }).fill('Valley')
  // Leaving the field is what makes the typed name count. Valley isn't in the library, and still
  // it gets a list of its own, which begins without animals.
  await userEvent.tab()
  await expect.poll(() => held().map(({ payload }) => [payload.Name, payload.Animals.length])).toEqual([['Hillside Diagnostics', 2], ['Valley', 0]])
})
