/*
 * Measures how quickly the calendar turns to another month, both until the new title is painted
 * and until the last of its content is. The same two months are turned back and forth eight times
 * where tasks are planned, and again nine months later where there are none. The empty months set
 * the limit for the full ones, so the result depends less on the speed of the computer.
 */
import { screens } from '../test/browser'
import { logIn, median, withApp } from './app'
import type { Figure } from './print'

/**
 * Both are milliseconds from the tap.
 */
interface Turn {
  /** Until the other month stands there. */
  answered: number
  /** Until its tasks do, too. */
  drawn: number
}

/** Turns the calendar to another month. */
async function turn(button: string): Promise<Turn> {
  const painted = () => new Promise<number>((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now())
    port2.postMessage(null)
  }))
  const calendar = document.querySelector('section.calendar')!
  const title = calendar.querySelector('h2')!
  const before = title.textContent
  let answered = 0
  let drawn = 0
  const start = performance.now()
  // Called for each batch of changes in the calendar, the first of which with a new title gives
  // the answer time.
  const observer = new MutationObserver(async () => {
    const isFirst = !answered && title.textContent !== before
    // Set before the wait for the frame, so that a batch arriving in between is not taken for the
    // first one, too.
    if (isFirst) answered = Infinity
    // Each batch overwrites this, which leaves the paint after the last change.
    drawn = await painted()
    if (isFirst) answered = drawn
  })
  observer.observe(calendar, { childList: true, subtree: true, characterData: true })
  calendar.querySelector<HTMLElement>(`[aria-label="${button}"]`)!.click()
  // Nobody announces the last task, so changes are collected for a fixed time. Later ones would
  // not count.
  await new Promise((resolve) => setTimeout(resolve, 1500))
  observer.disconnect()
  return { answered: answered - start, drawn: drawn - start }
}

export async function run(): Promise<Figure[]> {
  return withApp({ large: true, screen: screens.tablet }, async (page, practice) => {
    await logIn(page, practice)
    await page.locator('section.calendar h2').waitFor()
    await page.waitForTimeout(3000)
    const turns = async (...buttons: string[]): Promise<Turn[]> => {
      const all: Turn[] = []
      for (const button of buttons) all.push(await page.evaluate(turn, button))
      return all
    }
    // Earlier comes first, then Later, so eight taps end on the month where they began.
    const thereAndBack = Array.from({ length: 8 }, (_, index) => (index % 2 ? 'Later' : 'Earlier'))
    const full = await turns(...thereAndBack)
    // Nothing is planned so far ahead.
    await turns(...Array.from({ length: 9 }, () => 'Later'))
    const empty = await turns(...thereAndBack)
    const drawn = (all: Turn[]): number => median(all.map((one) => one.drawn))
    return [
      { name: 'Another month after the tap, over 1,600 tasks', figure: median(full.map(({ answered }) => answered)), unit: 'ms', limit: 100, beside: 'aim' },
      { name: 'The same with its tasks', figure: drawn(full), unit: 'ms', limit: 3 * drawn(empty), beside: 'three empty months =' },
    ]
  })
}
