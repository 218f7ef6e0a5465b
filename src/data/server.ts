import { toast } from '@/core/dialogs'
import { BrisvoErrorHandler, outlets, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { platform } from '@/platform'
import { encodedFields, type Action, type ActionAnswer, type ActionRequest } from './contract/actions'
import { actionPath, isAnswer, type Refusal, type RefusalReason } from './contract/answers'
import { Patience } from './patience'
import { work } from './store'
import { join } from './worker/cut'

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

/** Milliseconds in which nothing has moved after which a request counts as lost. */
export const midTimeout = 60_000
/** For downloads that may hold a whole practice, which has to be put together first. */
const longTimeout = 300_000
/** Bytes that the worst line still carries in a millisecond. The browser doesn't tell how far a request has gone up. */
const worstLine = 2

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

  /** It may have arrived all the same, also when a gateway has given up waiting for the practice. */
  get isUnanswered(): boolean {
    return ['network', 'timeout'].includes(this.reason) || (this.reason === 'stranger' && [502, 504].includes(this.status))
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
  /** Ends the request, also while data flow. */
  signal?: AbortSignal
}

/** Sends one action and gives the practice's answer. Anything else, a hotel's log-in page too, is a failure. */
export async function post<A extends Action>(action: A, fields: ActionRequest<A>, options: Options = {}): Promise<ActionAnswer<A>> {
  return exchange(action, myURL(action), sending(fields), options)
}

/** Sends a body that the worker has encoded. */
export const postEncoded = async <A extends Action>(action: A, body: ArrayBuffer): Promise<ActionAnswer<A>> =>
  exchange(action, myURL(action), { method: 'POST', body: new Blob([body], { type: 'application/x-www-form-urlencoded;charset=UTF-8' }) })

export async function exchange<A extends Action>(action: A, address: string, request: RequestInit, options: Options = {}): Promise<ActionAnswer<A>> {
  return conclude(action, await reach(action, address, request, options))
}

/** The answer as it came, for the worker to read: parsing a whole herd would hold up the screen. */
export const postForBytes = async <A extends Action>(action: A, fields: ActionRequest<A>): Promise<ArrayBuffer> =>
  join(await postForPieces(action, fields)).buffer

async function postForPieces<A extends Action>(
  action: A,
  fields: ActionRequest<A>,
  { timeout = longTimeout, signal }: Options = {},
): Promise<Received['pieces']> {
  const answer = await reach(action, myURL(action), sending(fields), { timeout, signal })
  return answer.ok && answer.isJson ? answer.pieces : refuse(action, answer.status, readJson(answer))
}

/** An answer in which the members with these names stay as they came. */
export type InParts<Whole, Name extends string> = Whole extends string | number | boolean | null | undefined | readonly unknown[] ? Whole
  : { [Key in keyof Whole]: Key extends Name ? ArrayBuffer : InParts<Whole[Key], Name> }

/** The answer with its large parts as bytes, for the worker to read. The small rest is for the screen. */
export async function postInParts<A extends Action, Name extends string>(
  action: A,
  fields: ActionRequest<A>,
  names: readonly Name[],
  options?: Options,
): Promise<InParts<ActionAnswer<A>, Name>> {
  const [answer] = await work('takeAnswerApart', await postForPieces(action, fields, options), names)
  return isAnswer(answer) ? (answer as unknown as InParts<ActionAnswer<A>, Name>) : refuse(action, 200, answer)
}

const sending = (fields: object): RequestInit => ({ method: 'POST', body: encodeFields({ ...fields, isBrisvo: session.isBrisvo }) })

interface Received {
  ok: boolean
  status: number
  isJson: boolean
  pieces: Uint8Array<ArrayBuffer>[]
}

const sizeOf = (body: RequestInit['body']): number => (body instanceof Blob ? body.size : String(body ?? '').length)

async function reach(action: Action, address: string, request: RequestInit, { timeout = midTimeout, signal }: Options): Promise<Received> {
  const patience = new Patience(timeout, signal)
  patience.renew(sizeOf(request.body) / worstLine)
  const headers = credentials.token ? { Authorization: `Bearer ${credentials.token}` } : undefined
  // The practice sends nobody elsewhere: who does is a stranger, and must not get what was sent.
  const options: RequestInit = { ...request, headers, signal: patience.signal, redirect: 'manual', cache: 'no-store' }
  try {
    const answer = await fetch(address, options)
    return { ok: answer.ok, status: answer.status, isJson: !!answer.headers.get('Content-Type')?.includes('json'), pieces: await patience.read(answer) }
  } catch (failure) {
    return lose(action, failure)
  } finally {
    patience.end()
  }
}

/**
 * Sends the database and tells how far it is, which only this older kind of request knows. It follows to other addresses:
 * a stranger's gets nothing, because the browser asks there first, and no answer from elsewhere counts.
 */
export async function upload(body: FormData, progress: (percent: number) => void, signal: AbortSignal): Promise<ActionAnswer<'upload'>> {
  const address = myURL('upload')
  const patience = new Patience(midTimeout, signal)
  const request = new XMLHttpRequest()
  request.open('POST', address)
  if (credentials.token) request.setRequestHeader('Authorization', `Bearer ${credentials.token}`)
  request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
    patience.renew()
    if (lengthComputable) progress((loaded / total) * 100)
  }
  patience.signal.onabort = () => request.abort()
  const answered = new Promise<string>((resolve, reject) => {
    request.onload = () => resolve(request.responseURL === address ? request.responseText : '')
    request.onerror = () => reject(new TypeError('No connection'))
    request.onabort = () => reject(patience.signal.reason as Error)
  })
  patience.renew()
  request.send(body)
  const text = await answered.catch((failure: unknown) => lose('upload', failure)).finally(() => patience.end())
  return conclude('upload', { ok: request.status === 200, status: request.status, pieces: [new TextEncoder().encode(text)] })
}

/** Null for a page that isn't JSON. */
function readJson({ pieces }: Pick<Received, 'pieces'>): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(join(pieces)))
  } catch {
    return null
  }
}

const isAnswerTo = (action: Action, body: unknown): boolean => (action === 'CheckUsername' ? typeof body === 'boolean' : isAnswer(body))

/** Only the practice's own word counts, whatever the status. */
function conclude<A extends Action>(action: A, answer: Omit<Received, 'isJson'>): ActionAnswer<A> {
  const body = readJson(answer)
  return answer.ok && isAnswerTo(action, body) ? (body as ActionAnswer<A>) : refuse(action, answer.status, body)
}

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
function encodeFields(fields: Record<string, unknown>): URLSearchParams {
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
  else if (!failure.status) toast.info(platform.connectionType() === 'none' ? res.NoSignalSavedOnThisDevice : failure.text)
  else toast.error(failure.text)
}
