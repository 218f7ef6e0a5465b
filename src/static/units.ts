import { storedWords } from '@/core/texts'
import words from '../../locale/measures.json'

/** Ages of pooled samples and lines of older bills hold the word of their unit. */
export const measureOf = storedWords(words, { Weeks: ['Woche(n)'], Months: ['Monat(e)'], Years: ['Jahr(e)'] })

/**
 * Practices name in the singular what they count products and services in. A unit that isn't listed here, such as "ml",
 * is the same for any number.
 */
export const pluralUnits: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  en: {
    unit: 'units',
    pack: 'packs',
    procedure: 'procedures',
    tube: 'tubes',
    bolus: 'boluses',
    tablet: 'tablets',
    sachet: 'sachets',
    dose: 'doses',
    device: 'devices',
    can: 'cans',
    litre: 'litres',
    hour: 'hours',
    animal: 'animals',
    visit: 'visits',
    kilometre: 'kilometres',
    bottle: 'bottles',
    syringe: 'syringes',
  },
  de: {
    Packung: 'Packungen',
    Leistung: 'Leistungen',
    Injektor: 'Injektoren',
    Tablette: 'Tabletten',
    Dosis: 'Dosen',
    Einlage: 'Einlagen',
    'Sprühdose': 'Sprühdosen',
    Stunde: 'Stunden',
    Tier: 'Tiere',
    Besuch: 'Besuche',
    Flasche: 'Flaschen',
    Spritze: 'Spritzen',
  },
  fr: {
    'unité': 'unités',
    'boîte': 'boîtes',
    acte: 'actes',
    'seringue intramammaire': 'seringues intramammaires',
    'comprimé': 'comprimés',
    sachet: 'sachets',
    dose: 'doses',
    dispositif: 'dispositifs',
    'aérosol': 'aérosols',
    litre: 'litres',
    heure: 'heures',
    animal: 'animaux',
    visite: 'visites',
    'kilomètre': 'kilomètres',
    flacon: 'flacons',
    seringue: 'seringues',
  },
}
