/*
 * Records the addresses that get registered and checks, for both values of the edition flag, that
 * none comes twice, ignoring case and a closing slash.
 */
import { expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { addRoutes } from './routes'

const added = vi.hoisted((): string[] => [])
vi.mock('@/core/routing', async (original) => ({
  ...(await original<object>()),
  addRoute: (hash: string) => void added.push(hash.toLowerCase().replace(/\/$/, '')),
}))

test('no screen takes the address of another one', () => {
  usePlatform(scriptedPlatform({ debug: true }))
  // What the imports registered by themselves. Both rounds start from this copy, or the second
  // would count the first round's addresses as duplicates.
  const ofForms = [...added]
  for (const isBrisvo of [true, false]) {
    added.splice(0, Infinity, ...ofForms)
    session.isBrisvo = isBrisvo
    addRoutes()
    expect(added.filter((hash, place) => added.indexOf(hash) < place)).toEqual([])
  }
})
