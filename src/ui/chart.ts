import type { ChartConfiguration, ScaleOptionsByType } from 'chart.js'
import { hasComma, withItsComma } from '@/static/figures'

export interface Point {
  x: number
  y: number
  /** The records that lie there: the more, the larger the spot. */
  of?: readonly object[]
}

export interface Series {
  /** Named in the legend, when there are several. One without a label isn't. */
  label?: string
  /** A colour or a variable of the theme, "--due". */
  colour?: string
  /** Of a scatter chart, joined by a line. */
  points?: readonly Point[]
  /** Only one of the two. */
  shows?: 'line' | 'points'
  /** Of bars, one for each category. */
  values?: readonly number[]
  /** One for each bar, or for each part of a doughnut. */
  colours?: readonly string[]
}

export interface Axis {
  /** Empty where the chart's own title says it. */
  title: string
  min?: number
  max?: number
  step?: number
  /** In place of numbers, the first one at 1. */
  words?: readonly string[]
}

/** What there is to tell of one record that lies in a chart, or of its average line. */
export interface Story {
  title: string
  headings: readonly string[]
  lines: readonly (readonly string[])[]
  /** Its own line in the chart, while the story shows. */
  path?: readonly Point[]
  /** Of this line, where the record has one. */
  colour?: string
}

/** What a chart shows, on the screen and in a document. */
export interface Drawing {
  kind: 'scatter' | 'bar' | 'doughnut'
  series: readonly Series[]
  /** Of bars, or of the parts of a doughnut, whose values are those of the first series. */
  categories?: readonly string[]
  /** Side by side unless they stand on each other, or lie: long categories have room beside lying ones. */
  bars?: 'stacked' | 'lying'
  x?: Axis
  y?: Axis
  /** False where the page names the parts itself. */
  legend?: boolean
  /** What a tapped point says. */
  tip?: (x: number | string, y: number, series: Series) => string
  /** Where a tip is too short: it stands below the chart until the next tap. */
  story?: (point: Point, series: Series) => readonly Story[]
}

export const isEmptyDrawing = ({ series }: Drawing): boolean => series.every(({ points, values }) => !points?.length && !values?.some(Boolean))

const usual = ['--brand', '--due', '--waiting', '--good', '--muted', '#337ab7', '#8e5ea2', '#c8578a', '#3aa6a0', '#9b7653'] as const

/** The colour of a series that has none of its own, for a table that names it again. */
export const seriesColour = (index: number): (typeof usual)[number] => usual[index % usual.length]!

type Themed = (colour: string) => string

/** The colours as an element has them: the page's root always has those for white paper. */
export const coloursOf =
  (element: Element): Themed => (colour) => (colour.startsWith('--') ? getComputedStyle(element).getPropertyValue(colour).trim() : colour)

interface Drawn {
  chart: { width: number }
}

/** Without room side by side they stand upright: a phone leaves none out. */
const isNarrow = ({ chart }: Drawn, words: readonly string[]): boolean => chart.width / words.length < 90

/** They stand at whole numbers, between the ends of the axis. */
const wordTicks = (words: readonly string[]) => ({
  stepSize: 1,
  autoSkip: false,
  minRotation: (scale: Drawn) => (isNarrow(scale, words) ? 90 : 0),
  maxRotation: 90,
  callback(this: Drawn, value: number | string) {
    const word = words[Number(value) - 1] ?? ''
    return isNarrow(this, words) ? word : word.split(' ')
  },
})

const axis = (themed: Themed, { title, min, max, step, words }: Axis, hasGrid: boolean) =>
  ({
    min: min ?? (words && 0.5),
    max: max ?? (words && words.length + 0.5),
    title: { display: !!title, text: title, color: themed('--muted'), font: { size: 15 } },
    ticks: {
      stepSize: step,
      color: themed('--muted'),
      font: { size: 14 },
      // Otherwise a quarter would show as 0.3, and to some readers "1,000" is 1.
      format: { minimumFractionDigits: 0, maximumFractionDigits: 2, useGrouping: false },
      ...(words && wordTicks(words)),
    },
    ...(words && { afterBuildTicks: (scale: { ticks: { value: number }[] }) => void (scale.ticks = words.map((_, index) => ({ value: index + 1 }))) }),
    grid: { display: hasGrid, color: themed('--line') },
    border: { color: themed('--line') },
  }) as unknown as ScaleOptionsByType<'linear'>

/** No larger than a fingertip, or forty cows of one day would cover the others. */
const radiusOf = ({ of }: Point): number => Math.min(16, 5 * Math.sqrt(of?.length || 1))

/** A spot on the edge shows whole. */
const spill = 16

/** Where a record lies in a chart. */
export function pointOf({ series }: Pick<Drawing, 'series'>, record: object): { point: Point; series: Series } | null {
  for (const one of series) {
    const point = one.points?.find(({ of }) => of?.includes(record))
    if (point) return { point: { ...point, of: [record] }, series: one }
  }
  return null
}

/** Where several records share a spot, each lets those below it show: a herd has hundreds on a few days. */
const spotColour = (points: readonly Point[], ink: string): string => (points.some(({ of }) => of && of.length > 1) ? `${ink}a6` : ink)

function datasetOf(kind: Drawing['kind'], { label = '', colour, points, values, colours, shows }: Series, index: number, themed: Themed): object {
  const ink = themed(colour ?? seriesColour(index))
  const fill = colours?.map(themed)
  if (kind === 'doughnut')
    return { label, data: [...(values ?? [])], borderColor: themed('--card'), backgroundColor: fill ?? usual.map(themed), borderWidth: 2 }
  if (kind === 'bar') return { label, data: [...(values ?? [])], backgroundColor: fill ?? ink, borderWidth: 0 }
  const hasSpots = !!points?.some(({ of }) => of)
  return {
    label,
    data: [...(points ?? [])],
    borderColor: ink,
    backgroundColor: spotColour(points ?? [], ink),
    borderWidth: 2,
    showLine: shows !== 'points',
    pointRadius: shows === 'line' ? 0 : hasSpots ? points!.map(radiusOf) : 3,
    pointBorderWidth: 1,
    pointHitRadius: 16,
    clip: spill,
    // The last one lies on top.
    order: -index,
  }
}

/** The chart as its library takes it. */
export function configure({ kind, series, categories, bars, x, y, legend = true, tip }: Drawing, themed: Themed): ChartConfiguration {
  const datasets = series.map((one, index) => datasetOf(kind, one, index, themed))
  const isLying = bars === 'lying'
  const stacked = bars === 'stacked'
  return {
    type: kind,
    data: { labels: categories && [...categories], datasets },
    options: {
      animation: false,
      locale: hasComma() ? 'fr' : 'en',
      responsive: true,
      maintainAspectRatio: false,
      ...(isLying && { indexAxis: 'y' }),
      ...(kind !== 'doughnut'
        && {
          scales: {
            x: { ...axis(themed, x ?? { title: '' }, isLying), stacked },
            ...((y ?? isLying) && { y: { ...axis(themed, y ?? { title: '' }, !isLying), stacked } }),
          },
        }),
      plugins: {
        legend: {
          display: legend && (kind === 'doughnut' || (series.length > 1 && series.some(({ label }) => label))),
          reverse: kind === 'scatter',
          labels: { filter: ({ text }) => !!text, color: themed('--ink'), font: { size: 15 }, boxWidth: 14, boxHeight: 14 },
        },
        tooltip: {
          displayColors: false,
          ...(tip
            && {
              callbacks: {
                title: () => '',
                label: (item) =>
                  withItsComma(tip(kind === 'scatter' ? item.parsed.x! : item.label, isLying ? item.parsed.x! : item.parsed.y!, series[item.datasetIndex]!)),
              },
            }),
        },
      },
    },
  } as ChartConfiguration
}

/** Dots for a point of paper: letters of 14 dots are 10 points high. */
const density = 1.4

/** A chart for a box on white paper, in points, as a data address; null without values. A JPEG: a PNG costs a document ten times as long. */
export async function chartPicture(drawing: Drawing, box = { width: 555, height: 240 }): Promise<string | null> {
  if (isEmptyDrawing(drawing)) return null
  const { Chart } = await import('./charts')
  const canvas = Object.assign(document.createElement('canvas'), { width: box.width * density, height: box.height * density })
  const { options, ...drawn } = configure(drawing, coloursOf(document.documentElement))
  const chart = new Chart(canvas, { ...drawn, options: { ...options, responsive: false, devicePixelRatio: 2 } })
  // A JPEG has no transparent parts: they would be black.
  const pen = canvas.getContext('2d')!
  pen.globalCompositeOperation = 'destination-over'
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  const picture = canvas.toDataURL('image/jpeg', 0.92)
  chart.destroy()
  return picture
}
