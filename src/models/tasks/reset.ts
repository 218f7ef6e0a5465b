import { dayjs, localText } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { BrisvoErrorHandler, tryAddBreadcrumb } from '@/core/errors'
import { during } from '@/core/progress'
import { appVersion, packageType, session } from '@/core/session'
import { format, res } from '@/core/texts'
import { _archiveDB, _deleteManager } from '@/data/archive'
import { download, sendAll } from '@/data/exchange'
import { countWaiting, waiting } from '@/data/outbox'
import { commsErrorHandler, postEncoded, ServerFailure } from '@/data/server'
import { read } from '@/data/store'
import { permissions } from '@/data/user/permissions'
import { encoded } from './completion'
import { tasksDownload } from './exchange'
import { _getTaskModel } from './store'
import type { Task } from './Task'
import { viewModel } from '../user/TaskManager'

/** Empties the device and starts anew, once the practice has everything or the user knows what would be lost. */
export async function resetDevice(): Promise<void> {
  if (!permissions?.getPermission('ResetSync', permissions.Login)) {
    return toast.warning(res.NoConnectionAvailableResetCannotOccurWithoutAnInternetConnectionPleaseTryAgainLater)
  }
  if (!(await ask(res.AreYouSureYouWouldLikeToResetAllDataEntriesWillBeSynced, res.Reset, res.Cancel))) return
  try {
    if (!(await during(`${res.Resetting} ${packageType()}`, secureRecords))) return
  } catch (failure) {
    // Nothing has been deleted.
    return failure instanceof ServerFailure ? commsErrorHandler(failure, true) : BrisvoErrorHandler(failure)
  }
  await _deleteManager()
}

/** False when the user would rather keep what the practice doesn't take. */
async function secureRecords(): Promise<boolean> {
  await sendAll()
  await countWaiting()
  if (waiting.value && !(await ask(format(res.FORMATO0FORMATCRecordsHaveNotReachedThePracticeAndWouldBeLost, waiting.value), res.Reset, res.Cancel))) return false
  await _archiveDB()
  // The copies that go now are whole: they would undo what the office has changed since.
  await download(tasksDownload)
  tryAddBreadcrumb('ResetSync')
  await postEncoded('ResetSync', await encoded(await openTasks(), {}, { practiceID: viewModel.PracticeID, deviceID: encodeURIComponent(viewModel.Device), version: appVersion() }))
  return true
}

/** With what was recorded on them: the next log-in brings it back. */
async function openTasks(): Promise<Task[]> {
  const rows = await read<{ ID: string }>(
    "SELECT ID FROM Tasks WHERE TaskManagerID = ? AND coalesce(SyncDate, '') = '' AND DateModified > ?",
    [session.currentUser, localText(dayjs().subtract(1, 'year'))],
  )
  const tasks = await Promise.all(rows.map(({ ID }) => _getTaskModel(ID)))
  return tasks.filter((task) => task !== null)
}
