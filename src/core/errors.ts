import { localText, type WallTime } from './dates'
import { newGuid } from './ids'
import { Model } from './model'

/** The platform's own error; in this app `Error` is the record below. */
export const PlatformError = globalThis.Error

/** Where failures go. Whoever stores, sends or shows them sets the outlet. */
export const outlets = {
  /** Stores a usage breadcrumb; set while a user is loaded. */
  breadcrumb: null as ((name: string, params: string) => void) | null,
  /** Sends a report to the practice at once, or keeps it for the next start. */
  feedback: null as ((report: Error, comments: string) => Promise<void>) | null,
  saveError: null as ((record: Error) => Promise<void>) | null,
  /** Takes down the progress indicators, so that no failure leaves the screen blocked. */
  stopProgress: () => {},
  showError: (_text: string) => {},
}

/** A failure as it is stored and sent to the practice. */
export class Error extends Model {
  ID = newGuid()
  Name = ''
  Message = ''
  Stack = ''
  EventDate: WallTime = localText()

  constructor(source?: unknown) {
    super()
    if (typeof source === 'string') this.Message = source
    else if (source && typeof source === 'object') Object.assign(this, source)
    const { name, message, stack } = (source ?? {}) as Partial<globalThis.Error>
    this.Stack = (this.Stack || stack || new PlatformError().stack || '').replace(/[^A-Za-z0-9\- \t\n]/g, '_')
    this.Message ||= message ?? ''
    this.Name ||= name ?? ''
  }

  _JSONify(): string {
    return JSON.stringify(this)
  }

  async save(): Promise<void> {
    await outlets.saveError?.(this)
  }
}

/** Any failure as a text; never fails itself. */
export function ErrorToString(failure: unknown): string {
  try {
    if (failure === undefined) return ''
    if (failure instanceof PlatformError) return String(failure)
    if (typeof failure !== 'object') return String(failure)
    const text = JSON.stringify(failure)
    return text === '{}' ? String(failure) : text
  } catch {
    return 'we had an error but there was an error reporting the error in ErrorToString'
  }
}

let recording = false

/** Records a failure and frees the screen. Gives the failure's text. */
export function RecordError(failure: unknown): string {
  const text = ErrorToString(failure)
  console.debug('RecordError was passed the following error:', failure)
  outlets.stopProgress()
  // A failure while recording a failure would come back here for ever.
  if (recording) return text
  recording = true
  try {
    if (outlets.breadcrumb) outlets.breadcrumb('Error', text)
    else feedback(failure)
  } finally {
    recording = false
  }
  return text
}

/** For what the user started: records the failure and tells them. */
export function BrisvoErrorHandler(failure: unknown): void {
  const text = RecordError(failure)
  if (text) outlets.showError(text)
}

export const tryAddBreadcrumb = (name: string, params = ''): void => outlets.breadcrumb?.(name, params)

/** Reports a failure to the practice without waiting; used by the start-up, before there is a user to store it for. */
export function feedback(failure: unknown, comments = ''): void {
  void outlets.feedback?.(new Error(failure), comments).catch(() => {})
}
