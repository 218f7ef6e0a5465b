import { Quasar } from 'quasar'
import { createApp, h, ref } from 'vue'
import { expect, test } from 'vitest'
import Chart from './Chart.vue'

const size = (picture: string): Promise<number> =>
  new Promise((resolve, reject) => {
    const image = new Image()
    image.onload = () => resolve(image.naturalWidth)
    image.onerror = reject
    image.src = picture
  })

const axes = { x: { title: 'Days' }, y: { title: 'Yield' } }

test.each([
  { kind: 'scatter', ...axes, series: [{ points: [{ x: 1, y: 2 }, { x: 3, y: 4 }] }] },
  { kind: 'bar', ...axes, categories: ['a', 'b'], series: [{ label: 'one', values: [1, 2] }, { label: 'two', values: [3, 4] }] },
  { kind: 'doughnut', categories: ['a', 'b'], series: [{ values: [1, 2] }] },
  { kind: 'bar', ...axes, categories: ['a'], series: [{ values: [0] }], isEmpty: true },
] as const)('a $kind chart gives its picture, and none without values', async ({ isEmpty, ...chart }: { isEmpty?: boolean } & Omit<InstanceType<typeof Chart>['$props'], 'label' | 'empty'>) => {
  const page = document.body.appendChild(document.createElement('div'))
  const shown = ref<InstanceType<typeof Chart>>()
  const app = createApp({ render: () => h(Chart, { ...chart, ref: shown, label: 'Chart', empty: 'No values' }) })
  app.use(Quasar).mount(page)
  const picture = await shown.value!.snapshot()
  expect(page.textContent).toBe(isEmpty ? 'No values' : '')
  if (isEmpty) expect(picture).toBeNull()
  else expect(await size(picture!)).toBe(1600)
  app.unmount()
})
