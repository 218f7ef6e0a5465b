import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { inject, onTestFinished } from 'vitest'
import type { ClientRecord } from '@/data/contract/clients'
import { demoLogins } from '../practice/settings'
import { startPractice, type Practice, type PracticeOptions } from '../practice/server'
import { launchDevice, screens, type Device } from './browser'

export { inStore } from './fixtures/storeServer'
export { screens }

export function folder(): string {
  const path = mkdtempSync(join(tmpdir(), 'journey-'))
  onTestFinished(() => rmSync(path, { recursive: true, force: true }))
  return path
}

/** A practice that serves the built app, with data of its own, closed after the test. */
export async function openPractice(options: Partial<PracticeOptions> = {}): Promise<Practice> {
  const practice = await startPractice({ port: 0, appDir: inject('appDir'), dataDir: folder(), remember: true, ...options })
  onTestFinished(() => practice.close())
  return practice
}

/** Closed after the test. */
export async function openDevice(address: string, { screen = screens.phone, locale = 'en-GB', profile = folder() } = {}): Promise<Device> {
  const device = await launchDevice(profile, { locale, ...screen })
  onTestFinished(() => device.context.close().catch(() => {}))
  await device.page.goto(address)
  return device
}

/** Logs in as a person does, and waits for the first screen. */
export async function logIn(page: Page, { username, password } = demoLogins.vet): Promise<void> {
  await page.getByLabel('Username').fill(username)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.getByRole('checkbox').setChecked(true)
  await page.keyboard.press('Enter')
  await atHome(page)
}

/** Goes to a screen by the main menu, which a phone opens first. */
export async function follow(page: Page, screen: string): Promise<void> {
  const entry = page.getByRole('navigation', { name: 'Menu' }).getByRole('button', { name: screen })
  if (!(await entry.isVisible())) await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await entry.click()
}

/** At home, with the splash gone. */
export async function atHome(page: Page): Promise<void> {
  await page.waitForFunction(() => location.hash === '#Home', null, { timeout: 60_000 })
  await page.locator('.splash').waitFor({ state: 'hidden' })
}

/** The list of clients has a search field of its own, as the first screen has. */
export const clientSearch = (page: Page) => page.getByPlaceholder('Name or place')

/** Finds a client in the list, as a person does. */
export async function openClient(page: Page, { ID, Surname }: Pick<ClientRecord, 'ID' | 'Surname'>): Promise<void> {
  await follow(page, 'Clients')
  await clientSearch(page).fill(Surname)
  await page.locator(`a[href="#ClientActions/${ID}"]`).click()
}

/** Opens a visit with its menu, by its number or the ID that its device has given it. */
export const openVisit = (page: Page, visit: number | string): Promise<void> => page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), visit)
