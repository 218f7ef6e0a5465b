/**
 * The database's log holds what was saved last, page by page, until it moves into the file. The engine ends at the first
 * byte that is wrong and says nothing of the saves behind it.
 */
export interface Log {
  /** The latest contents of each page, of all transactions that were completed. */
  pages: Map<number, Uint8Array>
  /** Saves lie behind a wrong byte. */
  isDamaged: boolean
}

const headerSize = 32
const frameHeader = 24

type Sum = readonly [number, number]
const isSame = (one: Sum, other: Sum): boolean => one[0] === other[0] && one[1] === other[1]

/**
 * Each page stands in a frame, whose sum goes on from the one before. A frame that doesn't fit is the end of the log, or
 * what a crash has left of the last save, unless the next frame goes on from it: then a byte in it is wrong.
 */
export function readLog(log: Uint8Array<ArrayBuffer>, pageSize: number): Log {
  const result: Log = { pages: new Map(), isDamaged: false }
  const frameSize = frameHeader + pageSize
  if (log.length < headerSize + frameSize) return result
  const view = new DataView(log.buffer, log.byteOffset, log.length)
  const words = new Uint32Array(log.buffer, log.byteOffset, log.length >> 2)
  const sumAt = (at: number): Sum => [view.getUint32(at), view.getUint32(at + 4)]

  const headerSum = add([0, 0], words, 0, 24)
  const isHeaderSound = isSame(headerSum, sumAt(24))
  // Frames from before the log was last begun anew carry other marks.
  const mark = sumAt(isHeaderSound ? 16 : headerSize + 8)
  /** The sums that a frame may lead to: what it says, and what it holds. */
  const sumsOf = (at: number, before: readonly Sum[]): Sum[] => before.map((sum) => add(add(sum, words, at, 8), words, at + frameHeader, pageSize))
  const fits = (at: number, before: readonly Sum[]): boolean =>
    at + frameSize <= log.length && isSame(sumAt(at + 8), mark) && sumsOf(at, before).some((sum) => isSame(sum, sumAt(at + 16)))

  let before: Sum[] = isHeaderSound ? [headerSum] : [sumAt(24), headerSum]
  let isWrong = !isHeaderSound
  let open = new Map<number, Uint8Array>()
  for (let at = headerSize; at + frameSize <= log.length; at += frameSize) {
    const isSound = fits(at, before)
    const after = isSound ? [sumAt(at + 16)] : [sumAt(at + 16), ...sumsOf(at, before)]
    if (!isSound && !fits(at + frameSize, after)) break
    isWrong ||= !isSound
    before = after
    open.set(view.getUint32(at), log.subarray(at + frameHeader, at + frameSize))
    if (view.getUint32(at + 4) === 0) continue
    for (const [number, page] of open) result.pages.set(number, page)
    open = new Map()
    result.isDamaged ||= isWrong
  }
  return result
}

/** The engine's own sum, over words as every phone keeps them: the lowest byte first. */
function add([one, other]: Sum, words: Uint32Array, from: number, length: number): Sum {
  for (let word = from / 4; word < (from + length) / 4; word += 2) {
    one = (one + words[word]! + other) >>> 0
    other = (other + words[word + 1]! + one) >>> 0
  }
  return [one, other]
}
