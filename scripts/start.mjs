// Builds the app and runs it with the practice server: `npm start`, or `npm start -- --debug --large` and so on.
import { packages, run, stop } from './ready.mjs'

packages()
const { writeDictionaries } = await import('./texts.mjs')
writeDictionaries()
const given = process.argv.slice(2)
const debug = given.includes('--debug')
if (given.includes('--devices')) process.env.VITE_DEVICES = 'played'
console.log('Building the app ...')
if (run('npx', ['vite', 'build', '--logLevel', 'error', '--mode', debug ? 'debug' : 'production'])) stop('The app could not be built: see above.')
process.exit(run('npx', ['tsx', 'practice/main.ts', '--app', debug ? 'dist-debug' : 'dist', ...given.filter((word) => !['--debug', '--devices'].includes(word))]))
