// Runs every check: texts, types, lint, and all tests in Node.js and in a real browser.
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { browser, packages, run } from './ready.mjs'

packages()
browser()
const { writeDictionaries } = await import('./texts.mjs')
const report = '.tmp/tests.json'
mkdirSync('.tmp', { recursive: true })
rmSync(report, { force: true })

const checks = {
  texts() {
    try {
      return writeDictionaries() ? 0 : 1
    } catch (failure) {
      console.error(failure.message)
      return 1
    }
  },
  types: () => run('npx', ['vue-tsc', '--noEmit']),
  lint: () => run('npx', ['eslint', '.', '--max-warnings', '0', '--cache', '--cache-location', '.tmp/eslint']),
  tests: () => run('npx', ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`, ...process.argv.slice(2)]),
}

let passed = 0
let failed = 0
for (const [name, check] of Object.entries(checks)) {
  const started = Date.now()
  const ok = check() === 0
  console.log(`${ok ? 'ok    ' : 'FAILED'} ${name} (${((Date.now() - started) / 1000).toFixed(0)} s)`)
  if (ok) passed++
  else failed++
}
try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'))
  passed += numPassedTests
  failed += numFailedTests
} catch {
  failed++
}
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
