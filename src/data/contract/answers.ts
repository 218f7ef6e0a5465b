// What app and practice say to each other. Field names are the practice's own, also where their spelling varies.
import type { UtcTime } from '@/core/dates'

/** Every action is one request to this path followed by its name. */
export const actionPath = '/practice/'

/** Culture of a library: "en" for every English, else the whole locale in lower case. */
export type Culture = string

/** The mark on everything that the practice says. A page without it comes from somebody else, whatever its status. */
export interface Answer {
  practice: 1
}

export const isAnswer = (body: unknown): body is Answer => typeof body === 'object' && body !== null && (body as Partial<Answer>).practice === 1

/** login: wrong name or password. token: log in again. request: it can't be understood, sending it again won't help. */
export type RefusalReason = 'login' | 'token' | 'forbidden' | 'request' | 'size' | 'busy' | 'server'

/** Comes with an error status: 401 login and token, 403 forbidden, 400 request, 413 size, 429 busy, 5xx server. */
export interface Refusal extends Answer {
  refused: RefusalReason
  message: string
}

/** The practice holds what was sent, durably; sending it again changes nothing. */
export interface Accepted extends Answer {
  accepted: true
}

/** `time` is the moment of the snapshot. Send it back unchanged as `since` to get what changed after it. */
export interface Download extends Answer {
  time: UtcTime
}

export interface Since {
  /** `time` of the last download that was stored completely; null or missing: everything. */
  since?: UtcTime | null
}
