/*
 * A vet examines a cow, treats her with two products in a row, then corrects, moves and deletes
 * one of the treatments. After the corrections and again after the deletion the delivery note is
 * read, since its amounts have to follow the records. Each change is awaited in the list before
 * the note is opened.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { tap, tapInMenu } from './entries'
import { logIn, openDevice, openPractice, openVisit } from './harness'

/**
 * Fills in product and quantity but saves nothing: the caller goes on with Next. The product is
 * typed and then chosen from the options, so the name must match one of them.
 */
async function give(app: Page, product: string, quantity: string): Promise<void> {
  await app.getByRole('combobox', { name: 'Product', exact: true }).fill(product)
  await app.getByRole('option', { name: product }).click()
  await app.getByRole('textbox', { name: 'Quantity' }).fill(quantity)
}

test('a cow that was examined is treated twice, and the delivery note follows each correction', async () => {
  const practice = await openPractice()
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID)
  const { page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  const go = (hash: string) => app.evaluate((address) => void (location.hash = address), hash)
  /** What the delivery note has of each product. */
  const amounts = async () => new Set((await app.getByRole('main').innerText()).match(/^\d+\s(tubes|ml)$/gm)?.map((text) => text.replace(/\s/, ' ')))
  const treatment = (name: string) => app.getByRole('dialog').getByRole('row').filter({ hasText: name })

  await openVisit(app, ID)
  await tapInMenu(app, 'Enter Data')
  await tapInMenu(app, 'Udder Health Management')
  await tap(app, 'Examination & Diagnosis')
  // nth counts from 0, so this is the third tile, and the treatment form has to open with animal 3
  // already filled in.
  await app.locator('.tile').nth(2).click()
  await tap(app, 'Mastitis')
  await tap(app, 'More Data')
  await tap(app, 'Treatment')
  const number = app.locator('.big-number')
  await expect.poll(() => number.inputValue()).toBe('3')
  await give(app, 'Cloxacillin 200 mg', '4')
  await app.getByText('Meat: 7 days · Milk: 72 hours').waitFor()
  await tap(app, 'Next')
  // The same cow is offered again as the next animal, which gives her a second treatment without a
  // new examination.
  await app.getByRole('group', { name: 'Next animal' }).getByRole('button', { name: '3', exact: true }).click()
  await give(app, 'Meloxicam', '20')
  await tap(app, 'Next')
  await tap(app, 'Done')

  await tapInMenu(app, 'View Data')
  await tapInMenu(app, 'Udder Health Management')
  await treatment('Cloxacillin').getByRole('button', { name: 'Edit' }).click()
  await app.getByRole('textbox', { name: 'Quantity' }).fill('6')
  await tap(app, 'Save')
  // It was for another cow, whose number is typed and not tapped.
  await treatment('Cloxacillin').getByRole('button', { name: 'Edit' }).click()
  await tap(app, 'Wrong animal')
  await app.getByPlaceholder('Animal ID/Management ID').fill('47')
  await tap(app, 'Save')
  // Waiting for the row with 47 makes sure the move is saved before the page changes.
  await treatment('Cloxacillin').filter({ hasText: '47' }).waitFor()
  await go('#DeliveryNote')
  // The 4 tubes were corrected to 6, and moving them to cow 47 leaves the amount alone. A set is
  // compared, so the order of the lines doesn't matter.
  await expect.poll(amounts).toEqual(new Set(['6 tubes', '20 ml']))

  await go('#ViewData')
  await treatment('Cloxacillin').getByRole('button', { name: 'Delete' }).click()
  await app.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await treatment('Cloxacillin').waitFor({ state: 'detached' })
  await go('#DeliveryNote')
  // With the 6 tubes deleted only the second product's 20 ml remain.
  await expect.poll(amounts).toEqual(new Set(['20 ml']))
})
