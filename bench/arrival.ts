import { demoLogins } from '../practice/settings'
import { oldPhoneRate, phoneRate, withApp } from './app'
import type { Figure } from './print'

/** Gives the longest pause of the screen's thread until some time after the splash has gone. */
async function longestPause(): Promise<number> {
  const { port1, port2 } = new MessageChannel()
  let [longest, last, end] = [0, performance.now(), Infinity]
  await new Promise<void>((resolve) => {
    port1.onmessage = () => {
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
      // What comes behind the splash belongs to it.
      if (end === Infinity && !document.querySelector('.splash')) end = now + 10_000
      if (now > end) resolve()
      else setTimeout(() => port2.postMessage(null))
    }
    port2.postMessage(null)
  })
  return longest
}

/** The large practice, 48 MB, comes to a phone that has never had it. */
const arrivalOn = (phone: string, slower: number, limit: number): Promise<Figure[]> =>
  withApp({ large: true, slower }, async (page, practice) => {
    await page.goto(`${practice.url}/vet/`)
    await page.getByLabel('Username').fill(demoLogins.vet.username)
    await page.getByLabel('Password', { exact: true }).fill(demoLogins.vet.password)
    await page.keyboard.press('Enter')
    await page.locator('.splash').waitFor()
    const arriving = await page.evaluate(longestPause)
    const idle = await page.evaluate(longestPause)
    return [
      { name: `The longest pause while a large practice arrives on ${phone}`, figure: arriving, unit: 'ms', limit, beside: 'aim' },
      { name: 'The same, beside the longest while nothing happens', figure: arriving, unit: 'ms', limit: idle + limit, beside: `idle + ${limit} =` },
    ]
  })

export const run = async (): Promise<Figure[]> => [...(await arrivalOn('a phone', phoneRate, 200)), ...(await arrivalOn('an old phone', oldPhoneRate, 300))]
