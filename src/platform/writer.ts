// Writes files of the browser's private file system. Only a worker may do so in every browser, and only there in place.

export interface Writing {
  /** The folders and the file's name. */
  path: string[]
  content: string | Blob
  /** Goes behind what the file holds. */
  append: boolean
}

async function write({ path, content, append }: Writing): Promise<void> {
  let folder = await navigator.storage.getDirectory()
  for (const name of path.slice(0, -1)) folder = await folder.getDirectoryHandle(name, { create: true })
  const file = await (await folder.getFileHandle(path.at(-1)!, { create: true })).createSyncAccessHandle()
  try {
    if (!append) file.truncate(0)
    let at = file.getSize()
    // Piece by piece: a database may be larger than what the device has in memory.
    const pieces = new Blob([content]).stream().getReader()
    for (let piece = await pieces.read(); !piece.done; piece = await pieces.read()) at += file.write(piece.value, { at })
    file.flush()
  } finally {
    file.close()
  }
}

onmessage = async ({ data }: MessageEvent<Writing>) => postMessage(await write(data).catch((failure: unknown) => failure))
