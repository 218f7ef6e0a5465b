import { emptyGuid, sameId, upper } from '@/core/ids'
import type { NoteLine } from './contract/tasks'

// A delivery note's lines name each application by its record, its protocol there and the step.

/** Services that were typed by hand all have the empty ID, and go by their name. */
export const keyOfService = ({ data, value }: Readonly<{ data: string | number; value: string }>): string =>
  sameId(String(data), emptyGuid()) ? `typed ${value}` : upper(String(data))

const inKey = { standard: 1, own: 3, unit: 9, length: 12 }

/**
 * The row of the note that a line belongs to. Its key has products and units as the lists of its device call them: those of another one
 * may be in another language, or older.
 */
export function rowOf({ GroupKey, Units }: NoteLine): string {
  const parts = String(GroupKey ?? '').split('|')
  // An older line may have another key, and so has a product with "|" in its name.
  if (parts.length !== inKey.length) return parts.join('|')
  for (const id of [inKey.standard, inKey.own]) if (parts[id] && !sameId(parts[id], emptyGuid())) parts[id + 1] = ''
  parts[inKey.unit] = upper((Units as { ID?: string } | null | undefined)?.ID) || parts[inKey.unit]!
  return parts.join('|')
}

/** Whether a line has left the practice. */
export const isDelivered = ({ Dispensed }: { readonly Dispensed?: unknown }): boolean => Dispensed === 'Dispensed' || Dispensed === 'Administered'

/** What a French prescription says of its document as long as nobody has signed one. */
export const notFinal = { Pdf: '', SelfSigned: false, Urgent: false, Lines: null } as const

/** The key of a plain treatment in the place of a protocol's ID. */
export const getTreatmentFakeProtocolID = (index: number): string => `treatment${index || ''}`

/** Protocols tell of themselves. */
export const isOfLine = ({ protocol }: { readonly protocol: string }): boolean => protocol.startsWith(getTreatmentFakeProtocolID(0))

/** That of a procedure recorded with an entry. Its step is its number. */
export const ofEntry = 'dataEntry'

/** Stands behind the IDs of all steps where a record holds the same protocol once more. */
export const courseEnding = (index: number): string => (index ? `++${index + 1}` : '')

/** A step's ID in the protocol, and what tells the course. */
export const courseOf = (step: string): readonly [step: string, ending: string] => {
  const [ending = ''] = /\+\+\d+$/.exec(step) ?? []
  return [step.slice(0, step.length - ending.length), ending]
}
