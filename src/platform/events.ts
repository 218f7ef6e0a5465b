import type { PlatformEvent } from './types'

/** The handlers of the device events, shared by both versions of the platform. */
export class Events {
  private handlers = new Map<PlatformEvent, Set<() => void>>()

  on = (event: PlatformEvent, handler: () => void): () => void => {
    const known = this.handlers.get(event) ?? new Set()
    this.handlers.set(event, known.add(handler))
    return () => known.delete(handler)
  }

  emit(event: PlatformEvent): void {
    for (const handler of this.handlers.get(event) ?? []) handler()
  }
}
