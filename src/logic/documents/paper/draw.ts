import { PlatformError, tryAddBreadcrumb } from '@/core/errors'
import type { Paper } from '../content'
import type { Drawn } from './worker'

let worker: Worker | undefined

/** The document as a PDF file, drawn in a worker: closing one with its own fonts takes most of a second. */
export function draw(paper: Paper): Promise<Blob> {
  const asked = (worker ??= new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'paper' }))
  const { port1: answer, port2: question } = new MessageChannel()
  const done = new AbortController()
  return new Promise<Blob>((resolve, reject) => {
    answer.onmessage = ({ data }: MessageEvent<Drawn>) => {
      if ('failure' in data) return reject(data.failure)
      for (const trouble of data.troubles) tryAddBreadcrumb('Error', trouble)
      resolve(data.file)
    }
    asked.addEventListener('error', ({ message }) => {
      // It would never answer; the next document starts another.
      asked.terminate()
      if (worker === asked) worker = undefined
      reject(new PlatformError(message || 'The document could not be drawn'))
    }, { signal: done.signal })
    asked.postMessage(paper, [question])
  }).finally(() => {
    done.abort()
    answer.close()
  })
}
