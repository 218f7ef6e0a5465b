/*
 * Lets a later visit overtake one still waiting for its data, and checks that address, header and
 * page all stay with the later one.
 */
import { expect, test } from 'vitest'
import { addRoute, appRouting, current } from './routing'
import { header } from './screen'

test.each(['shows', 'leads elsewhere'])('a slow screen that %s changes nothing once the user has gone on', async (end) => {
  const done: string[] = []
  let go = () => {}
  const data = new Promise<void>((resolve) => (go = resolve))
  addRoute('#Slow', {
    open: true,
    title: () => 'Slow',
    async enter(_, { redirect }) {
      await data
      if (end === 'leads elsewhere') return redirect('#Other')
      return () => void done.push('slow')
    },
  })
  addRoute('#Quick', { open: true, title: () => 'Quick', enter: () => () => void done.push('quick') })
  addRoute('#Other', { open: true, title: () => 'Other' })

  const slow = appRouting.run('#Slow')
  await appRouting.run('#Quick')
  // By now #Quick has taken a later visit number. The slow entry, once released, finds its own out
  // of date: redirect does nothing, and the function it returns isn't run.
  go()
  await slow
  expect([current.value.hash, location.hash, header.title, done]).toEqual(['#Quick', '#Quick', 'Quick', ['quick']])
})
