/*
 * Tries groups of animals from the screen to the server, comparing what the pages show with what
 * the practice holds. Each test starts a practice of its own and logs in on fresh devices. The
 * first changes one group on two offline devices, then checks that both changes are merged and
 * that a deletion spreads; the second builds a group by rules as a farmer. The helpers work on the
 * groups dialog, so `openGroups` has to come before them on the vets' pages.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import type { Practice } from '../practice/server'
import { demoLogins } from '../practice/settings'
import { atHome, folder, follow, logIn, openClient, openDevice, openPractice, screens } from './harness'

async function openGroups(page: Page, client: ClientRecord): Promise<void> {
  await openClient(page, client)
  await page.getByRole('button', { name: /^Animals/ }).click()
  // Waits until the list of animals is filled before going on to the groups.
  await page.getByText(/^20 of \d+ animals/).waitFor()
  await page.getByRole('button', { name: 'Groups' }).click()
}

/**
 * Matches either title of the groups dialog, but not "Add animals", which lies over it in `add`.
 */
const groupsOn = (page: Page) => page.getByRole('dialog', { name: /(Management|Animal) Group/ })
const open = (page: Page, group: string) => groupsOn(page).getByRole('listitem').filter({ hasText: group }).click()
const save = (page: Page) => groupsOn(page).getByRole('button', { name: 'Save' }).click()

async function add(page: Page, number: string): Promise<void> {
  await groupsOn(page).getByRole('button', { name: 'Add animals' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add animals' })
  await dialog.getByLabel('Animal ID/Management ID').fill(number)
  await dialog.locator('.tile', { hasText: number }).first().click()
  await dialog.getByRole('button', { name: 'Done' }).click()
  // The dialog must be gone before the caller presses Save in the one beneath.
  await dialog.waitFor({ state: 'detached' })
}

/**
 * Undefined means that no current group has this name: one marked `Historic` counts as gone, just
 * like one that is missing.
 */
const membersAt = (practice: Practice, name: string): number | undefined =>
  practice.held('group').find((group) => group.name === name && !group.Historic)?.animals.length

test('two vets add a cow each to the same group without a signal, and both have both', async () => {
  const practice = await openPractice()
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  const phone = await openDevice(`${practice.url}/vet/`, { profile: folder() })
  const tablet = await openDevice(`${practice.url}/vet/`, { screen: screens.tablet })
  await logIn(phone.page)
  await logIn(tablet.page, demoLogins.vet2)
  for (const { page } of [phone, tablet]) {
    await openGroups(page, client)
    await open(page, 'Chronic cell counts')
    // The phone is reloaded offline later, which needs an active service worker to answer for the
    // server.
    await page.evaluate(() => navigator.serviceWorker.ready)
  }
  // Read while still online, as the base for later sums: "12 in this group" gives 12, so 13 is
  // expected on each device and 14 on the server.
  const count = Number((await groupsOn(phone.page).getByRole('status').textContent())!.split(' ')[0])

  await Promise.all([phone, tablet].map(({ context }) => context.setOffline(true)))
  await add(phone.page, '151')
  await save(phone.page)
  await add(tablet.page, '152')
  await save(tablet.page)
  await phone.page.getByText(`${count + 1} in this group`).waitFor()
  await phone.page.reload()
  await atHome(phone.page)
  // Shows that the devices really were cut off, so the merge below starts from two unsent changes.
  expect(practice.received('SyncManagementGroups')).toHaveLength(0)

  await Promise.all([phone, tablet].map(({ context }) => context.setOffline(false)))
  // If the later list simply replaced the earlier one, the count would stop at one more instead of
  // two.
  await expect.poll(() => membersAt(practice, 'Chronic cell counts'), { timeout: 40_000 }).toBe(count + 2)
  const { children, total } = practice.held('group').find(({ name }) => name === 'Chronic cell counts')!
  expect([children.length, total]).toEqual([count + 2, count + 2])
  await openGroups(phone.page, client)
  // No space stands between name and number, because the text of neighbouring elements is joined
  // as it is.
  await groupsOn(phone.page).getByRole('listitem').filter({ hasText: `Chronic cell counts${count + 2} animals` }).click()

  await groupsOn(tablet.page).getByRole('button', { name: 'Delete' }).click()
  // The groups dialog is still open underneath, so the question is the last dialog.
  await tablet.page.getByRole('dialog').last().getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => membersAt(practice, 'Chronic cell counts')).toBeUndefined()
  await phone.page.getByRole('button', { name: 'Close' }).click()
  await openGroups(phone.page, client)
  // The list has to be filled first. While it is empty, the next check for zero would pass without
  // proving anything.
  await expect.poll(() => groupsOn(phone.page).getByRole('listitem').count()).toBeGreaterThan(15)
  await expect.poll(() => groupsOn(phone.page).getByRole('listitem').filter({ hasText: 'Chronic' }).count()).toBe(0)
})

test('a group by rules shows its cows at once, asks before it is lost, and is there for the farmer alone until others may see it', async () => {
  const practice = await openPractice()
  const { page } = await openDevice(`${practice.url}/farm/`)
  await logIn(page, demoLogins.farmer)
  await follow(page, 'Animal Groups')
  await page.getByRole('button', { name: 'New group' }).click()
  await save(page)
  await page.getByText(/needs a name and animals/).waitFor()

  await page.getByRole('combobox', { name: 'What counts' }).fill('dry-off due (d')
  await page.getByRole('option', { name: 'Dry-off due (days)' }).click()
  await page.getByRole('combobox', { name: 'How', exact: true }).click()
  await page.getByRole('option', { name: 'is between' }).click()
  // Lowers the start by 14 steps to widen the range, so that some cows fall within it.
  for (let day = 0; day < 14; day++) await page.getByRole('button', { name: 'From −1' }).click()
  await page.getByRole('button', { name: 'To −1' }).click()
  await page.getByRole('button', { name: 'To +1' }).click()
  // The pattern refuses a leading zero, so an empty group does not pass.
  await page.getByText(/^[1-9]\d* in this group/).waitFor()

  await page.getByRole('button', { name: 'Back' }).last().click()
  // Staying keeps the rules set above, and the same unsaved group is then named and saved.
  await page.getByRole('button', { name: /Keep editing/i }).click()
  await page.getByLabel('Name of the group').fill('Nearly dry')
  await page.getByText('Keep up to date').click()
  await save(page)
  // Compares the whole list, so the refused save at the start must have left nothing behind.
  // `Visible` was never touched and has to be false by itself.
  await expect.poll(() => practice.held('group').map(({ name, Visible, UptoDate }) => ({ name, Visible, UptoDate })), { timeout: 30_000 }).toEqual([{
    name: 'Nearly dry',
    Visible: false,
    UptoDate: true,
  }])
})
