/*
 * Runs `Patience` on fake timers against a streamed answer, to show that its limit holds for each
 * gap between pieces and not for the whole answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Patience } from './patience'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** An answer whose pieces come with these waits between them. */
function slowAnswer(signal: AbortSignal, waits: number[]): Response {
  const body = new ReadableStream<Uint8Array>({
    // Without this, an abort would leave the pending read waiting instead of rejecting it with the
    // signal's reason.
    start: (control) => signal.addEventListener('abort', () => control.error(signal.reason)),
    async pull(control) {
      const wait = waits.shift()
      if (wait === undefined) return control.close()
      await new Promise((resolve) => setTimeout(resolve, wait))
      // The wait outlasts an abort, and a stream that has failed throws on `enqueue`.
      if (!signal.aborted) control.enqueue(new TextEncoder().encode('x'))
    },
  })
  return new Response(body)
}

// With a limit of 60, gaps of 50 pass though they add up to 5000; the gap of 70 is cut off at 160.
test.each([
  ['a slow line, however long it takes', Array.from({ length: 100 }, () => 50), 'xxxx'.repeat(25)],
  ['a line that goes dead', [50, 50, 70], 'TimeoutError'],
])('%s', async (_line, waits, expected) => {
  const patience = new Patience(60)
  patience.renew()
  const reading = patience.read(slowAnswer(patience.signal, [...waits])).then((pieces) => new Blob(pieces).text()).catch((failure: Error) => failure.name)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await reading).toBe(expected)
})
