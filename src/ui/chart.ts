export interface Point {
  x: number
  y: number
}

export interface Series {
  /** Named in the legend, when there are several. */
  label?: string
  /** A colour or a variable of the theme, "--due". */
  colour?: string
  /** Of a scatter chart, joined by a line. */
  points?: readonly Point[]
  /** Of bars, one for each category. */
  values?: readonly number[]
}

export interface Axis {
  title: string
  min?: number
  max?: number
  step?: number
}
