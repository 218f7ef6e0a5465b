/*
 * Two phones of the same farmer answer one treatment list, partly without a signal, and the
 * practice server brings their answers together. The first journey follows the stock of one batch
 * through a double answer and a withdrawal. The second changes the list at the practice while one
 * phone is away, and reads the outcome on the phone that decided nothing.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { AskedTreatment } from '@/data/contract/alerts'
import type { MedicineRecord } from '@/data/contract/farm'
import { demoLogins } from '../practice/settings'
import { follow, logIn, openDevice, openPractice } from './harness'

test('what two phones give for the same request without a signal leaves the cupboard once, and comes back when it wasn’t given', async () => {
  const practice = await openPractice()
  const list = practice.held('alert').findLast(({ IsTreatment, IsComplete }) => IsTreatment && !IsComplete)!
  const { Name, Unit } = practice.held('farmRecord').map(({ record }) => record as MedicineRecord).find(({ BatchNo }) => BatchNo === 'L66021')!
  const [first] = list.Data as AskedTreatment[]
  // The held alert is changed in place before either phone logs in, so both load this single
  // treatment. Name and unit come from batch L66021, while the product, batch and unit IDs are
  // null.
  Object.assign(list, { Data: [{ ...first, Name, StandardProductID: null, BatchNo: null, Quantity: 2, UnitID: null, UnitName: Unit }] })

  const phones = [await openDevice(`${practice.url}/farm/`), await openDevice(`${practice.url}/farm/`)]
  const open = (page: Page) => page.evaluate((id) => void (location.hash = `#Alert/${id}`), list.ID)
  const tap = (page: Page, name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true }).click()
  const edit = (page: Page) => page.getByRole('group', { name: Name }).getByRole('button', { name: 'Edit', exact: true }).click()
  const left = async (page: Page) => {
    await follow(page, 'Medicine Cupboard')
    await page.getByRole('tab', { name: 'In the cupboard' }).click()
    return page.locator('.menu-row').filter({ hasText: 'L66021' }).locator('.quantity').innerText()
  }
  /** Whoever comes back into the signal sends what waits, and hears what is new. */
  const meet = async () => {
    // Going round twice matters: the first phone sends before the second has, and hears of the
    // second's answer only in the next round.
    for (const { context, page } of [...phones, ...phones]) {
      // Each phone is cut off and joined again even if it was online, so the change of state
      // happens every time and ends online.
      for (const away of [true, false]) await context.setOffline(away)
      await page.waitForTimeout(500)
    }
  }

  for (const { context, page } of phones) {
    await logIn(page, demoLogins.farmer)
    await page.evaluate(() => navigator.serviceWorker.ready)
    await open(page)
    await page.getByRole('group', { name: Name }).waitFor()
    // The signal goes only after the list is on the screen, because the answer has to be given
    // from what the phone already holds.
    await context.setOffline(true)
    await edit(page)
    await tap(page, 'Done')
    await page.getByText(`Administered: 2 ${Unit} ${Name}`).waitFor()
  }
  // Both phones gave 2 of the 850 in stock. Counted once that leaves 848; counted for each phone
  // it would be 846.
  for (const { page } of phones)
    await expect.poll(async () => {
      await meet()
      return left(page)
    }).toBe('848 of 1000 ml')

  const [own, other] = phones as [(typeof phones)[0], (typeof phones)[0]]
  await own.page.reload()
  // The start ends at #Home, so the list is opened after that and not overtaken by it.
  await own.page.waitForFunction(() => location.hash === '#Home')
  await open(own.page)
  await edit(own.page)
  // This was the list's one treatment, so saving without it asks for confirmation and turns the
  // list into a rejected one.
  await tap(own.page, `Remove ${Name}`)
  await tap(own.page, 'Save')
  await own.page.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
  await own.page.getByText('Rejected', { exact: true }).waitFor()
  // The 2 come back once, 848 + 2 = 850, and are read on the phone that did not withdraw them.
  await expect.poll(async () => {
    await meet()
    return left(other.page)
  }).toBe('850 of 1000 ml')
  await open(other.page)
  await other.page.getByText('Rejected', { exact: true }).waitFor()
})

test('what a farmer has decided without a signal stands, though the practice has changed the list, which is complete with the last decision', async () => {
  const practice = await openPractice()
  const list = practice.held('alert').findLast(({ IsTreatment, IsComplete }) => IsTreatment && !IsComplete)!
  const asked = list.Data as AskedTreatment[]
  const phones = [await openDevice(`${practice.url}/farm/`), await openDevice(`${practice.url}/farm/`)]
  const one = (page: Page, { Name }: AskedTreatment) => page.getByRole('group', { name: Name })
  const confirm = (page: Page, treatment: AskedTreatment) => one(page, treatment).getByRole('button', { name: 'Confirm', exact: true }).click()
  for (const { page } of phones) {
    await logIn(page, demoLogins.farmer)
    await page.evaluate((id) => void (location.hash = `#Alert/${id}`), list.ID)
    await one(page, asked[0]!).waitFor()
  }
  const [{ context, page }, other] = phones as [(typeof phones)[0], (typeof phones)[0]]
  await context.setOffline(true)
  for (const treatment of asked.slice(0, 2)) await confirm(page, treatment)
  // The change reaches the practice while the first phone is offline with two confirmations not
  // yet sent. Only the comment differs, so the treatments can still be matched.
  await practice.alerts.change(list.ID, { Data: asked.map((treatment) => ({ ...treatment, Comment: 'After milking' })) })
  await context.setOffline(false)
  // The new comment on the undecided treatments proves that the change has arrived; only then does
  // it mean something that the first two are still confirmed.
  for (const treatment of asked.slice(2)) await one(page, treatment).getByText('After milking').waitFor()
  for (const treatment of asked.slice(0, 2)) await one(page, treatment).getByText('Confirmed').waitFor()
  for (const treatment of asked.slice(2)) await confirm(page, treatment)
  // This phone confirmed nothing itself. The two offline decisions and the later ones have to add
  // up to 4 here, with a single line of completion.
  await expect.poll(async () => {
    for (const away of [true, false]) await other.context.setOffline(away)
    await other.page.waitForTimeout(500)
    return [await other.page.getByText('Confirmed').count(), await other.page.getByText(/^Completed: /).count()]
  }).toEqual([4, 1])
})
