import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type BrowserContext, type BrowserContextOptions, type Page } from 'playwright'
import { inject, onTestFinished } from 'vitest'
import { demoLogins } from '../practice/settings'
import { startPractice, type Practice, type PracticeOptions } from '../practice/server'

const executablePath = process.env.CHROMIUM ?? '/usr/bin/chromium'

export const screens: Record<'phone' | 'smallTablet' | 'tablet', BrowserContextOptions> = {
  phone: { viewport: { width: 412, height: 915 }, isMobile: true, hasTouch: true, deviceScaleFactor: 2 },
  smallTablet: { viewport: { width: 1000, height: 640 }, isMobile: true, hasTouch: true },
  tablet: { viewport: { width: 1280, height: 800 }, isMobile: true, hasTouch: true },
}

export function folder(): string {
  const path = mkdtempSync(join(tmpdir(), 'journey-'))
  onTestFinished(() => rmSync(path, { recursive: true, force: true }))
  return path
}

/** A practice that serves the built app, with data of its own, closed after the test. */
export async function openPractice(options: Partial<PracticeOptions> = {}): Promise<Practice> {
  const practice = await startPractice({ port: 0, appDir: inject('appDir'), dataDir: folder(), ...options })
  onTestFinished(() => practice.close())
  return practice
}

export interface Device {
  context: BrowserContext
  page: Page
}

/** A phone or tablet with storage on a real disk: an ordinary private window would keep it in memory. */
export async function openDevice(address: string, { screen = screens.phone, locale = 'en-GB', profile = folder() } = {}): Promise<Device> {
  const context = await chromium.launchPersistentContext(profile, { executablePath, locale, ...screen, args: ['--disable-background-networking'] })
  onTestFinished(() => context.close().catch(() => {}))
  const page = context.pages()[0] ?? (await context.newPage())
  // As for an app on the home screen: the browser keeps its data, so nobody has to be warned.
  await (await context.newCDPSession(page)).send('Browser.grantPermissions', { permissions: ['durableStorage'] })
  await page.goto(address)
  return { context, page }
}

/** Logs in as a person does, and waits for the first screen. */
export async function logIn(page: Page, { username, password } = demoLogins.vet): Promise<void> {
  await page.getByLabel('Username').fill(username)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.getByRole('checkbox').setChecked(true)
  await page.keyboard.press('Enter')
  await atHome(page)
}

/** At home, with the splash gone. */
export async function atHome(page: Page): Promise<void> {
  await page.waitForFunction(() => location.hash === '#Home', null, { timeout: 60_000 })
  await page.locator('.splash').waitFor({ state: 'hidden' })
}
