/*
 * Times the storing of two medicines given to 200 animals at once on the farm's treatment form.
 * The form is filled through the page first: give picks each medicine and its dosage, then
 * addGroup adds whole groups of animals. Only then does stored run inside the page, tapping Next
 * and watching the Calcium batch until its text changes. The filling itself is not part of the
 * figure.
 */
import type { Page } from 'playwright'
import { logIn, withApp } from './app'
import type { Figure } from './print'

async function give(page: Page, medicine: string): Promise<void> {
  await page.getByRole('button', { name: 'Choose a medicine' }).click()
  await page.getByRole('dialog').getByRole('button', { name: medicine }).click()
  await page.getByRole('region', { name: medicine }).getByLabel('Dosage').fill('1')
}

async function addGroup(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Animal Groups' }).click()
  await page.getByRole('dialog').getByRole('button', { name }).click()
  await page.getByRole('button', { name: /^Add all/ }).click()
}

/** Seconds from Next until the doses have left the cupboard, which shows once everything is on disk. */
async function stored(): Promise<number> {
  // A batch that vanishes gives undefined, which also differs from the text before and ends the
  // wait.
  const left = () => document.querySelector('section[aria-label^="Calcium"] .batch')?.textContent
  // The old text has to be read before the click, or a quick change would go unnoticed and the
  // loop would never end.
  const [start, before] = [performance.now(), left()]
  ;[...document.querySelectorAll<HTMLElement>('button')].find((one) => one.textContent.trim() === 'Next (200)')!.click()
  while (left() === before) await new Promise(requestAnimationFrame)
  return (performance.now() - start) / 1000
}

export const run = (): Promise<Figure[]> => withApp({}, async (page, practice) => {
  await logIn(page, practice, 'farm')
  await page.locator('.task').first().click()
  await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
  await page.locator('.task-menu').getByRole('button', { name: 'Treatments', exact: true }).click()
  for (const medicine of ['Calcium', 'Fenbendazole']) await give(page, medicine)
  // The groups must add up to 200 animals, because stored looks for a button that reads exactly
  // "Next (200)" and throws if there is none.
  for (const group of ['Females Over 24 months', 'Females Under 24 months', 'Males and Bulls']) await addGroup(page, group)
  return [{ name: '200 animals treated with two medicines', figure: await page.evaluate(stored), unit: 's', limit: 1, beside: 'aim' }]
})
