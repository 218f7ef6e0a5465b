/** Reads a database file without the engine, which gives up on a damaged one. Whatever doesn't add up is passed over. */

import { readLog } from './log'

export type Cell = string | number | null | Uint8Array
export interface Record {
  rowid: number
  values: Cell[]
}

const tableLeaf = 13
const tableInterior = 5
const indexLeaf = 10
const indexInterior = 2
const defaultPageSize = 8192
const utf8 = new TextDecoder('utf-8', { fatal: true })

export class Pages {
  readonly size: number
  readonly count: number
  /** Pages whose latest contents are still in the log. */
  private readonly logged: Map<number, Uint8Array>

  constructor(
    private readonly file: Uint8Array<ArrayBuffer>,
    log: Uint8Array<ArrayBuffer> = new Uint8Array(),
  ) {
    this.size = pageSize(file, log)
    this.logged = readLog(log, this.size).pages
    this.count = Math.max(Math.floor(file.length / this.size), ...this.logged.keys())
  }

  page(number: number): Uint8Array {
    return this.logged.get(number) ?? this.file.subarray((number - 1) * this.size, number * this.size)
  }

  /** The whole file with its log worked in, marked as one that needs no log. */
  toFile(): Uint8Array<ArrayBuffer> {
    if (!this.logged.size) return this.file.fill(1, 18, 20)
    const file = new Uint8Array(this.count * this.size)
    file.set(this.file.subarray(0, file.length))
    for (const [number, page] of this.logged) file.set(page, (number - 1) * this.size)
    return file.fill(1, 18, 20)
  }

  /** The kind of page in the tables' and indexes' trees, or 0. */
  private kind(number: number): number {
    const kind = this.page(number)[headerAt(number)] ?? 0
    return [tableLeaf, tableInterior, indexLeaf, indexInterior].includes(kind) ? kind : 0
  }

  isTableLeaf(number: number): boolean {
    return this.kind(number) === tableLeaf
  }

  /** Pages that are no longer in use. They still hold what was deleted. */
  free(): Set<number> {
    const free = new Set<number>()
    let list = readPageNumber(this.page(1), 32)
    while (list > 0 && list <= this.count && !free.has(list)) {
      const page = this.page(list)
      free.add(list)
      const count = Math.min(readPageNumber(page, 4), this.size / 4 - 2)
      for (let index = 0; index < count; index++) free.add(readPageNumber(page, 8 + index * 4))
      list = readPageNumber(page, 0)
    }
    return free
  }

  /** All leaves that can be reached from a root, and whether some can't. */
  leaves(root: number): { leaves: number[]; isBroken: boolean } {
    const leaves: number[] = []
    const seen = new Set<number>()
    let isBroken = false
    const visit = (number: number): void => {
      const kind = number > 0 && number <= this.count && !seen.has(number) ? this.kind(number) : 0
      seen.add(number)
      const children = kind === tableInterior || kind === indexInterior ? this.children(number) : []
      if (kind === tableLeaf || kind === indexLeaf) leaves.push(number)
      else if (children?.length) children.forEach(visit)
      else isBroken = true
      // In an index the pages between hold entries too.
      if (kind === indexInterior) leaves.push(number)
    }
    visit(root)
    return { leaves, isBroken }
  }

  private children(number: number): number[] | null {
    const page = this.page(number)
    const view = new DataView(page.buffer, page.byteOffset, page.length)
    const cells = this.cells(number)
    if (!cells) return null
    return [...cells.map((at) => view.getUint32(at)), view.getUint32(headerAt(number) + 8)]
  }

  /** Where the page's cells begin; null when that can't be true. */
  private cells(number: number): number[] | null {
    const page = this.page(number)
    const view = new DataView(page.buffer, page.byteOffset, page.length)
    const header = headerAt(number)
    const count = view.getUint16(header + 3)
    const start = header + (this.kind(number) < 8 ? 12 : 8)
    if (start + count * 2 > this.size) return null
    const cells = Array.from({ length: count }, (_, index) => view.getUint16(start + index * 2))
    return cells.every((at) => at >= start + count * 2 && at < this.size - 3) ? cells : null
  }

  /** The rows of a table's leaf, or the entries of an index page, whose last value is the row's number. */
  records(number: number): Record[] {
    const kind = this.kind(number)
    const records: Record[] = []
    for (const at of this.cells(number) ?? []) {
      try {
        records.push(this.record(this.page(number), at + (kind === indexInterior ? 4 : 0), kind === tableLeaf))
      } catch {
        // This one is lost; its neighbours may be sound.
      }
    }
    return records
  }

  private record(page: Uint8Array, at: number, isTable: boolean): Record {
    const length = readNumber(page, at)
    const rowid = isTable ? readNumber(page, length.end) : { value: 0, end: length.end }
    return { rowid: rowid.value, values: decode(this.payload(page, rowid.end, length.value, isTable)) }
  }

  /** A long record begins in its page and goes on in a chain of others. */
  private payload(page: Uint8Array, at: number, length: number, isTable: boolean): Uint8Array {
    if (length > this.count * this.size) throw new RangeError('Longer than the file')
    const most = isTable ? this.size - 35 : Math.floor(((this.size - 12) * 64) / 255) - 23
    if (length <= most) return slice(page, at, length)
    const least = Math.floor(((this.size - 12) * 32) / 255) - 23
    const fitting = least + ((length - least) % (this.size - 4))
    const local = fitting <= most ? fitting : least
    const payload = new Uint8Array(length)
    payload.set(slice(page, at, local))
    let next = readPageNumber(page, at + local)
    for (let filled = local; filled < length; filled += this.size - 4) {
      if (next < 1 || next > this.count) throw new RangeError('The chain is broken')
      const link = this.page(next)
      payload.set(link.subarray(4, 4 + Math.min(this.size - 4, length - filled)), filled)
      next = readPageNumber(link, 0)
    }
    return payload
  }
}

/** The first page begins with the file's own header. */
const headerAt = (number: number): number => (number === 1 ? 100 : 0)

const readPageNumber = (page: Uint8Array, at: number): number => new DataView(page.buffer, page.byteOffset, page.length).getUint32(at)

function slice(page: Uint8Array, at: number, length: number): Uint8Array {
  if (at + length > page.length) throw new RangeError('Beyond the page')
  return page.subarray(at, at + length)
}

/** As the file or its log says; the usual one where both can't be right. */
export function pageSize(file: Uint8Array, log: Uint8Array): number {
  const stated = file.length > 18 ? (file[16]! << 8) | file[17]! : 0
  const sizes = [stated === 1 ? 65536 : stated, log.length > 32 ? readPageNumber(log, 8) : 0]
  return sizes.find((size) => size >= 512 && size <= 65536 && (size & (size - 1)) === 0) ?? defaultPageSize
}

/** The engine's packed numbers: seven bits in a byte, the ninth byte whole. */
function readNumber(bytes: Uint8Array, at: number): { value: number; end: number } {
  let value = 0
  for (let index = 0; index < 8; index++) {
    const byte = bytes[at + index]
    if (byte === undefined) throw new RangeError('Beyond the page')
    value = value * 128 + (byte & 127)
    if (byte < 128) return { value, end: at + index + 1 }
  }
  throw new RangeError('No row has such a number')
}

function decode(payload: Uint8Array): Cell[] {
  const header = readNumber(payload, 0)
  const values: Cell[] = []
  let at = header.value
  for (let position = header.end; position < header.value;) {
    const type = readNumber(payload, position)
    position = type.end
    const length = lengthOf(type.value)
    values.push(decodeValue(slice(payload, at, length), type.value))
    at += length
  }
  if (at !== payload.length) throw new RangeError('The lengths do not add up')
  return values
}

const lengthOf = (type: number): number => (type < 12 ? [0, 1, 2, 3, 4, 6, 8, 8, 0, 0, 0, 0][type]! : Math.floor((type - 12) / 2))

function decodeValue(bytes: Uint8Array, type: number): Cell {
  if (type === 0) return null
  if (type === 8 || type === 9) return type - 8
  if (type === 10 || type === 11) throw new RangeError('No such type')
  if (type >= 12) return type % 2 ? utf8.decode(bytes) : bytes.slice()
  if (type === 7) return new DataView(bytes.buffer, bytes.byteOffset).getFloat64(0)
  return Number(bytes.reduce((number, byte) => (number << 8n) | BigInt(byte), BigInt((bytes[0]! >> 7) * -1)))
}
