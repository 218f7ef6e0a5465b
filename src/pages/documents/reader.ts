// The legacy build: the normal one calls functions that only browsers of the last months have.
import { getDocument, GlobalWorkerOptions, PDFWorker, type PDFDocumentLoadingTask } from 'pdfjs-dist/legacy/build/pdf.mjs'
import address from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'
import jbig2 from 'pdfjs-dist/wasm/jbig2.wasm?url'
import openjpeg from 'pdfjs-dist/wasm/openjpeg.wasm?url'

GlobalWorkerOptions.workerSrc = address
/** One for all documents: on a phone it takes a second to start. */
const worker = new PDFWorker()

/** Without these, what a laboratory has scanned or faxed would be white pages. */
const decoders: Record<string, string> = { 'jbig2.wasm': jbig2, 'openjpeg.wasm': openjpeg }

class Decoders {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const found = decoders[filename]
    // Fonts that a document names and doesn't hold come from the device.
    if (!found) throw new Error(`The app has no ${filename}`)
    return new Uint8Array(await (await fetch(found)).arrayBuffer())
  }
}

/** Whoever reads a file destroys the task in the end. */
export const readPdf = (data: ArrayBuffer): PDFDocumentLoadingTask =>
  getDocument({ data, worker, isEvalSupported: false, useWorkerFetch: false, BinaryDataFactory: Decoders })
