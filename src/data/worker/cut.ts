const [quote, backslash, openBrace, closeBrace, openBracket, closeBracket, colon, comma] = [...'"\\{}[]:,'].map((letter) => letter.charCodeAt(0)) as [
  number,
  number,
  number,
  number,
  number,
  number,
  number,
  number,
]
const blanks = [9, 10, 13, 32]

/** The place after the string, object or list that begins here. Bytes beyond ASCII never look like a sign of JSON. */
function afterValue(json: Uint8Array, start: number): number {
  let depth = 0
  for (let place = start; place < json.length; place++) {
    const sign = json[place]
    if (sign === quote) place = endOfString(json, place)
    else if (sign === openBrace || sign === openBracket) depth++
    else if (sign === closeBrace || sign === closeBracket) depth--
    if (!depth) return place + 1
  }
  throw new SyntaxError('A value without an end')
}

/** The place of the second quote. */
function endOfString(json: Uint8Array, start: number): number {
  for (let place = start + 1; place < json.length; place++) {
    const sign = json[place]
    if (sign === quote) return place
    if (sign === backslash) place++
  }
  throw new SyntaxError('A text without an end')
}

function skip(json: Uint8Array, place: number, sign?: number): number {
  while (blanks.includes(json[place]!)) place++
  return json[place] === sign ? skip(json, place + 1) : place
}

/**
 * Cuts the objects out of every list with this name, without parsing them: that would take a tenth of a second for
 * a large herd. In the rest, their places in `pieces` stand for them. Yields every few milliseconds.
 */
export function* cutOut(json: Uint8Array, name: string): Generator<void, { rest: string; pieces: Uint8Array[] }> {
  const decoder = new TextDecoder()
  const pieces: Uint8Array[] = []
  const rest: string[] = []
  let done = 0
  for (let place = 0; place < json.length; place++) {
    if (json[place] !== quote) continue
    const end = afterValue(json, place)
    const list = skip(json, end, colon)
    const isList = json[list] === openBracket && list > skip(json, end) && decoder.decode(json.subarray(place + 1, end - 1)) === name
    place = end - 1
    if (!isList) continue
    const first = pieces.length
    rest.push(decoder.decode(json.subarray(done, list + 1)))
    for (done = skip(json, list + 1); json[done] === openBrace;) {
      const after = afterValue(json, done)
      pieces.push(json.subarray(done, after))
      done = skip(json, after, comma)
      if (pieces.length % 500 === 0) yield
    }
    rest.push(pieces.slice(first).map((_, index) => first + index).join())
    place = done - 1
  }
  return { rest: rest.join('') + decoder.decode(json.subarray(done)), pieces }
}

/** The pieces of an answer as one. */
export function join(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0))
  let place = 0
  for (const piece of pieces) {
    whole.set(piece, place)
    place += piece.length
  }
  return whole
}

/** The values of a list one after the other, not yet parsed. Without a byte, the practice has sent none. */
export function* itemsOf(list: Uint8Array): Generator<Uint8Array> {
  if (!list.length) return
  for (let place = skip(list, skip(list, 0) + 1); list[place] !== closeBracket;) {
    const after = afterValue(list, place)
    yield list.subarray(place, after)
    place = skip(list, after, comma)
  }
}

/**
 * Parses an answer but for the lists and objects with these names, wherever they stand: they stay bytes, which the screen
 * can hand on without reading them. Gives them also by themselves, and null for what is no JSON.
 */
export function takeApart(json: Uint8Array, names: readonly string[]): [answer: unknown, parts: ArrayBuffer[]] {
  const decoder = new TextDecoder()
  const parts: ArrayBuffer[] = []
  const rest: string[] = []
  let done = 0
  try {
    for (let place = json.indexOf(quote); place >= 0; place = json.indexOf(quote, place)) {
      const end = afterValue(json, place)
      const value = skip(json, end, colon)
      const isPart = [openBrace, openBracket].includes(json[value]!) && names.includes(decoder.decode(json.subarray(place + 1, end - 1)))
      place = end
      if (!isPart) continue
      rest.push(decoder.decode(json.subarray(done, value)), `[${parts.length}]`)
      place = done = afterValue(json, value)
      parts.push(json.slice(value, done).buffer as ArrayBuffer)
    }
    rest.push(decoder.decode(json.subarray(done)))
    return [JSON.parse(rest.join(''), (name, value: unknown) => (names.includes(name) && Array.isArray(value) ? parts[value[0] as number] : value)), parts]
  } catch {
    return [null, []]
  }
}
