/*
 * Times work on large herd visits at a vet's: scoring cow after cow, the report and its PDF, and
 * moving a visit to another day. Two tasks are planned for the client with the most animals, then
 * the app is left while herdOf and storeAnimals write straight into its store. One visit holds a
 * thousand scans, the other the same cows with five kinds of records. The app is then loaded again
 * and driven through both visits. Functions given to evaluate run in the browser, so they carry
 * their helpers within them and get everything else as an argument.
 */
import type { Page } from 'playwright'
import type { StoredAnimal } from '../src/models/entries/herdVisit/herdVisit'
import { demoLogins } from '../practice/settings'
import { dayjs, localText } from '../src/core/dates'
import { inStore } from '../test/fixtures/storeServer'
import { logIn, median, scoreCows, withApp } from './app'
import type { Figure } from './print'

interface Cow {
  UID: string
  ID: string
  ManagementID: string
}

/** Leaves the client 2,000 animals, and gives them. */
async function herdOf(client: string): Promise<Cow[]> {
  // Here page is not a parameter or an import but a global of the place where inStore runs this
  // function, with the tables and with read and write. The same holds for storeAnimals.
  const { name } = page.tables.Animals
  const live = `SELECT rowid FROM ${name} WHERE ClientID = ?1 AND json_extract(Data, '$.Status') = 'Live' ORDER BY rowid`
  // NOT IN gives 0 for the first 2,000 live animals by rowid and 1 for the client's others, so
  // exactly those 2,000 stay current, or fewer if fewer are live. The numbered ?1 stands in both
  // the inner and the outer query and takes the one parameter. Other clients' animals are
  // untouched.
  await page.write([{ sql: `UPDATE ${name} SET Historic = rowid NOT IN (${live} LIMIT 2000) WHERE ClientID = ?1`, params: [client] }], '')
  return page.read<Cow>(
    `SELECT ID AS UID, Data ->> 'AnimalID' AS ID, Data ->> 'ManagementID' AS ManagementID FROM ${name} WHERE ClientID = ? AND NOT Historic ORDER BY rowid`,
    [client],
  )
}

/**
 * One text for the visits and their animals, so that their dates agree.
 */
const day = localText(dayjs().hour(9))
/**
 * The steps fall on days 0, 7 and 9 and get the IDs S0, S7 and S9. Each scan carries the whole
 * protocol, and its TreatmentProtocolIDs must name the same ID.
 */
const protocol = {
  ID: 'P',
  Name: 'Ovsynch',
  Steps: [0, 7, 9].map((Days) => ({
    ID: `S${Days}`,
    Name: 'Gonadorelin',
    Days,
    Hours: 0,
    Volume: 2,
    Unit: 'ml',
    UnitID: 'U',
    Route: 'IM',
    RouteID: 'R',
    Dispensed: null,
  })),
}

const scanned = ({ UID, ID, ManagementID }: Cow): object => ({
  Scanning: [{
    UID,
    ID,
    ManagementID,
    EventDate: day,
    Pregnant: false,
    Status: 'PDNegative',
    Protocols: [protocol],
    TreatmentProtocolIDs: ['P'],
    TreatmentProtocolNames: ['Ovsynch'],
  }],
})
/**
 * Adds four kinds to the scan. Values vary with the index but stay in range: cow 5 scores 2 + 5 /
 * 4 = 3.25 for condition and 5 % 4 = 1 for mobility, and weighs 555. Condition runs from 2 to
 * 3.75, mobility from 0 to 3 and weight from 550 to 699.
 */
const examined = (cow: Cow, index: number): object => ({
  ...scanned(cow),
  VetTechBCS: [{ DataID: `B${index}`, AnimalID: cow.ID, Score: String(2 + (index % 8) / 4), Comment: '' }],
  Mobility: [{ DataID: `M${index}`, AnimalID: cow.ID, Score: String(index % 4), Comments: 'Short steps', CommentIDs: [], MobilityOutOf: 3 }],
  HeightWeight: [{ DataID: `H${index}`, AnimalID: cow.ID, Height: '', Weight: String(550 + (index % 150)), DOB: '', Comments: '' }],
  KetoBlood: [{ DataID: `K${index}`, AnimalID: cow.ID, Threshold: '1.2', BHBA: '1.3', Comments: '' }],
})

const visitOf = (ID: string) => ({
  ID,
  EventDate: day,
  CustomGroups: [],
  CurrentTemplateID: '',
  TaskTemplate: { ID: '', Name: '', Wrap: null, TechSelectionGroup: ['Body Condition'], DataSelectionProducts: [], DataSelectionGroup: ['Body Condition'] },
})

/** A thousand cows of the visit. */
const animalsWith = (cows: readonly Cow[], found: (cow: Cow, index: number) => object) =>
  cows.slice(0, 1000).map((Animal, index): StoredAnimal => ({
    ID: crypto.randomUUID().toUpperCase(),
    Animal,
    AnimalID: Animal.UID,
    EventDate: day,
    ...found(Animal, index),
  }))

/** Puts them onto the visit, as if they had been recorded there. */
async function storeAnimals({ task, visit, animals }: { task: string; visit: ReturnType<typeof visitOf>; animals: readonly StoredAnimal[] }): Promise<void> {
  const { VetTechs, VetTechs_DataEntries } = page.tables
  // The visit and its animals go into one write. Each animal's row starts with the visit's ID,
  // which ties it to the visit, while the visit's own row starts with the task's.
  await page.write([
    VetTechs.insertion([task, visit.ID, JSON.stringify(visit), '']),
    ...animals.map((animal) => VetTechs_DataEntries.insertion([visit.ID, animal.ID, JSON.stringify(animal), ''])),
  ], '')
}

/** Opens a visit's menu or form, as from its list. */
async function open(app: Page, title: string, ...names: (string | RegExp)[]): Promise<void> {
  // Going home first makes the list of tasks available from wherever the app stands. The names are
  // then tapped in order, each in the menu that the one before has left.
  await app.evaluate(() => void (location.hash = '#Home'))
  await app.locator('.task', { hasText: title }).click()
  for (const name of names) await app.locator('.task-menu').getByRole('button', { name }).click()
}

/** Gives the milliseconds until the whole visit is on another day, and the next change stored. */
async function moveVisit(): Promise<number> {
  const until = async (isThere: () => unknown): Promise<void> => {
    while (!isThere()) await new Promise(requestAnimationFrame)
  }
  // The selected day is left out, so the same place in the list gives another day each time. If
  // every day of the month can be tapped, place 10 is the 12th while the 5th is selected, and the
  // 11th once the 12th is.
  const days = () => [...document.querySelectorAll<HTMLElement>('.calendar .q-date__calendar-item--in button:not(.bg-primary)')]
  document.querySelector<HTMLInputElement>('.picker-field input')!.click()
  await until(() => days().length)
  // The button is kept as an element, because the selector would no longer find it once it is
  // pressed.
  const kind = document.querySelector<HTMLElement>('.kinds [aria-pressed=false]')!
  const start = performance.now()
  days()[10]!.click()
  // Both clicks come before the browser can paint, and the clock runs on until the second one
  // shows its effect.
  kind.click()
  await until(() => kind.ariaPressed === 'true')
  return performance.now() - start
}

/** Gives the seconds from a tap until something stands there, and the longest time for which the screen stood still. */
async function timeUntil([name, shown]: [name: string, shown: string]): Promise<{ taken: number; longest: number }> {
  // The last button that starts with the name is taken, so one in a dialog that comes later in the
  // document wins over one of the page beneath.
  const start = performance.now()
  let [last, longest] = [start, 0]
  ;[...document.querySelectorAll<HTMLElement>('button')].findLast((one) => one.textContent.trim().startsWith(name))!.click()
  while (!document.querySelector(shown)) {
    await new Promise(requestAnimationFrame)
    // The longest gap between two looks at the page is what counts as standing still. With frames
    // at 16, 40 and 640 ms it is 600, and taken is 0.64 s if the element is there after the third.
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }
  return { taken: (last - start) / 1000, longest }
}

export const run = (): Promise<Figure[]> => withApp({ large: true }, async (app, practice) => {
  // Sorted by number of animals, largest first, as herdOf needs a client with enough live animals
  // to fill the 2,000.
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  const plan = (Title: string, fields = {}) =>
    practice.tasks.create(demoLogins.vet.username, client.ID, { Title, ScheduledStartDate: localText(dayjs().startOf('day')), ...fields })
  const [scans, five] = [await plan('Scans'), await plan('Five kinds')]
  await logIn(app, practice)
  // Leaving for an empty page unloads the app, so that this tab doesn't work on the store while it
  // is rewritten. Loading it again further down makes it start from the new rows.
  await app.goto('about:blank')
  const cows = await inStore(app.context(), practice, herdOf, client.ID)
  // Both visits get the same first thousand cows and differ only in what was found. The task's ID
  // is written in capitals, like the other IDs made here.
  for (const [{ Brisvo }, found] of [[scans, scanned], [five, examined]] as const) {
    await inStore(app.context(), practice, storeAnimals, {
      task: Brisvo.toUpperCase(),
      visit: visitOf(crypto.randomUUID().toUpperCase()),
      animals: animalsWith(cows, found),
    })
  }
  await app.goto(`${practice.url}/vet/`)

  // The task with five kinds comes first: its scoring is timed before the report is opened from
  // the menu, and the document is made from that report.
  await open(app, 'Five kinds', 'Enter Data', 'Herd Visit')
  await app.getByRole('tab', { name: 'Record' }).click()
  await app.locator('.tile').first().waitFor()
  const times = await app.evaluate(scoreCows, { count: 30, score: '3.0' })
  await app.getByRole('button', { name: 'Done', exact: true }).click()
  await app.locator('.task-menu').getByRole('button', { name: 'Reports' }).click()
  await app.locator('.task-menu').getByRole('button', { name: /^Herd Visit/ }).waitFor()
  const report = await app.evaluate(timeUntil, ['Herd Visit', '.screen table, .screen .blocks'] as [string, string])
  await app.getByRole('button', { name: 'Export' }).click()
  await app.getByRole('dialog').getByRole('button', { name: 'Export to PDF', exact: true }).waitFor()
  const document = await app.evaluate(timeUntil, ['Export to PDF', 'canvas'] as [string, string])
  await app.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()
  await open(app, 'Scans', 'Enter Data', 'Herd Visit')
  await app.getByRole('tab', { name: 'Data Selection' }).click()
  await app.locator('.picker-field').waitFor()
  // The first time, the delivery note is made as well.
  await app.evaluate(moveVisit)
  const moved = await app.evaluate(moveVisit)
  return [
    { name: 'From one cow of 2,000 to the next, 1,000 examined', figure: median(times), unit: 'ms', limit: 150, beside: 'aim' },
    { name: '1,000 scans moved to another day', figure: moved, unit: 'ms', limit: 3000, beside: 'aim' },
    { name: 'Report of 1,000 cows with five kinds each', figure: report.taken, unit: 's', limit: 4, beside: 'aim' },
    { name: 'Its document', figure: document.taken, unit: 's', limit: 15, beside: 'aim' },
    { name: 'Longest time without a frame meanwhile', figure: document.longest, unit: 'ms', limit: 500, beside: 'aim' },
  ]
})
