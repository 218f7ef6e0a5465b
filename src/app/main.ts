import { Dialog, Notify, Quasar } from 'quasar'
import iconSet from 'quasar/icon-set/svg-material-symbols-rounded.js'
import { createApp } from 'vue'
import '@/ui/theme.css'
import { usePlatform } from '@/platform'
import { browserPlatform } from '@/platform/browser'
import App from './App.vue'
import { workOffline } from './offline'
import { onDeviceReady } from './start'

// Left out of every other build.
if (import.meta.env.VITE_DEVICES) (await import('@/pages/debug/devices')).playWithDevices()
usePlatform(browserPlatform())
const app = createApp(App).use(Quasar, { plugins: { Dialog, Notify }, iconSet, config: { dark: true, ripple: false } })
// The database opens in its worker while the splash is drawn.
void onDeviceReady()
app.mount('#app')
void workOffline().catch((failure: unknown) => console.debug('Not kept offline:', failure))
