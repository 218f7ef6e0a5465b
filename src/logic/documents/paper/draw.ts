import type { Paper } from '../content'

/** The document as a PDF file, drawn in a worker: closing one with its own fonts takes most of a second. */
export function draw(paper: Paper): Promise<Blob> {
  throw new Error(`Not drawn yet: ${paper.title}`)
}
