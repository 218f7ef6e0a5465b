import { Dialog, Notify, Quasar } from 'quasar'
import iconSet from 'quasar/icon-set/svg-material-symbols-rounded.js'
import { createApp } from 'vue'
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { usePlatform } from '@/platform'
import { browserPlatform } from '@/platform/browser'
import App from './App.vue'
import { onDeviceReady } from './start'

usePlatform(browserPlatform())
createApp(App).use(Quasar, { plugins: { Dialog, Notify }, iconSet, config: { dark: true } }).mount('#app')
void onDeviceReady()
if ('serviceWorker' in navigator && import.meta.env.PROD) void navigator.serviceWorker.register('/sw.js')
