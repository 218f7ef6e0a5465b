/*
 * Checks the byte-level cutting of JSON against plain parsing: what was cut out must parse to the
 * values that went in, and the rest must hold a number or buffer in each one's place.
 */
import { expect, it } from 'vitest'
import { cutOut, itemsOf, takeApart } from './cut'

const bytes = (text: string) => new TextEncoder().encode(text)
/** All in one go. */
function cut(json: string) {
  const slices = cutOut(bytes(json), 'Animals')
  // Steps by hand, since `for...of` would drop the generator's return value.
  for (;;) {
    const { done, value } = slices.next()
    if (done) return value
  }
}
const parse = (piece: Uint8Array): unknown => JSON.parse(new TextDecoder().decode(piece))

it.each([undefined, 1])('cuts the objects out of the lists and leaves places for them (indent %s)', (indent) => {
  // Quotes and brackets within texts must not count, and the inner `Animals` leaves with the
  // object around it.
  const animals = [{ note: 'é "]}" \\' }, { list: [{ Animals: [{ deep: '\\"' }] }], text: '","Animals":[' }, {}]
  const data = {
    Animals: 3,
    entries: [{ Animals: animals.slice(0, 2), Groups: ['{"Animals":[{}]}'] }, { Animals: [] }, { Animals: animals.slice(2) }],
    end: 'é',
  }
  const { rest, pieces } = cut(JSON.stringify(data, null, indent))
  expect(pieces.map(parse)).toEqual(animals)
  // The numbers run on across lists: 0 and 1, none, then 2.
  expect(JSON.parse(rest)).toEqual({ ...data, entries: [{ Animals: [0, 1], Groups: data.entries[0]!.Groups }, { Animals: [] }, { Animals: [2] }] })
})

it('refuses a text that was cut off', () => {
  const whole = '{"Animals":[{"a":"b"}]}'
  // After 16 and 20 bytes the object is still open, after 19 the text "b".
  for (const length of [16, 19, 20]) expect(() => cut(whole.slice(0, length))).toThrow(SyntaxError)
})

it.each([undefined, 1])('leaves the large parts of an answer as they came (indent %s)', (indent) => {
  const clients = [{ Name: 'é ]"', Clients: [1] }, {}, []]
  const answer = {
    practice: 1,
    text: '"Clients":[',
    payload: { MyClients: { Clients: clients, DeletedClients: ['a'] }, MyAnimals: null, Alerts: { Clients: 3 } },
  }
  const [rest, parts] = takeApart(bytes(JSON.stringify(answer, null, indent)), ['Clients', 'MyAnimals', 'Alerts'])
  // `null` stays, being neither list nor object; `Alerts` goes whole, its own `Clients` included.
  expect(rest).toEqual({ ...answer, payload: { MyClients: { Clients: parts[0], DeletedClients: ['a'] }, MyAnimals: null, Alerts: parts[1] } })
  expect([...itemsOf(new Uint8Array(parts[0]!))].map(parse)).toEqual(clients)
  expect([...itemsOf(bytes(' [ ] '))]).toEqual([])
})

it.each(['<h1>Welcome</h1>', '{"Clients":[{"a":', ''])('takes nothing from "%s"', (text) => {
  expect(takeApart(bytes(text), ['Clients'])).toEqual([null, []])
})
