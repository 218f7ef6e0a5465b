import type { Files } from './types'

/** Files in the browser's private file system, below a folder of the edition's own. */
export function browserFiles(root: string): Files {
  // One after another: two appends at once would each write over the other's text.
  let last: Promise<unknown> = Promise.resolve()
  const inOrder = <T>(work: () => Promise<T>): Promise<T> => {
    const next = last.then(work, work)
    last = next.catch(() => {})
    return next
  }

  async function folder(path: string[], create: boolean): Promise<FileSystemDirectoryHandle> {
    let handle = await navigator.storage.getDirectory()
    for (const name of [root, ...path]) handle = await handle.getDirectoryHandle(name, { create })
    return handle
  }

  async function file(path: string, create: boolean): Promise<FileSystemFileHandle> {
    const names = path.split('/').filter(Boolean)
    const name = names.pop() ?? ''
    return (await folder(names, create)).getFileHandle(name, { create })
  }

  async function write(path: string, content: string | Blob, append: boolean): Promise<void> {
    const handle = await file(path, true)
    const stream = await handle.createWritable({ keepExistingData: append })
    if (append) await stream.seek((await handle.getFile()).size)
    await stream.write(content)
    await stream.close()
  }

  return {
    read: (path) => inOrder(() => file(path, false).then((handle) => handle.getFile(), missing(null))),
    write: (path, content) => inOrder(() => write(path, content, false)),
    append: (path, text) => inOrder(() => write(path, text, true)),
    remove: (path) =>
      inOrder(async () => {
        const names = path.split('/').filter(Boolean)
        const name = names.pop() ?? ''
        await folder(names, false).then((parent) => parent.removeEntry(name, { recursive: true })).catch(missing(undefined))
      }),
    list: (path) =>
      inOrder(async () => {
        const names: string[] = []
        const parent = await folder(path.split('/').filter(Boolean), false).catch(missing(null))
        if (parent) for await (const [name, entry] of parent.entries()) if (entry.kind === 'file') names.push(name)
        return names.sort()
      }),
  }
}

function missing<T>(instead: T): (failure: unknown) => T {
  return (failure) => {
    if (failure instanceof DOMException && failure.name === 'NotFoundError') return instead
    throw failure
  }
}
