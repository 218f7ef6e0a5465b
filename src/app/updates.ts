import { RecordError } from '@/core/errors'
import { session } from '@/core/session'
import { download, downloadAll, exchangeAll, neverFetched, sendAll } from '@/data/exchange'
import { sendKeptFeedback } from '@/data/feedback'

// The app exchanges by itself when a user is loaded, when it comes back to the front or online, and every hour.

/** Sending doesn't wait for a download that hangs on a network of before. */
const sending = { last: Promise.resolve() }
const fetching = { last: Promise.resolve() }

/** Rounds never overlap, and of each kind at most one waits: a farm's network may come and go every minute. */
function inTurn(work: (force: boolean) => Promise<void>, rounds = fetching): (force?: boolean) => Promise<void> {
  let next: Promise<void> | null = null
  let forced = false
  const begin = () => {
    const force = forced
    next = null
    forced = false
    return work(force)
  }
  return (force = false) => {
    if (!session.currentUser) return Promise.resolve()
    forced ||= force
    return (next ??= rounds.last = rounds.last.then(begin).catch((failure: unknown) => void RecordError(failure)))
  }
}

/** What waited for any connection at all. */
export const onOnlineUpdates = inTurn(sendKeptFeedback, sending)

/** Sends everything that waits. */
export const autoUpdate = inTurn(() => sendAll(), sending)

/** Fetches what is due once a day. */
export const automaticUpdates = inTurn(() => downloadAll('day'))

/** Fetches what is due every hour, or at once. */
export const hourlyUpdate = inTurn((force) => downloadAll('hour', force))

/** Sends, then fetches everything that is due. */
export const fullUpdate = inTurn(exchangeAll)

const hour = 3_600_000
let clock: ReturnType<typeof setInterval> | undefined

/** Starts the hourly exchange of a newly loaded user. Adds to the list what their first screen waits for: after a log-in at the practice, the data that the device has never had. */
export function dailyUpdate(pending: Promise<unknown>[], atLogin: boolean): Promise<unknown>[] {
  clearInterval(clock)
  clock = setInterval(() => void fullUpdate(), hour)
  const missing = atLogin ? neverFetched() : []
  if (missing.length) pending.push(sendAll().then(() => Promise.all(missing.map((kind) => download(kind)))))
  return pending
}
