/** What the phone tells the app and does for it. One version talks to the real browser, one is played by a script in tests. */
export interface Platform {
  /** Identifier of the installed package; the edition follows from it. */
  readonly packageId: string
  readonly appName: string
  readonly appVersion: string
  /** True in a build for developers. */
  readonly debug: boolean
  readonly device: DeviceInfo
  /** Language set on the device, for example "de" or "fr-CA". */
  readonly language: string
  /** The screen's size in CSS pixels, as the device is held now. */
  readonly screen: { width: number; height: number }
  connectionType(): ConnectionType
  /** Calls back at every such event; the result ends that. */
  on(event: PlatformEvent, handler: () => void): () => void
  lockOrientation(orientation: 'portrait' | 'landscape'): void
  /** Shows the page scaled down, so that `width` CSS pixels fit across the screen; null shows it as it is. CSS `zoom` would put pop-ups in the wrong place. */
  scalePage(width: number | null): void
  /** Where the device is. Fails when it can't tell, or may not. */
  position(): Promise<Position>
  /** Whether the user has allowed to tell where the device is. */
  mayLocate(): Promise<boolean>
  /** Opens a web address outside the app. */
  openWeb(address: string): void
  /** Whether the device can hand such a file to another app. */
  canShare(file: Blob, name: string): boolean
  /** Lets the user hand a file to another app. False when the device can't. */
  share(file: Blob, name: string): Promise<boolean>
  /** Puts a file where the user finds it outside the app. */
  save(file: Blob, name: string): void
  /** Loads the page anew; nothing in memory survives. */
  reload(): void
  readonly files: Files
  readonly secrets: Secrets
  readonly storage: Storage
  /** Printers and tag readers that are paired with the device; null where the browser reaches none. */
  readonly serial: Serial | null
}

export interface Position {
  latitude: number
  longitude: number
}

/** "address": somebody has followed a link within the app or typed an address. "turn": the device is held the other way. */
export type PlatformEvent = 'pause' | 'resume' | 'back' | 'address' | 'online' | 'offline' | 'turn'

export type ConnectionType = 'wifi' | 'ethernet' | 'cellular' | '2g' | '3g' | '4g' | 'unknown' | 'none'

export interface DeviceInfo {
  platform: 'iOS' | 'Android' | 'browser'
  model: string
  version: string
  manufacturer: string
}

/** The app's own folders. Paths use "/" and start below the edition's root folder; missing folders are made on writing. */
export interface Files {
  read(path: string): Promise<Blob | null>
  write(path: string, content: string | Blob): Promise<void>
  append(path: string, text: string): Promise<void>
  remove(path: string): Promise<void>
  /** Names of the files in a folder, none when the folder is missing. */
  list(folder: string): Promise<string[]>
}

/** Keeps secrets under a key that no script can read out. */
export interface Secrets {
  encrypt(text: string): Promise<string>
  decrypt(sealed: string): Promise<string>
  get(name: string): Promise<string | null>
  /** Null forgets the secret. */
  set(name: string, value: string | null): Promise<void>
}

export interface Storage {
  /** Asks the system to keep the app's data for good; false when it may delete them. */
  keep(): Promise<boolean>
  /** Whether the app runs from the home screen and not in a browser's tab. */
  installed(): boolean
  /** Shows the browser's own question whether to install the app, and gives the answer. Null when the browser has none. */
  installer(): (() => Promise<boolean>) | null
  free(): Promise<number>
}
