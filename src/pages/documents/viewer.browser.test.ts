/*
 * Opens real files in the document viewer, in a browser, and checks what is drawn, said and saved.
 * `open` hands a file to the shared `shownDocument` and mounts an app that shows the viewer as
 * long as that is set. The platform is scripted: it can't share, and saving only notes name and
 * type in `saved`. That list lasts through all the tests, so the later one looks at its last
 * entry.
 */
import { jsPDF } from 'jspdf'
import { Quasar } from 'quasar'
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { createApp, h, type App } from 'vue'
import { goBack } from '@/core/back'
import { _setRes } from '@/core/texts'
import { showDocument, shownDocument } from '@/logic/documents/viewer'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import '@/ui/theme.css'
import Viewer from './Viewer.vue'

const saved: string[] = []
usePlatform(scriptedPlatform({ canShare: () => false, save: (file, name) => void saved.push(`${name} ${file.type}`) }))
await _setRes('en')

let app: App | undefined
afterEach(() => app?.unmount())

function open(file: Blob, name: string): void {
  showDocument(file, name)
  // Closing sets `shownDocument` to null, and the render function then draws nothing. The app
  // itself stays mounted until `afterEach`.
  app = createApp({ render: () => shownDocument.value && h(Viewer, { shown: shownDocument.value, onClose: () => (shownDocument.value = null) }) })
  app.use(Quasar, {}).mount(document.body.appendChild(document.createElement('div')))
}

/** The numbers of the pages that hold a picture with something dark on it. */
const inked = (): number[] =>
  [...document.querySelectorAll('.sheet')].flatMap((sheet, index) => {
    const canvas = sheet.querySelector('canvas')
    const pixels = canvas?.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data
    // A pixel has four bytes, and `at % 4 === 0` picks the red one. White paper has 255 there and
    // doesn't count, black letters have 0 and do.
    return pixels?.some((value, at) => at % 4 === 0 && value < 100) ? [index + 1] : []
  })

// The reader comes with a worker of its own, which a busy machine takes long to start.
const patient = { timeout: 30_000 }

test('a document shows the pages in sight, is saved under its title, and closes with the back button', async () => {
  await page.viewport(412, 915)
  const pdf = new jsPDF()
  for (let number = 1; number <= 12; number++) {
    // A new jsPDF document already has its first page, so a page is added only from the second on.
    if (number > 1) pdf.addPage()
    pdf.setFontSize(90).text(`Page ${number}`, 20, 60)
  }
  open(pdf.output('blob'), 'Scores (05/03/2024)')
  // Only the first three of the twelve pages are drawn at this screen size.
  await expect.poll(inked, patient).toEqual([1, 2, 3])
  await expect.element(page.getByText('1 / 12')).toBeVisible()

  // Index 6 is page 7. Its neighbours are drawn too, while pages 1 to 3 have to lose their
  // pictures.
  document.querySelectorAll('.sheet')[6]!.scrollIntoView()
  await expect.element(page.getByText('7 / 12')).toBeVisible()
  // Those that are out of sight give their memory back.
  await expect.poll(inked, patient).toEqual([6, 7, 8, 9])

  await page.getByRole('button', { name: 'Save' }).click()
  // The slashes of the title come out as dashes in the file's name, and the ending follows from
  // the type.
  expect(saved).toEqual(['Scores (05-03-2024).pdf application/pdf'])
  expect(page.getByRole('button', { name: 'Share' }).elements()).toEqual([])
  goBack()
  await expect.poll(() => shownDocument.value).toBeNull()
})

test('a file that can’t be read says so', async () => {
  // The header is that of a PDF, but there is no object behind it to read.
  open(new Blob(['%PDF-1.4 half a file']), 'Broken')
  await expect.element(page.getByRole('alert'), patient).toHaveTextContent("This document can't be shown")
})

test('a scanned page, which needs a decoder of its own, is not left white', async () => {
  // `atob` gives one character for each byte, so `scan.length` is the length in bytes that the
  // image object has to state.
  const scan = atob(
    '/0//UQAvAAAAAAAIAAAACAAAAAAAAAAAAAAACAAAAAgAAAAAAAAAAAADBwEBBwEBBwEB/1IADAAAAAEAAwQEAAH/XAANQEBISFBISFBISFD/ZAAlAAFDcmVhdGVkIGJ5IE9wZW5KUEVHIHZlcnNpb24gMi41LjT/kAAKAAAAAAAmAAH/k8+0CAmXz7QICZfPtAgJl4CAgICAgICAgP/Z',
  )
  // An image in a PDF is one unit wide and high. This matrix stretches it to 8 by 8, the whole
  // page.
  const content = '8 0 0 8 0 0 cm /Scan Do'
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 8 8]/Resources<</XObject<</Scan 5 0 R>>>>/Contents 4 0 R>>',
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    `<</Type/XObject/Subtype/Image/Width 8/Height 8/Filter/JPXDecode/Length ${scan.length}>>stream\n${scan}\nendstream`,
  ]
  // The objects are numbered by their place in the list, from 1, and references such as `5 0 R`
  // rely on that order. There is no cross-reference table, so the reader has to find the objects
  // by itself.
  const pdf = ['%PDF-1.5', ...objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj`), 'trailer\n<</Size 6/Root 1 0 R>>'].join('\n')
  // Each character becomes one byte. As a string, the Blob would be encoded as UTF-8, which turns
  // characters above 127 into two bytes and spoils the image.
  open(new Blob([Uint8Array.from(pdf, (character) => character.charCodeAt(0))]), 'Laboratory')
  await expect.poll(inked, patient).toEqual([1])
})

test('a picture is enlarged like a document, and saved as what it is', async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 620, height: 860 })
  open(await new Promise<Blob>((resolve) => canvas.toBlob((file) => resolve(file!))), 'Milk samples')
  const picture = page.getByRole('img', { name: 'Milk samples' })
  await expect.element(picture).toBeVisible()
  // Of the page, not of the dialog that still grows.
  const widthNow = () => (picture.element() as HTMLElement).offsetWidth
  const width = widthNow()
  await page.getByRole('button', { name: 'Show larger' }).click()
  // With 0 digits the comparison allows for less than half a pixel of rounding.
  await expect.poll(widthNow).toBeCloseTo(width * 1.5, 0)
  await page.getByRole('button', { name: 'Save' }).click()
  expect(saved.at(-1)).toBe('Milk samples.png image/png')
})
