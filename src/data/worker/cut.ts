const [quote, backslash, openBrace, closeBrace, openBracket, closeBracket, colon, comma] = [...'"\\{}[]:,'].map((letter) => letter.charCodeAt(0)) as [number, number, number, number, number, number, number, number]
const blanks = [9, 10, 13, 32]

/** The place after the string, object or list that begins here. Bytes beyond ASCII never look like a sign of JSON. */
function afterValue(json: Uint8Array, start: number): number {
  let depth = 0
  let inString = false
  for (let place = start; place < json.length; place++) {
    const sign = json[place]
    if (inString) {
      if (sign === backslash) place++
      else if (sign === quote) inString = false
    } else if (sign === quote) inString = true
    else if (sign === openBrace || sign === openBracket) depth++
    else if (sign === closeBrace || sign === closeBracket) depth--
    if (!inString && !depth) return place + 1
  }
  throw new SyntaxError('A value without an end')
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
    for (done = skip(json, list + 1); json[done] === openBrace; ) {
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
