/*
 * Reads, writes, lists and removes files below one root folder, where each operation first takes a
 * lock named after that root. Reading, listing and removing work on the handles directly, while
 * writing and appending go to a worker that is started at the first write and then kept. A missing
 * file or folder counts as an ordinary answer; other failures reach the caller.
 */
import type { Files } from './types'
import type { Writing } from './writer'

/** Files in the browser's private file system, below a folder of the edition's own. */
export function browserFiles(root: string): Files {
  // One after another, also with those of other windows: a file that is being written is closed to everybody else.
  const inOrder = <T>(work: () => Promise<T>): Promise<T> => navigator.locks.request(`files ${root}`, work) as Promise<T>
  // Empty parts drop out: 'old/herd.db' gives the root, 'old' and 'herd.db'. An empty path gives
  // the root alone, so `remove('')` deletes the root folder with all it holds.
  const namesIn = (path: string): string[] => [root, ...path.split('/').filter(Boolean)]
  let writer: Worker | undefined

  async function folder(names: string[]): Promise<FileSystemDirectoryHandle> {
    let handle = await navigator.storage.getDirectory()
    for (const name of names) handle = await handle.getDirectoryHandle(name)
    return handle
  }

  function write(path: string, content: string | Blob, append: boolean): Promise<void> {
    const asked = (writer ??= new Worker(new URL('./writer.ts', import.meta.url), { type: 'module', name: 'files' }))
    return new Promise((resolve, reject) => {
      // Each write replaces the handlers, and answers don't tell which write they belong to. That
      // works only because the lock admits one write at a time.
      asked.onmessage = ({ data }: MessageEvent<unknown>) => (data ? reject(data as Error) : resolve())
      asked.onerror = (event) => {
        // Forgetting the worker lets the next write start a new one.
        writer = undefined
        reject(new Error(event.message || 'The files could not be reached'))
      }
      asked.postMessage({ path: namesIn(path), content, append } satisfies Writing)
    })
  }

  return {
    read: (path) =>
      inOrder(async () => {
        const names = namesIn(path)
        const name = names.pop() ?? ''
        return folder(names).then((parent) => parent.getFileHandle(name)).then((handle) => handle.getFile()).catch(missing(null))
      }),
    write: (path, content) => inOrder(() => write(path, content, false)),
    append: (path, text) => inOrder(() => write(path, text, true)),
    remove: (path) =>
      inOrder(async () => {
        const names = namesIn(path)
        const name = names.pop() ?? ''
        await folder(names).then((parent) => parent.removeEntry(name, { recursive: true })).catch(missing(undefined))
      }),
    list: (path) =>
      inOrder(async () => {
        const names: string[] = []
        const parent = await folder(namesIn(path)).catch(missing(null))
        if (parent) { for await (const [name, entry] of parent.entries()) if (entry.kind === 'file') names.push(name) }
        return names.sort()
      }),
  }
}

function missing<T>(instead: T): (failure: unknown) => T {
  return (failure) => {
    // A folder in the place of a file, for example, fails under another name and is passed on.
    if (failure instanceof DOMException && failure.name === 'NotFoundError') return instead
    throw failure
  }
}
