/*
 * Measures the case book with 300 calves and five products: opening the form, and sharing out a
 * quantity among all animals. The case is made here with the app's own functions, written directly
 * into the device's storage and found there by the app when it loads again. Three rounds then open
 * the form, split a new quantity and cancel.
 */
import { demoLogins } from '../practice/settings'
import { dayjs, localText } from '../src/core/dates'
import { bookEntry, newBookCase, withAnimals, type BookCase } from '../src/models/caseBook/case'
import { givingOf, giveToAll, withProduct } from '../src/models/caseBook/treatments'
import { screens } from '../test/browser'
import { inStore } from '../test/fixtures/storeServer'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

/** 300 animals, each of which was given 5 products. */
function largeCase(): BookCase {
  const names = ['Halofuginone', 'Meloxicam', 'Electrolytes', 'Vitamin E', 'Iodine']
  const animals = withAnimals(newBookCase([]), Array.from({ length: 300 }, (_, index) => `Calf ${index}`))
  // Each product is added to the case that the previous step returned, starting from the one with
  // the animals.
  const given = names.map((value) => ({ value, data: { id: '', isProduct: true } })).reduce(withProduct, animals)
  // The split gives each of the 300 animals 10 ml of the 3,000. This dose must differ from those
  // typed in the rounds below.
  return given.Products.reduce((one, product) => giveToAll(one, product, { ...givingOf(product), Quantity: 3000, Unit: 'ml', Route: 'Oral' }, 'Split'), given)
}

/**
 * Runs in a page of the store fixture, where page is a global of that page and not Playwright's.
 */
async function storeCase({ task, id, payload }: { task: string; id: string; payload: string }): Promise<void> {
  await page.write([page.tables.ExamTreat.insertion([task, id, payload, ''])], '')
}

/** Opens the form; gives the milliseconds until all its animals stand there. */
async function openBook(): Promise<number> {
  const start = performance.now()
  location.hash = '#ExDxTxPx'
  // The promise hands its resolve function directly to requestAnimationFrame, so the rows are
  // counted once per frame.
  do await new Promise(requestAnimationFrame)
  while (document.querySelectorAll('tbody tr').length < 300)
  return performance.now() - start
}

/** Shares out what was typed into the dialog; gives the milliseconds until the last animal has its dose. */
async function share(dose: string): Promise<number> {
  const start = performance.now()
  ;[...document.querySelectorAll<HTMLElement>('.q-dialog button')].find((one) => one.textContent.includes('Split'))!.click()
  // Looks at the last row only, so the time runs until the dose has arrived there.
  do await new Promise(requestAnimationFrame)
  while (!document.querySelector('tbody tr:last-child td')!.textContent.includes(dose))
  return performance.now() - start
}

export const run = (): Promise<Figure[]> => withApp({ screen: screens.tablet }, async (app, practice) => {
  const Title = 'Calves'
  const visit = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, {
    Title,
    ScheduledStartDate: localText(dayjs().startOf('day')),
  })
  await logIn(app, practice)
  // The app is left before its storage is written to and loaded afresh afterwards, so that it
  // starts with the case already there.
  await app.goto('about:blank')
  const { ID: id, Payload: payload } = bookEntry(largeCase())
  await inStore(app.context(), practice, storeCase, { task: visit.Brisvo.toUpperCase(), id, payload })
  await app.goto(`${practice.url}/vet/`)
  await app.locator('.task', { hasText: Title }).click()
  await app.locator('.task-menu').waitFor()
  const [opened, shared]: number[][] = [[], []]
  // None of these doses is the stored 10 ml, and each differs from the one before, so share cannot
  // find its text before the split.
  for (const each of [11, 12, 13]) {
    opened!.push(await app.evaluate(openBook))
    await app.locator('thead button').first().click()
    // For 11 the quantity is 3,300, which comes out as "11 ml" for each of 300 animals.
    await app.getByRole('dialog').getByRole('textbox', { name: 'Quantity' }).fill(String(300 * each))
    shared!.push(await app.evaluate(share, `${each} ml`))
    await app.getByRole('dialog').waitFor({ state: 'detached' })
    await app.getByRole('button', { name: 'Cancel' }).click()
    // Rows that were still there would let the next openBook end at once.
    await app.locator('tbody').waitFor({ state: 'detached' })
  }
  return [
    { name: 'A case of 300 animals and 5 products opened', figure: median(opened!), unit: 'ms', limit: 1000, beside: 'aim' },
    { name: 'A product shared out among them', figure: median(shared!), unit: 'ms', limit: 300, beside: 'aim' },
  ]
})
