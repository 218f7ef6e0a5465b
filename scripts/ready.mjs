// What every script needs first: the packages that the lock file names, and for tests a browser.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const run = (command, args, options = {}) => spawnSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32', ...options }).status ?? 1

export function stop(message) {
  console.error(message)
  process.exit(1)
}

export function packages() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) stop(`Node.js 20.19 or newer is needed; this is ${process.versions.node}.`)
  const installed = 'node_modules/.package-lock.json'
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync('package-lock.json').mtimeMs) return
  console.log('Installing packages ...')
  if (run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel', 'error'], { env: { ...process.env, PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: '1' } })) stop('The packages could not be installed: see above.')
}

// The first draws no window and takes half the processor's time.
const names = ['chromium-headless-shell', 'chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

const findBrowser = () =>
  process.env.CHROMIUM ??
  (process.env.PATH ?? '').split(delimiter).flatMap((folder) => names.map((name) => join(folder, name))).concat('/Applications/Google Chrome.app/Contents/MacOS/Google Chrome').find(existsSync)

/** Sets CHROMIUM to a browser, installing one where the system's package manager can. */
export function browser() {
  if (!findBrowser() && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log('Installing Chromium ...')
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    for (const args of [['update', '-qq'], ['install', '-y', '-qq', 'chromium']]) execFileSync('apt-get', args, { env, stdio: ['ignore', 'ignore', 'inherit'] })
  }
  process.env.CHROMIUM = findBrowser() ?? stop('The tests need Chromium or Chrome: install it, or set CHROMIUM to its path.')
}
