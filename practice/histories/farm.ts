import type { DataEntryRecord } from '@/data/contract/tasks'
import { byAnimal } from '@/models/entries/farmGiven'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { DataEntryFormTypes } from '@/static/forms'

/** An entry for each animal of which it tells: older ones of a farmer's treatments hold a whole group. */
export function ofEachAnimal(entry: DataEntryRecord): DataEntryRecord[] {
  if (entry.DataEntryType !== DataEntryFormTypes.Treatments) return [entry]
  try {
    const record = JSON.parse(entry.Payload) as FarmTreatments
    return byAnimal(record).map((TreatedAnimalResults) => {
      const { UID = '', ID: Name = '' } = TreatedAnimalResults[0]!
      return { ...entry, UID, Name, Payload: JSON.stringify({ ...record, TreatedAnimalResults }) }
    })
  } catch {
    // Whoever reads it says so.
    return [entry]
  }
}
