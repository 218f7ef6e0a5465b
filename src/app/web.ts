import { session } from '@/core/session'
import { platform } from '@/platform'

// Pages outside the app. Their addresses are settings of the build: without one, there is no entry for it.

/** Where the practice's web application lets a user of the app in. */
export function webApplication(): string | null {
  const server = import.meta.env.VITE_WEB_APPLICATION as string | undefined
  if (!server) return null
  const address = new URL('/VetQUARVEL/Account/ExternalLogin', server)
  address.searchParams.set('userID', session.currentUser)
  return address.href
}

export const privacyPolicy = (): string | null => (import.meta.env.VITE_PRIVACY_POLICY as string | undefined) || null

export const openWeb = (address: string | null): void => void (address && platform.openWeb(address))
