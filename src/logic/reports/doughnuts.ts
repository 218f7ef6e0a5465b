import { format } from '@/core/texts'
import { tally, type ReportChart } from './report'

interface Slice {
  label: string
  colour: string
  count: number
}

export const exactShare = (count: number, total: number): string => `${((100 * count) / (total || 1)).toFixed(2)}%`
const counted = (count: number, total: number): string => `${count} (${Math.round((count * 100) / (total || 1))}%)`

/** "33.33% (2)". */
export const share = (count: number, all: number): string => `${count ? ((100 * count) / all).toFixed(2) : 0}% (${count})`

/** A doughnut whose legend counts: "Fresh Cow - 1 (17%)", unless it is told otherwise. The title may have a place for the total. */
export function doughnut(title: string, slices: readonly Slice[], tell = counted): ReportChart {
  const total = slices.reduce((sum, { count }) => sum + count, 0)
  return {
    title: format(title, total),
    drawing: {
      kind: 'doughnut',
      series: [{ values: slices.map(({ count }) => count), colours: slices.map(({ colour }) => colour) }],
      categories: slices.map(({ label, count }) => `${label} - ${tell(count, total)}`),
    },
  }
}

/** From 0.25 to 5.00 in steps of a quarter. */
const conditionColours = [
  '#f44336', '#e91e63', '#9c27b0', '#673ab7', '#3f51b5', '#2196f3', '#03a9f4', '#00bcd4', '#009688', '#4caf50',
  '#8bc34a', '#cddc39', '#ffeb3b', '#ffc107', '#ff9800', '#ff5722', '#795548', '#9e9e9e', '#607d8b', '#212121',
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
