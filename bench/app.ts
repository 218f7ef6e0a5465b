import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { build } from 'vite'
import { startPractice, type Practice } from '../practice/server'
import { demoLogins } from '../practice/settings'
import { launchDevice, screens } from '../test/browser'
import { writeDictionaries } from '../scripts/texts.mjs'

export const median = (values: number[]): number => values.sort((one, other) => one - other)[values.length >> 1]!

let built: string | undefined

/** The app's folder, built once for all measurements; `APP_DIR` takes one that is built already. */
async function appDir(): Promise<string> {
  if (process.env.APP_DIR) return process.env.APP_DIR
  if (built) return built
  built = mkdtempSync(join(tmpdir(), 'bench-'))
  process.once('exit', () => rmSync(built!, { recursive: true, force: true }))
  writeDictionaries()
  await build({ logLevel: 'error', build: { outDir: built, emptyOutDir: true } })
  return built
}

/** How many times slower the processor of a mid-range phone is than that of a computer. */
export const phoneRate = 4
/** And that of a phone that has been in the yard for years. */
export const oldPhoneRate = 8

/** Measures in the built app, on a device with storage on a real disk, beside a practice of its own. Its processor can be slowed down on the way. */
export async function withApp<T>(
  { large = false, screen = screens.phone, slower = 1 },
  measure: (page: Page, practice: Practice, slowDown: (rate: number) => Promise<unknown>) => Promise<T>,
): Promise<T> {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const practice = await startPractice({ port: 0, appDir: await appDir(), large })
  const { context, page } = await launchDevice(profile, screen)
  try {
    const session = await context.newCDPSession(page)
    const slowDown = (rate: number) => session.send('Emulation.setCPUThrottlingRate', { rate })
    await slowDown(slower)
    // Functions sent to the page are compiled with this helper.
    await context.addInitScript('globalThis.__name = (named) => named')
    return await measure(page, practice, slowDown)
  } finally {
    await context.close()
    await practice.close()
    rmSync(profile, { recursive: true, force: true })
  }
}

export async function logIn(page: Page, { url }: Practice, edition: 'vet' | 'farm' = 'vet'): Promise<void> {
  const { username, password } = demoLogins[edition === 'vet' ? 'vet' : 'farmer']
  await page.goto(`${url}/${edition}/`)
  await page.getByLabel('Username').fill(username)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.keyboard.press('Enter')
  await page.locator('.splash').waitFor({ state: 'hidden', timeout: 180_000 })
}

/** Milliseconds from a tap on a button until something is painted. */
export async function until({ tapped, shown }: { tapped: string; shown: string }): Promise<number> {
  const start = performance.now()
  ;[...document.querySelectorAll<HTMLElement>('button')].find((one) => one.textContent.trim() === tapped)!.click()
  do await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  while (!document.querySelector(shown))
  return performance.now() - start
}

/** Scores cow after cow by taps. Gives the milliseconds from each "Next" until that cow is stored and the next one chosen. */
export async function scoreCows({ count, score }: { count: number; score: string }): Promise<number[]> {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  const tap = (text: string) => [...document.querySelectorAll<HTMLElement>('button')].find((one) => one.textContent.trim() === text)!.click()
  const recorded = () => parseInt(document.querySelector('#header-end .chip')?.textContent ?? '0')
  const chooseCow = async () => {
    document.querySelector<HTMLElement>('.tile:not(.recorded)')!.click()
    await painted()
  }
  const times: number[] = []
  await chooseCow()
  for (let cow = 0; cow < count; cow++) {
    tap(score)
    await painted()
    const before = recorded()
    const start = performance.now()
    tap('Next')
    do await painted()
    while (recorded() === before)
    if (cow < count - 1) await chooseCow()
    times.push(performance.now() - start)
  }
  return times
}
