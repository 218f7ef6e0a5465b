/*
 * Times the start of the app at /vet/ in a browser, from navigation until a chosen element exists.
 * `measure` loads the page seven times and evaluates `readyAt` inside it, and the median becomes
 * the figure. The order of steps in `run` matters: the log-in form is timed before `logIn`, the
 * home after it, first without `slowDown` and then at the two phone rates.
 */
import { logIn, median, oldPhoneRate, phoneRate, withApp } from './app'
import type { Figure } from './print'

/** Milliseconds from the start of the page until something is ready behind the splash. Without it, the measurement ends with what the page says instead. */
const readyAt = (selector: string): Promise<number> =>
  new Promise((resolve, reject) => {
    const look = () => {
      if (document.querySelector(selector)) resolve(performance.now())
      else if (performance.now() > 60_000) reject(new Error(`No ${selector} after a minute, but: ${document.body.innerText}`))
      else setTimeout(look, 2)
    }
    look()
  })

export async function run(): Promise<Figure[]> {
  return withApp({}, async (page, practice, slowDown) => {
    const measure = async (selector: string) => {
      const times: number[] = []
      for (let round = 0; round < 7; round++) {
        await page.goto('about:blank')
        // Returns once the navigation is committed, so `readyAt` begins to look while the page
        // still loads, not after its load event.
        await page.goto(`${practice.url}/vet/`, { waitUntil: 'commit' })
        times.push(await page.evaluate(readyAt, selector))
      }
      return median(times)
    }
    await page.goto(`${practice.url}/vet/`)
    // Without this wait the first rounds could run before the service worker is active.
    await page.evaluate(async () => void (await navigator.serviceWorker.ready))
    const login = await measure('input[type=password]')
    await logIn(page, practice)
    const home = await measure('.q-page')
    await slowDown(phoneRate)
    const onPhone = await measure('.q-page')
    await slowDown(oldPhoneRate)
    const onOldPhone = await measure('.q-page')
    return [
      { name: 'Start to the log-in, from a warm cache', figure: login, unit: 'ms', limit: 500, beside: 'aim' },
      { name: 'Start of a logged-in user to their home', figure: home, unit: 'ms', limit: 500, beside: 'aim' },
      { name: 'The same with the processor of a phone', figure: onPhone, unit: 'ms', limit: 1000, beside: 'aim' },
      { name: 'The same on an old phone', figure: onOldPhone, unit: 'ms', limit: 1000, beside: 'aim' },
    ]
  })
}
