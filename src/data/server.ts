import { toast } from '@/core/dialogs'
import { BrisvoErrorHandler, outlets, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { actionPath, encodedFields, isAnswer, type Action, type ActionAnswer, type ActionRequest, type Refusal, type RefusalReason } from './contract'

export type Environment = 'live' | 'test'

/** The server of an environment: a setting of the build, or the address that the app came from. */
export function getBaseUrl(environment: Environment): string {
  const address = environment === 'live' ? import.meta.env.VITE_LIVE_SERVER : import.meta.env.VITE_TEST_SERVER
  return new URL(actionPath, address || (environment === 'live' ? location.origin : 'https://test.invalid')).href
}

/** The server that this build talks to. */
export const myBase = (): string => getBaseUrl('live')

export const isTestEnvironment = (): boolean => myBase() === getBaseUrl('test')

export const myURL = (action: Action): string => new URL(action, myBase()).href

/** Milliseconds after which a request counts as lost. */
export const midTimeout = 60_000
/** For downloads that may hold a whole practice. */
export const longTimeout = 300_000

/** network, timeout: no answer came. stranger: somebody else answered, such as a hotel's log-in page. */
export type FailureReason = RefusalReason | 'network' | 'timeout' | 'stranger'

const words: Record<FailureReason, TextKey> = {
  network: 'ThePracticeCannotBeReached',
  timeout: 'ThePracticeCannotBeReached',
  stranger: 'ThisNetworkWantsYouToLogInOpenAWebPageFirst',
  login: 'UserNameOrPasswordNotValid',
  token: 'PleaseLogInAgain',
  forbidden: 'ThePracticeDidNotAcceptThis',
  request: 'ThePracticeDidNotAcceptThis',
  size: 'ThePracticeDidNotAcceptThis',
  busy: 'ThePracticeHasAProblemTryAgainLater',
  server: 'ThePracticeHasAProblemTryAgainLater',
}

/** What a failed exchange tells: which action and why, never what was sent. */
export class ServerFailure extends Error {
  override name = 'ServerFailure'

  constructor(
    readonly action: Action,
    /** HTTP status; 0 when no answer came. */
    readonly status: number,
    readonly reason: FailureReason,
  ) {
    super(`${action}: ${status || reason}`)
  }

  /** Trying again later may help. */
  get passing(): boolean {
    return ['network', 'timeout', 'stranger', 'busy', 'server'].includes(this.reason)
  }

  /** The practice understood and will never take this, whoever sends it again. */
  get isFinal(): boolean {
    return ['forbidden', 'request', 'size'].includes(this.reason)
  }

  /** The practice doesn't let this user in: no password that the device remembers may. */
  get refusesUser(): boolean {
    return this.reason === 'login' || this.reason === 'forbidden'
  }

  /** For the user, in their language. */
  get text(): string {
    return res[words[this.reason]]
  }
}

/** The log-in's token, sent with every request, and what happens when the practice no longer takes it. */
export const credentials = {
  token: null as string | null,
  /** `asked` when the user wants the exchange now. */
  refused: (_asked: boolean): void => {},
}

interface Options {
  timeout?: number
}

/** Sends one action and gives the practice's answer. Anything else, a hotel's log-in page too, is a failure. */
export async function post<A extends Action>(action: A, fields: ActionRequest<A>, { timeout = midTimeout }: Options = {}): Promise<ActionAnswer<A>> {
  return exchange(action, myURL(action), { method: 'POST', body: encodeFields({ ...fields, isBrisvo: session.isBrisvo }) }, timeout)
}

export async function exchange<A extends Action>(action: A, address: string, request: RequestInit, timeout = midTimeout): Promise<ActionAnswer<A>> {
  const answer = await reach(action, address, request, timeout)
  const body = await readJson(action, answer)
  return answer.ok && isAnswerTo(action, body) ? (body as ActionAnswer<A>) : refuse(action, answer.status, body)
}

const isAnswerTo = (action: Action, body: unknown): boolean => (action === 'CheckUsername' ? typeof body === 'boolean' : isAnswer(body))

/** The answer as it came, for the worker to read: parsing a whole herd would hold up the screen. */
export async function postForBytes<A extends Action>(action: A, fields: ActionRequest<A>, { timeout = longTimeout }: Options = {}): Promise<ArrayBuffer> {
  const answer = await reach(action, myURL(action), { method: 'POST', body: encodeFields({ ...fields, isBrisvo: session.isBrisvo }) }, timeout)
  if (!answer.ok || !answer.headers.get('Content-Type')?.includes('json')) return refuse(action, answer.status, await readJson(action, answer))
  return answer.arrayBuffer().catch((failure: unknown) => lose(action, failure))
}

function reach(action: Action, address: string, request: RequestInit, timeout: number): Promise<Response> {
  const headers = credentials.token ? { Authorization: `Bearer ${credentials.token}` } : undefined
  // The practice sends nobody elsewhere: who does is a stranger, and must not get what was sent.
  const options: RequestInit = { ...request, headers, signal: AbortSignal.timeout(timeout), redirect: 'manual', cache: 'no-store' }
  return fetch(address, options).catch((failure: unknown) => lose(action, failure))
}

/** Null for a page that isn't JSON. */
const readJson = (action: Action, answer: Response): Promise<unknown> =>
  answer.json().catch((failure: unknown) => (failure instanceof SyntaxError ? null : lose(action, failure)))

function lose(action: Action, failure: unknown): never {
  throw new ServerFailure(action, 0, failure instanceof DOMException && failure.name === 'TimeoutError' ? 'timeout' : 'network')
}

function refuse(action: Action, status: number, body: unknown): never {
  if (!isAnswer(body)) throw new ServerFailure(action, status, 'stranger')
  const { refused } = body as Refusal
  if (refused === 'token') credentials.refused(false)
  throw new ServerFailure(action, status, refused)
}

/** Records and lists travel as JSON that is percent-encoded once more before the form's own encoding. */
export function encodeFields(fields: Record<string, unknown>): URLSearchParams {
  const form = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) {
    const text = value === null || value === undefined ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value)
    form.set(name, encodedFields.has(name) ? encodeURIComponent(text) : text)
  }
  return form
}

/** Ends a failed exchange. Who started it by hand is told, and gets the screen back. */
export function commsErrorHandler(failure: unknown, byHand = false): void {
  if (!(failure instanceof ServerFailure)) return byHand ? BrisvoErrorHandler(failure) : void RecordError(failure)
  // Farms are out of reach for most of the day: only what was answered is worth a record.
  if (failure.status) tryAddBreadcrumb('Error', failure.message)
  if (!byHand) return
  outlets.stopProgress()
  if (failure.reason === 'token') credentials.refused(true)
  else toast.error(failure.text)
}
