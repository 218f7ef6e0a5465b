import { isAccessible } from '@/core/session'
import { solutions } from './modules'

/** What a country's law and custom decide about medicines, notes and papers. */
export interface Country {
  /** "2,5", whatever the language. */
  hasDecimalComma: boolean
  /** Withdrawal periods stand in a book, by product and route. Where it leaves one empty, meat or milk is forbidden for good. */
  hasWithdrawalBook: boolean
  /** Products are charged by the pack, and somebody has to say from which. */
  sellsByPack: boolean
  /** Notes and treatments say from which of the practice's stores a product comes. */
  hasStockLocations: boolean
  /** What the client keeps gets a printed label. */
  hasLabels: boolean
  /** A product for what a laboratory has found can be given more than once. */
  hasLaboratoryCourses: boolean
  /** Notes name the practice's own products beside standard ones, also where it works with the latter. */
  mixesProducts: boolean
  /** Procedures come from a list made for notes alone. */
  hasNoteServices: boolean
  /** A procedure is charged before it is done. */
  chargesAhead: boolean
  /** Whoever deletes a line of the note can delete the records behind it. */
  deletesRecordsByLine: boolean
  /** The note holds numbered prescriptions, which become final one by one. Elsewhere the note itself does. */
  hasFinalPrescriptions: boolean
  /** Clients sign what they agree to, and get it as a document. Elsewhere they tick it. */
  clientsSign: boolean
  /** The medicine book also has what was prescribed and not delivered. */
  listsPrescribed: boolean
  /** The medicine book begins with the address and has no date of its own, unlike other reports. */
  isBookALetter: boolean
  /** Protocols on paper say for how many hours and for how many days milk is withheld. */
  countsMilkInDays: boolean
}

const usual: Country = {
  hasDecimalComma: false,
  hasWithdrawalBook: false,
  sellsByPack: false,
  hasStockLocations: true,
  hasLabels: true,
  hasLaboratoryCourses: true,
  mixesProducts: false,
  hasNoteServices: false,
  chargesAhead: true,
  deletesRecordsByLine: true,
  hasFinalPrescriptions: false,
  clientsSign: true,
  listsPrescribed: false,
  isBookALetter: true,
  countsMilkInDays: false,
}

const france: Country = {
  hasDecimalComma: true,
  hasWithdrawalBook: true,
  sellsByPack: true,
  hasStockLocations: false,
  hasLabels: false,
  hasLaboratoryCourses: false,
  mixesProducts: true,
  hasNoteServices: true,
  chargesAhead: false,
  deletesRecordsByLine: false,
  hasFinalPrescriptions: true,
  clientsSign: false,
  listsPrescribed: true,
  isBookALetter: false,
  countsMilkInDays: true,
}

/** By the module that tells where a practice works. */
const countries: readonly (readonly [module: number, country: Country])[] = [[solutions.FrenchDeliveryNotes, france]]

export const country = (): Country => countries.find(([module]) => isAccessible(module))?.[1] ?? usual
