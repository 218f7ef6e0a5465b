import type { ChartConfiguration, ScaleOptionsByType } from 'chart.js'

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
  /** One for each bar, or for each part of a doughnut. */
  colours?: readonly string[]
}

export interface Axis {
  /** Empty where the chart's own title says it. */
  title: string
  min?: number
  max?: number
  step?: number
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
  tip?: (x: number | string, y: number) => string
}

export const isEmptyDrawing = ({ series }: Drawing): boolean => series.every(({ points, values }) => !points?.length && !values?.some(Boolean))

const usual = ['--brand', '--due', '--waiting', '--good', '--muted', '#337ab7', '#8e5ea2', '#c8578a', '#3aa6a0', '#9b7653'] as const

/** The colour of a series that has none of its own, for a table that names it again. */
export const seriesColour = (index: number): (typeof usual)[number] => usual[index % usual.length]!

type Themed = (colour: string) => string

/** The colours as an element has them: the page's root always has those for white paper. */
export const coloursOf = (element: Element): Themed => (colour) => (colour.startsWith('--') ? getComputedStyle(element).getPropertyValue(colour).trim() : colour)

const axis = (themed: Themed, { title, min, max, step }: Axis, hasGrid: boolean) => ({
  min, max,
  title: { display: !!title, text: title, color: themed('--muted'), font: { size: 15 } },
  ticks: { stepSize: step, color: themed('--muted'), font: { size: 14 } },
  grid: { display: hasGrid, color: themed('--line') },
  border: { color: themed('--line') },
}) as unknown as ScaleOptionsByType<'linear'>

/** The chart as its library takes it. */
export function configure({ kind, series, categories, bars, x, y, legend = true, tip }: Drawing, themed: Themed): ChartConfiguration {
  const datasets = series.map(({ label, colour, points, values, colours }, index) => {
    const ink = themed(colour ?? seriesColour(index))
    const fill = colours?.map(themed) ?? (kind === 'doughnut' ? usual.map(themed) : ink)
    return { label, data: [...(points ?? values ?? [])], borderColor: kind === 'doughnut' ? themed('--card') : ink, backgroundColor: fill, showLine: kind === 'scatter', pointRadius: 3, pointHitRadius: 16, borderWidth: kind === 'bar' ? 0 : 2 }
  })
  const isLying = bars === 'lying'
  const stacked = bars === 'stacked'
  return {
    type: kind,
    data: { labels: categories && [...categories], datasets },
    options: {
      animation: false,
      responsive: true,
      maintainAspectRatio: false,
      ...(isLying && { indexAxis: 'y' }),
      ...(kind !== 'doughnut' && { scales: { x: { ...axis(themed, x ?? { title: '' }, isLying), stacked }, ...((y ?? isLying) && { y: { ...axis(themed, y ?? { title: '' }, !isLying), stacked } }) } }),
      plugins: {
        legend: { display: legend && (series.length > 1 || kind === 'doughnut'), labels: { color: themed('--ink'), font: { size: 15 }, boxWidth: 14, boxHeight: 14 } },
        tooltip: { displayColors: false, ...(tip && { callbacks: { title: () => '', label: (item) => tip(kind === 'scatter' ? item.parsed.x! : item.label, isLying ? item.parsed.x! : item.parsed.y!) } }) },
      },
    },
  } as ChartConfiguration
}

/** A chart for white paper, as a data address; null without values. A JPEG: a PNG costs a document ten times as long. */
export async function chartPicture(drawing: Drawing, { width = 800, height = 400, legend = true } = {}): Promise<string | null> {
  if (isEmptyDrawing(drawing)) return null
  const { Chart } = await import('./charts')
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const { options, ...drawn } = configure({ ...drawing, legend }, coloursOf(document.documentElement))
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
