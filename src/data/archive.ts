import { reactive } from 'vue'
import { ask, choose, toast } from '@/core/dialogs'
import { RecordError, tryAddBreadcrumb } from '@/core/errors'
import { dayjs, type Dayjs } from '@/core/dates'
import { during, whileSaving } from '@/core/progress'
import { restartAt } from '@/core/routing'
import { packageType, session } from '@/core/session'
import { res } from '@/core/texts'
import { pause } from '@/core/values'
import { platform } from '@/platform'
import { toBeRead } from './opening'
import { ServerFailure, upload } from './server'
import { call, work } from './store'
import { putBy } from './user/settings'

/** Empties the device. `isCopied`: the practice has a copy of all that is on it. Set by whoever knows what would be lost. */
export const reset = { start: async (_isCopied: boolean): Promise<void> => {} }

const folder = 'Brisvo/Archives'
const timeForm = 'DDMMYYYY_HHmm_ssSSS'

export interface Archive {
  /** The file's name without ".db". */
  name: string
  date: Dayjs
  label: string
}

/** What the dialogs of an upload show. */
export const transfer = reactive({
  heading: '',
  percent: 0,
  /** The archives to choose from, while the user chooses. */
  choices: null as Archive[] | null,
  title: '',
  /** What happens with the chosen one. */
  step: '',
  chosen: (_archive: Archive | null): void => {},
  /** Ends the upload that runs. */
  cancel: (): void => {},
})

const liveName = (): string => (session.isBrisvo ? 'VetQUARVEL.db' : 'ReduDADIZEZ.db')

const archiveName = (): string => `VetQUARVEL_${putBy().format(timeForm)}`

/** Size of the database in megabytes, as last measured by an archive. */
export let dbSize = 1

/** Copies the database into the archives. It throws when there is no copy. */
export async function _archiveDB(): Promise<void> {
  await work('nameCopies').catch(RecordError)
  const file = await call('exportFile')
  const path = `${folder}/${archiveName()}.db`
  await platform.files.write(path, new Blob([file]))
  if ((await platform.files.read(path))?.size !== file.length) throw new Error('The archive is not complete')
  dbSize = file.length / 1024 / 1024
  tryAddBreadcrumb('ArchiveData')
  tryAddBreadcrumb('Current DB Size', `${dbSize.toFixed(2)}mb`)
}

/** All archives, the newest first. */
export async function listArchives(): Promise<Archive[]> {
  const files = (await platform.files.list(folder)).filter((file) => file.endsWith('.db'))
  return files
    .map((file) => ({ name: file.slice(0, -3), date: dayjs(file.slice('VetQUARVEL_'.length, -3), timeForm) }))
    .sort((one, other) => other.date.valueOf() - one.date.valueOf())
    .map(({ name, date }) => ({ name, date, label: date.isValid() ? date.format('DD/MM/YY HH:mm') : name }))
}

/** Deletes all archives, or those that the condition names. */
export async function deleteArchives(isGone: (archive: Archive) => boolean = () => true): Promise<void> {
  for (const archive of await listArchives()) if (isGone(archive)) await platform.files.remove(`${folder}/${archive.name}.db`)
}

/** Puts an archive in the place of the database, if it is sound, and starts the app anew. `mayLose`: nobody can say what is in the present one. */
export async function restoreDB(archive: string, mayLose = false): Promise<void> {
  try {
    const file = await platform.files.read(`${folder}/${archive}.db`)
    if (!file) throw new Error(`There is no archive ${archive}`)
    await during(res.Restoring, () => call('importFile', file, mayLose))
  } catch (failure) {
    RecordError(failure)
    toast.error(res.TheArchiveCouldNotBeRestoredYourDataIsUnchanged)
    return
  }
  toast.success('If I dont save the wee turtles, who will?')
  toast.success('Ahh! Save me from the wee turtles!')
  toast.success('They were to quick for me!')
  await during('', () => pause(toBeRead))
  restartAt('#Home')
}

/** Lets the user choose between the database and an archive, and sends it to the practice. */
export async function uploadDB(): Promise<void> {
  const archives = await during('', listArchives).catch((failure: unknown) => {
    RecordError(failure)
    return null
  })
  if (!archives) return
  if (!archives.length) return _uploadThisDB(false)
  const answer = await choose(res.WouldYouLikeToUploadThisDatabaseOrAPreviousBackup, [res.ThisDatabase, res.PreviousBackup, res.Cancel])
  if (answer === 0) return _uploadThisDB(false)
  const archive = answer === 1 && (await pickArchive(archives))
  if (archive) await uploadDatabase(archive.name, false)
}

export function pickArchive(archives: Archive[], step = res.Upload, title = res.SelectADatabaseToUpload): Promise<Archive | null> {
  return new Promise((resolve) => {
    Object.assign(transfer, { step, title, choices: archives })
    transfer.chosen = (archive) => {
      transfer.choices = null
      resolve(archive)
    }
  })
}

export const _uploadThisDB = (silent: boolean): Promise<void> => uploadDatabase(null, silent)

/** Sends an archive, or the database itself, and offers to begin anew. A silent one leaves no breadcrumbs. */
export async function uploadDatabase(archive: string | null, silent: boolean): Promise<void> {
  if (!(await ask(res.AreYouSureYouWantToUploadThisDatabase, res.OK, res.Cancel)) || !(await sendCopy(archive, silent))) return
  if (await ask(res.WouldYouLikeToResetTheApplication, res.Yes, res.No)) await reset.start(!archive)
}

/** True once the practice has it. Otherwise the user has been told why not. */
export async function sendCopy(archive: string | null = null, silent = false): Promise<boolean> {
  const leave = silent ? () => {} : tryAddBreadcrumb
  const control = new AbortController()
  leave('Uploading Database', 'Start')
  // Its dialog keeps the user from other work, and has the way out.
  Object.assign(transfer, { percent: 0, heading: res.UploadingDatabase, cancel: () => control.abort() })
  try {
    const size = await whileSaving(res.UploadingDatabase, sendDatabase(archive, control.signal))
    leave('Uploading Database', `Complete (Code: 200, Sent: ${size})`)
  } catch (failure) {
    if (control.signal.aborted) {
      leave('Uploading Aborted')
      return false
    }
    leave(failure instanceof ServerFailure && failure.status ? 'Uploading Database Server Error Code' : 'Uploading Database', (failure as Error).message)
    toast.error(failure instanceof ServerFailure ? `${res.ErrorUploadingDatabase} ${failure.text}` : res.ErrorUploadingDatabase)
    return false
  } finally {
    transfer.heading = ''
  }
  toast.success(res.DatabaseUploadedSuccessfully)
  return true
}

/** Gives the bytes that the practice has now. */
async function sendDatabase(archive: string | null, signal: AbortSignal): Promise<number> {
  const file = archive ? await platform.files.read(`${folder}/${archive}.db`) : new Blob([await call('exportFile')])
  if (!file) throw new Error(`There is no archive ${archive}`)
  const form = new FormData()
  form.append('User', session.currentUser)
  form.append('file', new Blob([file], { type: 'application/binary' }), archive ? `${archive}.db` : liveName())
  signal.throwIfAborted()
  await upload(form, (percent) => (transfer.percent = percent), signal)
  return file.size
}

/** Deletes the database and starts at the log-in with a new one. Only a reset does that, which knows what would be lost. `mayLose`: see `restoreDB`. */
export async function _deleteManager(mayLose: boolean): Promise<void> {
  try {
    await during(`${res.Resetting} ${packageType()}`, () => call('wipe', mayLose))
  } catch (failure) {
    RecordError(failure)
    toast.error(res.TheDatabaseCouldNotBeDeleted)
    return
  }
  toast.success(res.ResetComplete)
  await during('', () => pause(toBeRead))
  restartAt('#Login')
}
