// Runs every check: texts, types, layout, lint, and all tests in Node.js and in a real browser.
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { promisify } from 'node:util'
import { browser, packages, run } from './ready.mjs'

packages()
browser()
/**
 * The report of an earlier run is deleted below before the tests start, so a run that writes none
 * can't be counted with old figures.
 */
const { unreadTexts, writeDictionaries } = await import('./texts.mjs')
const report = '.tmp/tests.json'
mkdirSync('.tmp', { recursive: true })
rmSync(report, { force: true })

/**
 * Dictionaries are written even when some texts are unread, because the write comes before that
 * test; the check then still fails.
 */
function texts() {
  try {
    const unread = unreadTexts()
    if (unread.length) console.error(`No code reads these texts: ${unread.join(', ')}`)
    return writeDictionaries() > 0 && !unread.length
  } catch (failure) {
    console.error(failure.message)
    return false
  }
}

/** Runs while the tests do, and says after them what it has found. */
const beside = (...command) => promisify(execFile)('npx', command, { shell: process.platform === 'win32', maxBuffer: Infinity }).then(() => true, ({ stdout, stderr }) => {
  console.log(stdout + stderr)
  return false
})

const reporters = ['default', 'json', './scripts/retries.mjs'].map((name) => `--reporter=${name}`)
/**
 * The order counts: the dictionaries are written first, then three commands start, and the tests
 * block this process until they end.
 */
const checks = {
  texts: texts(),
  types: beside('vue-tsc', '--noEmit'),
  layout: beside('dprint', 'check'),
  lint: beside('eslint', '.', '--max-warnings', '0', '--cache', '--cache-location', '.tmp/eslint'),
  tests: run('npx', ['vitest', 'run', ...reporters, `--outputFile.json=${report}`, ...process.argv.slice(2)]) === 0,
}

let passed = 0
let failed = 0
for (const [name, check] of Object.entries(checks)) {
  const ok = await check
  console.log(`${ok ? 'ok    ' : 'FAILED'} ${name}`)
  if (ok) passed++
  else failed++
}
// Tests count on top of the five checks: one failing test adds two failures, its own and that of
// "tests".
try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'))
  passed += numPassedTests
  failed += numFailedTests
} catch {
  failed++
}
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
