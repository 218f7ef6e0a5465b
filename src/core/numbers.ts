import { withItsPoint } from './units'
import { TryParseFloat } from './values'

/** Digits divided into thousands by whatever sign, with or without a fraction: "1,250", "1 250 000", "1.250,5". */
const thousands = /^([+-]?[1-9]\d{0,2}([.,\s'’])\d{3}(?:\2\d{3})*)((?!\2)[.,]\d+)?$/

/**
 * What a typed text can mean: one number, or none. "1,250" can mean two where the language on screen writes fractions otherwise:
 * many phones offer one sign alone, so nobody knows whether it divides thousands.
 */
export function numbersIn(typed: string, isWhole = false): number[] {
  const text = typed.trim()
  const [, digits, sign, rest = ''] = thousands.exec(text) ?? []
  const divided = digits ? Number(digits.replace(/[^\d+-]/g, '') + rest.replace(',', '.')) : null
  const plain = TryParseFloat(text.replace(',', '.'), null)
  if (isWhole) return [divided ?? plain].filter((number) => number !== null).filter(Number.isInteger)
  const isFraction = plain !== null && sign === withItsPoint('.')
  return isFraction ? [plain] : [divided, plain].filter((number) => number !== null)
}
