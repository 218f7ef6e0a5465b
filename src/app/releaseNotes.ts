import { tell } from '@/core/dialogs'
import { appVersion, session } from '@/core/session'
import { format, res } from '@/core/texts'

/** Tells once after an update what is new. Each release writes its own `locale/releaseNotes.json`. */
export async function showReleaseNotes(): Promise<void> {
  if (!session.firstTime) return
  const { default: notes } = await import('../../locale/releaseNotes.json')
  const lines = (Object.keys(notes) as (keyof typeof notes)[]).map((note) => `• ${res[note]}`)
  if (lines.length) await tell([format(res.NewInFORMATO0FORMATC, appVersion()), '', ...lines].join('\n'), res.OK)
}
