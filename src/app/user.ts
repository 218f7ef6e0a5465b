import { Dialog } from 'quasar'
import { ask, toast } from '@/core/dialogs'
import { feedback, RecordError, tryAddBreadcrumb } from '@/core/errors'
import { upper } from '@/core/ids'
import { mayLeave } from '@/core/leaving'
import { during } from '@/core/progress'
import { appRouting, restartAt } from '@/core/routing'
import { session } from '@/core/session'
import { format, res, resCode } from '@/core/texts'
import { pause } from '@/core/values'
import { loadUserData, storeLoginPayload } from '@/data/exchange'
import { sendAfter, waitingText } from '@/data/outbox'
import { commsErrorHandler, credentials, post, ServerFailure } from '@/data/server'
import { UserPermissions, Users } from '@/data/tables'
import { unfinishedTasks } from '@/data/tasks'
import { LogMeIn, untilOffline, type LoggedIn } from '@/data/user/login'
import { _getPermissions, PermissionsModel } from '@/data/user/permissions'
import { ensureAvailableReportLanguagesExist } from '@/data/user/reportLanguages'
import { _getSettings, surroundings } from '@/data/user/settings'
import { saveServerSignature } from '@/data/user/signature'
import { startTelemetry, telemetry } from '@/data/user/telemetry'
import { _getUsersData, activeUser, lastUser, loadToken, passwordFits, restartApp, setActive, userNamed, type User } from '@/data/user/users'
import { doors, LoginModel } from '@/logic/security/login'
import { nameOfTask, recordedText } from '@/logic/tasks/sendState'
import { loadTaskManager, viewModel } from '@/models/user/TaskManager'
import { upgradeFrom } from '@/models/user/upgrade'
import { warmUp } from '@/pages/entries/animalForm'
import PasswordDialog from '@/pages/security/PasswordDialog.vue'
import { platform } from '@/platform'
import './exchanges'
import { showReleaseNotes } from './releaseNotes'
import { animateLoginStart, closeSplashScreen, progressInitBar, showSplash, stopSplash, updateSplashProgress } from './splash'
import { dailyUpdate, fullUpdate } from './updates'

// ---------------------------------------------------------------- who it is

/** At the start: whoever stays logged in is at home without being asked. */
export async function _isLoggedIn(): Promise<void> {
  const user = await during(res.GettingUser, activeUser)
  if (user) {
    animateLoginStart(true)
    return _loadUser(user, null)
  }
  progressInitBar()
  await welcomeBack().catch(RecordError)
  await appRouting.run('#Login')
  closeSplashScreen()
}

/** The log-in screen knows who was here last, and looks as they left it. */
async function welcomeBack(): Promise<void> {
  const last = await lastUser()
  if (!last) return
  surroundings.applyTheme(last.theme)
  LoginModel.lastUsername = last.username
}

/** Lets the user of the form in: by the practice if it can be reached, else by the password that it accepted last. */
export async function _logIn(form: LoginModel): Promise<void> {
  showSplash()
  animateLoginStart(false)
  const user = await userNamed(form.Username)
  const fits = !!user && (await passwordFits(form.Password, user.Password))
  // With the right password the device's own records will do, should the line be dead or slow.
  const signal = fits ? AbortSignal.timeout(untilOffline) : undefined
  const answered = (await mayAskPractice(fits ? user : null)) ? await LogMeIn(form, user, fits, signal).catch(onlyServerFailures) : null
  if (answered && !(answered instanceof ServerFailure)) return _loadUser(answered.user, form, answered)
  if (fits && !answered?.refusesUser) {
    await setActive(form.Active ? String(user.ID) : null)
    return _loadUser(user, form)
  }
  closeSplashScreen(0)
  if (answered?.reason === 'forbidden') form.fail(res.VetsLogInToBrisvoFarmersToTamsel, 'Username')
  else if (answered?.refusesUser) form.fail(answered.text, 'Password')
  // Of whom an older copy of the database has brought back, the device knows no password.
  else if (user && user.Password !== null) form.fail(res.PasswordNotValid, 'Password')
  else form.fail(answered?.text ?? res.TheFirstLogInOnThisDeviceNeedsTheInternet)
}

function onlyServerFailures(failure: unknown): ServerFailure {
  if (failure instanceof ServerFailure) return failure
  throw failure
}

doors.logIn = (form) =>
  _logIn(form).catch((failure: unknown) => {
    closeSplashScreen(0)
    form.fail(res.ThisDeviceCouldNotLogYouIn)
    RecordError(failure)
  })

/** Whom the device knows may have ruled out this connection. */
async function mayAskPractice(known: User | null): Promise<boolean> {
  const row = known && (await UserPermissions.find([known.ID]))
  const permissions = new PermissionsModel(row && (JSON.parse(row.Data) as object))
  return platform.connectionType() !== 'none' && permissions.getPermission('LogMeIn', permissions.Login)
}

// ---------------------------------------------------------------- when the log-in has run out

let asking = false
/** Who has answered "Later" is left in peace for an hour, unless they start an exchange themselves. */
let quietUntil = 0

credentials.refused = (byHand) => {
  if (asking || !session.currentUser || (!byHand && Date.now() < quietUntil)) return
  asking = true
  void askPassword().catch((failure: unknown) => {
    asking = false
    RecordError(failure)
  })
}

/** Queues and data stay as they are. */
async function askPassword(): Promise<void> {
  const user = await Users.find([session.currentUser])
  if (!user) return restartApp()
  Dialog.create({ component: PasswordDialog, componentProps: { username: user.Username, check: (password: string) => renewLogin(user, password) } })
    .onOk(() => void fullUpdate())
    .onDismiss(() => {
      asking = false
      quietUntil = Date.now() + 3_600_000
    })
}

/** Gives what went wrong, or nothing. */
async function renewLogin(user: User, password: string): Promise<string> {
  const typed = { Username: String(user.Username), Password: password, Active: user.Active === 'true', Res: resCode }
  try {
    const { answer, asked } = await LogMeIn(typed, user, await passwordFits(password, user.Password))
    // Nothing can be sent before this is stored, which would bring back what was there.
    await storeLoginPayload(answer.payload, answer.time, asked)
    credentials.token = answer.token
    return ''
  } catch (failure) {
    commsErrorHandler(failure)
    return failure instanceof ServerFailure ? failure.text : res.ThisDeviceCouldNotLogYouIn
  }
}

// ---------------------------------------------------------------- loading the user

/** Builds the user's working state from the device, adds what a log-in brought, and goes home. */
export async function _loadUser(user: User, form: LoginModel | null, loggedIn?: LoggedIn): Promise<void> {
  try {
    await sendAfter(loadData(user, form, loggedIn))
  } catch (failure) {
    feedback(failure, 'Error in txn applying user details')
    return stopSplash({ text: res.YourRecordsCouldNotBeLoadedNothingIsLost, step: res.TryAgain, go: platform.reload })
  }
  updateSplashProgress(40)
  await firstDownloads(!!loggedIn).catch(RecordError)
  void telemetry?.getStats().catch(RecordError)
  await endSplashLoadingSequence()
}

async function loadData(user: User, form: LoginModel | null, loggedIn?: LoggedIn): Promise<void> {
  session.currentUser = upper(String(user.ID))
  credentials.token = loggedIn?.answer.token ?? (await loadToken(user.ID).catch(noToken))
  await upgradeFrom(await loadTaskManager())
  if (loggedIn) viewModel.identify(loggedIn.answer.payload)
  await _getPermissions()
  await _getUsersData()
  const lastLogin = await _getSettings(form?.Res)
  if (loggedIn && session.isBrisvo) await saveServerSignature(loggedIn.answer.payload)
  if (lastLogin) viewModel.LastLoggedIn = lastLogin
  // Its version tells the next start that the upgrade is done.
  await viewModel.save()
  startTelemetry().login(form ? form.Active : null)
  await loadUserData()
  updateSplashProgress(35)
  if (loggedIn) await storeLoginPayload(loggedIn.answer.payload, loggedIn.answer.time, loggedIn.asked)
}

/** The practice will ask for the password. */
function noToken(failure: unknown): null {
  RecordError(failure)
  return null
}

const patience = 120_000

/** Waits for what the device has never had, but not for ever. */
async function firstDownloads(atLogin: boolean): Promise<void> {
  const done = Promise.all(dailyUpdate([], atLogin)).then(() => true)
  if (await Promise.race([done, pause(patience)])) return ensureAvailableReportLanguagesExist()
  tryAddBreadcrumb('Splash forceably closed 2 mins after std')
}

export async function endSplashLoadingSequence(): Promise<void> {
  await appRouting.run('#Home')
  closeSplashScreen(0)
  void fullUpdate()
  void showReleaseNotes().catch(RecordError)
  // What couldn't be loaded is loaded with its page.
  void warmUp().catch(() => {})
}

// ---------------------------------------------------------------- leaving

/** The practice forgets the log-in, if it can be reached: nobody should wait for that. */
const endLogin = (): Promise<unknown> => post('LogOut', {}, { timeout: 3000 }).catch(() => null)

/** The question, with what is on this device alone. Records of open visits go once those are complete. */
async function waitingHere(): Promise<string> {
  const unfinished = await unfinishedTasks().catch(() => [])
  const parts = [waitingText.value, recordedText(unfinished)].filter(Boolean)
  if (!parts.length) return res.AreYouSureYouWantToLogOut
  const names = unfinished.map((task) => `\n• ${nameOfTask(task)}`).join('')
  return `${format(res.NotSentYetFORMATO0FORMATCThisWaitsHereForYourNextLogIn, parts.join(', '))}${names && `\n${names}`}`
}

/** Nothing is deleted: the user's data stay for the next log-in. */
export async function _logOut(): Promise<void> {
  if (!(await ask(await waitingHere(), res.Logout, res.Cancel)) || !(await mayLeave())) return
  telemetry?.logout()
  try {
    await during(res.LoggingOut, () => Promise.all([setActive(null), endLogin()]))
  } catch (failure) {
    RecordError(failure)
    return toast.error(res.YourRecordsCannotBeOpened)
  }
  toast.success(res.LogoutSuccessful)
  showSplash()
  restartAt('#Login')
}
