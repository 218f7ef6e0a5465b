// Prints each measured figure beside its limit or its rival: `npm run bench`, or `npm run bench -- store` for one.
import { readdirSync } from 'node:fs'
import { browser, packages, run } from './ready.mjs'

packages()
browser()
const wanted = process.argv.slice(2)
const files = readdirSync('bench').filter((file) => file.endsWith('.ts') && !['print.ts', 'app.ts'].includes(file) && (!wanted.length || wanted.includes(file.replace('.ts', ''))))
if (!files.length) {
  console.error(`There is no ${wanted.join(', ')} to measure.`)
  process.exit(1)
}
process.exit(run('npx', ['tsx', 'bench/print.ts', ...files]))
