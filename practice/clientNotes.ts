import type { ClientDeliveryNote } from '@/data/contract/clients'
import type { TaskRecord } from '@/data/contract/tasks'
import { load } from '@/core/model'
import { groupsOf, newProduct, type DN_ClinicalNote, type DN_Service } from '@/models/notes/note'
import { idOf } from './demo/texts'
import type { Office } from './office'
import type { Held } from './store'

type Item = ClientDeliveryNote['Items'][number]

const blank = { BatchNo: '', ExpiryDateParsed: null, TreatedQty: '', AnimalCount: null }
const amount = (quantity: number | string, unit: string): string => `${quantity} ${unit}`.trim()

/** What a finished visit has charged, as the client's summary shows it. A draft charges nothing. */
export function notesInSummary({ accounts }: Office, { value, owner }: Held<TaskRecord>): ClientDeliveryNote[] {
  const { Brisvo, DeliveryNotes, Title, ActualStartDate, ScheduledStartDate, DateTimeComplete } = value
  if (!DeliveryNotes?.IsFinalised) return []
  const TaskDate = ActualStartDate || ScheduledStartDate || ''
  const products = groupsOf({ Products: DeliveryNotes.Products.map((line) => load(newProduct(), line)) }).map((group): Item => ({
    Type: 'Product',
    Position: group.position,
    Description: group.name,
    DeliveredQty: amount(group.delivered, group.unit),
    BatchNo: group.batch,
    ExpiryDateParsed: group.expiry || null,
    TreatedQty: group.total ? amount(group.total, group.unit) : '',
    AnimalCount: new Set(group.lines.flatMap(({ DataEntries }) => DataEntries)).size || null,
  }))
  const services = (DeliveryNotes.Services as unknown as DN_Service[]).filter(({ IsHidden }) => !IsHidden).map((service): Item => ({
    ...blank,
    Type: 'Service',
    Position: service.Position,
    Description: service.Service?.value ?? '',
    DeliveredQty: amount(service.Quantity, service.Units?.Name ?? ''),
  }))
  // The others are for the practice alone.
  const notes = (DeliveryNotes.ClinicalNotes as unknown as DN_ClinicalNote[]).filter(({ ClientNote }) => ClientNote).map((note): Item => ({
    ...blank,
    Type: 'ClinicalNote',
    Position: note.Position,
    Description: note.Note,
    DeliveredQty: '',
  }))
  return [{
    DeliveryNoteID: idOf(`note ${Brisvo}`),
    DateCreated: DateTimeComplete || TaskDate,
    TaskDate,
    Task: Title,
    TaskType: 'Routine',
    VetName: accounts.byID(owner)?.fullName ?? '',
    Items: [...products, ...services, ...notes],
  }]
}
