/// <reference lib="webworker" />
import { cleanupOutdatedCaches, matchPrecache, precacheAndRoute } from 'workbox-precaching'

declare const self: ServiceWorkerGlobalScope

precacheAndRoute(self.__WB_MANIFEST, { ignoreURLParametersMatching: [/.*/], cleanURLs: false })
cleanupOutdatedCaches()

// Each edition is one page: its address answers with and without the closing slash.
self.addEventListener('fetch', (event) => {
  const [, edition] = /^\/(vet|farm)$/.exec(new URL(event.request.url).pathname) ?? []
  if (event.request.mode !== 'navigate' || !edition) return
  event.respondWith(matchPrecache(`/${edition}/index.html`).then((page) => page ?? fetch(event.request)))
})

// A new version waits: taking over at once would delete the files that an open page still has to load.
self.addEventListener('message', ({ data }) => void (data === 'take over' && self.skipWaiting()))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
