import { Events } from './events'
import { browserFiles } from './files'
import { browserSecrets } from './secrets'
import type { ConnectionType, DeviceInfo, Platform } from './types'

/** The browser's own question whether to install the app. It can be asked once. */
interface InstallQuestion extends Event {
  prompt(): Promise<{ outcome: 'accepted' | 'dismissed' }>
}

interface NetworkInformation extends EventTarget {
  type?: string
  effectiveType?: string
}

/** The platform as a phone's browser offers it. What a browser lacks does nothing. */
export function browserPlatform(): Platform {
  const events = new Events()
  watchLifecycle(events)
  watchHistory(events)
  watchEscape(events)
  screen.orientation?.addEventListener('change', () => events.emit('turn'))
  const packageId = pageSetting('package')
  const folder = packageId.split('.').at(-1) ?? packageId
  return {
    packageId,
    appName: pageSetting('application-name'),
    appVersion: __VERSION__,
    debug: __DEBUG__,
    device: describeDevice(navigator.userAgent),
    language: navigator.language,
    get screen() {
      return screenAsHeld()
    },
    connectionType,
    on: events.on,
    lockOrientation(orientation) {
      const lockable = screen.orientation as ScreenOrientation & { lock?(to: string): Promise<void> }
      lockable?.lock?.(orientation).catch(() => {})
    },
    scalePage(width) {
      document.querySelector('meta[name=viewport]')?.setAttribute(
        'content',
        `width=${width ? Math.round(width) : 'device-width'}, ${width ? '' : 'initial-scale=1, '}viewport-fit=cover, interactive-widget=resizes-content`,
      )
    },
    position: () =>
      new Promise((resolve, reject) => {
        navigator.geolocation.getCurrentPosition(({ coords: { latitude, longitude } }) => resolve({ latitude, longitude }), reject, {
          enableHighAccuracy: true,
          timeout: 30_000,
        })
      }),
    mayLocate: async () => (await navigator.permissions.query({ name: 'geolocation' })).state === 'granted',
    openWeb: (address) => void window.open(address, '_blank', 'noopener'),
    canShare: (file, name) => canShare(shared(file, name)),
    async share(file, name) {
      const data = shared(file, name)
      if (!canShare(data)) return false
      await navigator.share(data).catch((failure: unknown) => {
        // The user has changed their mind.
        if (!(failure instanceof DOMException && failure.name === 'AbortError')) throw failure
      })
      return true
    },
    save(file, name) {
      const link = Object.assign(document.createElement('a'), { href: URL.createObjectURL(file), download: name })
      link.click()
      // The browser reads it after the click, and doesn't say when it has.
      setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
    },
    reload: () => location.reload(),
    files: browserFiles(folder),
    secrets: browserSecrets(folder),
    storage: {
      keep: async () => (await navigator.storage?.persisted?.()) || ((await navigator.storage?.persist?.()) ?? false),
      installed: () => matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true,
      installer: watchInstaller(),
      async free() {
        const { quota = 0, usage = 0 } = await navigator.storage.estimate()
        return quota - usage
      },
    },
    serial: 'serial' in navigator ? navigator.serial : null,
  }
}

/** Some systems tell the size for one way alone. */
function screenAsHeld(): Platform['screen'] {
  const [short, long] = [Math.min(screen.width, screen.height), Math.max(screen.width, screen.height)]
  const isUpright = screen.orientation?.type.startsWith('portrait') ?? screen.width < screen.height
  return isUpright ? { width: short, height: long } : { width: long, height: short }
}

/** On a keyboard, Escape is the back button. Nobody else hears of it: one press would close two things. */
function watchEscape(events: Events): void {
  window.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!event.repeat) events.emit('back')
  }, true)
}

const shared = (file: Blob, name: string): ShareData => ({ files: [new File([file], name, { type: file.type })] })
const canShare = (data: ShareData): boolean => navigator.canShare?.(data) ?? false

const pageSetting = (name: string) => document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content ?? ''

function describeDevice(userAgent: string): DeviceInfo {
  const android = /Android ([\d.]+)(?:; ([^;)]+))?/.exec(userAgent)
  if (android) return { platform: 'Android', version: android[1] ?? '', model: android[2]?.trim() ?? '', manufacturer: '' }
  // iPads call themselves Macs; only their touch screen tells.
  const apple = /(iPhone|iPad).*? OS ([\d_]+)/.exec(userAgent)
  if (apple) return { platform: 'iOS', version: apple[2]!.replaceAll('_', '.'), model: apple[1]!, manufacturer: 'Apple' }
  if (/Macintosh/.test(userAgent) && navigator.maxTouchPoints > 1) return { platform: 'iOS', version: '', model: 'iPad', manufacturer: 'Apple' }
  return { platform: 'browser', version: '', model: userAgent, manufacturer: '' }
}

/** Browsers that don't tell the kind of network say "unknown", which counts as both Wi-Fi and mobile data. */
function connectionType(): ConnectionType {
  if (!navigator.onLine) return 'none'
  const network = (navigator as { connection?: NetworkInformation }).connection
  switch (network?.type) {
    case 'wifi':
    case 'ethernet':
    case 'none':
      return network.type
    case 'cellular':
      return 'cellular'
    default:
      return 'unknown'
  }
}

function watchInstaller(): () => (() => Promise<boolean>) | null {
  let question: InstallQuestion | null = null
  window.addEventListener('beforeinstallprompt', (event) => (question = event as InstallQuestion))
  const install = async (): Promise<boolean> => {
    const answer = await question?.prompt()
    question = null
    return answer?.outcome === 'accepted'
  }
  return () => question && install
}

function watchLifecycle(events: Events): void {
  document.addEventListener('visibilitychange', () => events.emit(document.hidden ? 'pause' : 'resume'))
  window.addEventListener('online', () => events.emit('online'))
  window.addEventListener('offline', () => events.emit('offline'))
  // From mobile data to Wi-Fi the device was never offline, but what waited for Wi-Fi may go now.
  let last = connectionType()
  ;(navigator as { connection?: NetworkInformation }).connection?.addEventListener?.('change', () => {
    const now = connectionType()
    if (now !== last && last !== 'none' && now !== 'none') events.emit('online')
    last = now
  })
}

/**
 * The back button walks the page's history, whose entries are numbered. Reaching an earlier one means that the button was
 * pressed. The app hears of it once it stands on its own entry again: until then its address is that of another screen.
 */
function watchHistory(events: Events): void {
  if (!(history.state > 0)) {
    history.replaceState(0, '')
    // More than one, because a slow phone returns only after the second press of an impatient thumb.
    for (const entry of [1, 2, 3, 4]) history.pushState(entry, '')
  }
  let own = history.state as number
  // Going there and back must not move the page.
  history.scrollRestoration = 'manual'
  window.addEventListener('popstate', ({ state }) => {
    if (state === null) {
      // A link or a typed address makes an entry without a number.
      history.replaceState(++own, '')
      events.emit('address')
    } else if (state === own) events.emit('back')
    else history.forward()
  })
}
