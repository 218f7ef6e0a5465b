import { shallowRef } from 'vue'

export interface ShownDocument {
  file: Blob
  name: string
}

/** The document that lies over everything else. */
export const shownDocument = shallowRef<ShownDocument | null>(null)

/** Shows a finished PDF document, or a picture. Its name is the title on screen and, with an ending, the name under which it is saved. */
export function showDocument(file: Blob, name: string): void {
  shownDocument.value = { file, name }
}
