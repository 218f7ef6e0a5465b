/** Gives up a request in which nothing moves any more. As long as something does, it may take any time. */
export class Patience {
  private readonly control = new AbortController()
  private timer: ReturnType<typeof setTimeout> | undefined
  readonly signal = this.control.signal

  constructor(
    private readonly timeout: number,
    ended?: AbortSignal,
  ) {
    ended?.addEventListener('abort', () => this.control.abort(ended.reason))
  }

  renew(more = 0): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.control.abort(new DOMException('Nothing moves', 'TimeoutError')), this.timeout + more)
  }

  end(): void {
    clearTimeout(this.timer)
  }

  /** The answer's pieces once all have arrived; each renews the patience. */
  async read(answer: Response): Promise<Uint8Array<ArrayBuffer>[]> {
    const pieces: Uint8Array<ArrayBuffer>[] = []
    const reader = answer.body?.getReader()
    this.renew()
    for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
      pieces.push(piece.value)
      this.renew()
    }
    return pieces
  }
}
