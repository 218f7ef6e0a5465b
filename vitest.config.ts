import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import vue from '@vitejs/plugin-vue'
import { quasar } from '@quasar/vite-plugin'

// Where clocks change: a day counted in hours would show.
process.env.TZ = 'Europe/Paris'

const shared = {
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  define: { __VERSION__: '"1.0.0"', __DEBUG__: 'true' },
}
const executablePath = process.env.CHROMIUM ?? '/usr/bin/chromium'

export default defineConfig({
  test: {
    projects: [
      {
        // Plain logic and the practice server.
        ...shared,
        test: {
          name: 'logic',
          include: ['{src,practice,scripts,test/long}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts', 'test/long/chaos.test.ts'],
          setupFiles: ['test/fixtures/logic.ts'],
          testTimeout: 30_000,
        },
      },
      {
        // What needs a page, a worker or the browser's private files.
        ...shared,
        plugins: [vue(), quasar()],
        // What the tests import is prepared before they start: doing so later reloads the page under them.
        optimizeDeps: { entries: ['src/**/*.browser.test.ts', 'src/**/worker.ts'], exclude: ['@sqlite.org/sqlite-wasm'] },
        test: {
          name: 'browser',
          // Each worker has a browser context of its own, and with it a database.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
          include: ['src/**/*.browser.test.ts'],
          setupFiles: ['test/fixtures/emptyDevice.ts'],
          testTimeout: 60_000,
          // The end of the run names what failed once.
          retry: 1,
          // A busy machine may take seconds for a save.
          expect: { poll: { timeout: 15_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // Journeys: the built app and the practice server, used the way a person does.
        ...shared,
        test: {
          name: 'journeys',
          include: ['test/*.test.ts', ...(process.env.MINUTES ? ['test/long/chaos.test.ts'] : [])],
          globalSetup: ['test/build.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
          // Each has a browser or two of its own: more at once only wait for each other.
          maxWorkers: 3,
          // Real browsers on a shared machine: a journey fails when it fails again.
          retry: 2,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
