import type { AskedTreatment } from '@/data/contract/alerts'
import type { DataEntryRecord } from '@/data/contract/tasks'
import { byAnimal, treatingOfFarm, type Given } from '@/models/entries/farmGiven'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import type { Treating } from '@/models/treatments/treating'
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

/** One that the practice has asked for, once it was confirmed: as it was asked for, or as the farmer says that they gave it. */
export function treatingOfAsked(entry: DataEntry): Treating[] {
  const { TreatmentID, AnimalUID: UID, AnimalID: ID, ManagementID, Date: EventDate, Confirmed, EditPayload, ...asked } = payloadOf<AskedTreatment>(entry)
  const record = (typeof EditPayload === 'string' ? JSON.parse(EditPayload) : EditPayload) as FarmTreatments | null
  const plain: Given = {
    TreatmentID: asked.StandardProductID ?? '',
    TreatmentName: asked.Name,
    Dosage: asked.Quantity ?? asked.Dosage,
    Unit: asked.UnitName ?? '',
    Route: asked.Route,
    Reason: asked.Reason,
  }
  const lines = Confirmed ? (record?.TreatedAnimalResults ?? [plain]) : []
  const own = lines.map((line, index) => ({ ...line, UID, ID, ManagementID, ...(index === 0 && { TID: TreatmentID }) }))
  return treatingOfFarm({ ...entry, Payload: JSON.stringify({ EventDate, ...record, TreatedAnimalResults: own }) })
}
