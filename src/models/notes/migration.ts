import { stockLocationsBranchLocationsJSON, stockLocationsJSON } from '@/data/libraries/lookups'
import { numbered } from './edits'
import type { Header, Note } from './note'
import type { NoteRules } from './rules'
import { GetStockLocationID } from './stock'

interface Step {
  /** What the note counts as afterwards. */
  to: number
  /** It waits for the practice's lists. */
  isReady?: () => boolean
  run: (note: Note, rules: Pick<NoteRules, 'isPractice'>) => Note
}

const steps: readonly Step[] = [
  { to: 3, run: (note) => ({ ...note, header: { ...note.header, ...consentsOf(note.header) } }) },
  { to: 4, run: (note, { isPractice }) => (isPractice ? numbered(note) : note) },
  { to: 5, isReady: () => stockLocationsBranchLocationsJSON.value.length > 0 || !stockLocationsJSON.value.length, run: withLocationIDs },
]

/** Once a client agreed to everything at a time. */
const consentsOf = ({ ConsentResponse, ServiceConsentDataEntries, CascadeWithdrawalDataEntries }: Header): Partial<Header> => ({
  ...(ConsentResponse.HasServiceConsent && { ServiceConsentDataEntriesConfirmed: ServiceConsentDataEntries }),
  ...(ConsentResponse.HasCascadeWithdrawalConsent && { CascadeWithdrawalDataEntriesConfirmed: CascadeWithdrawalDataEntries }),
})

/** Once a store was known by its name alone. */
function withLocationIDs(note: Note): Note {
  const Products = note.Products.map((line) => (line.StockLocationID ? line : { ...line, StockLocationID: GetStockLocationID(line.Location) || null }))
  return { ...note, Products }
}

/** A note of an earlier version as it would be stored today. */
export const migrated = (note: Note, rules: Pick<NoteRules, 'isPractice'>): Note =>
  steps.reduce((now, { to, isReady = () => true, run }) => {
    if (now.header.MigrationNo >= to || !isReady()) return now
    const next = run(now, rules)
    return { ...next, header: { ...next.header, MigrationNo: to } }
  }, note)
