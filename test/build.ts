import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { build } from 'vite'
import { writeDictionaries } from '../scripts/texts.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    appDir: string
  }
}

/** For the long test, which saves by them. They share the app's modules, which then lie in files of their own. */
const withHands = { rolldownOptions: { input: { hands: 'test/long/hands.ts' }, output: { codeSplitting: true } } }

/** Builds the app once for all journeys, in a folder of its own. `APP_DIR` takes one that is built already. */
export default async function setup(project: TestProject): Promise<() => void> {
  const given = process.env.APP_DIR || undefined
  const appDir = given ?? mkdtempSync(join(tmpdir(), 'app-'))
  project.provide('appDir', appDir)
  if (given) return () => {}
  writeDictionaries()
  // The test runner's own setting would build an app for developers, without its offline part.
  process.env.NODE_ENV = 'production'
  await build({ mode: 'production', logLevel: 'error', build: { outDir: appDir, emptyOutDir: true, ...(process.env.MINUTES && withHands) } })
  return () => rmSync(appDir, { recursive: true, force: true })
}
