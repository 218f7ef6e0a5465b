/*
 * Times the step from the last OK until the app is back at the task manager, after one form was
 * filled in for 99 animals at once. `run` goes through the form as a user would, and the clock
 * runs inside the page for that last step alone.
 */
import { logIn, withApp } from './app'
import type { Figure } from './print'

/** The same treatment for as many unknown animals as one record can stand for, on a mid-range phone's processor. */
export const run = (): Promise<Figure[]> => withApp({ slower: 4 }, async (page, practice) => {
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await logIn(page, practice)
  await page.locator('.task').first().click()
  await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
  await page.locator('.task-menu').getByRole('button', { name: 'Diagnosis and Treatments' }).click()
  await page.getByRole('textbox', { name: /Animal ID/ }).fill('99')
  await button('Bulk').click()
  await button('OK').click()
  await page.getByLabel('Product').fill('Mel')
  await page.getByRole('option').first().click()
  await page.getByLabel('Quantity').fill('20')
  await page.locator('label', { hasText: 'Route' }).click()
  await page.getByRole('option').first().click()
  await button('Done').click()
  // The click below looks for the button once and would throw if it weren't there yet.
  await button('OK').waitFor()
  const figure = await page.evaluate(async () => {
    const start = performance.now()
    ;[...document.querySelectorAll<HTMLElement>('button')].find((one) => one.textContent.trim() === 'OK')!.click()
    while (!location.hash.startsWith('#TaskManager')) await new Promise(requestAnimationFrame)
    return (performance.now() - start) / 1000
  })
  return [{ name: '99 unknown animals treated', figure, unit: 's', limit: 3, beside: 'aim' }]
})
