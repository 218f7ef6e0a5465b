/*
 * Stands between Node's HTTP server and the actions: it reads a body up to a limit, turns form
 * fields into values and sends answers, zipped where that is worth it. Whatever can't be accepted
 * is thrown as `Refused`, which brings the status and the answer for the device.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { constants, gzip } from 'node:zlib'
import { encodedFields } from '@/data/contract/actions'
import type { Refusal, RefusalReason } from '@/data/contract/answers'

/**
 * Being a full `Record`, it makes the compiler ask for a status whenever a reason is added.
 */
const statusOf: Record<RefusalReason, number> = { login: 401, token: 401, forbidden: 403, request: 400, size: 413, busy: 429, server: 500 }

/** Thrown anywhere in an action; the device gets the reason. */
export class Refused extends Error {
  constructor(readonly reason: RefusalReason, message: string) {
    super(message)
  }

  get status(): number {
    return statusOf[this.reason]
  }

  get answer(): Refusal {
    return { practice: 1, refused: this.reason, message: this.message }
  }
}

/** The body as it arrives. Who stops reading can still answer. */
export const pieces = (request: IncomingMessage): AsyncIterable<Buffer> => request.iterator({ destroyOnReturn: false })

export async function readBody(request: IncomingMessage, limit: number): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of pieces(request)) {
    size += chunk.length
    // Checked before the piece is kept, so no more than `limit` bytes are ever collected.
    if (size > limit) throw new Refused('size', `More than ${limit} bytes.`)
    chunks.push(chunk)
  }
  // Decoded only once joined, since a character of several bytes may be split between two pieces.
  return Buffer.concat(chunks).toString('utf8')
}

export type Fields = Record<string, unknown>

/** Texts that are encoded twice like the JSON fields, but hold no record. */
const texts = new Set(['comments', 'deviceID'])

/**
 * `URLSearchParams` has already decoded each value once; only `encodedFields` need a second round.
 * If a name comes twice, the last value wins.
 */
export function readFields(form: URLSearchParams): Fields {
  return Object.fromEntries([...form].map(([name, value]) => [name, encodedFields.has(name) ? readEncoded(name, value) : readPlain(value)]))
}

function readEncoded(name: string, value: string): unknown {
  try {
    // After the first decoding `%7B%22a%22%3A1%7D` is left, which becomes `{"a":1}` here. A broken
    // escape throws, just like bad JSON, and both end as a `request` refusal.
    const text = decodeURIComponent(value)
    if (texts.has(name)) return text
    return text ? (JSON.parse(text) as unknown) : null
  } catch {
    throw new Refused('request', `The field ${name} can't be read.`)
  }
}

/**
 * Numbers stay texts: `12` comes out as `'12'`, and only an empty value, `true` and `false` are
 * converted.
 */
function readPlain(value: string): unknown {
  if (value === '') return null
  return value === 'true' ? true : value === 'false' ? false : value
}

const pack = promisify(gzip) as (data: Buffer, options: { level: number }) => Promise<Buffer>

export async function send(request: IncomingMessage, response: ServerResponse, status: number, headers: Record<string, string>, body: Buffer): Promise<void> {
  // The type is looked up under exactly `Content-Type`; headers spelled otherwise are never
  // zipped.
  const packed = body.length > 1024 && acceptsGzip(request) && /json|text|javascript|wasm|svg|manifest/.test(headers['Content-Type'] ?? '')
  const content = packed ? await pack(body, { level: constants.Z_BEST_SPEED }) : body
  // The length is that of the content as sent, after zipping. `Vary` also goes with unzipped
  // answers, so that caches keep the two forms apart.
  response.writeHead(status, {
    ...headers,
    ...(packed && { 'Content-Encoding': 'gzip' }),
    'Content-Length': content.length,
    'Vary': 'Accept-Encoding',
    'X-Content-Type-Options': 'nosniff',
  })
  // HEAD gets the same headers, length included, but no body.
  response.end(request.method === 'HEAD' ? undefined : content)
}

/**
 * The value must have a JSON form: for `undefined`, `JSON.stringify` gives no text and
 * `Buffer.from` throws.
 */
export const sendJson = (request: IncomingMessage, response: ServerResponse, status: number, value: unknown): Promise<void> =>
  send(request, response, status, { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' }, Buffer.from(JSON.stringify(value)))

const acceptsGzip = (request: IncomingMessage): boolean => /\bgzip\b/.test(String(request.headers['accept-encoding'] ?? ''))
