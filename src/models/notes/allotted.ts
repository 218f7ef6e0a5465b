import { sameId } from '@/core/ids'
import { sum, type Allotted, type DN_Product, type DN_Service, type Note } from './note'

// Ten tubes are put on the note by hand, and later somebody says which cows got them: those are the same ten tubes.

/** What was added by hand, with its animals or still without. */
const byHand = (line: DN_Product | DN_Service): number =>
  !line.Manual
    ? 0
    : sum([
      line.Allotted,
      ...('AnimalTreatMap' in line ? [line.GroupDeliveredQuantity, -line.AutoFullPackGroupDeliveredQuantity] : [line.Quantity, -line.AutoQuantity]),
    ])

/** Says of records that they tell who got what was added to these lines by hand. Where nothing was, they are about goods of their own. */
export function allot(note: Note, lines: readonly string[], records: readonly string[]): Note {
  if (![...note.Products, ...note.Services].some((line) => lines.includes(line.ID) && byHand(line) > 0)) return note
  const told = <Line extends Allotted & { readonly ID: string }>(
    line: Line,
  ): Line => (lines.includes(line.ID) ? { ...line, AllottedBy: [...new Set([...line.AllottedBy, ...records])] } : line)
  return { ...note, Products: note.Products.map(told), Services: note.Services.map(told) }
}

export const isAllottedBy = ({ AllottedBy }: Allotted, record: string): boolean => AllottedBy.some((id) => sameId(id, record))

interface Charge {
  /** What the client pays. */
  charged: number
  /** As much of it as records hold. */
  recorded: number
  Allotted: number
}

/**
 * What a line is charged as, once records have changed, where something was added to it by hand. `told` is how much the
 * records have given that tell who got it: nothing more is charged until that is used up.
 */
export function withAllotted(
  { charged, recorded, Allotted }: Charge,
  now: number,
  told: { before: number; after: number },
): Pick<Charge, 'charged' | 'Allotted'> {
  const open = Math.max(0, sum([charged, -recorded]))
  const more = Math.max(0, sum([told.after, -told.before]))
  const allotted = Math.min(told.after, sum([Allotted, Math.min(open, more)]))
  return { charged: sum([now, open, Allotted, -allotted]), Allotted: allotted }
}
