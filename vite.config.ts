import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { quasar } from '@quasar/vite-plugin'
import { defineConfig } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import packageJson from './package.json' with { type: 'json' }

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url))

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
    VitePWA({
      // Two pages with a manifest each and one worker for both: only the list of files comes from the plugin.
      strategies: 'injectManifest',
      srcDir: 'src/app',
      filename: 'sw.ts',
      injectRegister: false,
      manifest: false,
      injectManifest: { globPatterns: ['**/*.{js,css,html,json,svg,png,woff2,wasm,webmanifest}'], maximumFileSizeToCacheInBytes: 8e6 },
    }),
  ],
  worker: { format: 'es' },
  // The database engine finds its binary next to its own file; pre-bundling would move it away.
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  build: {
    outDir: mode === 'production' ? 'dist' : 'dist-debug',
    target: 'es2022',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: { input: { home: path('./index.html'), vet: path('./vet/index.html'), farm: path('./farm/index.html') } },
  },
}))
