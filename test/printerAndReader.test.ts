/*
 * Plays a label printer and a tag reader inside the page and checks what the app does with them.
 * `begin` puts the played devices in place before the app first loads, then logs in with a visit
 * ready. The first two tests send the tags of cows, once through the serial interface and once as
 * key presses, and watch which cow each form takes. The last one links a printer and prints a
 * label after an offline restart. Within a test the forms follow one another on the same page, so
 * the cow chosen in one step matters in the next.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import { playDevices, type PlayedDevices } from '@/logic/devices/played'
import { DataEntryFormTypes } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import type { Practice } from '../practice/server'
import { tap, tapInMenu } from './entries'
import { atHome, inStore, logIn, openDevice, openPractice, openVisit, screens } from './harness'

/**
 * Gives a type to the global that the init script of `begin` sets in the page. It can be used only
 * in functions that run there through `evaluate`.
 */
declare const devices: PlayedDevices

/** Logged in, with a printer and a reader in reach, and a visit to a dairy farm. */
async function begin(screen: (typeof screens)['phone'], hasSerial = true) {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  const visit = await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Herd visit' })
  // Opened on an empty page, because an init script works from the next navigation on. The app
  // would otherwise start without the devices.
  const { context, page } = await openDevice('about:blank', { screen })
  const serial = hasSerial ? 'devices.serial' : 'undefined'
  // The function is put into the script as source text, so it can use nothing from this module but
  // what it is passed. The script runs again at each load and builds `devices` anew, with
  // `localStorage` as the one thing handed over. With "undefined" as its value, `navigator.serial`
  // looks as it does in a browser without serial ports.
  await context.addInitScript(`devices = (${playDevices})(localStorage); Object.defineProperty(navigator, 'serial', { value: ${serial} })`)
  await page.goto(`${practice.url}/vet/`)
  await logIn(page)
  return { practice, client, visit, context, page }
}

/**
 * Builds the tag number of a cow from the first holding. Five hexadecimal digits can reach
 * 1048575, so the remainder keeps the middle part to six digits, and padding fills up small
 * values. A holding ID that starts with 0001f gives 31, so cow 2 has 8260, 000031 and 700001 in a
 * row.
 */
const tagOf = ({ Holdings: [holding] }: ClientRecord, cow: number): string =>
  `8260${String(parseInt(holding!.ID.slice(0, 5), 16) % 1_000_000).padStart(6, '0')}${700_000 + cow - 1}`

async function linkReader(app: Page): Promise<void> {
  // Sets which device the played chooser hands out. It has to be set before "Choose a device" is
  // tapped, and a new load of the page would lose it.
  await app.evaluate(() => void (devices.choose = () => 'reader'))
  await tap(app, 'Settings')
  await tap(app, 'Wand Connection')
  await tap(app, 'Choose a device')
  await app.getByText('Connected to').waitFor()
  await app.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()
}

test('tags choose cows: each keeps what was recorded for her, and in the parlour they wait', async () => {
  const { client, visit, page: app } = await begin(screens.tablet)
  const read = (cow: number): Promise<void> => app.evaluate((tag) => devices.reader.read(tag), tagOf(client, cow))
  await linkReader(app)
  await read(2)
  await openVisit(app, visit.ID)
  await tapInMenu(app, 'Enter Data')
  await tapInMenu(app, 'General Notes')
  const [number, note] = [app.locator('.big-number'), app.locator('.form textarea').first()]
  await note.waitFor()
  await read(2)
  await expect.poll(() => number.inputValue()).toBe('2')
  await note.fill('Lame')
  await read(3)
  await expect.poll(() => number.inputValue()).toBe('3')
  // Read after the number has changed to 3, when the form belongs to the new cow. The note for cow
  // 2 must not be carried over, and it must come back when her tag is read again.
  expect(await note.inputValue()).toBe('')
  await read(2)
  await expect.poll(() => note.inputValue()).toBe('Lame')
  // A number outside the pattern of `tagOf`, which begins with 8260, so it belongs to none of the
  // client's cows.
  await app.evaluate(() => devices.reader.read('826999999999999'))
  await app.getByText(/^No animal of this client wears the tag/).waitFor()

  await app.evaluate(() => void (location.hash = '#DiagnosisTreatments'))
  await app.getByLabel('Add Diagnosis').fill('Left displaced abomasum')
  // Cow 2 is still chosen and her diagnosis is typed but not confirmed. The tag of cow 3 must
  // store it, and the last tile must bear the 2.
  await read(3)
  await expect.poll(() => app.locator('.tile.last').innerText(), { message: 'what was typed in full is the cow before’s' }).toMatch(/^2\s+Left/)

  await app.evaluate(() => void (location.hash = '#TreatmentTracker'))
  const search = app.getByPlaceholder('Animal or treatment')
  await search.waitFor()
  await read(7)
  // In the tracker a tag becomes a search for the ear number. Cow 7 ends in 700006, since the
  // numbers count from 700000 for cow 1.
  await expect.poll(() => search.inputValue()).toMatch(/^UK \d+ 700006$/)

  await app.evaluate(() => void (location.hash = '#Mobility'))
  const waiting = app.getByRole('group', { name: 'Queue' }).getByRole('button')
  await waiting.or(app.getByText('Parlour')).first().waitFor()
  // Cow 4 is taken at once and 5 waits. The second reading of 4 must not put her in the queue, so
  // one button is left.
  for (const cow of [4, 5, 4]) await read(cow)
  await expect.poll(() => waiting.allInnerTexts()).toEqual([expect.stringMatching(/^5\b/)])
  // The score for cow 4 brings up cow 5, which empties the queue.
  await app.locator('.scores').getByRole('button').first().click()
  await expect.poll(() => waiting.count()).toBe(0)
  // Cow 4 already has her score, so her tag is passed over and 6 alone waits behind 5.
  await read(4)
  await read(6)
  await expect.poll(() => waiting.allInnerTexts()).toEqual([expect.stringMatching(/^6\b/)])
})

test('a reader that types chooses cows too, and the field with the cursor keeps its value', async () => {
  const { client, visit, context, page: app } = await begin(screens.phone, false)
  const keyboard = await context.newCDPSession(app)
  /** Each key bears the time at which a reader has pressed it, however late a busy machine hands it on. */
  async function type(code: string): Promise<void> {
    // The protocol counts in seconds and `Date.now()` in milliseconds. One value serves the whole
    // code and its Enter, so there is no gap between the keys, as there would be with a person
    // typing.
    const timestamp = Date.now() / 1000
    for (const key of code) await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key, timestamp })
    await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', text: '\r', timestamp })
  }
  const read = (cow: number): Promise<void> => type(tagOf(client, cow))
  const go = (hash: string): Promise<void> => app.evaluate((to) => void (location.hash = to), hash)
  await openVisit(app, visit.ID)
  await tapInMenu(app, 'Enter Data')
  await tapInMenu(app, 'Heights & Weights')
  const [number, weight] = [app.locator('input.big-number'), app.getByLabel(/^Weight/).first()]
  await weight.waitFor()
  await read(8)
  await expect.poll(() => number.inputValue()).toBe('8')
  await weight.fill('412')
  await read(9)
  await expect.poll(() => number.inputValue()).toBe('9')
  expect(await weight.inputValue()).toBe('')
  // With the cursor in the number field, the digits of the tag would land there if they were taken
  // as typing. The field must end up with 8 and nothing else.
  await number.focus()
  await read(8)
  await expect.poll(() => weight.inputValue()).toBe('412')
  expect(await number.inputValue()).toBe('8')
  const [notes, medicine] = [app.getByLabel('Notes').first(), '010501234567890017271231101234']
  await notes.click()
  await type(medicine)
  // A code that is not a cow's tag stays in the field as text. It is trimmed because the closing
  // Enter may add a line break.
  expect((await notes.inputValue()).trim()).toBe(medicine)
  await notes.fill('')

  await go('#DeliveryNote')
  await tap(app, 'Add')
  await app.getByRole('dialog').getByRole('button', { name: /Procedure/ }).click()
  const dialog = app.getByRole('dialog', { name: 'Add Procedure' })
  const procedure = dialog.getByRole('combobox', { name: 'Procedure' })
  await procedure.fill('in')
  await app.getByRole('option').first().click()
  const chosen = await procedure.inputValue()
  for (const cow of [8, 9]) {
    await read(cow)
    // The first cow must be taken before the next tag comes, or the two readings could run into
    // each other.
    await expect.poll(() => dialog.locator('input.big-number').inputValue()).toBe(String(cow))
  }
  await dialog.getByRole('button', { name: 'Save', exact: true }).click()
  await dialog.waitFor({ state: 'hidden' })
  const line = app.locator('.record').filter({ hasText: chosen })
  // The line must hold exactly two numbers, both 2, for the two cows read. This relies on the
  // chosen procedure having no digits in its name.
  expect((await line.innerText()).match(/\d+/g)).toEqual(['2', '2'])
})

/**
 * The product name contains "~" and "_" on purpose for the label check, which expects their
 * hexadecimal codes 7E and 5F.
 */
const dispensed = (cow: string) => ({
  ID: `entry ${cow}`,
  DataEntryType: DataEntryFormTypes.DiagnosisTreatments,
  DateTimeStamp: '2027-01-05T10:00:00.0000000',
  Known: false,
  Name: cow,
  UID: '',
  Payload: JSON.stringify({
    UID: '',
    ID: cow,
    EventDate: '2027-01-05T10:00:00.0000000',
    MultiTreatments: [{ Product: 'Ear ~ mark_3', Quantity: 10, BatchNo: 'B7', Dispensed: 'Dispensed' }],
  }),
})

test('a bottle gets its label in the yard with two taps, offline and after a restart too', async () => {
  const { practice, visit, context, page: app } = await begin({ ...screens.phone, viewport: { width: 360, height: 740 } })
  await app.evaluate(() => navigator.serviceWorker.ready)
  // The entries are written while the app is closed and are read when it starts again.
  await app.goto('about:blank')
  await inStore(context, practice as Practice, async ({ key, entries }) => {
    for (const entry of entries) await page.tables.DataEntries.put([key, entry.ID, JSON.stringify(entry), ''])
  }, { key: visit.Brisvo.toUpperCase(), entries: ['UK 1', 'UK 2'].map(dispensed) })
  await app.goto(`${practice.url}/vet/`)
  await atHome(app)

  const labels = (): Promise<string[]> => app.evaluate(() => devices.printer.labels)
  // Goes from the visit to the label by way of the delivery note. The last two clicks, on the
  // product and on "Print Label", are the two taps of the title.
  async function printFromNote(): Promise<void> {
    await openVisit(app, visit.ID)
    await app.locator('.task-menu').waitFor()
    await app.evaluate(() => void (location.hash = '#DeliveryNote'))
    await app.getByText('Ear ~ mark_3').first().click()
    await tap(app, 'Print Label')
  }
  await printFromNote()
  await app.screenshot({ path: '.tmp/shots/printer.png' })
  await tap(app, 'Choose a device')
  await app.getByText('Printer OK').waitFor()
  await app.screenshot({ path: '.tmp/shots/printer-linked.png' })
  // Linking the printer must not print by itself, so the one label found at the end comes from the
  // second round.
  expect(await labels()).toEqual([])
  await app.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()

  await context.setOffline(true)
  await app.reload()
  await atHome(app)
  // No device is chosen this time: the link made before the restart must still hold, and without a
  // network.
  await printFromNote()
  // Two entries of 10 add up to 20. The "^" right after it makes sure that the number ends there.
  await expect.poll(labels).toEqual([expect.stringContaining('Qty: 20^')])
  expect((await labels())[0]).toContain('Ear _7E mark_5F3')
  expect((await labels())[0]).toContain('10 05/01/2027: UK 1, UK 2')
})
