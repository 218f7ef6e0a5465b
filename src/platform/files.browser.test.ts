/*
 * Takes one folder through its whole life in the browser's real file system, with two stores that
 * share a root.
 */
import { expect, test } from 'vitest'
import { browserFiles } from './files'

test('files are written, continued, listed and removed, each window’s lines whole', async () => {
  const [files, others] = [browserFiles('tested'), browserFiles('tested')]
  await files.remove('')
  expect([await files.read('log'), await files.list('old')]).toEqual([null, []])

  await files.write('old/herd.db', new Blob(['x'.repeat(3_000_000)]))
  // Five characters over three million: the old content has to be cut off first, or its tail would
  // remain.
  await files.write('old/herd.db', 'short')
  // Odd lines go through `files` and even ones through `others`, each with its own worker. Their
  // order isn't asserted, hence the sorting.
  await Promise.all(Array.from({ length: 40 }, (_, line) => (line % 2 ? files : others).append('log', `${line} für\n`)))
  const lines = (await (await files.read('log'))!.text()).split('\n')
  expect(lines.slice(0, -1).map((line) => parseInt(line)).sort((one, other) => one - other)).toEqual(Array.from({ length: 40 }, (_, line) => line))
  expect(await (await files.read('old/herd.db'))!.text()).toBe('short')
  expect(await files.list('old')).toEqual(['herd.db'])

  await files.remove('old')
  expect(await files.list('old')).toEqual([])
  // What can't be written says so.
  await expect(files.write('log/under a file', '')).rejects.toThrow()
})
