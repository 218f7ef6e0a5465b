import { ask, choose } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { mayLeave } from '@/core/leaving'
import { during } from '@/core/progress'
import { packageType, session } from '@/core/session'
import { res } from '@/core/texts'
import { _archiveDB, _deleteManager, deleteArchives, reset, restoreDB, sendCopy, type Archive } from '@/data/archive'
import type { Unsent } from '@/data/exchange'
import { ServerFailure } from '@/data/server'
import { isStoreBlocked, read } from '@/data/store'
import { sendEverything, unsent } from './unsent'

export async function resetDevice(): Promise<void> {
  if (await ask(res.AreYouSureYouWouldLikeToResetAllDataEntriesWillBeSynced, res.Reset, res.Cancel)) await emptyDevice()
}

reset.start = (isCopied) => emptyDevice(isCopied ? 'sent' : 'none')

/** Whether the practice has a copy of all data. Those of another server can't go to this one. */
type Copy = 'none' | 'sent' | 'impossible'

/** What takes the place of the records on this device. */
interface Successor {
  step: string
  doing: string
  /** Told what only this device has; null when that can't be read. */
  put: (left: readonly Unsent[] | null) => Promise<void>
}

const nothing = (): Successor => ({
  step: res.Reset,
  doing: `${res.Resetting} ${packageType()}`,
  async put(left) {
    // Clients' addresses stay on no device for the sake of records that the practice has.
    if (left?.length === 0) await deleteArchives().catch(RecordError)
    await _deleteManager(!left)
  },
})

export const emptyDevice = (copy: Copy = 'none'): Promise<void> => replaceRecords(nothing(), copy)

/** Brings back a copy of the database. */
export async function restoreCopy({ name }: Archive): Promise<void> {
  if (!(await ask(res.AreYouSureYouWantToRestoreThisBackup, res.Restore, res.Cancel))) return
  await replaceRecords({ step: res.Restore, doing: res.RestoringBackup, put: (left) => restoreDB(name, !left) })
}

/**
 * The only way to give up what is on a device. Everything goes to the practice first, and the user has read the name of what doesn't.
 * Nobody gives up a colleague's records that could still be sent, or copied.
 */
async function replaceRecords(successor: Successor, copy: Copy = 'none'): Promise<void> {
  if (!(await mayLeave())) return
  const obstacle = await during(successor.doing, send)
  const left = await unsent()
  const colleagues = left?.filter(({ user }) => user && user !== session.currentUser)
  if (copy === 'none' && (!colleagues || colleagues.length)) return sendCopyFirst(successor, colleagues)
  const question = [obstacle, await lossOf(left, copy)].filter(Boolean).join('\n\n')
  // The safe answer lies where the thumb has just said yes.
  if (question && (await choose(question, [res.Cancel, successor.step])) !== 1) return
  // A full device may have no room for it.
  if (left?.length !== 0) await _archiveDB().catch(RecordError)
  await successor.put(left)
}

/** Colleagues can send their own in the same way. Who doesn't come back leaves it in the copy. */
async function sendCopyFirst(successor: Successor, colleagues: readonly Unsent[] | undefined): Promise<void> {
  const text = colleagues
    ? `${res.ThisWaitsForTheLogInOfWhoRecordedIt}\n${await listOf(colleagues)}\n\n${res.IfSomebodyDoesNotComeBackSendACopyFirst}`
    : unreadable()
  if ((await choose(text, [res.OK, res.UploadDatabase])) === 1 && (await sendCopy())) await replaceRecords(successor, 'sent')
}

/** Gives what stood in the way, in the user's words. */
async function send(): Promise<string> {
  if (!session.currentUser || isStoreBlocked()) return ''
  try {
    await sendEverything()
    return ''
  } catch (failure) {
    if (failure instanceof ServerFailure) return `${failure.text} ${res.AfterTheResetLoggingInNeedsTheInternet}`
    RecordError(failure)
    return res.NotEverythingCouldBeSent
  }
}

const unreadable = (): string =>
  `${res.TheRecordsHereCannotBeReadSoNobodyCanSayWhatWouldBeLost} ${res.SavedSelectionsOfHerdVisitsOwnProtocolsAndTestGroupsLieOnlyHere}`

async function lossOf(left: readonly Unsent[] | null, copy: Copy): Promise<string> {
  if (!left) return unreadable()
  if (!left.length) return ''
  const reason = session.currentUser ? '' : `${res.NobodyIsLoggedInSoNothingCanBeSent} `
  return `${reason}${copy === 'sent' ? res.ThePracticeHasThisOnlyInTheCopy : res.ThisHasNotReachedThePracticeAndWouldBeLost}\n${await listOf(left)}`
}

/** Each by its name, below that of the person who recorded it. */
async function listOf(records: readonly Unsent[]): Promise<string> {
  const users = await read<{ ID: string; Name: string }>('SELECT UPPER(ID) AS ID, Name FROM Users')
  const people = [...new Set(records.map(({ user }) => user))]
  return people.map((person) =>
    [
      '',
      ...users.filter(({ ID }) => ID === person).map(({ Name }) => Name),
      ...records.filter(({ user }) => user === person).map(({ name }) => `• ${name}`),
    ].join('\n')
  ).join('\n')
}
