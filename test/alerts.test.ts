/*
 * Plays whole stories with several devices against a practice server, to check that work done
 * without a signal arrives and that the devices then agree. Items are put on the server with
 * `send`, vets log in through `openVet` and act in the page, and `setOffline` cuts or restores the
 * signal. `meet` then lets devices sync one after the other, and the outcome is read from the
 * pages and from what `practice.held` returns. The order of these steps is part of what is tested,
 * since it decides whose change arrives first.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ReceivedAlert } from '@/data/contract/alerts'
import { demoLogins } from '../practice/settings'
import type { Practice } from '../practice/server'
import { atHome, logIn, openDevice, openPractice } from './harness'
import type { Device } from './browser'

const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * Looks inside the confirmation, because its button can have the same name as the one on the page
 * behind it, such as 'Reject' or 'Delete'.
 */
const answer = (page: Page, name: string) => page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click()
const row = (page: Page, { Title }: ReceivedAlert) => page.locator('.alert').filter({ hasText: Title })
/**
 * Changing the hash moves within the loaded app and needs no request for a page, so it also works
 * offline.
 */
const open = (page: Page, { ID }: ReceivedAlert) => page.evaluate((id) => void (location.hash = `#Alert/${id}`), ID)
const picture = (page: Page) => page.getByRole('img', { name: 'Report' }).getAttribute('src')

/** Whoever comes back into the signal sends what waits, and hears what is new. */
async function meet(...devices: Device[]): Promise<void> {
  // Devices take their turn in the order given. Each goes offline first, so that coming back is a
  // real change even for one that was online. The pause gives it time to send and fetch.
  for (const { context, page } of devices) {
    for (const away of [true, false]) await context.setOffline(away)
    await page.waitForTimeout(700)
  }
}

/** An item of the practice's, with the picture of one that it has. */
async function send(practice: Practice, kind: 'IsLabResult' | 'IsPrescription', Title: string, fields: Partial<ReceivedAlert> = {}): Promise<ReceivedAlert> {
  // Needs an item of the same kind with a picture among those that the practice holds. `fields` is
  // spread last and can override each default.
  const { Image } = practice.held('alert').find((item) => item[kind] && item.Image)!
  return practice.alerts.create(demoLogins.vet.username, { [kind]: true, Title, Image, HasImage: true, ImageLocation: 'reports/1.png', ...fields })
}

async function openVet(practice: Practice, login = demoLogins.vet): Promise<Device> {
  const device = await openDevice(`${practice.url}/vet/`)
  await logIn(device.page, login)
  // A device may lose its signal right after this, so the service worker has to be ready first.
  await device.page.evaluate(() => navigator.serviceWorker.ready)
  return device
}

/** The titles of those that are in the user's inbox. */
async function inboxOf(page: Page): Promise<string> {
  await page.evaluate(() => void (location.hash = '#AlertsAll'))
  // Reading all texts does not wait for anything, so the first item is awaited; an inbox without
  // items would run into the timeout here.
  await page.locator('.alert').first().waitFor()
  return (await page.locator('.alert').allInnerTexts()).join()
}

test('whatever two vets do to an item without a signal, all devices show it, and a new report opens a finished one again', async () => {
  const practice = await openPractice()
  // Sent before the devices log in. `own` and `other` are two devices of one vet, `colleague` is
  // another vet.
  const [result, unwanted, wrong] = [
    await send(practice, 'IsLabResult', 'Milk samples of nobody'),
    await send(practice, 'IsLabResult', 'Soil samples'),
    await send(practice, 'IsPrescription', 'A wrong prescription'),
  ]
  const [own, colleague, other] = [await openVet(practice), await openVet(practice, demoLogins.vet2), await openVet(practice)]
  const devices = [own, colleague, other]

  await open(own.page, result)
  // Waits until the picture is there, so the item has really been opened before the device syncs.
  await picture(own.page)
  await meet(own)
  await own.page.reload()
  await atHome(own.page)
  await inboxOf(own.page)
  // The item stays read after the reload, and reading alone has sent no 'SyncAlerts' to the
  // practice.
  expect([await row(own.page, result).getAttribute('class'), practice.received('SyncAlerts')]).toEqual([expect.not.stringContaining('unread'), []])

  // Both vets open the item while online and then lose the signal, so neither knows of the other's
  // change: one attaches a client, the other sets a group.
  for (const { context, page } of [own, colleague]) {
    await open(page, result)
    await context.setOffline(true)
  }
  const client = practice.held('client')[7]!
  const name = `${client.Forename} ${client.Surname}`
  await own.page.getByRole('button', { name: 'Attach a Client' }).last().click()
  await own.page.getByRole('dialog').getByRole('combobox').fill(client.Surname)
  await own.page.getByRole('option', { name }).first().click()
  await tap(own.page, 'Save')
  await colleague.page.getByRole('combobox', { name: 'Stage / Group' }).click()
  const group = await colleague.page.getByRole('option').last().innerText()
  await colleague.page.getByRole('option').last().click()
  // `own` comes twice: first to send its client, then to hear of the group that `colleague` has
  // sent in between. Both changes must survive on all three devices.
  await meet(own, colleague, own, other)
  for (const { page } of devices) {
    await open(page, result)
    await page.getByText(name).first().waitFor()
    await page.getByText(group).first().waitFor()
  }

  const before = await picture(own.page)
  // The item is completed offline while a new report reaches the practice. When `own` comes back,
  // its completion is older news than the report, so the item is open again everywhere and shows
  // the new picture.
  await own.context.setOffline(true)
  await tap(own.page, 'Complete')
  await answer(own.page, 'Yes')
  await practice.alerts.report(result.ID, practice.held('alert').find(({ IsDocument }) => IsDocument)!.Image!)
  await meet(...devices)
  for (const { page } of devices) {
    await page.getByText('Re-opened: new report came in before syncing').waitFor()
    await expect.poll(() => picture(page)).not.toBe(before)
  }

  await open(own.page, unwanted)
  await tap(own.page, 'Reject')
  await answer(own.page, 'Reject')
  // It goes on with the next item by itself.
  await own.page.waitForFunction((id) => !location.hash.includes(id), unwanted.ID)
  // Opened after the app has moved on, as its own move could otherwise replace this one.
  await open(own.page, wrong)
  await tap(own.page, 'Delete')
  await answer(own.page, 'Delete')
  // The deletion has to be at the practice before the other devices ask for news.
  await expect.poll(() => practice.held('alert').find(({ ID }) => ID === wrong.ID)?.IsDeleted).toBe(true)
  await meet(colleague, other)
  const shown = async ({ page }: Device) => {
    const titles = await inboxOf(page)
    return [unwanted, wrong].map(({ Title }) => titles.includes(Title!))
  }
  // One pair per device, for the rejected and the deleted item. A rejection counts for the vet who
  // made it, on both of his devices, so the colleague still has that item; a deletion counts for
  // all.
  await expect.poll(() => Promise.all(devices.map(shown))).toEqual([[false, false], [true, false], [false, false]])
})

async function logOut(page: Page): Promise<void> {
  for (const name of ['Menu', 'Settings', 'Log out']) await tap(page, name)
  // Logging out loads the page anew. The wait for that begins before the tap, or a quick load
  // could be missed.
  await Promise.all([page.waitForEvent('load'), answer(page, 'Log out')])
}

test('a prescription that was signed offline is still signed when a colleague has used the tablet, and reaches the farmer', async () => {
  const practice = await openPractice()
  const farmer = practice.held('client').find(({ Username }) => Username === demoLogins.farmer.username)!
  const prescription = await send(practice, 'IsPrescription', 'Tubes for the winter', { ClientID: farmer.ID, PublishPrescription: true })
  const [shared, other] = [await openVet(practice), await openVet(practice)]
  const { context, page } = shared
  await open(page, prescription)
  await context.setOffline(true)
  await tap(page, 'Sign')
  const sheet = page.getByRole('group', { name: 'Vet Signature' }).locator('canvas')
  // `hover` takes positions within the canvas, and the mouse button is held between the two, which
  // draws one line.
  await sheet.hover({ position: { x: 20, y: 20 } })
  await page.mouse.down()
  await sheet.hover({ position: { x: 120, y: 60 } })
  await page.mouse.up()
  await tap(page, 'Save')
  // No letter is sent yet, so the signature is what waits on the tablet when the vet logs out,
  // still offline.
  await page.getByRole('dialog', { name: 'Send Email' }).getByRole('button', { name: 'Cancel' }).click()
  await logOut(page)

  await context.setOffline(false)
  await logIn(page, demoLogins.vet2)
  await open(page, prescription)
  // The signal is back, but the colleague still sees 'Sign': the waiting signature belongs to the
  // vet who made it, and goes out when he logs in again.
  await page.getByRole('button', { name: 'Sign', exact: true }).waitFor()
  await logOut(page)
  await logIn(page)
  await expect.poll(() => practice.held('alert').find(({ ID }) => ID === prescription.ID)?.SignatureImage).toMatch(/^data:image/)

  await open(page, prescription)
  await tap(page, 'Send')
  const letter = page.getByRole('dialog', { name: 'Send Email' })
  await letter.getByLabel('Subject').fill('Your tubes')
  // With no box ticked the letter goes to no address, which the check of `emails` below expects.
  for (const box of await letter.getByRole('checkbox').all()) await box.setChecked(false)
  await context.setOffline(true)
  await letter.getByRole('button', { name: 'Send' }).click()
  // While the letter waits, the page must not claim that it was sent. The count does not wait, so
  // it comes after the text has appeared.
  await page.getByText('Complete, not sent yet', { exact: true }).waitFor()
  expect(await page.getByText(/Report sent|Sent\. Send again/).count()).toBe(0)
  await context.setOffline(false)
  // The arrays must be equally long, so this also proves that the letter went out once.
  await expect.poll(() => practice.held('email')).toMatchObject([{ subject: 'Your tubes', emails: '' }])
  await meet(shared, other)
  for (const device of [shared, other]) {
    await open(device.page, prescription)
    await device.page.getByText(/^Completed: /).waitFor()
    // Once completed, the item offers none of these steps on either device.
    expect(await device.page.getByRole('button', { name: /^(Sign|Send|Complete|Re-open)$/ }).count()).toBe(0)
  }

  const farm = await openDevice(`${practice.url}/farm/`)
  await logIn(farm.page, demoLogins.farmer)
  await inboxOf(farm.page)
  // The farmer finds the item under the subject of the letter and not under its first title.
  await farm.page.getByText('Your tubes').click()
  // The picture and the signature make one paper.
  await tap(farm.page, 'Go Full Screen')
  await farm.page.getByRole('dialog', { name: 'Your tubes' }).locator('canvas').waitFor()
})
