import { dayjs, readDate } from '@/core/dates'
import { goBack } from '@/core/back'
import { Error as ErrorRecord, outlets, tryAddBreadcrumb } from '@/core/errors'
import { hasEdits } from '@/core/leaving'
import { clearProcess, progress } from '@/core/progress'
import { appRouting, followAddress, isRestarting, restartAt } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import { session } from '@/core/session'
import { _setRes, hasText, res } from '@/core/texts'
import { connectFeedback } from '@/data/feedback'
import { openStore } from '@/data/opening'
import { settings } from '@/data/user/settings'
import { telemetry } from '@/data/user/telemetry'
import { listenToReaders } from '@/logic/devices/reader'
import { completeWithNote } from '@/logic/notes/completion'
import { followWithNote } from '@/logic/notes/follow'
import { isCalendarVisible } from '@/logic/tasks/menu'
import { platform } from '@/platform'
import { addRoutes, loadCalendar } from './routes'
import './settings'
import { connectSpeaker } from './speaker'
import { closeSplashScreen, splash, stopSplash } from './splash'
import { autoUpdate, automaticUpdates, hourlyUpdate, onOnlineUpdates } from './updates'
import { _isLoggedIn } from './user'

/** The package of the vet edition; any other is the farm edition's. */
const vetPackage = import.meta.env.VITE_VET_PACKAGE || 'app.brisvo.vet'

/** Brings the app from the first line of code to the log-in or home screen. */
export async function onDeviceReady(): Promise<void> {
  session.isBrisvo = platform.packageId.includes(vetPackage)
  orientationLockdown()
  connectSpeaker()
  listenToDevice()
  listenToReaders()
  addRoutes()
  followWithNote()
  completeWithNote()
  try {
    connectFeedback()
    // Most are logged in: their first screen loads meanwhile.
    loadCalendar().catch(() => {})
    // Both take a while, and neither needs the other.
    const [opened] = await Promise.all([
      openStore(session.isBrisvo ? 'vet' : 'farm'),
      _setRes(platform.language).catch(() => _setRes('en')),
    ])
    if (opened === 'ready') {
      await _isLoggedIn()
      followAddress()
    } else if (opened === 'other-environment') {
      await appRouting.run('#ResetForEnvironment')
      closeSplashScreen()
    }
  } catch (failure) {
    outlets.feedback?.(new ErrorRecord(failure), 'The start could not go on').catch(() => {})
    stopSplash({
      text: hasText('TheAppCouldNotStart') ? res.TheAppCouldNotStart : 'The app could not start.',
      step: hasText('TryAgain') ? res.TryAgain : 'Try again',
      go: platform.reload,
    })
  }
}

/** Locks the screen the way this kind of device is held. Not every browser does that: the layout follows the device. */
function orientationLockdown(): void {
  arrange()
  platform.lockOrientation(layout.orientation)
  platform.on('turn', arrange)
}

/** Shows the page smaller where its screens wouldn't fit. */
function arrange(): void {
  const { width, height } = platform.screen
  document.body.classList.remove(`device-${layout.deviceType}`)
  Object.assign(layout, layoutFor(width, height))
  document.body.classList.add(`device-${layout.deviceType}`)
  document.body.style.setProperty('--zoom', String(layout.zoom))
  platform.scalePage(layout.zoom < 1 ? width / layout.zoom : null)
}

function listenToDevice(): void {
  platform.on('pause', () => {
    tryAddBreadcrumb('Pause')
    clearProcess()
  })
  platform.on('resume', () => {
    tryAddBreadcrumb('Resume')
    // A new day starts with a new log-in, which fetches the day's work. Who is at work goes on: the exchange needs no restart.
    const lastLogin = readDate(settings?.LastLoggedIn)
    if (lastLogin && dayjs().diff(lastLogin, 'day') >= 1 && isCalendarVisible() && !hasEdits()) restartAt('#Home')
    else void runUpdates(false)
  })
  platform.on('online', () => void onOnlineUpdates().then(() => runUpdates(true)))
  // What takes the taps away takes the button too.
  platform.on('back', () => void (progress.blocked.value || goBack()))
  window.addEventListener('error', ({ message, filename, lineno, error }) => myErrorHandler(message, filename, lineno, error))
  window.addEventListener('unhandledrejection', ({ reason }) => myErrorHandler(String(reason), '', 0, reason))
  let calling = false
  window.addEventListener('click', ({ target }) => (calling = target instanceof Element && !!target.closest('a[href^="tel:"], a[href^="mailto:"]')), true)
  // A call or an e-mail opens in another app, and this page stays.
  window.addEventListener('beforeunload', (event) => {
    if (!isRestarting() && !splash.visible && !calling) event.preventDefault()
  })
  window.addEventListener('pagehide', () => isRestarting() || telemetry?.exitBrisvo())
}

async function runUpdates(force: boolean): Promise<void> {
  await autoUpdate()
  await automaticUpdates()
  await hourlyUpdate(force)
}

/** Failures that nobody caught: kept for the practice once a user is loaded. The screen is freed in any case. */
function myErrorHandler(message: string, address: string, line: number, failure: unknown): void {
  outlets.stopProgress()
  if (!session.currentUser) return
  const record = new ErrorRecord({ Name: message, Message: `${address} line: ${line}`, Stack: (failure as { stack?: string } | null)?.stack ?? '' })
  record.save().catch((lost: unknown) => console.debug('Error lost:', message, lost))
  tryAddBreadcrumb('UnhandledException', message)
}
