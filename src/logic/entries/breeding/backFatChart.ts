import type { Texts } from '@/core/texts'
import { maxBFLine, minBFLine, type BackFatLine } from '@/static/backFat'
import { counted } from '@/static/units'
import type { Drawing, Series } from '@/ui/chart'

/** Every tenth day is as smooth as every day. */
const edge = ({ data }: BackFatLine): Series => ({ colour: '--muted', shows: 'line', points: data.filter(({ x }) => x % 10 === 0) })
const band = [edge(minBFLine), edge(maxBFLine)]

/** Back fat by days in milk, with the band in which it should lie. The thinnest and the fattest cow have to show too. */
export function backFatChart(measured: readonly Series[], texts: Texts): Drawing {
  const depths = measured.flatMap(({ points = [] }) => points.map(({ y }) => y))
  const least = Math.min(10, ...depths)
  const most = Math.max(38, ...depths)
  return {
    kind: 'scatter',
    x: { title: texts.DaysInMilk, min: 0, max: 360, step: 30 },
    y: { title: texts.BackFatMm, min: Math.max(0, 2 * Math.floor(least / 2)), max: 2 * Math.ceil(most / 2), step: 2 },
    series: [...measured, ...band],
    tip: (x, y) => `${counted(x, 'Days', texts)} - ${y} ${texts.MilimetersShorthand}`,
  }
}
