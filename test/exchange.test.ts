/*
 * Checks how a device gets in and exchanges with the practice when something is in the way: no
 * network, a refused or expired log-in, unreadable records, a network that answers with its own
 * page, or mobile data. Each test opens its own practice and device, brings about the trouble
 * through the practice's faults, the browser or the device's tables, and then reads the screen and
 * counts what the practice received. The log-in helpers here replace those of the harness, since
 * the tests need wrong passwords and control over staying logged in.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { Practice } from '../practice/server'
import { demoLogins } from '../practice/settings'
import { folder, inStore, openDevice, openPractice } from './harness'

const { vet } = demoLogins

/**
 * Sends the form and returns without waiting for the outcome, as some tests expect a refusal. The
 * caller checks with `atHome` or `isShown`.
 */
async function logIn(page: Page, { password = vet.password, keep = true } = {}): Promise<void> {
  await page.getByRole('checkbox').setChecked(keep)
  await page.getByLabel('Username').fill(vet.username)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.keyboard.press('Enter')
}

/** At home, with the splash gone. */
async function atHome(page: Page): Promise<void> {
  await page.waitForFunction(() => location.hash === '#Home', null, { timeout: 60_000 })
  // "hidden" also holds when the element is gone altogether.
  await page.locator('.splash').waitFor({ state: 'hidden' })
}

async function logOut(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Log out' }).click()
  // This button has the same name as the one before it, so it is looked up inside the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Log out' }).click()
  await page.waitForEvent('load')
}

/**
 * Gives no boolean: it fails when the text doesn't appear in time, so awaiting it is the check.
 */
const isShown = (page: Page, text: string) => page.getByText(text).waitFor()

test('a known user gets in without a network by the right password, and without a request', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await atHome(page)
  await page.evaluate(() => navigator.serviceWorker.ready)
  // Nobody else can log in over a user's records.
  await page.evaluate(() => void (location.hash = '#Login'))
  // The hash was already changed when `evaluate` returned, so being at home again means that the
  // app itself led back there.
  await atHome(page)

  await context.setOffline(true)
  await logOut(page)
  // Counted after logging out, so that just the attempts without a network are compared at the
  // end.
  const requests = practice.requests()
  await logIn(page, { password: 'forgotten' })
  // The device itself answers here. When the practice refuses, the text is "User name or password
  // not valid", and the tests tell the two apart by that.
  await isShown(page, 'Password not valid')
  await logIn(page)
  await atHome(page)
  // "Keep me logged in" was ticked this time.
  await page.reload()
  await atHome(page)
  expect(practice.requests()).toBe(requests)
})

test('whom the practice refuses gets in by no old password, but a typing error costs nothing', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page, { keep: false })
  await atHome(page)
  await page.evaluate(() => navigator.serviceWorker.ready)

  // Without "keep", a reload leads back to the log-in.
  await page.reload()
  await logIn(page, { password: 'typing error' })
  await isShown(page, 'User name or password not valid')
  await context.setOffline(true)
  // After the practice has refused a wrong password, the right one still opens the device offline.
  await logIn(page, { keep: false })
  await atHome(page)

  await context.setOffline(false)
  await page.reload()
  // Stands in for a practice that no longer accepts this user, though the password is right. Just
  // the log-in is intercepted.
  await context.route('**/practice/LogMeIn', (route) => route.fulfill({ status: 401, json: { practice: 1, refused: 'login', message: '' } }))
  await logIn(page)
  await isShown(page, 'User name or password not valid')
  await context.setOffline(true)
  await logIn(page)
  // The same password worked offline before the refusal. Now the device turns it down by itself.
  await isShown(page, 'Password not valid')
})

test('a log-in that ran out is renewed by the password, and what waited goes then', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  await atHome(page)
  // The device still believes in its log-in and finds out when it next asks the practice.
  await practice.revoke(vet.username)
  await page.reload()
  const dialog = page.getByRole('dialog', { name: 'Please log in again' })
  await dialog.getByLabel('Password').fill('wrong')
  await dialog.getByRole('button', { name: 'Login' }).click()
  await dialog.getByText('User name or password not valid').waitFor()
  // Counted after the failed attempt, so whatever comes on top was sent under the renewed log-in.
  const before = practice.held('breadcrumb').length
  await dialog.getByLabel('Password').fill(vet.password)
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'hidden' })
  await expect.poll(() => practice.held('breadcrumb').length).toBeGreaterThan(before)
  // The renewed log-in has to outlast a reload, without the dialog coming back.
  await page.reload()
  await atHome(page)
})

test('records that can’t be read end the splash with a next step', async () => {
  const practice = await openPractice()
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await atHome(app)
  const other = await context.newPage()
  await app.close()
  // Replaces a stored row of each user with an empty object: valid JSON, but without what the app
  // needs from it.
  await inStore(
    context,
    practice,
    async () => page.write([{ sql: "INSERT OR REPLACE INTO Users_Data (UserID, ID, Data) SELECT ID, 0, '{}' FROM Users", params: [] }], ''),
    null,
  )
  await other.goto(`${practice.url}/vet/`)
  await isShown(other, 'Your records could not be loaded. Nothing is lost.')
  await other.getByRole('button', { name: 'Try Again' }).click()
  // The damage is still there, so trying again has to end in the same message and not in an
  // endless splash.
  await isShown(other, 'Your records could not be loaded. Nothing is lost.')
})

/** As an older version has left it, which last exchanged two days ago. */
const makeOlder = () => {
  // Two days in milliseconds: 2 × 86,400,000 = 172,800,000.
  const date = new Date(Date.now() - 2 * 86_400_000).toISOString()
  // `json_set` takes any number of pairs of path and value, so one statement sets all three dates.
  const dates = ['LastGetClientsDate', 'LastGetTasksDate', 'LastGetAbsencesDate'].map((name) => `'$.${name}', '${date}'`).join(', ')
  return page.write([
    { sql: "UPDATE TaskManagers SET Data = json_set(Data, '$.Version', 'v0.9.10')", params: [] },
    { sql: `UPDATE UserSettings SET Data = json_set(Data, ${dates})`, params: [] },
  ], '')
}

test('an update says once what is new, and fetches only the news', async () => {
  const practice = await openPractice()
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await atHome(app)
  await app.goto('about:blank')
  await inStore(context, practice, makeOlder, null)
  // Requests up to here belong to the first log-in, which had no dates to ask from; they are
  // skipped below.
  const before = practice.received().length
  await app.goto(`${practice.url}/vet/`)
  await isShown(app, 'New in v')
  const asked = () =>
    practice.received().slice(before).filter(({ action }) => ['GetClients', 'GetTasks', 'GetAbsences'].includes(action)).map(({ fields }) =>
      typeof fields.since
    )
  // Three requests, and each sends a date. One that fetched everything would show as "undefined".
  await expect.poll(asked).toEqual(['string', 'string', 'string'])
  await app.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  await app.reload()
  await atHome(app)
  // That nothing appears can't be waited for, so the app gets a second in which it could have
  // shown the dialog again.
  await app.waitForTimeout(1000)
  expect(await app.getByRole('alertdialog').count()).toBe(0)
})

/**
 * 20 + 30 + 200 + 250 = 500. The keys are the practice's names for the kinds and also choose the
 * device's table below.
 */
const kinds = { email: 20, treatment: 30, error: 200, breadcrumb: 250 } as const

/** The IDs that the practice holds of those that were queued. */
const arrived = (practice: Practice) =>
  Object.keys(kinds).flatMap((kind) =>
    practice.held(kind as keyof typeof kinds).map((record) => String('TreatmentID' in record ? record.TreatmentID : record.ID))
  ).filter((id) => id.startsWith('Q-'))

test('500 queued records survive a hotel’s page and lost answers: the practice holds each once, the device none', async () => {
  const practice = await openPractice()
  // Named here so that the records are queued in the same storage from which the app later sends
  // them.
  const profile = folder()
  const first = await openDevice(`${practice.url}/vet/`, { profile })
  await logIn(first.page)
  await atHome(first.page)
  await first.page.evaluate(() => navigator.serviceWorker.ready)
  await first.page.close()

  await inStore(first.context, practice, async (counts) => {
    const [user] = await page.read<{ ID: string }>('SELECT ID FROM Users')
    const tables = { email: 'Emails', treatment: 'Treatments', error: 'Errors', breadcrumb: 'Breadcrumbs' } as const
    // One batch for all the records; each `put` has to be given it.
    await page.inBatch('', (batch) => {
      for (const [kind, count] of Object.entries(counts)) {
        for (let index = 0; index < count; index++) {
          // The prefix lets `arrived` tell these from records that the app writes by itself.
          const ID = `Q-${kind}-${index}`
          page.tables[tables[kind as keyof typeof tables]].put([
            user!.ID,
            ID,
            JSON.stringify({ ID, Name: 'queued', emails: 'farm@example.com' }),
            String(index),
          ], batch)
        }
      }
    })
  }, kinds)

  // The network first answers with a page of its own, which the app must not take for the
  // practice's consent. One answer in five is lost as well.
  Object.assign(practice.faults, { hotel: true, dropAnswers: 0.2 })
  const app = await first.context.newPage()
  await app.goto(`${practice.url}/vet/`)
  await atHome(app)
  const chip = app.getByRole('button', { name: 'to send' })
  await expect.poll(() => chip.textContent()).toContain('50 to send')
  // The records are still queued, and none has been counted as sent.
  expect(arrived(practice)).toEqual([])

  // Lost answers go on, so the device has to send some records again that the practice already
  // has.
  practice.faults.hotel = false
  // `arrived` keeps duplicates, so a record stored twice would push the count past 500. The set
  // below makes sure that 500 records aren't some twice and others missing.
  await expect.poll(() => arrived(practice).length, { timeout: 100_000, interval: 500 }).toBe(500)
  expect(new Set(arrived(practice)).size).toBe(500)
  // The chip goes once the queue is empty, so the device has also learned that all has arrived.
  await chip.waitFor({ state: 'detached' })
}, 200_000)

test('on mobile data the library waits for Wi-Fi in silence, and says so to who asks for it', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice('about:blank')
  // Runs before the app's scripts on each page load, so the app sees a mobile connection from its
  // first look.
  await context.addInitScript(() => Object.defineProperty(Object.getPrototypeOf(navigator), 'connection', { value: { type: 'cellular' } }))
  await page.goto(`${practice.url}/vet/`)
  await logIn(page)
  await atHome(page)
  // Time in which an automatic request would have shown; silence can't be polled for.
  await page.waitForTimeout(1000)
  const asked = () => practice.received('GetLibrary').length
  expect(asked()).toBe(0)
  expect(await page.getByRole('alert').count()).toBe(0)

  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Cloud' }).click()
  const library = page.getByRole('button', { name: 'Get diagnoses and lists' })
  await library.click()
  await isShown(page, 'Waits for Wi-Fi.')
  // Asking by hand gives an answer on the screen, but still sends nothing.
  expect(asked()).toBe(0)

  // The way out lies beside the answer, and one choice serves all exchanges.
  await page.getByRole('button', { name: 'Change' }).click()
  await page.getByRole('group', { name: 'All of these at once', exact: true }).getByRole('button', { name: 'Any network' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('button', { name: 'Cloud' }).click()
  await library.click()
  // The choice was saved for all exchanges at once, so the same button now fetches the library,
  // with a single request.
  await expect.poll(asked).toBe(1)
})
