type Note =
  /** Who has the files? */
  | { ask: 'who' }
  | { answer: 'me' }
  /** Let go, as long as somebody waits for it: a window that slept through the question must not do so later. */
  | { ask: 'let go'; until: number }

/** One worker at a time owns an edition's files. The browser frees the lock when its window closes or crashes. */
export class Owner {
  private release: (() => void) | null = null
  private readonly channel: BroadcastChannel
  private answered = (): void => {}

  constructor(
    private readonly name: string,
    /** Another window wants the files: close them, then call `letGo`. */
    private readonly wanted: () => void,
  ) {
    this.channel = new BroadcastChannel(name)
    this.channel.onmessage = ({ data }: MessageEvent<Note>) => this.receive(data)
  }

  /** Becomes the owner. False when another window says that it is, or still is after that time without a word. */
  acquire(milliseconds: number): Promise<boolean> {
    const result = this.request(milliseconds, true)
    this.send({ ask: 'who' })
    return result
  }

  /** The same, but makes the present owner let go. */
  takeOver(milliseconds: number): Promise<boolean> {
    this.send({ ask: 'let go', until: Date.now() + milliseconds })
    return this.request(milliseconds, false)
  }

  letGo(): void {
    this.release?.()
    this.release = null
  }

  private request(milliseconds: number, untilAnswered: boolean): Promise<boolean> {
    return new Promise((resolve) => {
      let isWaiting = true
      const giveUp = () => {
        isWaiting = false
        resolve(false)
      }
      setTimeout(giveUp, milliseconds)
      if (untilAnswered) this.answered = giveUp
      // An abort signal would take the request back, but Chromium now and then misses an early one and never answers.
      void navigator.locks.request(this.name, () => {
        if (!isWaiting) return undefined
        resolve(true)
        return new Promise<void>((release) => (this.release = release))
      })
    })
  }

  private receive(note: Note): void {
    if ('answer' in note) this.answered()
    else if (!this.release) return
    else if (note.ask === 'who') this.send({ answer: 'me' })
    else if (Date.now() < note.until) this.wanted()
  }

  private send(note: Note): void {
    this.channel.postMessage(note)
  }
}
