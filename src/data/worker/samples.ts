import { DataEntryFormTypes } from '@/static/forms'
import { changed, isRecord, type Json } from './changes'

const opened = (entry: Json): Json => ({ ...entry, Payload: JSON.parse(String(entry.Payload)) as unknown })

/** Whoever takes a sample adds it to the laboratory's list: one entry for all. */
export function unitedSamples(held: Json, sent: Json, base: unknown): Json | undefined {
  if (sent.DataEntryType !== DataEntryFormTypes.LabSamples) return undefined
  const united = changed(opened(held), opened(sent), isRecord(base) ? opened(base) : undefined) as Json
  return { ...united, Payload: JSON.stringify(united.Payload) }
}
