import { shallowReactive } from 'vue'
import { platform } from '@/platform'

/** What the app is and for whom it runs. Set at start-up and when a user is loaded. */
export const session = shallowReactive({
  /** The vet edition; the farm edition otherwise. */
  isBrisvo: true,
  /** Owner of every row of the user's, in upper case; empty before a log-in. */
  currentUser: '',
  currentPractice: '',
  currentBranch: '',
  /** Feature modules switched off for the user. */
  mySolutions: [] as readonly number[],
  /** Feature modules that the user may use. */
  myAccessibleSolutions: [] as readonly number[],
  /** True in the first run of a newer version. */
  firstTime: false,
})

export type PackageType = 'Brisvo' | 'Tamsel'

export const packageType = (): PackageType => (session.isBrisvo ? 'Brisvo' : 'Tamsel')

/** The title of every question. */
export const appName = (): string => platform.appName

export const appVersion = (): string => `v${platform.appVersion}`

export const isOn = (module: number): boolean => !session.mySolutions.includes(module)

export const isAccessible = (module: number): boolean => session.myAccessibleSolutions.includes(module)
