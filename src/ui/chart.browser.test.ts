import { Quasar } from 'quasar'
import { createApp, h } from 'vue'
import { expect, test } from 'vitest'
import { chartPicture, type Drawing } from './chart'
import Chart from './Chart.vue'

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

test.each([
  { kind: 'scatter', ...axes, series: [{ points: [{ x: 1, y: 2 }, { x: 3, y: 4 }] }] },
  { kind: 'bar', ...axes, categories: ['a', 'b'], series: [{ label: 'one', values: [1, 2] }, { label: 'two', values: [3, 4] }] },
  { kind: 'doughnut', categories: ['a', 'b'], series: [{ values: [1, 2] }] },
  { kind: 'bar', ...axes, categories: ['a'], series: [{ values: [0] }], isEmpty: true },
] as const)('a $kind chart gives its picture for white paper, and none without values', async ({ isEmpty, ...drawing }: { isEmpty?: boolean } & Drawing) => {
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp({ render: () => h(Chart, { ...drawing, label: 'Chart', empty: 'No values' }) })
  app.use(Quasar).mount(page)
  expect(page.textContent).toBe(isEmpty ? 'No values' : '')
  app.unmount()

  const picture = await chartPicture(drawing)
  if (isEmpty) return expect(picture).toBeNull()
  expect(picture).toMatch(/^data:image\/jpeg/)
  expect(await look(picture!)).toEqual({ width: 1600, corner: [255, 255, 255, 255] })
  const hasLegend = drawing.kind !== 'scatter'
  expect((await chartPicture(drawing, { legend: false })) !== picture).toBe(hasLegend)
})
