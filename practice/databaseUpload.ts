import type { IncomingMessage } from 'node:http'
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, open, rename, rm, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { pieces, Refused } from './http'

export interface StoredFile {
  path: string
  size: number
  /** What the device said; only for people to read. */
  user: string
}

/** Writes the database of a multipart request into the folder, piece by piece. The same file twice is kept once. */
export async function storeDatabase(request: IncomingMessage, folder: string, limit: number): Promise<StoredFile> {
  const boundary = /boundary="?([^";]+)"?/.exec(request.headers['content-type'] ?? '')?.[1]
  if (!boundary) throw new Refused('request', 'Not a multipart request.')
  if (Number(request.headers['content-length']) > limit) throw new Refused('size', `More than ${limit} bytes.`)
  await mkdir(folder, { recursive: true })
  const partial = join(folder, `${randomUUID()}.part`)
  const file = await open(partial, 'wx')
  try {
    const { hash, size, user } = await writeFileField(request, boundary, file, limit)
    await file.datasync()
    const path = join(folder, `${hash.slice(0, 32)}.db`)
    await rename(partial, path)
    return { path, size, user }
  } finally {
    await file.close()
    await rm(partial, { force: true })
  }
}

async function writeFileField(request: IncomingMessage, boundary: string, file: FileHandle, limit: number) {
  const hash = createHash('sha256')
  let size = 0
  let user = ''
  for await (const { field, data } of readParts(pieces(request), boundary)) {
    if (field === 'User') user = (user + data.toString('utf8')).slice(0, 100)
    if (field !== 'file') continue
    size += data.length
    if (size > limit) throw new Refused('size', `More than ${limit} bytes.`)
    hash.update(data)
    await file.writeFile(data)
  }
  if (!size) throw new Refused('request', 'The field "file" is missing or empty.')
  return { hash: hash.digest('hex'), size, user }
}

const headEnd = Buffer.from('\r\n\r\n')
const longestHead = 16_384

/** The fields of a multipart body in pieces as they arrive. Throws when the body ends before its closing line. */
async function* readParts(body: AsyncIterable<Buffer>, boundary: string): AsyncGenerator<{ field: string; data: Buffer }> {
  const delimiter = Buffer.from(`\r\n--${boundary}`)
  // The first boundary has no line break before it.
  let rest: Buffer = Buffer.from('\r\n')
  let field: string | null = null
  for await (const chunk of body) {
    rest = Buffer.concat([rest, chunk])
    for (;;) {
      if (field === null) {
        const end = rest.indexOf(headEnd)
        if (rest.subarray(0, delimiter.length + 2).equals(Buffer.concat([delimiter, Buffer.from('--')]))) return
        if (end < 0 && rest.length > longestHead) throw new Refused('request', 'Not a multipart body.')
        if (end < 0) break
        field = /name="([^"]*)"/.exec(rest.toString('utf8', 0, end))?.[1] ?? ''
        rest = rest.subarray(end + headEnd.length)
      }
      const next = rest.indexOf(delimiter)
      // The delimiter may lie across two chunks.
      const sure = next < 0 ? Math.max(0, rest.length - delimiter.length) : next
      if (sure) yield { field, data: rest.subarray(0, sure) }
      rest = rest.subarray(sure)
      if (next < 0) break
      field = null
    }
  }
  throw new Refused('request', 'The body ends too early.')
}
