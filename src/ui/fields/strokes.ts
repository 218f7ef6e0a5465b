/** A line drawn without lifting the finger: x and y in turn, whole numbers on a sheet 1000 wide. */
export type Stroke = readonly number[]

const head = 'image/x-strokes;base64url'
const digits = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'

/** Five bits a letter, the sixth says that more follow; the sign is the lowest bit. */
function pack(number: number): string {
  let rest = number < 0 ? -number * 2 + 1 : number * 2
  let text = ''
  while (rest > 31) {
    text += digits[32 + (rest % 32)]
    rest = Math.floor(rest / 32)
  }
  return text + digits[rest]
}

function unpack(text: string): number[] {
  const numbers: number[] = []
  let number = 0
  let weight = 1
  for (const letter of text) {
    const digit = digits.indexOf(letter)
    number += (digit % 32) * weight
    weight *= 32
    if (digit > 31) continue
    numbers.push(number % 2 ? -(number - 1) / 2 : number / 2)
    number = 0
    weight = 1
  }
  return numbers
}

/** The stored text of a signature: its kind and its strokes, joined by ","; empty without strokes. */
export function strokesToText(strokes: readonly Stroke[]): string {
  if (!strokes.length) return ''
  // Each point is the step from the one before: mostly one letter a number.
  const lines = strokes.map((stroke) => stroke.map((number, index) => pack(number - (stroke[index - 2] ?? 0))).join(''))
  return `${head},${lines.join('.')}`
}

/** Null for a text that holds no strokes of ours, such as a picture. */
export function textToStrokes(text: string): Stroke[] | null {
  const [kind, lines] = text.replace(/^data:/, '').split(',')
  if (kind !== head || !lines || !/^[\w.-]+$/.test(lines)) return null
  return lines.split('.').map((line) => {
    const numbers = unpack(line)
    numbers.forEach((step, index) => (numbers[index] = step + (numbers[index - 2] ?? 0)))
    return numbers
  })
}
