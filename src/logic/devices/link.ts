import { PlatformError } from '@/core/errors'
import { res } from '@/core/texts'

/** A conversation with a device. What it sends belongs to the question under way, else it is a line. */
export interface Link {
  send(text: string): Promise<void>
  /** One question at a time. What came before it is dropped. */
  ask(question: string, isWhole: (answer: string) => boolean): Promise<string>
  onLine: (line: string) => void
  /** Resolves when the device has gone, and not when the link is closed. */
  readonly lost: Promise<void>
  close(): Promise<void>
}

/** The device is there, and says nothing that is an answer. */
export class NoAnswer extends PlatformError {}

/** Milliseconds. Whatever is written to a device out of reach may never end. */
export const patience = { connect: 15_000, write: 15_000, answer: 5500 }
/** A long text goes out in pieces: each shows that the device is still there. */
const piece = 1024

export async function within<T>(time: number, work: Promise<T>, late: () => Error): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const end = new Promise<never>((_, fail) => (timer = setTimeout(() => fail(late()), time)))
  try {
    return await Promise.race([work, end])
  } finally {
    clearTimeout(timer)
  }
}

export const outOfReach = (): Error => new PlatformError(res.CouldNotConnectToDeviceCheckItsOnAndInRange)

const closing = new WeakMap<SerialPort, Promise<void>>()

/** Connects to the device behind a port. Fails with a text for the user. */
export async function openLink(port: SerialPort): Promise<Link> {
  await closing.get(port)
  // A Bluetooth device knows no speed, but the browser wants one.
  const opening = port.open({ baudRate: 9600 })
  try {
    await within(patience.connect, opening, outOfReach)
  } catch {
    // It may come into reach after that.
    void opening.then(() => port.close()).catch(() => {})
    throw outOfReach()
  }
  return talk(port)
}

function talk(port: SerialPort): Link {
  let received = ''
  let question: { isWhole: (answer: string) => boolean; answer: (text: string) => void } | null = null
  let reader: ReadableStreamDefaultReader<Uint8Array> | null = null
  let isClosed = false
  let turn: Promise<unknown> = Promise.resolve()

  function take(text: string): void {
    received += text
    if (question) return void (question.isWhole(received) && question.answer(received))
    const lines = received.split(/[\r\n]+/)
    received = lines.pop()!
    for (const line of lines) if (line.trim()) link.onLine(line.trim())
  }

  async function readOn(): Promise<void> {
    const decoder = new TextDecoder()
    for (;;) {
      const { value, done } = await reader!.read()
      if (done) return
      take(decoder.decode(value, { stream: true }))
    }
  }

  async function listen(): Promise<void> {
    while (port.readable && !isClosed) {
      reader = port.readable.getReader()
      // A garbled byte ends the stream alone, and the port has a new one. When the device has gone, it has none.
      const isOver = await readOn().then(() => true, () => false)
      reader.releaseLock()
      if (isOver) return
    }
  }

  const ended = listen()
  const broken = ended.then(() => Promise.reject(outOfReach()))
  broken.catch(() => {})

  async function write(bytes: Uint8Array): Promise<void> {
    if (!port.writable) throw outOfReach()
    const writer = port.writable.getWriter()
    try {
      await within(patience.write, Promise.race([writer.write(bytes), broken]), outOfReach)
    } catch {
      throw outOfReach()
    } finally {
      writer.releaseLock()
    }
  }

  async function send(text: string): Promise<void> {
    const bytes = new TextEncoder().encode(text)
    for (let start = 0; start < bytes.length; start += piece) await write(bytes.subarray(start, start + piece))
  }

  async function exchange(text: string, isWhole: (answer: string) => boolean): Promise<string> {
    received = ''
    const answer = new Promise<string>((answered) => (question = { isWhole, answer: answered }))
    try {
      await send(text)
      return await within(patience.answer, Promise.race([answer, broken]), () => new NoAnswer(res.TheDeviceDoesNotAnswer))
    } finally {
      question = null
      received = ''
    }
  }

  async function end(): Promise<void> {
    await reader?.cancel().catch(() => {})
    await ended
    await within(patience.connect, port.close(), outOfReach).catch(() => {})
  }

  const link: Link = {
    send,
    ask(text, isWhole) {
      const answer = turn.then(() => exchange(text, isWhole))
      turn = answer.catch(() => {})
      return answer
    },
    onLine: () => {},
    lost: new Promise((tell) => void ended.then(() => isClosed || tell())),
    close() {
      if (!isClosed) closing.set(port, end())
      isClosed = true
      return closing.get(port)!
    },
  }
  return link
}
