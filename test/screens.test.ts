/*
 * Drives the app in a browser and gathers what can't be read on its screens, for two editions, in
 * three sizes and six languages; a second test turns a tablet while a value is chosen but not yet
 * recorded. The first test fills one visit, closes that browser and gives each size a copy of its
 * profile, so that the sizes can run side by side on the same entries. `faultsOf` goes to a screen
 * by way of `reach` and returns its faults, and a map shared by the sizes joins equal ones. The
 * profile may be copied only after the filling and `supply`, as the copies start from what it
 * holds by then.
 */
import { readFileSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import type { Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { addRoutes } from '@/app/routes'
import { allRoutes } from '@/core/routing'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { availableLanguages, libraryCulture } from '@/core/texts'
import { allForms } from '@/logic/entries/forms'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import type { Practice } from '../practice/server'
import { demoLogins } from '../practice/settings'
import type { Device } from './browser'
import { enterAll, nextCow, tap } from './entries'
import { coveredOnPage, faultsOnPage, movedOnPage } from './faults'
import { forms } from './forms'
import { atHome, folder, inStore, logIn, openDevice, openPractice } from './harness'

type Size = readonly [width: number, height: number]
const sizes: readonly Size[] = [[360, 740], [1000, 640], [800, 1280]]
/** English first: the visit is filled in it. */
const languages = ['en-gb', 'fr-fr', 'de-de', 'nl-nl', 'pt-pt', 'es-es']
/** Nobody who has logged in comes there. */
const outside = ['#login', '#resetforenvironment']

const screenOf = ([width, height]: Size) => ({ viewport: { width, height }, isMobile: true, hasTouch: true })

/** By the app's own lists: a new screen is looked at without a line here. */
function everyScreen(isVet: boolean, ids: Readonly<Record<string, string>>): string[] {
  // The app's modules run here in the test's own process, so what is set on `session` doesn't
  // reach the pages in the browser.
  usePlatform(scriptedPlatform())
  session.isBrisvo = isVet
  addRoutes()
  // A form without `kinds` adds nothing here, as the missing result becomes an empty list.
  const kinds = allForms().flatMap((form) => form.kinds?.().map(({ kind }) => `${form.route}/${kind.code}`) ?? [])
  const routes = allRoutes().filter((route) => !outside.includes(route))
  // A route that stands in `ids` gets its ID appended, so `#alert/` leads to one alert; the others
  // stay as they are.
  return [...routes.map((route) => route + (ids[route] ?? '')), ...kinds]
}

const editions = [
  { edition: 'vet', login: demoLogins.vet, isVet: true },
  { edition: 'farm', login: demoLogins.farmer, isVet: false },
] as const

/** Until three frames in a row are the same, and nothing moves or loads. */
const settled = (app: Page): Promise<void> => app.evaluate(async () => {
  const isBusy = (): boolean => !!document.querySelector('.q-spinner') || document.getAnimations().some(({ playState }) => playState === 'running')
  // A change, a spinner or a running animation sets the count back to 0. The first frame can't
  // match the empty `last`, since `now` holds at least a height, so four frames pass at the least.
  for (let last = '', same = 0; same < 3;) {
    await new Promise(requestAnimationFrame)
    const now = `${document.body.scrollHeight} ${document.body.innerText}`
    same = now === last && !isBusy() ? same + 1 : 0
    last = now
  }
})

/** Goes there. What was begun on the screen before is dropped. */
async function show(app: Page, address: string): Promise<void> {
  // Marks what is in the container now, so that the next screen can be told from an old one that
  // is still there.
  await app.evaluate((hash) => {
    for (const part of document.querySelectorAll('.q-page-container > *')) part.setAttribute('data-seen', '')
    location.hash = hash
  }, address)
  const next = app.locator('.q-page-container > :not([data-seen])').first()
  const discard = app.getByRole('alertdialog').getByRole('button').last()
  // Either the new screen comes or a question about unsaved entries. Waiting for the screen alone
  // would hang while the question is open.
  await next.or(discard).first().waitFor()
  if (await discard.isVisible()) await discard.click()
  await next.waitFor()
  await settled(app)
}

/**
 * Asked after `show`, as the app may answer an address by going on to another one.
 */
const isAt = (app: Page, address: string): Promise<boolean> => app.evaluate((hash) => location.hash.toLowerCase() === hash.toLowerCase(), address)

/**
 * Tries the address directly, and once more after opening the visit anew. If that ends elsewhere
 * too it throws, and the test lists this as a fault of the screen and goes on.
 */
async function reach(app: Page, address: string, visit: string): Promise<void> {
  await show(app, address)
  if (await isAt(app, address)) return
  // Some screens before it close the visit.
  await show(app, visit)
  await show(app, address)
  if (!(await isAt(app, address))) throw new Error('leads elsewhere')
}

/** By its icon, and with all that it shows one after the other. */
async function openPicker(app: Page, icon: Locator, look: () => Promise<void>): Promise<void> {
  // `dispatchEvent` skips Playwright's checks that an element is visible, at rest and uncovered,
  // so an icon that lies under something still opens its picker.
  await icon.dispatchEvent('click')
  const dialog = app.getByRole('dialog').last()
  await dialog.waitFor()
  await look()
  // `all()` doesn't wait for tabs to appear. It is asked after `look`, when the dialog has
  // settled.
  for (const part of await dialog.getByRole('tab').all()) {
    await part.dispatchEvent('click')
    await look()
  }
  await dialog.locator('footer button').last().dispatchEvent('click')
  // Without this wait, the steps that follow could still meet the dialog on the page.
  await dialog.waitFor({ state: 'hidden' })
}

/** The faults of a screen as it opens, with one animal after the other, on each of its tabs, and in its first picker of a kind that wasn't `seen`. */
async function faultsOf(app: Page, address: string, visit: string, seen: Set<string | null>): Promise<string[]> {
  await reach(app, address, visit)
  const faults = await app.evaluate(faultsOnPage)
  // Adds to the same list as the first look. A fault that stays through several looks comes in
  // several times, and the test drops the repeats with a `Set`.
  const look = async (): Promise<void> => {
    await settled(app)
    faults.push(...(await app.evaluate(faultsOnPage)))
  }
  const tile = app.locator('.tiles .tile').first()
  if (await tile.isVisible()) {
    // Both are asked before the tap on the first tile changes the page.
    faults.push(...(await app.evaluate(coveredOnPage)), ...(await app.evaluate(movedOnPage)))
    await tile.dispatchEvent('click')
    await look()
  }
  const picker = app.locator('.q-page .picker-field:not(.q-field--disabled)').first()
  // Days can be typed, what has an hour can't.
  const kind = (await picker.isVisible()) && (await picker.locator('input').getAttribute('inputmode'))
  // Without a picker `kind` is false, and without an `inputmode` it is null, so nothing is opened.
  // The caller makes a new `seen` for each language, so a kind is looked at once per language and
  // size.
  if (kind && !seen.has(kind)) {
    // Noted before the picker opens: one that fails isn't tried again on the next screen.
    seen.add(kind)
    await openPicker(app, picker.locator('.q-icon').last(), look)
  }
  const tabs = app.locator('.q-page [role=tab]')
  // Starts at 1, as tab 0 is taken to be the one that was open with the screen.
  for (let tab = 1; tab < (await tabs.count()); tab++) {
    await tabs.nth(tab).dispatchEvent('click')
    await look()
  }
  return faults
}

/**
 * The path is relative, so the tests have to be run from the project's root.
 */
const textsIn = (code: string): Record<string, string> => JSON.parse(readFileSync(`public/scripts/locale/${libraryCulture(code)}.json`, 'utf8'))

/** Chooses a language as a user does; the app starts anew. */
async function speak(app: Page, from: string, to: string): Promise<void> {
  const texts = textsIn(from)
  // The country's `ID` is the language code, and its `Name` is a key into the texts. The option is
  // therefore looked for in the language the app still speaks.
  const country = availableLanguages.flatMap(({ Countries }) => Countries).find(({ ID }) => ID === to)!
  const settings = app.getByRole('button', { name: texts.Settings, exact: true })
  // A phone opens the menu first.
  if (!(await settings.isVisible())) await app.getByRole('button', { name: texts.Menu, exact: true }).click()
  await settings.click()
  await app.getByLabel(texts.SelectLanguage!).click()
  // The wait for `load` begins before the click, or a quick restart could be missed.
  await Promise.all([app.waitForEvent('load'), app.getByRole('option', { name: texts[country.Name], exact: true }).click()])
  await atHome(app)
}

/** A visit keeps the older billing form that it has, whatever the practice works with now. */
async function supply({ context, page: app }: Device, practice: Practice, key: string): Promise<void> {
  // The app has left this page by the time the row is written.
  await app.goto('about:blank')
  const line = { ID: 'LINE', Description: 'Fenbendazole 10 %, oral solution', IsProduct: 'S', Quantity: 500, Outer: 'ml', ExpDate: '/' }
  await inStore(context, practice, async (row) => page.tables.DeliveryNote_Products.put(row), [key, line.ID, JSON.stringify(line), ''] as const)
}

test.each(editions)('every screen can be read in all sizes and languages: $edition', async ({ edition, login, isVet }) => {
  const practice = await openPractice()
  const client = practice.held('client')[0]!
  // For the vet this finds an open alert whose UserID isn't the client's, for the farmer one whose
  // UserID is: with `isVet` true, `sameId` has to be false, and the other way round.
  const item = practice.held('alert').find(({ UserID, IsComplete }) => !IsComplete && sameId(UserID, client.UserID) !== isVet)!
  const all = everyScreen(isVet, { '#clientactions/': client.ID, '#alert/': item.ID })
  // What both have alike was looked at in the vets'.
  const screens = isVet ? all : all.filter((screen) => /^#(home|alert|meds|feed|treatment|udderfarm)/.test(screen.toLowerCase()))
  const { ID, Brisvo } = await practice.tasks.create(login.username, client.ID)
  const visit = `#TaskActions/${ID}`
  const profile = folder()
  const first = await openDevice(`${practice.url}/${edition}/`, { screen: screenOf(sizes[0]!), profile })
  await logIn(first.page, login)
  await show(first.page, visit)
  // Keeps the forms of this edition: for the farmer those with the farmer's login, for the vet the
  // others.
  for (const form of forms.filter((one) => (one.login === demoLogins.farmer) !== isVet)) {
    await show(first.page, allForms().find(({ type }) => type === form.type)!.route)
    await enterAll(first.page, form, form.values.slice(0, 2))
  }
  if (isVet) await supply(first, practice, Brisvo.toUpperCase())
  // Closed before it is copied, since a running browser may not have written all of its profile to
  // disk.
  await first.context.close()

  /** Each with the places where it shows. */
  const found = new Map<string, string[]>()
  // Each size needs a copy of its own, because two running browsers can't share one profile.
  await Promise.all(sizes.map(async (size) => {
    const copy = folder()
    await cp(profile, copy, { recursive: true })
    const { page: app } = await openDevice(`${practice.url}/${edition}/`, { screen: screenOf(size), profile: copy })
    // Bounds each wait, so that a screen that doesn't come leaves time for the others within the
    // test's ten minutes.
    app.setDefaultTimeout(15_000)
    await atHome(app)
    for (const [place, language] of languages.entries()) {
      // Place 0 is the language the visit was filled in. Later ones start from the one before, by
      // whose texts `speak` finds its buttons.
      if (place) await speak(app, languages[place - 1]!, language)
      await show(app, visit)
      const seen = new Set<string | null>()
      for (const screen of screens) {
        const faults = await faultsOf(app, screen, visit, seen).catch(({ message }: Error) => [`can't be reached: ${message}`])
        // No `await` lies between reading the list and setting it, so sizes that run at the same
        // time can't lose each other's places.
        for (const fault of new Set(faults)) found.set(fault, [...(found.get(fault) ?? []), `${screen} ${language} ${size.join('x')}`])
      }
    }
  }))
  // A fault in three places reads as the first place, "and 2 more", then the fault itself.
  expect([...found].map(([fault, [where, ...others]]) => `${where}${others.length ? ` and ${others.length} more` : ''}: ${fault}`)).toEqual([])
}, 600_000)

test('what was entered on a tablet outlives its turning', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID)
  const [width, height] = [800, 1280]
  const { page: app } = await openDevice(`${practice.url}/vet/`, { screen: screenOf([width, height]) })
  await logIn(app)
  await show(app, `#TaskActions/${ID}`)
  await show(app, '#BCS')
  await nextCow(app)()
  await tap(app, '2.50')
  for (const isUpright of [false, true]) {
    await app.setViewportSize(isUpright ? { width, height } : { width: height, height: width })
    // Waits until the app has taken in the new width, 1280 or 800. Before that, the check below
    // would still see the old layout.
    await app.locator(isUpright ? '.device-xs' : '.device-lg').waitFor()
    expect(await app.getByRole('button', { name: '2.50', exact: true }).getAttribute('aria-pressed')).toBe('true')
  }
  // Until here the value was only pressed. After this tap it has to turn up on a recorded tile.
  await tap(app, 'Next')
  await app.locator('.tile.recorded', { hasText: '2.50' }).first().waitFor()
})
