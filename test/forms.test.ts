/*
 * Takes the data entry forms through their whole way in the browser: entered, corrected, looked up
 * in a report, and sent to the practice, whose stored task is compared at the end. Forms that
 * share a pattern run through one table-driven test, and those with their own way of working have
 * a test each. Several tests add a second visit or a second device, to show that earlier entries
 * are offered again and that cases from two devices are kept side by side. A visit is opened by
 * its ID in the address, so a test can jump to it from wherever it is.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { DataEntryRecord } from '@/data/contract/tasks'
import type { StandingIndex } from '@/models/entries/standingIndex'
import type { LabResult } from '@/models/laboratory/case'
import { signsOf, type SyndromicCase } from '@/models/cases/case'
import type { BookCase } from '@/models/caseBook/case'
import { demoLogins } from '../practice/settings'
import { complete, enteredOn, recordAndCorrect, sendEvents, tap, tapInMenu } from './entries'
import { fill, forms } from './forms'
import { kill } from './fixtures/storeServer'
import { atHome, folder, logIn, openDevice, openPractice, screens } from './harness'

// Runs once for each form in the list, with a practice of its own, so no form sees the entries of
// another.
test.each(forms)('$name: entered, corrected, reported and sent', async (form) => {
  const practice = await openPractice()
  const login = form.login ?? demoLogins.vet
  const { ID } = await practice.tasks.create(login.username, practice.held('client')[0]!.ID)
  // Compares the very object, so a form for farmers has to name demoLogins.farmer itself and not a
  // copy of it.
  const isFarmers = login === demoLogins.farmer
  const { page: app } = await openDevice(`${practice.url}/${isFarmers ? 'farm' : 'vet'}/`)
  await logIn(app, login)
  await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
  // What comes back is the state after the correction. It serves twice: its animals are looked for
  // in the report, and the whole of it is compared with what the practice got.
  const entered = await recordAndCorrect(app, form)

  await tapInMenu(app, 'Reports')
  await tapInMenu(app, form.report ?? form.name)
  if (form.reportTab) await app.getByRole('tab', { name: form.reportTab, exact: true }).click()
  for (const [, animal] of entered) await app.getByRole('main').getByText(animal).first().waitFor()
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Back')

  // A farmer sends events, while a vet completes the visit. Both have to start from a page outside
  // the report, hence the steps back above.
  await (isFarmers ? sendEvents(app) : complete(app))
  const held = () => practice.held('task').find((task) => task.ID === ID)!
  // The task is looked up at each try, as the entries arrive some time after the tap.
  await expect.poll(() => enteredOn(held(), forms)).toEqual(entered)
})

/** To one client: the second knows what was recorded on the first. */
async function twoVisits() {
  const practice = await openPractice()
  const client = practice.held('client')[0]!.ID
  // One after the other, so that the first visit is also the one created first.
  const [first, second] = [await practice.tasks.create(demoLogins.vet.username, client), await practice.tasks.create(demoLogins.vet.username, client)]
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  return { practice, app, first, second }
}

test('Standing Index: counted, corrected, reported and sent, and its shed offered on the next visit', async () => {
  const { practice, app, first, second } = await twoVisits()
  // Opens the form of a visit from any page. The visit's menu has to show up before its entries
  // can be tapped, which the taps wait for.
  const count = async (visit: number | string): Promise<void> => {
    await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), visit)
    await tapInMenu(app, 'Enter Data')
    await tapInMenu(app, 'Standing Index')
  }
  await count(first!.ID)
  await app.getByRole('textbox', { name: 'Shed' }).fill('North')
  await app.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await app.getByLabel('Lying', { exact: true }).getByRole('textbox').fill('6')
  // Three standing beside six lying make 3 of 9, the 33.33 % awaited next.
  for (let cow = 0; cow < 3; cow++) await tap(app, 'Standing +1')
  await app.getByText('33.33 %').waitFor()
  await tap(app, 'Done')
  await tap(app, 'OK')

  await tapInMenu(app, 'View Data')
  await tapInMenu(app, 'Standing Index')
  await app.getByRole('row').filter({ hasText: 'North: 33.33' }).getByRole('button', { name: 'Edit' }).click()
  // Changes a value that the index doesn't depend on: the share stays 33.33, and the report has to
  // show the 1 hour.
  await tap(app, 'Hours since last milking +1')
  await tap(app, 'Save')
  await tap(app, 'Close')
  await tapInMenu(app, 'Back')
  await tapInMenu(app, 'Reports')
  await tapInMenu(app, 'Standing Index')
  await app.getByText('Hours since last milking: 1').filter({ hasText: 'For best results' }).waitFor()
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Back')
  await complete(app)
  const sheds = () =>
    (practice.held('task').find(({ ID }) => ID === first!.ID)!.DataEntries as DataEntryRecord[]).map(({ Payload }) =>
      (JSON.parse(Payload) as StandingIndex).Sheds.map(({ Name, StandingIndex: index }) => [Name, index])
    )
  // One entry with one shed: the correction has to change the record and not add a second one. The
  // index is held as text.
  await expect.poll(sheds).toEqual([[['North', '33.33']]])

  await count(second!.ID)
  await tap(app, 'Add Shed')
  // The name is offered as a button here, while the first visit had to type it. That works only
  // because the first visit has recorded this shed.
  await app.getByRole('dialog').getByRole('button', { name: 'North', exact: true }).click()
  await app.getByRole('heading', { name: 'North' }).waitFor()
})

test('Syndromic Surveillance: a case outlives a reset, is corrected and reported, and stands beside the one of another device', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID)
  // Without names it just opens the visit, which is also the way to leave a form before
  // completing.
  const inVisit = async (app: Page, ...names: string[]): Promise<void> => {
    await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
    for (const name of names) await tapInMenu(app, name)
  }
  // Records a case of two entries, a single animal from the tiles and a group under an ID the
  // practice doesn't know. Tapping Done too early is part of it: the form must refuse until the
  // group has a sex.
  const note = async (app: Page, name: string, sign: string): Promise<void> => {
    await inVisit(app, 'Enter Data', 'Syndromic Surveillance')
    const dialog = app.getByRole('dialog')
    await fill('Name')(app, name)
    await dialog.getByRole('button', { name: 'Save' }).click()
    await tap(app, sign)
    await tap(app, 'Add animals')
    await dialog.getByRole('combobox', { name: 'Stage' }).click()
    await app.getByRole('option', { name: 'Calf' }).click()
    await dialog.locator('.tiles .tile').first().click()
    await dialog.getByPlaceholder('Animal ID/Management ID').fill('Pen 3')
    await dialog.getByRole('button', { name: 'Unknown ID' }).click()
    await dialog.getByRole('button', { name: 'Done' }).click()
    await dialog.waitFor({ state: 'hidden' })
    // The group has no sex yet.
    await tap(app, 'Done')
    await app.getByText('Sex is required').waitFor()
    // The group counts six animals and the one from the tiles counts one, which gives the [6, 1]
    // compared at the end.
    await fill('Quantity')(app, '6')
    await tap(app, 'Mixed')
    await tap(app, 'Done')
    // The case is stored.
    await tapInMenu(app, 'Back')
  }
  const [phone, tablet] = [await openDevice(`${practice.url}/vet/`), await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })]
  for (const { page } of [phone, tablet]) await logIn(page)
  const app = phone.page
  await note(app, 'Scour', 'Diarrhoea')
  // The reset comes after the case was stored but before the visit is complete. The phone has to
  // log in again, and the case must still be there.
  for (const name of ['Menu', 'Settings', 'Reset Application']) await tap(app, name)
  await Promise.all([app.waitForEvent('load'), app.getByRole('alertdialog').getByRole('button', { name: 'Reset' }).click()])
  await logIn(app)

  await inVisit(app, 'View Data', 'Syndromic Surveillance')
  await app.getByRole('dialog').getByRole('button', { name: 'Edit' }).click()
  // A newly tapped sign is secondary, and a tap on it here makes it primary. The tablet's sign
  // isn't tapped again and so stays secondary.
  await app.getByRole('button', { name: 'Diarrhoea Secondary' }).click()
  await tap(app, 'Save')
  await tap(app, 'Close')
  await inVisit(app, 'Reports', 'Syndromic Surveillance')
  await app.getByRole('tab', { name: 'Scour' }).click()
  await app.getByRole('row', { name: 'Diarrhoea Primary' }).waitFor()

  await note(tablet.page, 'Cough', 'Respiratory signs')
  // Before one hears of the other.
  await Promise.all([tablet, phone].map(({ page }) => inVisit(page)))
  // Both complete the same visit at once, so neither may replace the cases of the other.
  await Promise.all([tablet, phone].map(({ page }) => complete(page)))
  const held = () =>
    (practice.held('task').find((task) => task.ID === ID)!.SyndromicCases as { Name: string; Data: SyndromicCase }[])
      .map(({ Name, Data }) => [Name, Data.Animals.map(({ Quantity }) => Quantity), ...signsOf(Data).map((sign) => `${sign.Name} ${sign.SelectionState}`)])
  // Sorted, because which device arrives first is left open.
  await expect.poll(() => held().sort()).toEqual([['Cough', [6, 1], 'Respiratory signs secondary'], ['Scour', [6, 1], 'Diarrhoea primary']])
})

test('Examination & Treatment: a group shares a bottle, outlives a dying battery, is reported, and stands beside the case of another device', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID)
  const inVisit = async (app: Page, ...names: string[]): Promise<void> => {
    await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
    for (const name of names) await tapInMenu(app, name)
  }
  const dialogOf = (app: Page) => app.getByRole('dialog')
  // Picks as many animals as asked for by tapping the first tile again and again, so a tile once
  // chosen has to make room for the next. Waiting for the dialog to hide keeps later taps from
  // landing on it.
  const note = async (app: Page, name: string, animals: number): Promise<void> => {
    await fill('Case Name')(app, name)
    await tap(app, 'Add animals')
    for (let animal = 0; animal < animals; animal++) {
      await dialogOf(app).locator('.tiles .tile').first().click()
      // At once, it would be a thumb that trembles.
      await app.waitForTimeout(300)
    }
    await dialogOf(app).getByRole('button', { name: 'Done' }).click()
    await dialogOf(app).waitFor({ state: 'hidden' })
  }
  // Splits one amount evenly among the animals of the case: 60 among six gives 10 each, and 3 ml
  // among two gives 1.5. Without a unit, the one the dialog starts with is kept.
  const share = async (app: Page, product: string, quantity: string, unit?: string): Promise<void> => {
    await app.getByRole('combobox', { name: 'Find product/service' }).fill(product)
    await app.getByRole('option', { name: product }).first().click()
    await dialogOf(app).getByRole('textbox', { name: 'Quantity' }).fill(quantity)
    if (unit) {
      await dialogOf(app).getByRole('combobox', { name: 'Unit' }).click()
      await app.getByRole('option', { name: unit, exact: true }).click()
    }
    await dialogOf(app).getByRole('button', { name: /^Split/ }).click()
    await dialogOf(app).waitFor({ state: 'hidden' })
  }
  // Looks in the dialog's footer alone, where Clear stands as well as Save.
  const save = async (app: Page, button = 'Save'): Promise<void> => {
    await dialogOf(app).getByRole('contentinfo').getByRole('button', { name: button, exact: true }).click()
    await dialogOf(app).waitFor({ state: 'hidden' })
  }
  const profile = folder()
  // Only this device needs a folder of its own, since it is the one that gets killed and started
  // again.
  const first = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet, profile })
  const second = await openDevice(`${practice.url}/vet/`, { screen: screens.smallTablet })
  for (const { page } of [first, second]) await logIn(page)
  let app = first.page
  // Reads app when called, not when defined, so it also works on the browser started after the
  // kill. Rows count from 0.
  const cell = (row: number) => app.locator('tbody tr').nth(row).locator('td button').first()

  // Who only looks leaves nothing behind.
  await inVisit(app, 'Enter Data', 'Examination & Treatment')
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Examination & Treatment')
  await note(app, 'Scour', 6)
  await share(app, 'Halofuginone', '60')
  await cell(1).click()
  await dialogOf(app).getByRole('textbox', { name: 'Quantity' }).fill('5')
  await save(app)
  // Clearing differs from a dose of zero on screen: the cell goes back to "+", and the practice
  // later holds it as no dosage.
  await cell(2).click()
  await save(app, 'Clear')
  await app.locator('tbody th button').first().click()
  await dialogOf(app).getByRole('textbox', { name: 'Temperature' }).fill('40.1')
  await save(app)
  await tap(app, 'Add animals')
  // These two join after the bottle was shared, so they start without a dose and the others keep
  // theirs. They become rows 6 and 7.
  for (const pen of ['Pen 3', 'Pen 4']) {
    await dialogOf(app).getByPlaceholder('Animal ID/Management ID').fill(pen)
    await dialogOf(app).getByRole('button', { name: 'Unknown ID' }).click()
    await app.waitForTimeout(300)
  }
  // The dialog for choosing animals still lies over the table, so the row is looked for even if
  // hidden, and being attached is enough.
  await app.getByRole('row', { name: /^Pen 4/, includeHidden: true }).waitFor({ state: 'attached' })
  // What was tapped last is on its way to the disk.
  await app.waitForTimeout(500)
  // The promise has to exist before the kill, and the folder must be free again before it is
  // opened below.
  const closed = first.context.waitForEvent('close')
  kill(profile)
  await closed
  app = (await openDevice(`${practice.url}/vet/`, { screen: screens.tablet, profile })).page
  // Coming up at home without a login shows that the session has survived as well.
  await atHome(app)

  await inVisit(app, 'View Data', 'Examination & Treatment')
  await dialogOf(app).getByRole('row').filter({ hasText: 'Scour' }).getByRole('button', { name: 'Edit' }).click()
  // Pen 4 gets a dose by saving what the dialog proposes, which is 10 ml as for most of the group.
  // Pen 3 is left without.
  await cell(7).click()
  await save(app)
  // Six animals from the tiles and two pens: the second has the changed 5 ml, the third was
  // cleared and the seventh was not treated.
  await expect.poll(() => app.locator('td').allInnerTexts()).toEqual(['10 ml', '5 ml', '+', '10 ml', '10 ml', '10 ml', '+', '10 ml'])
  await tap(app, 'Done')
  await tap(app, 'Close')
  // Nobody fills it in on a phone.
  await app.setViewportSize(screens.phone.viewport!)
  await inVisit(app, 'View Data', 'Examination & Treatment')
  await dialogOf(app).getByRole('button', { name: 'View' }).click()
  await app.getByRole('tab', { name: 'Scour' }).click()
  await app.getByText('No treatments').first().waitFor()
  // The report has to match the table: five animals with 10 ml, one with 5 ml, and two without
  // treatment, the cleared one and Pen 3.
  expect([await app.getByText(/ 10 ml/).count(), await app.getByText(/ 5 ml/).count(), await app.getByText('No treatments').count()]).toEqual([5, 1, 2])

  await inVisit(second.page, 'Enter Data', 'Examination & Treatment')
  await note(second.page, 'Cough', 2)
  await share(second.page, 'Albendazole', '3', 'ml')
  // Both leave the form first, as completing is done from the visit's own menu.
  for (const page of [app, second.page]) await inVisit(page)
  await Promise.all([app, second.page].map(complete))
  // Until the cases have arrived this is an empty list, so the poll goes on instead of failing on
  // null. A first treatment is taken for granted for each animal, and one without a dosage counts
  // as 0.
  const held = () =>
    ((practice.held('task').find((task) => task.ID === ID)!.ExDxTxPx as { AllCases: BookCase[] } | null)?.AllCases ?? []).map(({ Name, Animals }) => [
      Name,
      ...Animals.map(({ Treatments: [treatment] }) => treatment!.Dosage || 0),
    ])
  await expect.poll(() => held().sort()).toEqual([['Cough', 1.5, 1.5], ['Scour', 10, 5, 0, 10, 10, 10, 0, 10]])
})

async function choosePackage(app: Page, name: string): Promise<void> {
  await app.getByRole('combobox', { name: 'Test group' }).click()
  await app.getByRole('option', { name }).click()
}

test('Lab Submissions: sampled, corrected and sent, and the own group of tests offered on the next visit', async () => {
  const { practice, app, first, second } = await twoVisits()
  // Starts a submission with a group of tests. Which groups are on offer is part of the test: the
  // second visit asks for one that the first visit has saved.
  const begin = async (visit: number | string, group: string): Promise<void> => {
    await app.evaluate((id) => void (location.hash = `#TaskActions/${id}`), visit)
    await tapInMenu(app, 'Lab Submissions')
    await choosePackage(app, group)
  }
  await begin(first!.ID, 'Fresh cow set')
  await tap(app, 'Save as test group')
  await app.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Three bloods')
  await app.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await tap(app, 'Assign animals')
  await app.getByRole('combobox', { name: 'Sample IDs' }).click()
  await app.getByRole('option', { name: 'In sequence' }).click()
  await app.getByRole('textbox', { name: 'Next' }).fill('41')
  // A locator is looked up anew at each use, so after a save it points to the next animal without
  // samples. It serves the milk samples below in the same way.
  const fresh = app.locator('.tiles .tile:not(.recorded)').first()
  // The number shown must have moved on before the next animal is tapped: 41 is used up when 42
  // appears, and 42 when 43 does.
  for (const next of ['42', '43']) {
    await fresh.click()
    await tap(app, 'Save samples')
    await expect.poll(() => app.getByRole('textbox', { name: 'Next' }).inputValue()).toBe(next)
  }
  // Goes back to the animal saved last. Of her three sample IDs the last one belongs to magnesium,
  // which alone changes from 42 to 7.
  await app.locator('.last').click()
  await app.getByRole('textbox', { name: 'Sample ID', exact: true }).last().fill('7')
  await tap(app, 'Save samples')
  await tap(app, 'Done')

  // Milk has samples of its own, with the other records about udders.
  await tapInMenu(app, 'Enter Data')
  await tapInMenu(app, 'Udder Health Management')
  await tap(app, 'Lab Test')
  await choosePackage(app, 'Trisect')
  await tap(app, 'Assign animals')
  await fresh.click()
  await tap(app, 'Save samples')
  await tap(app, 'Done')
  await tap(app, 'Cancel')
  await tapInMenu(app, 'Back')
  await complete(app)
  type Sampled = { Results: LabResult[] } | null | undefined
  // Gives undefined as long as the practice holds no results, which lets the poll try again.
  const samplesIn = (held: Sampled) => held?.Results.map(({ Sample, Test, SampleID }) => `${Sample!.Name}: ${Test!.Name} ${SampleID}`)
  const samples = () => {
    // Blood and milk are kept in different places of the same task, so both are read and compared
    // together.
    const { LabTest, Udder } = practice.held('task').find(({ ID }) => ID === first!.ID)!
    return [samplesIn(LabTest as Sampled), samplesIn((Udder as { Lab: Sampled } | null)?.Lab)]
  }
  // The blood samples of an animal share a number unless corrected. Milk doesn't go on from 43 but
  // counts from 1, and its four samples share that number.
  await expect.poll(samples).toEqual([
    ['Blood: Ketone bodies 41', 'Blood: Calcium 41', 'Blood: Magnesium 41', 'Blood: Ketone bodies 42', 'Blood: Calcium 42', 'Blood: Magnesium 7'],
    ['Milk LF: Trisect 1', 'Milk RF: Trisect 1', 'Milk LH: Trisect 1', 'Milk RH: Trisect 1'],
  ])

  // Finding the group by its name isn't enough: its tests have to come with it, which the
  // magnesium below shows.
  await begin(second!.ID, 'Three bloods')
  await app.getByText('Magnesium').waitFor()
})
