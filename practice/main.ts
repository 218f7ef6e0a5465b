/*
 * Starts the practice from the command line and, in a terminal, opens a prompt in which it can be
 * worked by hand. The options are read first and turned into those of the server, then the
 * addresses and demo log-ins are printed. A signal and leaving the prompt take the same way out,
 * which closes the practice before the process ends.
 */
import { start } from 'node:repl'
import { parseArgs } from 'node:util'
import { demoLogins } from './settings'
import { startPractice } from './server'

/**
 * Stands outside the `try`, so an unknown option throws past the `catch` below. Options without a
 * default stay undefined when they aren't given.
 */
const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '4180' },
    host: { type: 'string' },
    app: { type: 'string' },
    data: { type: 'string' },
    large: { type: 'boolean' },
    slow: { type: 'string', default: '0' },
    refuse: { type: 'string', default: '0' },
    drop: { type: 'string', default: '0' },
    hotel: { type: 'boolean', default: false },
    level: { type: 'string', default: '3' },
    'sub-account': { type: 'boolean', default: false },
    map: { type: 'boolean', default: false },
    'same-branch': { type: 'boolean', default: false },
    'cases-only': { type: 'boolean', default: false },
    france: { type: 'boolean', default: false },
  },
})

try {
  const practice = await startPractice({
    port: Number(values.port),
    host: values.host,
    appDir: values.app,
    dataDir: values.data,
    large: values.large,
    notes: {
      level: Number(values.level),
      SubAccountRequired: values['sub-account'],
      MapUnchargedTreatments: values.map,
      SameProductAsBranch: values['same-branch'],
      casesOnly: values['cases-only'],
      france: values.france,
    },
    faults: { slow: Number(values.slow), refuse: Number(values.refuse), dropAnswers: Number(values.drop), hotel: values.hotel },
  })
  console.log(`The practice is open at ${practice.url}`)
  for (const [role, { username, password }] of Object.entries(demoLogins)) console.log(`  ${role.padEnd(7)} ${username} / ${password}`)
  console.log(`The e-mails that devices send can be read at ${practice.inbox}`)
  const close = (): void => void practice.close().then(() => process.exit(0))
  // Each listener works once: a second signal of the same kind meets Node's default and ends the
  // process even while `close` still waits.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, close)
  if (process.stdin.isTTY) {
    console.log("Play the office here: practice.tasks.create('vet', practice.held('client')[0].ID), then change, reassign, complete, delete.")
    console.log("practice.alerts does the same with the inboxes: create('vet', { IsDocument: true, Title: 'Hello' }), change, report, delete.")
    const desk = start('practice> ').on('exit', close)
    // Puts the running practice into the prompt under the name that the hints above use.
    desk.context.practice = practice
  }
} catch (error) {
  const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
  console.error(taken ? `Port ${values.port} is already taken: close what runs there, or choose another one with --port.` : error)
  process.exit(1)
}
