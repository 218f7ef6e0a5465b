/*
 * Times two things without a browser: mapping the product library from its JSON text, and
 * searching it at each key typed. Both repeat seven times and use medians, so that a single slow
 * run doesn't decide. For the search, the slowest key is reported, not the average.
 */
import { makeLibrary } from '../practice/demo/library'
import { staticData } from '../src/data/libraries/list'
import { mapLibrary, stdProductsJSONUpperMap, stdProductsLookup, stdProductsLookupUpperMap } from '../src/data/libraries/lookups'
import { bestMatches } from '../src/ui/fields/matching'
import { median } from './app'
import type { Figure } from './print'

function timed(work: () => void): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

export async function run(): Promise<Figure[]> {
  const products = JSON.stringify(makeLibrary('en', [], true, new Date()).Billing!.StandardProducts)
  // The list and everything that is derived from it, from the text in the database.
  const mapped = Array.from({ length: 7 }, () => timed(() => {
    mapLibrary(staticData.StandardProducts_Library, products)
    // Reading both maps within the timed work makes anything derived on reading count too. If
    // their sizes differ, the run ends without figures.
    if (stdProductsJSONUpperMap.value.size !== stdProductsLookupUpperMap.value.size) throw new Error('A product is missing')
  }))
  const name = 'amoxicillin 150'
  // Begins with two letters: "am", "amo" and so on up to the full name, 14 texts for 15
  // characters.
  const typed = Array.from({ length: name.length - 1 }, (_, index) => name.slice(0, index + 2))
  const runs = Array.from({ length: 7 }, () => {
    // The first key also prepares a list for the search.
    mapLibrary(staticData.StandardProducts_Library, products)
    const lookup = stdProductsLookup.value
    return typed.map((text) => timed(() => void bestMatches(lookup, text)))
  })
  // Turns the runs around: for each key, the median of its seven times.
  const keys = typed.map((_, key) => median(runs.map((times) => times[key]!)))
  return [
    { name: '20,000 products mapped', figure: median(mapped), unit: 'ms', limit: 300, beside: 'aim' },
    { name: 'Type-ahead over 20,000 products, the slowest key', figure: Math.max(...keys), unit: 'ms', limit: 30, beside: 'aim' },
  ]
}
