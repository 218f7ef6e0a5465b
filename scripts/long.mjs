// Looks for rare losses and wrong sums for as long as you like: `npm run long -- chaos --minutes 10`, `npm run long -- oracle --seeds 1-200`.
import { existsSync } from 'node:fs'
import { parseArgs } from 'node:util'
import { browser, packages, run, stop } from './ready.mjs'

const { values: { minutes = '10', seeds }, positionals: [name = ''] } = parseArgs({ allowPositionals: true, options: { minutes: { type: 'string' }, seeds: { type: 'string' } } })
// The oracle is all the others. Each of them can be run alone by its name, such as `farm`.
const tests = name === 'oracle' ? 'test/long/' : `test/long/${name}.test.ts`
if (!existsSync(tests)) stop('Say what to run: chaos or oracle.')
packages()
if (name === 'chaos') {
  browser()
  process.env.MINUTES = minutes
}
if (seeds) process.env.SEEDS = seeds
const { writeDictionaries } = await import('./texts.mjs')
writeDictionaries()
process.exit(run('npx', ['vitest', 'run', tests]))
