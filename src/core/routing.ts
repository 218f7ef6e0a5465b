import { nextTick, shallowRef, type Component } from 'vue'
import { platform } from '@/platform'
import { BrisvoErrorHandler } from './errors'
import { mayLeave } from './leaving'
import { myHeader, toTop } from './screen'
import { session } from './session'

export interface RouteContext {
  redirect(hash: string): void
}

export interface Route {
  /** Also shown before anybody has logged in. */
  open?: boolean
  /** Loads the page when it is first needed. */
  page?: (parameter: string | null) => Promise<{ default: Component }>
  /** Stands in the header, from the moment in which the page shows; without a text there is no header. */
  title?: (parameter: string | null) => string
  /**
   * Prepares the page, with the rest of the route, or null for a new entry. What it gives runs when the page shows. Whatever
   * other screens go by, like the current client, changes only there: the user may have gone elsewhere meanwhile.
   */
  enter?: (parameter: string | null, context: RouteContext) => Shown | Promise<Shown>
}

type Shown = void | (() => void)

const routes = new Map<string, Route>()

/** Adds a screen. Behind a slash, its address may have a parameter; `#Alert/`, which ends with one, needs it. */
export function addRoute(hash: string, route: Route): void {
  routes.set(hash.toLowerCase(), route)
}

/** The addresses of all screens. */
export const allRoutes = (): string[] => [...routes.keys()]

/** The page on screen, and where the user was before. Its key changes with every visit, so that each starts afresh. */
export const current = shallowRef<{ page: Component | null; hash: string; parameter: string | null; visit: number; from: string }>({
  page: null,
  hash: '',
  parameter: null,
  visit: 0,
  from: '',
})

let visits = 0

function find(hash: string): { route: Route; parameter: string | null } | null {
  const [name = '', ...rest] = hash.split('/')
  const parameter = rest.length ? decodeURIComponent(rest.join('/')) : null
  const route = routes.get(name.toLowerCase()) ?? routes.get(`${name.toLowerCase()}/`)
  return route ? { route, parameter } : null
}

/** Whether there is such a screen. */
export const hasRoute = (hash: string): boolean => !!find(hash)

/** The app's screens, each under its hash. */
export const appRouting = {
  /** Goes to a screen, unless the user wants to go on with what they are typing. Going twice at once ends on the later one. */
  async run(hash: string = location.hash): Promise<void> {
    const goes = await mayLeave()
    setAddress(goes ? hash : current.value.hash)
    if (goes) await appRouting.runRoute(hash)
  },

  /** Shows a screen and leaves the address alone. */
  async runRoute(hash: string): Promise<void> {
    try {
      const found = find(hash)
      if (!found) return
      if (!found.route.open && !session.currentUser) return await appRouting.run('#Login')
      await visit(hash, found.route, found.parameter)
    } catch (failure) {
      BrisvoErrorHandler(failure)
    }
  },

  refresh: (): Promise<void> => appRouting.run(location.hash),
}

/** Replacing keeps the browser's history as it is: the back button is the app's own. */
function setAddress(hash: string): void {
  if (hash !== location.hash) history.replaceState(history.state, '', hash)
}

/** Page, header and all that belongs to them change together, and only if nobody has gone elsewhere since. */
async function visit(hash: string, route: Route, parameter: string | null): Promise<void> {
  const own = ++visits
  let redirected: Promise<void> | undefined
  const redirect = (to: string): void => {
    if (own !== visits) return
    visits++
    redirected = appRouting.run(to)
  }
  const shown = await route.enter?.(parameter, { redirect })
  if (redirected) return redirected
  const page = route.page ? (await route.page(parameter)).default : null
  if (own !== visits) return
  shown?.()
  const title = route.title?.(parameter)
  if (title !== undefined) myHeader(title, !!title)
  const { hash: last, from } = current.value
  current.value = { page, hash, parameter, visit: own, from: hash === last ? from : last }
  await nextTick()
  toTop()
}

/** Follows links, and addresses that somebody types. */
export const followAddress = (): void => void platform.on('address', () => void (location.hash !== current.value.hash && appRouting.run()))

let restarting = false
export const isRestarting = (): boolean => restarting

/** Starts the app anew at a screen, without the question that guards against leaving by accident. */
export function restartAt(hash: '#Home' | '#Login'): void {
  restarting = true
  history.replaceState(history.state, '', hash)
  platform.reload()
}
