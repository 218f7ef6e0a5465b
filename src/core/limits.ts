import type { Problems } from './editing'
import { format, res } from './texts'
import { TryParseFloat } from './values'

export interface Limits {
  min?: number
  max?: number
}

/** What is wrong with a typed number: text that is none is NaN. An empty field has nothing wrong. */
export function numberProblem(value: unknown, { min = -Infinity, max = Infinity }: Limits): string | null {
  const number = TryParseFloat(value, null)
  if (number === null) return null
  if (Number.isNaN(number)) return res.EnterANumber
  if (number < min) return format(res.AtLeastFORMATO0FORMATC, min)
  return number > max ? format(res.AtMostFORMATO0FORMATC, max) : null
}

/** The same for several fields of a record. */
export function numberProblems<Field extends string>(
  record: Readonly<Record<NoInfer<Field>, unknown>>,
  limits: Readonly<Record<Field, Limits>>,
): Problems {
  const fields = Object.keys(limits) as Field[]
  return Object.fromEntries(fields.flatMap((field) => {
    const problem = numberProblem(record[field], limits[field])
    return problem ? [[field, problem]] : []
  }))
}
