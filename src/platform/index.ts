import type { Platform } from './types'

export type * from './types'

/** The phone, as the app sees it. Set once, before anything else runs. */
export let platform: Platform

export function usePlatform(chosen: Platform): void {
  platform = chosen
}
