/**
 * A label printer and a tag reader for trying things out, behind the interface of `navigator.serial`. It runs in tests, and in pages into which
 * it is put as a text: so it stands alone, without imports. `memory` keeps what the user has allowed.
 */
export function playDevices(memory?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
  class Port extends EventTarget {
    /**
     * Both streams are null while the port is closed or out of reach. Callers tell from this
     * whether there is a link.
     */
    readable: ReadableStream<Uint8Array<ArrayBuffer>> | null = null
    writable: WritableStream<Uint8Array<ArrayBuffer>> | null = null
    connected = true
    onconnect = null
    ondisconnect = null
    /** Takes what is written, and never says that it has. */
    isStuck = false
    isAllowed: boolean
    /**
     * The sending end of `readable`. It is null without a link, and what is said then is lost
     * without an error.
     */
    #way: ReadableStreamDefaultController<Uint8Array<ArrayBuffer>> | null = null

    constructor(
      readonly name: string,
      readonly hear: (text: string) => void,
    ) {
      super()
      this.isAllowed = memory?.getItem(`played ${name}`) === 'allowed'
    }

    async open(): Promise<void> {
      // The error names are those of the browser, so callers may tell the cases apart as they
      // would there.
      if (this.readable) throw new DOMException('The port is already open.', 'InvalidStateError')
      if (!this.connected) throw new DOMException('Failed to open serial port.', 'NetworkError')
      this.readable = new ReadableStream({ start: (way) => void (this.#way = way) })
      this.writable = new WritableStream({
        // A promise that never settles holds up the write, and every later one in the same stream.
        write: (bytes) => (this.isStuck ? new Promise<void>(() => {}) : this.hear(new TextDecoder().decode(bytes))),
      })
    }

    async close(): Promise<void> {
      // The streams are dropped, not ended: a read under way would wait forever, so whoever reads
      // has to cancel first.
      this.readable = this.writable = this.#way = null
    }

    async forget(): Promise<void> {
      this.isAllowed = false
      memory?.removeItem(`played ${this.name}`)
      await this.close()
    }

    allow(): this {
      this.isAllowed = true
      memory?.setItem(`played ${this.name}`, 'allowed')
      return this
    }

    /** In as many pieces as it is given. */
    async say(...pieces: string[]): Promise<void> {
      for (const piece of pieces) {
        // Each piece waits for a timer of its own, so it arrives as a separate read. With a faked
        // clock nothing comes until that is moved.
        await new Promise((next) => setTimeout(next))
        this.#way?.enqueue(new TextEncoder().encode(piece))
      }
    }

    /** Out of reach, and back. */
    reach(connected: boolean): void {
      this.connected = connected
      const way = this.#way
      // The streams go before the error is raised: a reader that fails then finds `readable` null
      // and knows the device has gone, rather than that a byte was garbled.
      if (!connected) this.readable = this.writable = this.#way = null
      if (!connected) way?.error(new DOMException('The device has been lost.', 'NetworkError'))
      serial.dispatchEvent(new Event(connected ? 'connect' : 'disconnect'))
    }

    /**
     * Tells nothing about the device, so ports can only be told apart by asking them.
     */
    getInfo = () => ({})
    getSignals = async () => ({ dataCarrierDetect: true, clearToSend: true, ringIndicator: false, dataSetReady: true })
    setSignals = async () => {}
  }

  const printer = {
    port: new Port('printer', obey),
    values: {
      'device.friendly_name': 'XXRAJ 1234',
      'device.languages': 'zpl',
      'media.speed': '2',
      'media.type': 'label',
      'media.sense_mode': 'gap',
    } as Record<string, string>,
    /** What it answers whatever was set. */
    answers: {} as Record<string, string>,
    isPaperOut: false,
    isPaused: false,
    /** Of a status, which comes in that many pieces. */
    pieces: 1,
    /** For one label. */
    seconds: 0,
    /** Everything it was told. */
    heard: '',
    format: '',
    labels: [] as string[],
    onLabel: (_label: string) => {},
  }
  // The beginning of a command whose end has not come yet.
  let unread = ''
  /** When each label is through. */
  const due: number[] = []

  function status(): string {
    // Labels whose time is still to come, in three digits. Three labels of 20 s sent together are
    // due after 20, 40 and 60 s, so after 25 s this gives 002.
    const waiting = String(due.filter((time) => time > Date.now()).length).padStart(3, '0')
    const flags = [
      `030,${Number(printer.isPaperOut)},${Number(printer.isPaused)},0640,${waiting},0,0,0,000,0,0,0`,
      '000,0,0,0,0,2,4,0,00000000,1,000',
      '1234,0',
    ]
    return flags.map((line) => `\x02${line}\x03\r\n`).join('')
  }

  function inPieces(text: string): string[] {
    // Rounded up so that nothing is left over: ten characters in three pieces make four, four and
    // two.
    const size = Math.ceil(text.length / printer.pieces)
    return Array.from({ length: printer.pieces }, (_, index) => text.slice(index * size, (index + 1) * size))
  }

  // What a command does, with the groups of its pattern as arguments. A format that is stored
  // (^DFE) is kept by name, while one that recalls it (^XFE) counts as a label. The restart after
  // ~JR waits for a timer, so that the write which brought it can end first.
  const commands: [RegExp, (...parts: string[]) => void][] = [
    [/^! U1 getvar "(.+?)"/, (name) => void printer.port.say(`"${printer.answers[name!] ?? printer.values[name!] ?? '?'}"`)],
    [/^! U1 setvar "(.+?)" "(.*?)"/, (name, value) => void (printer.values[name!] = value!)],
    [/^! U1 do "file.delete"/, () => void (printer.format = '')],
    [/^~HS/, () => void printer.port.say(...inPieces(status()))],
    [/^~PS/, () => void (printer.isPaused = false)],
    [/^~JR/, () => setTimeout(() => (printer.port.reach(false), printer.port.reach(true)))],
    [/^\^XA\s*\^DFE:(.+?)\^FS/, (name) => void (printer.format = name!)],
    [/^(\^XA\s*\^XFE:.+)/s, (label) => {
      printer.labels.push(label!)
      // A label begins when the one before it is through, or at once if the printer is idle.
      due.push(Math.max(Date.now(), due.at(-1) ?? 0) + 1000 * printer.seconds)
      printer.onLabel(label!)
    }],
  ]

  /** A long text comes in several writes. */
  function obey(text: string): void {
    printer.heard += text
    unread += text
    // A setting ends with its line, and a format at the first ^XZ. Other commands, such as ~SD25,
    // have no effect and can only be found in `heard`.
    const whole = /! U1 [^\n]+\n|~(?:HS|PS|JR)|\^XA[^]*?\^XZ/gi
    let end = 0
    for (const { 0: command, index } of unread.matchAll(whole)) {
      end = index + command.length
      for (const [pattern, act] of commands) {
        const found = pattern.exec(command)
        if (found) act(...found.slice(1))
      }
    }
    // Keeps what follows the last whole command: a label cut in two by the writes is carried out
    // once its rest has come.
    unread = unread.slice(end)
  }

  const reader = {
    port: new Port('reader', (text) => {
      // It takes the text and says nothing, which the other side notices only when its time is up.
      if (reader.isSilent) return
      if (text.startsWith('get_current')) void reader.port.say('OK(12)\r\n')
      if (text.startsWith('clear_session 12\r\n')) void reader.port.say('OK\r\n')
    }),
    isSilent: false,
    read: (tag: string): Promise<void> => reader.port.say(`${tag}\r\n`),
  }

  const ports = [printer.port, reader.port]
  const serial = Object.assign(new EventTarget(), {
    onconnect: null,
    ondisconnect: null,
    // A port out of reach is still listed, as long as it is allowed; only opening it fails.
    getPorts: async () => ports.filter(({ isAllowed }) => isAllowed),
    async requestPort() {
      // Looked up at each call, so a test may replace `choose` at any time. Null stands for a list
      // closed without a choice.
      const chosen = devices.choose()
      if (!chosen) throw new DOMException('No port selected by the user.', 'NotFoundError')
      return devices[chosen].port.allow()
    },
  })
  const devices = {
    printer,
    reader,
    serial: serial as Serial,
    /** What the user taps in the browser's own list. */
    choose: (): 'printer' | 'reader' | null => 'printer',
  }
  return devices
}

export type PlayedDevices = ReturnType<typeof playDevices>
