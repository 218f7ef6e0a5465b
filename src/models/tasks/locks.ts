import type { Task } from './Task'

/** A document of the visit that may become final, as a prescription does once it is written. */
type Lock = (task: Task) => boolean

const locks: Lock[] = []

export const registerLock = (lock: Lock): void => void locks.push(lock)

/** Whether a final document tells of what was recorded: then that mustn't change any more. */
export const isHeldByDocument = (task: Task): boolean => locks.some((holds) => holds(task))
