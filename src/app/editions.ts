import '@/ui/theme.css'
import { getDefaultLanguageCode, libraryCulture } from '@/core/texts'

/** The page that leads to both editions, in the device's language. */
const locale = getDefaultLanguageCode(navigator.language)
const answer = await fetch(`/scripts/locale/${libraryCulture(locale)}.json`)
const texts = (await answer.json()) as Record<string, string>
document.documentElement.lang = locale
for (const place of document.querySelectorAll<HTMLElement>('[data-text]')) place.textContent = texts[place.dataset.text!] ?? ''
