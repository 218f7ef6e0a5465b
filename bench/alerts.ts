/*
 * Times the inbox on a tablet-sized screen: how fast a thousand new items are stored, how long the
 * screen freezes meanwhile, and how fast lists and a large chart appear. A first batch is fetched
 * under measurement. A second one and an oversized cell count alert are then fetched without
 * keeping the times, so that the taps afterwards work on 2,000 items. The functions handed to
 * page.evaluate run inside the browser and can use only their arguments and what the page offers.
 */
import { demoLogins } from '../practice/settings'
import type { Practice } from '../practice/server'
import type { CellCounts, ReceivedAlert } from '../src/data/contract/alerts'
import { alertTypes } from '../src/static/alertKinds'
import { screens } from '../test/browser'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

const toVet = (practice: Practice, fields: Partial<ReceivedAlert>) => practice.alerts.create(demoLogins.vet.username, fields)

/** A thousand items, every fifth one a laboratory's report with its picture. */
async function send(practice: Practice): Promise<void> {
  // The practice must already hold a laboratory result, because its picture is borrowed for all
  // the new ones.
  const { Image } = practice.held('alert').find(({ IsLabResult }) => IsLabResult)!
  for (let number = 0; number < 1000; number++) {
    // The remainder is 0 for 0, 5, 10 up to 995, which makes 200 reports. They share one picture
    // but each has its own location.
    const kind = number % 5 ? { IsAlert: true } : { IsLabResult: true, Image, HasImage: true, ImageLocation: `reports/${number}.png` }
    await toVet(practice, { ...kind, Title: `Result ${number}` })
  }
}

/** Milk recording of a herd much larger than usual. */
function sendCounts(practice: Practice): Promise<ReceivedAlert> {
  const { Threshold, ICSCCs } = practice.held('alert').find(({ AlertID }) => AlertID === alertTypes.ICSCC)!.Data as CellCounts
  // The few real rows are repeated in turn: with 3 of them, cow 4 copies row 1. New IDs keep the
  // 2,000 cows distinct.
  const cows = Array.from({ length: 2000 }, (_, index) => ({ ...ICSCCs[index % ICSCCs.length]!, ID: `cow ${index}`, ManagementID: String(index) }))
  return toVet(practice, { IsAlert: true, AlertID: alertTypes.ICSCC, Title: 'Many cows', Data: { Threshold, ICSCCs: cows } })
}

/** Fetches what is new. Gives the milliseconds until all of it is stored, and the longest pause of the screen's thread until it is listed, too. */
async function fetchNews(): Promise<{ stored: number; longest: number }> {
  const { port1, port2 } = new MessageChannel()
  const start = performance.now()
  // Infinity means not stored yet, so the loop below cannot end before the notification has been
  // seen.
  let [longest, last, stored] = [0, start, Infinity]
  document.querySelector<HTMLElement>('.search .q-btn')!.click()
  await new Promise<void>((resolve) => {
    // Messages go round without a break, so a long gap between two of them means that the thread
    // was busy.
    port1.onmessage = () => {
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
      if (stored === Infinity && document.querySelector('.q-notification')) stored = now
      // Another half second is watched, so that the pauses from listing the items count as well.
      if (now > stored + 500) resolve()
      else setTimeout(() => port2.postMessage(null))
    }
    port2.postMessage(null)
  })
  return { stored: stored - start, longest }
}

/** Milliseconds from a tap until what it leads to is painted. */
async function tap([target, text, shown]: [target: string, text: string, shown: string]): Promise<number> {
  const found = () => document.querySelector(shown)?.textContent
  // Read before the tap, as the loop below ends only when this text changes. A tap that leaves it
  // the same would never return.
  const before = found()
  const start = performance.now()
  ;[...document.querySelectorAll<HTMLElement>(target)].find((one) => one.textContent.includes(text))!.click()
  do await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  while (found() === before)
  return performance.now() - start
}

export const run = (): Promise<Figure[]> => withApp({ screen: screens.tablet }, async (page, practice) => {
  await logIn(page, practice)
  await page.evaluate(() => void (location.hash = '#AlertsAll'))
  await page.locator('.alert').first().waitFor()
  await page.waitForTimeout(3000)
  await send(practice)
  const { stored, longest } = await page.evaluate(fetchNews)
  // The old notification has to be gone, or the next fetch would take it for its own and end too
  // early.
  await page.locator('.q-notification').waitFor({ state: 'detached' })
  await send(practice)
  await sendCounts(practice)
  await page.evaluate(fetchNews)
  const herd = await page.evaluate(tap, ['.alert', 'Many cows', '.item .chart'] as [string, string, string])
  const times: number[] = []
  // Switching between two tabs gives each tap a different list to show. Five rounds give ten
  // times, of which the median is the sixth smallest.
  for (let round = 0; round < 5; round++)
    for (const kind of ['Lab Results', 'All']) times.push(await page.evaluate(tap, ['[role=tab]', kind, '.alert .title'] as [string, string, string]))
  return [
    { name: '1,000 items for the inbox, 200 with a picture, stored', figure: stored, unit: 'ms', limit: 3000, beside: 'aim' },
    { name: 'The longest pause meanwhile', figure: longest, unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'One kind of 2,000 items listed', figure: median(times), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'The cell counts of 2,000 cows shown', figure: herd, unit: 'ms', limit: 2000, beside: 'aim' },
  ]
})
