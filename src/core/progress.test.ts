/*
 * Runs a save and a blocking piece of work at once, each ended by hand, to see which of them the
 * shared progress shows.
 */
import { expect, test } from 'vitest'
import { during, progress, whileSaving } from './progress'

test('work that must not be started twice takes the taps, also while something is being saved', async () => {
  const seen = () => [progress.text.value, progress.blocked.value]
  let saved = () => {}
  const saving = whileSaving('Saving', new Promise<void>((done) => (saved = done)))
  expect(seen()).toEqual(['Saving', false])
  let completed = () => {}
  const completing = during('Completing', () => new Promise<void>((done) => (completed = done)))
  expect(seen()).toEqual(['Completing', true])
  // The save ends first and must not take down the text or the block of the other.
  saved()
  await saving
  expect(seen()).toEqual(['Completing', true])
  completed()
  await completing
  expect(seen()).toEqual([null, false])
})
