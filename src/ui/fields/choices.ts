import { optionText, type Choice, type Option } from '@/static/options'

export type ID = string | number

/** What a picker offers: answers stored by their English value, or entries stored by their ID. */
export type Offer<V extends ID> = Option | Choice<V>

export const valueOf = <V extends ID>(offer: Offer<V>): V => ('ID' in offer ? offer.ID : (offer.value as V))

export const labelOf = <V extends ID>(offer: Offer<V>): string => ('ID' in offer ? offer.Name : optionText([offer], offer.value))

/** The entries of a score from one number to another: `scores(2, 4, 0.25)`. */
export function scores(from: number, to: number, step = 1): Choice<number>[] {
  const decimals = String(step).split('.')[1]?.length ?? 0
  return Array.from({ length: Math.round((to - from) / step) + 1 }, (_, index) => {
    const text = (from + index * step).toFixed(decimals)
    return { ID: Number(text), Name: text }
  })
}
