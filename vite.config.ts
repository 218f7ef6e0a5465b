import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { quasar } from '@quasar/vite-plugin'
import { defineConfig, loadEnv, type Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import type { ManifestTransform } from 'workbox-build'
import packageJson from './package.json' with { type: 'json' }
import { headersFor } from './practice/headers'

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

/** Puts each file's hash into the list of what a device keeps: a hotel's page, which comes with status 200 too, can't take the place of one. */
function fileHashes(): { plugin: Plugin; transform: ManifestTransform } {
  let folder = ''
  const hashOf = (file: string): string => `sha384-${createHash('sha384').update(readFileSync(join(folder, file))).digest('base64')}`
  return {
    plugin: { name: 'file-hashes', configResolved: ({ root, build }) => void (folder = resolve(root, build.outDir)) },
    transform: (entries) => ({ manifest: entries.map((entry) => ({ ...entry, integrity: hashOf(entry.url) })) }),
  }
}

const hashes = fileHashes()

/** Beside the app: what a host has to send with its pages. */
const headers = (server?: string): Plugin => ({
  name: 'headers',
  apply: 'build',
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'headers.json', source: JSON.stringify(headersFor(server), null, 2) })
  },
})

/** A build with readable names keeps its modules apart too: tools reach the app's functions by them. */
const readable: Plugin = {
  name: 'readable',
  config: ({ build }) => (String(build?.minify) === 'false' ? { build: { rolldownOptions: { output: { codeSplitting: true } } } } : {}),
}

/** `vite build` makes the release; `vite build --mode debug` the build with the developers' pages. */
export default defineConfig(({ mode }) => ({
  resolve: { alias: { '@': path('./src') } },
  define: {
    __VERSION__: JSON.stringify(packageJson.version),
    __DEBUG__: JSON.stringify(mode !== 'production'),
  },
  plugins: [
    vue(),
    quasar(),
    hashes.plugin,
    readable,
    headers(loadEnv(mode, path('.')).VITE_LIVE_SERVER),
    VitePWA({
      // Two pages with a manifest each and one worker for both: only the list of files comes from the plugin.
      strategies: 'injectManifest',
      srcDir: 'src/app',
      filename: 'sw.ts',
      injectRegister: false,
      manifest: false,
      injectManifest: {
        globPatterns: ['**/*.{js,mjs,css,html,json,svg,png,woff2,ttf,wasm,webmanifest}'],
        globIgnores: ['headers.json'],
        maximumFileSizeToCacheInBytes: 8e6,
        manifestTransforms: [hashes.transform],
      },
    }),
  ],
  // The documents' library would load these to draw web pages and vector pictures, which it is never asked to.
  worker: { format: 'es', rolldownOptions: { external: ['html2canvas', 'dompurify', 'canvg'] } },
  // The database engine finds its binary next to its own file; pre-bundling would move it away.
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  build: {
    outDir: mode === 'production' ? 'dist' : 'dist-debug',
    target: 'es2022',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      input: { home: path('./index.html'), vet: path('./vet/index.html'), farm: path('./farm/index.html') },
      // What every start loads is one file: a hundred small ones take a phone half a second.
      output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'], test: /^(?!.*(\.html|\/app\/(main|editions)\.ts)$)/ }] } },
    },
  },
}))
