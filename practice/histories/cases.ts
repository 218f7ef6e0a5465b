import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import { isLater } from '@/core/dates'
import type { SyndromicCase } from '@/models/cases/case'
import { productsOfCase, sharesAmong } from '@/models/notes/cases'
import type { Note } from '@/models/notes/note'
import { visitDate } from '@/models/tasks/state'
import { DataEntryFormTypes } from '@/static/forms'

interface HeldCase {
  ID: string
  Data: SyndromicCase
}

/** What was delivered for a visit's disease cases, as if each of their animals had been treated by itself. */
export function givenToCases(visit: TaskRecord): DataEntryRecord[] {
  const lines = (visit.DeliveryNotes as unknown as Note | null | undefined)?.Products ?? []
  const start = visitDate({ ActualStartDate: visit.ActualStartDate ?? '', ScheduledStartDate: visit.ScheduledStartDate ?? '' })
  return ((visit.SyndromicCases ?? []) as HeldCase[]).flatMap(({ ID, Data: { Animals, EventDate } }) => {
    const products = productsOfCase(lines, ID).map((line) => ({ line, shares: sharesAmong(Animals, line.GroupDeliveredQuantity ?? 0) }))
    const time = isLater(EventDate, start) ? EventDate : start
    return Animals.flatMap(({ ID: UID = '', AnimalID }, place) => {
      const MultiTreatments = products.filter(({ shares }) => shares[place]).map(({ line, shares }) => ({ ...line, Quantity: shares[place] }))
      if (!UID || !MultiTreatments.length) return []
      return [{
        ID: `${ID} ${UID}`,
        DataEntryType: DataEntryFormTypes.SyndromicSurveillance,
        UID,
        Name: AnimalID,
        Known: true,
        DateTimeStamp: time,
        Payload: JSON.stringify({ UID, EventDate: time, MultiTreatments }),
      }]
    })
  })
}
