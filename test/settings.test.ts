/*
 * Tests the settings and the menu through the buttons that a user taps, each test with a practice
 * server of its own and a fresh log-in. Names in French come from the app's own dictionaries, and
 * after the change of language `leftInEnglish` compares the lines on the page with them. The first
 * test is one long session, in which language, look and permissions are changed in turn and looked
 * for again after a log-out. The others send a signature that was drawn offline, and open and
 * close the menu on a phone and a tablet.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { atHome, follow, logIn, openDevice, openPractice, screens } from './harness'

const dictionary = (code: string): Record<string, string> => JSON.parse(readFileSync(`public/scripts/locale/${code}.json`, 'utf8'))
/**
 * Without `exact`, Playwright also finds names that merely contain the word.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** What shows and is one of our texts in English, but none in the other language. */
async function leftInEnglish(page: Page, code: string): Promise<string[]> {
  const theirs = new Set(Object.values(dictionary(code)))
  // Compares with all texts of the other language, not key by key: a word that is spelled alike in
  // both isn't reported, even if it belongs to another key there.
  const ours = new Set(Object.values(dictionary('en')).filter((text) => !theirs.has(text)))
  const shown = (await page.locator('body').innerText()).split('\n').map((line) => line.trim())
  // Whole lines are compared, so a text that shares its line with a name or a number isn't found.
  return shown.filter((line) => ours.has(line))
}

test('language, look and permissions change at once and outlast a restart and a log-out', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  const french = dictionary('fr-fr')

  await button(page, 'Menu').click()
  await button(page, 'Settings').click()
  await page.getByLabel('Select Language').click()
  await page.getByRole('option', { name: 'France' }).click()
  await page.waitForEvent('load')
  await atHome(page)

  await button(page, french.Menu!).click()
  expect(await leftInEnglish(page, 'fr-fr')).toEqual([])
  await button(page, french.Cloud!).click()
  // French for "ago", as in "il y a 5 minutes". Once it shows, the times on this screen are filled
  // in and the check below covers them too.
  await page.getByText('il y a').first().waitFor()
  expect(await leftInEnglish(page, 'fr-fr')).toEqual([])
  await button(page, french.Back!).click()
  await button(page, french.Settings!).click()
  expect(await leftInEnglish(page, 'fr-fr')).toEqual([])
  await button(page, french.Light!).click()

  const clients = page.getByRole('group', { name: french.GetClients!, exact: true })
  // A locator is looked up anew at each use, so it still holds after the screen was left and
  // opened again.
  const chosen = clients.locator('[aria-pressed=true]')
  // Both rounds press "Never". Cancelled, the choice has to be WIFIOnly as before; saved, it has
  // to be Never.
  for (const [end, expected] of [['Cancel', 'WIFIOnly'], ['Save', 'Never']] as const) {
    await button(page, french.Permissions!).click()
    await clients.getByRole('button', { name: french.Never! }).click()
    expect(await leftInEnglish(page, 'fr-fr')).toEqual([])
    await button(page, french[end]!).click()
    if (end === 'Cancel') await button(page, french.Discard!).click()
    await button(page, french.Menu!).click()
    await button(page, french.Settings!).click()
    await button(page, french.Permissions!).click()
    expect(await chosen.innerText()).toBe(french[expected])
    // Nothing was changed this time, so no question follows. The two taps after it bring back the
    // settings, where the next round and the log-out begin.
    await button(page, french.Cancel!).click()
    await button(page, french.Menu!).click()
    await button(page, french.Settings!).click()
  }

  // The log-in screen speaks the phone's language, which is English. It knows who was here last, and their look.
  await button(page, french.Logout!).click()
  // The button in the question has the same name as the one that opened it, hence the search
  // within the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: french.Logout! }).click()
  await page.waitForEvent('load')
  await button(page, 'Login').click()
  expect(await page.evaluate(() => [(document.activeElement as HTMLInputElement).name, document.body.classList.contains('body--dark')])).toEqual([
    'password',
    false,
  ])
  expect(await page.getByLabel('Username').inputValue()).toBe(demoLogins.vet.username)
  await logIn(page)
  // The French names have to work again right after the log-in, though the log-in screen was in
  // English.
  await button(page, french.Menu!).click()
  await button(page, french.Settings!).click()
  expect(await button(page, french.Light!).getAttribute('aria-pressed')).toBe('true')
  expect(await page.evaluate(() => document.body.classList.contains('body--dark'))).toBe(false)
})

test('a signature drawn without a network reaches the practice later', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await logIn(page)
  // `ready` resolves once a service worker is active. What the app loads after the network is cut
  // can't come from the server.
  await page.evaluate(() => navigator.serviceWorker.ready)
  await context.setOffline(true)
  await button(page, 'Menu').click()
  await button(page, 'Settings').click()
  await button(page, 'Set Signature').click()
  // A trial click makes the checks of a click without clicking. The canvas has to be at rest and
  // uncovered before it is measured, or the strokes could miss it.
  await page.locator('canvas').click({ trial: true })
  const sheet = await page.locator('canvas').boundingBox()
  await page.mouse.move(sheet!.x + 40, sheet!.y + 40)
  await page.mouse.down()
  // Eight steps send eight moves on the way, so the canvas gets a line rather than one jump.
  await page.mouse.move(sheet!.x + 200, sheet!.y + 80, { steps: 8 })
  await page.mouse.up()
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByText('1 to send').first().waitFor()
  expect(practice.held('signature')).toEqual([])

  await context.setOffline(false)
  // The app sends by itself at some time after the network is back, so the practice is asked again
  // and again for up to 20 seconds.
  await expect.poll(() => practice.held('signature'), { timeout: 20_000 }).toMatchObject([{
    Signature: expect.stringMatching(/^data:image\/png/),
    Title: expect.any(String),
  }])
  await page.getByText('1 to send').first().waitFor({ state: 'hidden' })
})

test('the menu makes way on a phone and stands beside the first screen on a tablet', async () => {
  const practice = await openPractice()
  const phone = await openDevice(`${practice.url}/vet/`)
  await logIn(phone.page)
  const settings = button(phone.page, 'Settings')
  // Each way to close is tried by itself, on a menu that was opened anew and has the settings in
  // it.
  for (const close of [() => phone.page.touchscreen.tap(400, 500), () => phone.page.goBack(), () => phone.page.keyboard.press('Escape')]) {
    await button(phone.page, 'Menu').click()
    await settings.click()
    await phone.page.getByText('Set Signature').waitFor()
    await close()
    await phone.page.getByText('Set Signature').waitFor({ state: 'hidden' })
  }
  await button(phone.page, 'Menu').click()
  // Closed while it showed the settings, the menu has to begin with its list of buttons again.
  await settings.waitFor()

  const tablet = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(tablet.page)
  // The second round shows that the menu comes back beside the page after another screen has
  // hidden it.
  for (let visit = 0; visit < 2; visit++) {
    await button(tablet.page, 'Settings').click({ trial: true })
    const menu = await button(tablet.page, 'Settings').boundingBox()
    // The page slides aside.
    await expect.poll(async () => (await tablet.page.getByRole('region', { name: 'Tasks' }).boundingBox())!.x).toBeGreaterThan(menu!.x + menu!.width)
    await follow(tablet.page, 'Clients')
    await button(tablet.page, 'Settings').waitFor({ state: 'hidden' })
    await follow(tablet.page, 'Tasks')
    // What has covered a page doesn't hold the next one.
    await expect.poll(() => tablet.page.evaluate(() => (scrollTo(0, 100), scrollY))).toBe(100)
  }
})
