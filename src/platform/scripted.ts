/*
 * Builds a phone in memory for tests. Handlers registered with `on` and events played with `emit`
 * meet in one `Events` object, and files and secrets lie in two maps that each phone has for
 * itself. A test steers the phone by assigning `network`, and reads from `reloads` how often the
 * app asked for a new page.
 */
import { Events } from './events'
import type { ConnectionType, Platform, PlatformEvent } from './types'

export interface ScriptedPlatform extends Platform {
  /** Plays a device event. */
  emit(event: PlatformEvent): void
  network: ConnectionType
  reloads: number
}

/** A phone that a test plays: settings as given, files and secrets in memory. */
export function scriptedPlatform(settings: Partial<Platform> = {}): ScriptedPlatform {
  const events = new Events()
  const files = new Map<string, Blob>()
  const secrets = new Map<string, string>()
  const phone: ScriptedPlatform = {
    packageId: 'app.brisvo.vet',
    appName: 'Brisvo',
    appVersion: '1.0.0',
    debug: false,
    device: { platform: 'Android', model: 'test', version: '15', manufacturer: '' },
    language: 'en-GB',
    screen: { width: 412, height: 915 },
    network: 'wifi',
    reloads: 0,
    // Reads the field at each call, so a test can change the network midway.
    connectionType: () => phone.network,
    on: events.on,
    emit: (event) => events.emit(event),
    lockOrientation() {},
    scalePage() {},
    position: async () => ({ latitude: 53.65, longitude: -6.42 }),
    mayLocate: async () => true,
    openWeb() {},
    canShare: () => true,
    share: async () => true,
    save() {},
    reload: () => void phone.reloads++,
    files: {
      read: async (path) => files.get(path) ?? null,
      write: async (path, content) => void files.set(path, new Blob([content])),
      append: async (path, text) => void files.set(path, new Blob([files.get(path) ?? '', text])),
      remove: async (path) => void files.delete(path),
      // Lists direct children only: for 'old', the path 'old/herd.db' gives 'herd.db', while
      // 'old/a/b' drops out because 'a/b' still has a slash.
      list: async (folder) =>
        [...files.keys()].filter((path) => path.startsWith(`${folder}/`)).map((path) => path.slice(folder.length + 1)).filter((name) => !name.includes('/'))
          .sort(),
    },
    secrets: {
      encrypt: async (text) => `sealed ${btoa(text)}`,
      decrypt: async (sealed) => atob(sealed.slice('sealed '.length)),
      get: async (name) => secrets.get(name) ?? null,
      set: async (name, value) => void (value === null ? secrets.delete(name) : secrets.set(name, value)),
    },
    storage: { keep: async () => true, installed: () => true, installer: () => null, free: async () => 1e9 },
    serial: null,
  }
  // Settings replace whole members and merge nothing. The result is `phone` itself, which the
  // closures above rely on.
  return Object.assign(phone, settings)
}
