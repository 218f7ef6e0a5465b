import type { PDFDocumentLoadingTask, PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { RecordError } from '@/core/errors'
import { convertBlobToBase64 } from '@/core/values'

export const isPicture = ({ type }: Blob): boolean => type.startsWith('image/')

/** The pages of a PDF file, or the picture that a file is, for as long as the component lives that asks for them. */
export function usePages(file: Blob) {
  const pages = shallowRef<readonly PDFPageProxy[]>([])
  /** As a data URL. */
  const picture = ref('')
  const isUnreadable = ref(false)
  let isGone = false
  let reading: PDFDocumentLoadingTask | undefined

  async function read(): Promise<void> {
    if (isPicture(file)) return void (picture.value = await convertBlobToBase64(file))
    // The reader is large: the viewer's frame shows before it is there.
    const [{ readPdf }, data] = await Promise.all([import('./reader'), file.arrayBuffer()])
    if (isGone) return
    reading = readPdf(data)
    const pdf = await reading.promise
    pages.value = await Promise.all(Array.from({ length: pdf.numPages }, (_, index) => pdf.getPage(index + 1)))
  }

  read().catch((failure: unknown) => {
    if (isGone) return
    isUnreadable.value = true
    RecordError(failure)
  })
  onScopeDispose(() => {
    isGone = true
    void reading?.destroy()
  })
  return { pages, picture, isUnreadable }
}
