import type { Colour } from './tableRows'

export interface Share {
  label: string
  /** What the part says: "33.33% (2)". Without room in it, the text stands beside the label. */
  text: string
  /** In per cent. */
  share: number
  colour: Colour
}

/** A bar whose parts make up a whole. */
export interface Shares {
  kind: 'shares'
  title: string
  parts: readonly Share[]
  /** Words above the bar, from its left end to its right. */
  scale?: readonly string[]
}

/** Black or white letters, whichever can be read on a colour such as "#0d5b46". */
export function inkOn(colour: string): '#000000' | '#ffffff' {
  const [red, green, blue] = [1, 3, 5].map((start) => parseInt(colour.slice(start, start + 2), 16)) as [number, number, number]
  return red * 0.299 + green * 0.587 + blue * 0.114 > 140 ? '#000000' : '#ffffff'
}
