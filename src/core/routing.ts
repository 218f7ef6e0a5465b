import { shallowRef, type Component } from 'vue'
import { platform } from '@/platform'
import { BrisvoErrorHandler } from './errors'
import { session } from './session'

export interface RouteContext {
  redirect(hash: string): void
}

export interface Route {
  /** Also shown before anybody has logged in. */
  open?: boolean
  /** Loads the page when it is first needed. */
  page?: () => Promise<{ default: Component }>
  /** Runs before the page shows, with the rest of the route, or null for a new entry. */
  enter?: (parameter: string | null, context: RouteContext) => void | Promise<void>
}

const routes = new Map<string, Route>()

/** Adds a screen: `#Clients` or, for one that takes a parameter, `#TaskManager/`. */
export function addRoute(hash: string, route: Route): void {
  routes.set(hash.toLowerCase(), route)
}

/** The page on screen. Its key changes with every visit, so that each starts afresh. */
export const current = shallowRef<{ page: Component | null; hash: string; parameter: string | null; visit: number }>({ page: null, hash: '', parameter: null, visit: 0 })

let visits = 0

function find(hash: string): { route: Route; parameter: string | null } | null {
  const [name = '', ...rest] = hash.split('/')
  const parameter = rest.length ? decodeURIComponent(rest.join('/')) : null
  const route = routes.get(name.toLowerCase() + (parameter === null ? '' : '/')) ?? routes.get(name.toLowerCase()) ?? routes.get(`${name.toLowerCase()}/`)
  return route ? { route, parameter } : null
}

/** Whether there is such a screen. */
export const hasRoute = (hash: string): boolean => !!find(hash)

/** The app's screens, each under its hash. */
export const appRouting = {
  /** Goes to a screen. Going twice at once ends on the later one. */
  async run(hash: string = location.hash): Promise<void> {
    // Replacing keeps one entry in the browser's history: the back button is the app's own.
    if (hash !== location.hash) history.replaceState(history.state, '', hash)
    await appRouting.runRoute(hash)
  },

  /** Shows a screen and leaves the address alone. */
  async runRoute(hash: string): Promise<void> {
    let moved = false
    try {
      const found = find(hash)
      if (!found) return
      if (!found.route.open && !session.currentUser) return await appRouting.run('#Login')
      const visit = ++visits
      await found.route.enter?.(found.parameter, {
        redirect(to) {
          moved = true
          void appRouting.run(to)
        },
      })
      const page = found.route.page ? (await found.route.page()).default : null
      if (!moved && visit === visits) current.value = { page, hash, parameter: found.parameter, visit }
    } catch (failure) {
      BrisvoErrorHandler(failure)
    }
  },

  refresh: (): Promise<void> => appRouting.run(location.hash),
}

/** Follows links, and addresses that somebody types. */
export const followAddress = (): void => window.addEventListener('hashchange', () => void appRouting.run())

let restarting = false
export const isRestarting = (): boolean => restarting

/** Starts the app anew at a screen, without the question that guards against leaving by accident. */
export function restartAt(hash: '#Home' | '#Login'): void {
  restarting = true
  history.replaceState(history.state, '', hash)
  platform.reload()
}
