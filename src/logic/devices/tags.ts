/** Somebody who wants the tags that a reader reads. */
export interface TagTaker {
  /** False while it isn't the moment for it. */
  isReady(): boolean
  take(tag: string): void
}

const takers = new Set<TagTaker>()

/** The result ends it. */
export function takeTags(taker: TagTaker): () => void {
  takers.add(taker)
  return () => void takers.delete(taker)
}

/** A read is an event: the same tag twice counts twice. */
export const tellTag = (tag: string): void => [...takers].filter((taker) => taker.isReady()).forEach((taker) => taker.take(tag))
