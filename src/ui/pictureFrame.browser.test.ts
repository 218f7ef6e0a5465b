/*
 * Mounts the frame over a drawn picture of known size, plays touches on it and reads back what it
 * cuts out. The steps build on each other: the part framed by the second drag is the one that must
 * survive the new size of the place and the two fingers, until it is cleared.
 */
import { Quasar } from 'quasar'
import { expect, test, vi } from 'vitest'
import { createApp, h, ref } from 'vue'
import './theme.css'
import PictureFrame from './PictureFrame.vue'

/** 2,120 by 1,440 dots, with a red part of 1,060 by 360 at 530, 720. */
function picture(): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 2120, height: 1440 })
  const context = canvas.getContext('2d')!
  context.fillStyle = '#fff'
  context.fillRect(0, 0, 2120, 1440)
  context.fillStyle = '#f00'
  context.fillRect(530, 720, 1060, 360)
  return canvas.toDataURL()
}

async function read(image: string): Promise<{ size: number[]; colours: Set<string> }> {
  const loaded = Object.assign(new Image(), { src: image })
  await loaded.decode()
  const { naturalWidth: width, naturalHeight: height } = loaded
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!
  context.drawImage(loaded, 0, 0)
  // One dot in from each edge. A single colour in the set means that no corner of the cut reaches
  // beyond the red part.
  const corners = [[1, 1], [width - 2, 1], [1, height - 2], [width - 2, height - 2]] as const
  return { size: [width, height], colours: new Set(corners.map(([x, y]) => context.getImageData(x, y, 1, 1).data.slice(0, 3).join())) }
}

test('what a finger frames is cut out in the picture’s own dots, whatever its size on screen', async () => {
  const frame = ref<InstanceType<typeof PictureFrame>>()
  const isFramed = ref(false)
  const source = picture()
  const place = document.body.appendChild(document.createElement('div'))
  // A quarter of the picture's size: one CSS pixel here stands for four of its dots.
  Object.assign(place.style, { display: 'grid', width: '530px', height: '360px' })
  const app = createApp({
    render: () => h(PictureFrame, { ref: frame, picture: source, modelValue: isFramed.value, 'onUpdate:modelValue': (now) => (isFramed.value = !!now) }),
  })
  app.use(Quasar, {}).mount(place)
  const area = await vi.waitUntil(() => document.querySelector<HTMLElement>('cropper-handle[action=select]'))
  const move = (type: string, x: number, y: number, pointerId = 1): void => {
    const { left, top } = place.getBoundingClientRect()
    area.dispatchEvent(
      new PointerEvent(type, {
        pointerId,
        pointerType: 'touch',
        buttons: 1,
        clientX: left + x,
        clientY: top + y,
        bubbles: true,
        composed: true,
        cancelable: true,
      }),
    )
  }
  const drag = (...points: [x: number, y: number][]): void => {
    move('pointerdown', ...points[0]!)
    for (const point of points.slice(1)) move('pointermove', ...point)
    move('pointerup', ...points.at(-1)!)
  }

  // A touch that slips by 3 and 2 pixels frames nothing.
  drag([100, 100], [103, 102])
  expect([isFramed.value, frame.value!.cut()]).toEqual([false, null])
  // Times four, this runs from 530, 720 to 1590, 1080: exactly the red part, 1,060 by 360.
  drag([132.5, 180], [200, 200], [397.5, 270])
  const red = { size: [1060, 360], colours: new Set(['255,0,0']) }
  expect(await read(frame.value!.cut()!)).toEqual(red)

  // As when the phone is turned. The frame keeps its part, also while two fingers enlarge the picture.
  const shownWidth = () => document.querySelector('cropper-selection')!.getBoundingClientRect().width
  // Now eight dots go to a pixel, so the frame of 1,060 dots has to shrink to 132.5.
  Object.assign(place.style, { width: '265px', height: '400px' })
  await vi.waitFor(() => expect(shownWidth()).toBeCloseTo(132.5, 0))
  move('pointerdown', 100, 200)
  move('pointermove', 110, 210)
  move('pointerdown', 200, 210, 2)
  // The second finger moves away from the first, from 90 pixels to 135. The frame must grow on
  // screen with the picture, yet cut out the same dots.
  for (const x of [215, 230, 245]) move('pointermove', x, 210, 2)
  for (const finger of [1, 2]) move('pointerup', 200, 210, finger)
  expect(shownWidth()).toBeGreaterThan(160)
  expect(await read(frame.value!.cut()!)).toEqual(red)
  frame.value!.clear()
  expect(frame.value!.cut()).toBe(null)
  app.unmount()
})
