/*
 * Measures the client search in the large practice, letter by letter, first at the computer's
 * speed and then with the processor slowed down to that of a phone. After each letter an empty
 * frame is timed, which shows what the machine needs at that moment without any search. The
 * slowest letter is held against a fixed limit, the middle one against that frame plus 50 ms.
 */
import type { Page } from 'playwright'
import { logIn, median, phoneRate, withApp } from './app'
import type { Figure } from './print'

/** Types a letter; gives the milliseconds until its results are painted, or null when they are those of the letter before. */
async function typeLetter(typed: string): Promise<number | null> {
  const field = document.querySelector<HTMLInputElement>('.search input')!
  const page = document.querySelector('.screen')!
  const start = performance.now()
  // Whichever comes first decides: a change in the results gives true, a second without one gives
  // false.
  const changed = new Promise<boolean>((resolve) => {
    // Changes around the field itself come from typing and say nothing about the results, so they
    // are passed over.
    new MutationObserver((changes) => changes.some(({ target }) => !field.parentElement!.contains(target)) && resolve(true)).observe(page, {
      childList: true,
      subtree: true,
      characterData: true,
    })
    setTimeout(resolve, 1000, false)
  })
  field.value = typed
  field.dispatchEvent(new Event('input'))
  // The same results as before leave the page untouched, so there is no paint to measure.
  if (!(await changed)) return null
  // A message sent from the last callback before the frame arrives right after it.
  await new Promise((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  return performance.now() - start
}

/** A changed letter and nothing else: what the machine needs for any frame just now. */
async function emptyFrame(): Promise<number> {
  const start = performance.now()
  // The start time is a new text on each call, so the frame always has something to draw.
  document.querySelector('header h1')!.textContent = String(start)
  await new Promise((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  return performance.now() - start
}

async function search(page: Page): Promise<{ keys: number[]; frame: number }> {
  const name = 'duncan ashgrove'
  const frames: number[] = []
  const keys: number[][] = Array.from({ length: name.length }, () => [])
  for (let round = 0; round < 7; round++) {
    // Types d, du, dun and so on up to the whole name of 15 characters.
    for (let length = 1; length <= name.length; length++) {
      const time = await page.evaluate(typeLetter, name.slice(0, length))
      if (time !== null) keys[length - 1]!.push(time)
      frames.push(await page.evaluate(emptyFrame))
    }
  }
  // Letters that never changed the results have no times and are left out, since the median of
  // nothing is undefined and would spoil the maximum.
  return { keys: keys.filter((all) => all.length).map(median), frame: median(frames) }
}

export const run = (): Promise<Figure[]> => withApp({ large: true }, async (page, practice, slowDown) => {
  await logIn(page, practice)
  await page.evaluate(() => void (location.hash = '#Clients'))
  await page.locator('.client').first().waitFor()
  const computer = await search(page)
  // Stays in force from here on, so the computer's figures have to be taken before it.
  await slowDown(phoneRate)
  const phone = await search(page)
  return [
    { name: 'Client search over 5,000, the slowest key on screen', figure: Math.max(...computer.keys), unit: 'ms', limit: 50, beside: 'aim' },
    {
      name: 'The middle key, beside a frame in which nothing is searched',
      figure: median(computer.keys),
      unit: 'ms',
      limit: computer.frame + 50,
      beside: 'frame + 50 =',
    },
    { name: 'The slowest key on a phone', figure: Math.max(...phone.keys), unit: 'ms', limit: 50, beside: 'aim' },
    { name: 'The middle key on a phone, beside a frame', figure: median(phone.keys), unit: 'ms', limit: phone.frame + 50, beside: 'frame + 50 =' },
  ]
})
