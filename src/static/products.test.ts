/*
 * Feeds loadCatalogues made-up answers through a stubbed fetch and checks that a faulty list is
 * refused with its reason. Each refusal empties the cache, so the next case fetches anew. The
 * successful load has to come last, because its result stays in the module and later calls would
 * no longer reach the stub.
 */
import { readFileSync } from 'node:fs'
import { afterAll, expect, it, vi } from 'vitest'
import { loadCatalogues } from './products'

const shipped = readFileSync('public/scripts/catalogues.json', 'utf8')
const answer = vi.fn<() => Promise<Response>>()
vi.stubGlobal('fetch', answer)
afterAll(() => vi.unstubAllGlobals())

const one = { data: '00000000-0000-4000-8000-000000000001', value: 'Blood sample' }
const two = { data: '00000000-0000-4000-8000-000000000002', value: 'Milk sample' }

it.each([
  ['an empty list', [], 'empty'],
  ['an ID that is not random', [{ ...one, data: '1' }], 'entry 1: "1"'],
  ['an ID twice', [one, { ...two, data: one.data }], 'entry 2: the ID'],
  ['an ID out of its place', [two, one], 'entry 2: the ID'],
  ['a name twice', [one, { ...two, value: 'BLOOD SAMPLE' }], 'two called "BLOOD SAMPLE"'],
  ['no name', [{ ...one, value: ' ' }], 'no name'],
])('refuses %s', async (_fault, treat_ProceduresJSON, reason) => {
  // The products are valid, so only the procedures can cause the refusal.
  answer.mockResolvedValueOnce(Response.json({ treat_ProductsJSON: [one, two], treat_ProceduresJSON }))
  await expect(loadCatalogues()).rejects.toThrow(reason)
})

it('loads the shipped catalogues once, also after a failure', async () => {
  // The reset drops the calls counted in the cases above. Two remain: the failure, and one load
  // that both later calls share.
  answer.mockReset().mockRejectedValueOnce(new TypeError('offline'))
  await expect(loadCatalogues()).rejects.toThrow('offline')
  answer.mockResolvedValueOnce(new Response(shipped))
  expect(await loadCatalogues()).toBe(await loadCatalogues())
  expect(answer).toHaveBeenCalledTimes(2)
})
