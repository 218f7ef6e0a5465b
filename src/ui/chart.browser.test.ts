/*
 * Draws real charts in a browser and checks what only shows there: the pixels of a picture, the
 * labels of an axis, and the stories that a tap opens. The charts come about in three ways:
 * through the component, through chartPicture, and straight from configure. The library draws on a
 * canvas, so the tests read back pixels, ticks and datasets where the page has no text to compare.
 */
import { Quasar } from 'quasar'
import { createApp, h, reactive } from 'vue'
import { expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { solutions } from '@/static/modules'
import { chartPicture, configure, type Drawing } from './chart'
import Chart from './Chart.vue'
import { Chart as ChartObject } from './charts'

/**
 * Decodes the picture and paints it on a canvas of its own size, since pixels can only be read
 * from there. The corner is the bottom right pixel as red, green, blue and opacity.
 */
async function look(picture: string): Promise<{ width: number; corner: number[] }> {
  const image = new Image()
  image.src = picture
  await image.decode()
  const canvas = Object.assign(document.createElement('canvas'), { width: image.naturalWidth, height: image.naturalHeight })
  const pen = canvas.getContext('2d')!
  pen.drawImage(image, 0, 0)
  return { width: canvas.width, corner: [...pen.getImageData(canvas.width - 1, canvas.height - 1, 1, 1).data] }
}

const axes = { x: { title: 'Days' }, y: { title: 'Yield' } }

test.each(
  [
    { kind: 'scatter', ...axes, series: [{ points: [{ x: 1, y: 2 }, { x: 3, y: 4 }] }] },
    { kind: 'bar', ...axes, categories: ['a', 'b'], series: [{ label: 'one', values: [1, 2] }, { label: 'two', values: [3, 4] }] },
    { kind: 'doughnut', categories: ['a', 'b'], series: [{ values: [1, 2] }] },
    { kind: 'bar', ...axes, categories: ['a'], series: [{ values: [0] }], isEmpty: true },
  ] as const,
)('a $kind chart gives its picture for white paper, and none without values', async ({ isEmpty, ...drawing }: { isEmpty?: boolean } & Drawing) => {
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp({ render: () => h(Chart, { ...drawing, label: 'Chart', empty: 'No values' }) })
  app.use(Quasar).mount(page)
  expect(page.textContent).toBe(isEmpty ? 'No values' : '')
  app.unmount()

  const picture = await chartPicture(drawing)
  if (isEmpty) return expect(picture).toBeNull()
  expect(picture).toMatch(/^data:image\/jpeg/)
  // 555 points at 1.4 dots make 777, and the pixel ratio of 2 makes 1554. The corner would be
  // black without the white laid behind the chart.
  expect(await look(picture!)).toEqual({ width: 1554, corner: [255, 255, 255, 255] })
  // The scatter chart has a single series without a label and so no legend to lose. For the
  // others, leaving it out must change the picture.
  const hasLegend = drawing.kind !== 'scatter'
  expect((await chartPicture({ ...drawing, legend: false })) !== picture).toBe(hasLegend)
})

test.each([{ country: 'France', modules: [solutions.FrenchDeliveryNotes], half: '0,5' }, { country: 'any other country', modules: [], half: '0.5' }])(
  'nobody in $country takes a thousand for one',
  async ({ modules, half }) => {
    // Set before configure runs, which picks the locale at that moment.
    session.myAccessibleSolutions = modules
    // The axis ends at two steps, so each chart has three ticks: 0, 0.5 and 1, or 0, 500 and 1000.
    const labels = [0.5, 500].map((step) => {
      const canvas = document.body.appendChild(document.createElement('canvas'))
      const chart = new ChartObject(
        canvas,
        configure({ kind: 'scatter', series: [{ points: [{ x: 1, y: step }] }], y: { title: '', min: 0, max: 2 * step, step } }, () => '#000000'),
      )
      const ticks = chart.scales.y!.ticks.map(({ label }) => label)
      chart.destroy()
      return ticks
    })
    expect(labels).toEqual([['0', half, '1'], ['0', '500', '1000']])
  },
)

test('a tapped spot tells of everyone who lies there and draws their lines, until the next tap', async () => {
  const [rosa, lola, emma] = [{ name: 'Rosa' }, { name: 'Lola' }, { name: 'Emma' }]
  // Reactive, so that setting the chosen record further down draws the component again.
  const props = reactive<Drawing & { chosen: object | null }>({
    kind: 'scatter',
    chosen: null,
    x: { title: '', words: ['Far off dry', 'Fresh', 'Stale'] },
    y: { title: '', min: 0, max: 5 },
    series: [{ shows: 'points', points: [{ x: 1, y: 3, of: [emma] }, { x: 2, y: 2.5, of: [rosa, lola] }] }],
    // One story for each record of the spot, each with a path that becomes a dataset of its own.
    story: ({ of = [] }) =>
      of.map((one) => ({ title: (one as typeof rosa).name, headings: ['Day'], lines: [['1 May']], path: [{ x: 1, y: 1 }, { x: 2, y: 2.5 }] })),
  })
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp({ render: () => h(Chart, { ...props, label: 'Scores', empty: '' }) })
  app.use(Quasar).mount(page)
  const canvas = page.querySelector('canvas')!
  const told = () => [...page.querySelectorAll('h3')].map(({ textContent }) => textContent)
  // The chart isn't there right after mounting, and a tap needs its scales.
  await vi.waitFor(() => expect(ChartObject.getChart(canvas)).toBeDefined())
  // Turns values of the axes into a place in the window: the pixel within the canvas plus where
  // the canvas itself lies.
  const tapAt = (x: number, y: number): void => {
    const { scales } = ChartObject.getChart(canvas)!
    const box = canvas.getBoundingClientRect()
    canvas.dispatchEvent(
      new MouseEvent('click', { clientX: box.x + scales.x!.getPixelForValue(x), clientY: box.y + scales.y!.getPixelForValue(y), bubbles: true }),
    )
  }
  tapAt(2, 2.5)
  // The series itself and the paths of Rosa and Lola make three datasets.
  await vi.waitFor(() => expect([told(), ChartObject.getChart(canvas)!.data.datasets.length]).toEqual([['Rosa', 'Lola'], 3]))
  // Far from both spots, so it hits nothing: the stories close and only the series is left.
  tapAt(3, 4.5)
  await vi.waitFor(() => expect([told(), ChartObject.getChart(canvas)!.data.datasets.length]).toEqual([[], 1]))
  // Chosen from outside, Lola is told of alone, although Rosa shares her spot.
  props.chosen = lola
  await vi.waitFor(() => expect(told()).toEqual(['Lola']))
  app.unmount()
})
