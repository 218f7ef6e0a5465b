import { format } from '@/core/texts'
import { withItsComma } from '@/static/figures'
import { legendOf, tally, type ReportChart } from './report'

interface Slice {
  label: string
  colour: string
  count: number
}

export const exactShare = (count: number, total: number): string => withItsComma(`${((100 * count) / (total || 1)).toFixed(2)}%`)
const sumOf = (counts: readonly number[]): number => counts.reduce((sum, count) => sum + count, 0)

/** In whole per cent, which make up a whole: what rounding leaves goes to the largest fractions. */
export function percentages(counts: readonly number[], whole = 100): number[] {
  const total = sumOf(counts)
  const exact = counts.map((count) => (total ? (count * whole) / total : 0))
  const found = exact.map(Math.floor)
  const nearest = [...exact.keys()].sort((one, other) => (exact[other]! % 1) - (exact[one]! % 1) || counts[other]! - counts[one]!)
  for (const place of nearest.slice(0, total ? whole - sumOf(found) : 0)) found[place]!++
  return found
}

const counted = (count: number, percent: number): string => `${count} (${percent}%)`

/** "33.33% (2)". */
export const share = (count: number, all: number): string => withItsComma(`${count ? ((100 * count) / all).toFixed(2) : 0}% (${count})`)

type Tell = (count: number, total: number) => string

/** A doughnut whose legend counts: "Fresh Cow - 1 (17%)", unless it is told otherwise. The title may have a place for the total. */
export function doughnut(title: string, slices: readonly Slice[], tell?: Tell, percents = percentages(slices.map(({ count }) => count))): ReportChart {
  const total = sumOf(slices.map(({ count }) => count))
  return {
    title: withItsComma(format(title, total)),
    drawing: {
      kind: 'doughnut',
      series: [{ values: slices.map(({ count }) => count), colours: slices.map(({ colour }) => colour) }],
      categories: slices.map(({ label, count }, place) => `${withItsComma(label)} - ${tell?.(count, total) ?? counted(count, percents[place]!)}`),
    },
  }
}

/** The parts of each group stand under its total, which they make up. One without a title needs none. */
export function groupedDoughnut(title: string, groups: readonly { title: string; slices: readonly Slice[] }[]): ReportChart {
  const counts = groups.map(({ slices }) => slices.map(({ count }) => count))
  const totals = counts.map(sumOf)
  const shares = percentages(totals)
  const chart = doughnut(title, groups.flatMap(({ slices }) => slices), undefined, counts.flatMap((own, place) => percentages(own, shares[place])))
  const parts = legendOf(chart)
  let next = 0
  const legend = groups.flatMap((
    { title: name, slices },
    place,
  ) => [...(name ? [{ text: `${name} - ${counted(totals[place]!, shares[place]!)}` }] : []), ...parts.slice(next, next += slices.length)])
  return { ...chart, legend }
}

/** From 0.25 to 5.00 in steps of a quarter. */
const conditionColours = [
  '#f44336',
  '#e91e63',
  '#9c27b0',
  '#673ab7',
  '#3f51b5',
  '#2196f3',
  '#03a9f4',
  '#00bcd4',
  '#009688',
  '#4caf50',
  '#8bc34a',
  '#cddc39',
  '#ffeb3b',
  '#ffc107',
  '#ff9800',
  '#ff5722',
  '#795548',
  '#9e9e9e',
  '#607d8b',
  '#212121',
]

/** Of a score as it is stored, "2.50". */
export const getBCSColor = (score: string): string | undefined => (/^\d\.\d\d$/.test(score) ? conditionColours[Number(score) * 4 - 1] : undefined)

/** As it is stored here; other texts stay as they came. */
const asScore = (text: string): string => (Number(text) ? Number(text).toFixed(2) : text)

/** How many animals have each body condition score, and how many have none if that has a name. */
export function conditionDoughnut(title: string, scored: readonly { BCS?: string | null }[], unscored = '', tell?: Tell): ReportChart {
  const counts = tally(scored.flatMap(({ BCS }) => (BCS ? asScore(BCS) : unscored || [])))
  return doughnut(title, [...counts.keys()].sort().map((score) => ({ label: score, colour: getBCSColor(score) ?? '#bdbdbd', count: counts.get(score)! })), tell)
}
