/**
 * Pairs what a record holds now with what it held before, by one test after the other, the likest first. Places don't say
 * which is which: when one is taken out, those after it move up.
 */
export function pairsOf<Now, Before>(
  now: readonly Now[],
  before: readonly Before[],
  ...alike: readonly ((one: Now, other: Before) => boolean)[]
): Map<Now, Before> {
  const pairs = new Map<Now, Before>()
  const free = new Set(before)
  for (const isAlike of alike) {
    for (const one of now) {
      const other = pairs.has(one) ? undefined : [...free].find((candidate) => isAlike(one, candidate))
      if (!other) continue
      pairs.set(one, other)
      free.delete(other)
    }
  }
  return pairs
}
