import { RecordError } from '@/core/errors'
import { appVersion, session } from '@/core/session'
import { _setRes, resCode } from '@/core/texts'
import { deleteResources } from '@/data/resources'

/** After an update, texts and libraries come anew, which it may read otherwise; of everything else only the news. */
export async function upgradeFrom(version: string | null): Promise<void> {
  if (version === null || version === appVersion()) return
  session.firstTime = true
  await deleteResources()
  // Those on screen may still be the older version's.
  await _setRes(resCode).catch(RecordError)
}
