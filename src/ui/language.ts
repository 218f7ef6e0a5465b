import { Lang } from 'quasar'
import de from 'quasar/lang/de.js'
import en from 'quasar/lang/en-GB.js'
import es from 'quasar/lang/es.js'
import fr from 'quasar/lang/fr.js'
import nl from 'quasar/lang/nl.js'
import pt from 'quasar/lang/pt.js'
import { onLanguage, resCode } from '@/core/texts'

// Its "Jui" for July is too close to "Juin".
const monthsShort = ['Janv', 'Févr', 'Mars', 'Avr', 'Mai', 'Juin', 'Juil', 'Août', 'Sept', 'Oct', 'Nov', 'Déc']
const languages = { de, en, es, fr: { ...fr, date: { ...fr.date, monthsShort } }, nl, pt }

// The widget library has names of days and months, and texts for screen readers, of its own.
const follow = (code: string): void => Lang.set((languages[code.slice(0, 2) as keyof typeof languages] ?? en) as Parameters<typeof Lang.set>[0])

follow(resCode)
onLanguage(follow)
