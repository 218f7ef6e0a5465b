// Runs before the app, as plain as the browsers that it is for: where the app can't run, it takes the app's place and says what is needed.
(async () => {
  const isNew = Array.prototype.toSorted && navigator.storage && navigator.storage.getDirectory
  if (window.isSecureContext && isNew) return
  const place = document.createElement('main')
  place.style.cssText = 'max-width: 30em; margin: 20vh auto; padding: 24px; color: #fff; font: 20px/1.5 sans-serif'
  document.getElementById('app').replaceWith(place)
  const locales = { de: 'de-de', es: 'es-es', fr: 'fr-fr', nl: 'nl-nl', pt: 'pt-pt' }
  const texts = await (await fetch('/scripts/locale/' + (locales[navigator.language.slice(0, 2)] || 'en') + '.json')).json()
  place.textContent = window.isSecureContext ? texts.TheAppNeedsANewerBrowser : texts.TheAppNeedsASecureAddress
})()
