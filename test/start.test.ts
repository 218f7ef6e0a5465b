/*
 * Tests how the app starts under conditions that change from test to test: the device's language,
 * a browser that lacks something, a server at another address, no network, a slow processor or a
 * small screen. Each test opens its own practice and device. Where a condition has to hold from
 * the app's first step, the device opens on an empty page, and the condition is set before it goes
 * to the app. The log-in button often serves as the sign that the app is up.
 */
import { build } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import type { Page } from 'playwright'
import { atHome, folder, logIn, openDevice, openPractice, screens } from './harness'

/**
 * The name follows the device's language; `^` and `$` keep out longer names that contain one of
 * the two words.
 */
const login = (page: Page) => page.getByRole('button', { name: /^(Login|Anmelden)$/ })

test.each([['de', 'Anmelden'], ['fr-CA', 'Login']])('a device set to %s shows "%s"', async (locale, text) => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`, { locale })
  await page.getByRole('button', { name: text, exact: true }).waitFor()
})

test.each([
  ['an old browser', () => void Reflect.deleteProperty(Array.prototype, 'toSorted'), 'Safari 16.4'],
  ['an address without encryption', () => {
    // The practice's address counts as secure in the browser, so what a page without encryption
    // lacks is taken away by hand.
    Object.defineProperty(window, 'isSecureContext', { value: false })
    Reflect.deleteProperty(Crypto.prototype, 'randomUUID')
  }, 'https://'],
])('in %s, the app says what it needs', async (_, unable, needed) => {
  const practice = await openPractice()
  const { page } = await openDevice('about:blank')
  // Runs before the page's own scripts, but only on navigations that come after it. That is why
  // the device opened on an empty page.
  await page.addInitScript(unable)
  await page.goto(`${practice.url}/vet/`)
  await page.getByText(needed).waitFor()
})

test('an app from another address than the practice’s server lets people in', async () => {
  // App and practice need each other's addresses before either is ready: the practice is told the
  // app's origin, and the build is told the practice's address. So this server is opened first to
  // get a port, closed after the build, and its port is used again for the built app.
  const host = await openPractice()
  const practice = await openPractice({ appDir: undefined, appOrigin: host.url })
  const appDir = folder()
  // Vite writes variables with this prefix into the build, so it has to be set before `build`. It
  // is removed even if the test fails, or later tests in this process would see it.
  process.env.VITE_LIVE_SERVER = practice.url
  onTestFinished(() => void delete process.env.VITE_LIVE_SERVER)
  await build({ mode: 'production', logLevel: 'error', build: { outDir: appDir, emptyOutDir: true } })
  await host.close()
  const { page } = await openDevice(`${(await openPractice({ appDir, port: Number(new URL(host.url).port) })).url}/vet/`)
  await logIn(page)
  // Shows that the log-in went to the practice and not to the server that the app came from.
  expect(practice.received('LogMeIn')).toHaveLength(1)
})

test('both editions can be installed, and start in German without a network or a server', async () => {
  const practice = await openPractice()
  const profile = folder()
  const first = await openDevice(`${practice.url}/vet/`, { locale: 'de', profile })
  for (const edition of ['vet', 'farm']) {
    await first.page.goto(`${practice.url}/${edition}/`)
    await login(first.page).waitFor()
    // Without an active service worker, the start without a server further down would have nothing
    // to load from.
    await first.page.evaluate(() => navigator.serviceWorker.ready)
    const inspector = await first.context.newCDPSession(first.page)
    const { installabilityErrors } = await inspector.send('Page.getInstallabilityErrors')
    // A browser without a window of its own can't install anything; nothing else may stand in the way.
    expect(installabilityErrors.filter(({ errorId }) => errorId !== 'in-incognito')).toEqual([])
  }
  // The second browser uses the same profile, so the first has to let go of it.
  await first.context.close()
  // From here on nothing answers at this address, whether or not the device has a network.
  await practice.close()

  const second = await openDevice('about:blank', { locale: 'de', profile })
  // The visits above went to the addresses with a slash at the end. One without it and one with a
  // query have to start as well.
  for (const address of ['vet/', 'farm', 'vet?from=home']) {
    await second.page.goto(`${practice.url}/${address}`)
    await second.page.getByRole('button', { name: 'Anmelden', exact: true }).waitFor()
    expect(await second.page.title()).toBe(address.startsWith('vet') ? 'Brisvo' : 'Tamsel')
  }
})

test('whoever leaves the signal before the app is complete is told, and goes on once it is back', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice('about:blank')
  // Without its service worker the app can't fetch ahead what it hasn't used yet, so it is still
  // incomplete when the signal goes.
  await context.route('**/sw.js', (route) => route.abort())
  await page.goto(`${practice.url}/vet/`)
  await logIn(page)
  await atHome(page)
  const visit = page.locator('.task').first()
  await context.setOffline(true)
  await visit.tap()
  await page.getByText('needs a signal').waitFor()
  await context.setOffline(false)
  await page.getByText('needs a signal').waitFor({ state: 'hidden' })
  // The same tap has to work now, without a reload of the page.
  await visit.tap()
  await page.locator('.task-menu').waitFor()
})

test('eight quick taps on the splash’s bar ask about the resources, seven do nothing', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`)
  const question = page.getByText('Are you sure you want to delete the resources?')
  // From within the page: on a busy machine two taps from outside may lie too far apart.
  const tap = (times: number) =>
    page.getByRole('progressbar').evaluate((bar, count) => {
      for (let tapped = 0; tapped < count; tapped++) (bar as HTMLElement).click()
    }, times)
  await tap(7)
  // Gives a question time to appear, as a check made at once could miss it.
  await page.waitForTimeout(2100)
  expect(await question.isVisible()).toBe(false)
  // Starts the count anew, so that the seven taps can't add to the eight.
  await page.reload()
  await tap(8)
  await question.waitFor()
  await page.getByRole('button', { name: 'Cancel' }).tap()
})

test('an impatient thumb on the back button doesn’t leave the app on a slow phone', async () => {
  const practice = await openPractice()
  const { context, page } = await openDevice(`${practice.url}/vet/`)
  await login(page).waitFor()
  // Makes the processor six times slower, so that the app may still be busy with one step back
  // when the next one comes.
  await (await context.newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 6 })
  await page.evaluate(() => new Promise<void>((returned) => {
    // The state of the entry that is current now. The promise resolves when a `popstate` arrives
    // at this entry again, so after the steps back at 0, 20 and 40 ms the app has to have returned
    // to it.
    const own = history.state as number
    window.addEventListener('popstate', ({ state }) => state === own && returned())
    for (const wait of [0, 20, 40]) setTimeout(() => history.back(), wait)
  }))
  await login(page).waitFor()
  expect(page.url()).toContain('/vet/')
})

test('a small tablet gets the whole page scaled down, with its pop-ups in place', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/vet/`, { screen: screens.smallTablet })
  await login(page).waitFor()
  // `innerWidth` counts the page's own pixels, so a wide page on a small screen is one that is
  // shown scaled down.
  const width = await page.evaluate(() => window.innerWidth)
  expect(width).toBeGreaterThan(1150)
  const field = page.getByRole('combobox').first()
  await field.tap()
  const [anchor, list] = [await field.boundingBox(), await page.locator('.q-menu').boundingBox()]
  // A pop-up placed by the wrong scale would open away from its field. A difference of less than
  // 40 pixels is let pass.
  expect(Math.abs(anchor!.x - list!.x)).toBeLessThan(40)
})
