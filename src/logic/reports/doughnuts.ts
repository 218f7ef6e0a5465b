import { format } from '@/core/texts'
import { withItsComma } from '@/static/figures'
import { legendOf, tally, type ReportChart } from './report'

interface Slice {
  label: string
  colour: string
  count: number
}

export const exactShare = (count: number, total: number): string => withItsComma(`${((100 * count) / (total || 1)).toFixed(2)}%`)
const counted = (count: number, total: number): string => `${count} (${Math.round((count * 100) / (total || 1))}%)`

/** "33.33% (2)". */
export const share = (count: number, all: number): string => withItsComma(`${count ? ((100 * count) / all).toFixed(2) : 0}% (${count})`)

/** A doughnut whose legend counts: "Fresh Cow - 1 (17%)", unless it is told otherwise. The title may have a place for the total. */
export function doughnut(title: string, slices: readonly Slice[], tell = counted): ReportChart {
  const total = slices.reduce((sum, { count }) => sum + count, 0)
  return {
    title: withItsComma(format(title, total)),
    drawing: {
      kind: 'doughnut',
      series: [{ values: slices.map(({ count }) => count), colours: slices.map(({ colour }) => colour) }],
      categories: slices.map(({ label, count }) => `${withItsComma(label)} - ${tell(count, total)}`),
    },
  }
}

/** The parts of each group stand under its total. One without a title needs none. */
export function groupedDoughnut(title: string, groups: readonly { title: string; slices: readonly Slice[] }[]): ReportChart {
  const chart = doughnut(title, groups.flatMap(({ slices }) => slices))
  const sum = (slices: readonly Slice[]): number => slices.reduce((total, { count }) => total + count, 0)
  const total = sum(groups.flatMap(({ slices }) => slices))
  const parts = legendOf(chart)
  let next = 0
  const legend = groups.flatMap((
    { title: name, slices },
  ) => [...(name ? [{ text: `${name} - ${counted(sum(slices), total)}` }] : []), ...parts.slice(next, next += slices.length)])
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
export function conditionDoughnut(title: string, scored: readonly { BCS?: string | null }[], unscored = '', tell = counted): ReportChart {
  const counts = tally(scored.flatMap(({ BCS }) => (BCS ? asScore(BCS) : unscored || [])))
  return doughnut(title, [...counts.keys()].sort().map((score) => ({ label: score, colour: getBCSColor(score) ?? '#bdbdbd', count: counts.get(score)! })), tell)
}
