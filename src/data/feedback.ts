import { outlets } from '@/core/errors'
import { session } from '@/core/session'
import { platform } from '@/platform'
import type { ActionRequest } from './contract/actions'
import { post } from './server'

/** Reports that could not be sent, a line each. */
const kept = 'feedback.jsonl'
/** The newest tell most; an old phone without a network may have collected many. */
const most = 20

type Report = Pick<ActionRequest<'CreateFeedbackError'>, 'error' | 'comments'>

const keep = (reports: Report[]): Promise<void> => platform.files.append(kept, reports.map((report) => `${JSON.stringify(report)}\n`).join(''))

/** Reports of failures that nobody can store yet: they go at once, or wait in a small file. */
async function send(reports: Report[]): Promise<void> {
  for (const [index, report] of reports.entries()) {
    try {
      if (platform.connectionType() === 'none') return await keep(reports.slice(index))
      await post('CreateFeedbackError', { ...report, userID: session.currentUser, device: platform.device })
    } catch {
      return keep(reports.slice(index))
    }
  }
}

/** Sends the reports that waited. */
export async function sendKeptFeedback(): Promise<void> {
  const file = await platform.files.read(kept)
  if (!file) return
  const lines = (await file.text()).split('\n').filter(Boolean).slice(-most)
  await platform.files.remove(kept)
  await send(lines.map((line) => JSON.parse(line) as Report))
}

/** Connects the failures of the start-up to the practice. The start doesn't wait for the reports of the last one. */
export function connectFeedback(): void {
  outlets.feedback = (error, comments) => send([{ error, comments }])
  void sendKeptFeedback().catch((failure: unknown) => console.debug('Reports not sent:', failure))
}
