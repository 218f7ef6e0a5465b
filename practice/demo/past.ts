/*
 * Makes up the earlier visits, herd events and delivery notes of one demo client. The client's
 * index seeds the chance from which makePast draws, and the size of the herd sets how far back it
 * goes. Up to three of the newest visits pass through noteOn, which turns each into a delivery
 * note with its documents. Tasks are drawn before Events from the same chance, so a draw that is
 * added or moved changes those after it.
 */
import type { ClientDeliveryNote, ClientRecord } from '@/data/contract/clients'
import { Chance } from './chance'
import type { Calendar } from './days'
import { makeDocument } from './document'
import { productName } from './products'
import { idOf } from './texts'

/**
 * Taken in turn from the newest month back. Fertility stands at places 0 and 3 of six, so it comes
 * every third month.
 */
const visits = [
  ['Fertility', 'Routine fertility visit'],
  ['MobilityScoring', 'Mobility scoring'],
  ['HoofTrimming', 'Lame cows trimmed'],
  ['Fertility', 'Routine fertility visit'],
  ['BodyConditionScoring', 'Condition scored before drying off'],
  ['ClinicalExaminations', 'Cow off her food'],
] as const
const events = [
  ['Calving', 'Heifer calf born'],
  ['Purchase', 'Two heifers bought in'],
  ['Sale', 'Cull cow sold'],
  ['Drying off', 'Four cows dried off'],
  ['Death', 'Calf lost to scour'],
  ['Calving', 'Twins born'],
] as const
const vets = ['Maeve Thornbury', 'Camille Vauclair', 'Jonas Birkmoor']

type Past = Pick<ClientRecord, 'Events' | 'DeliveryNotes'> & { Tasks: NonNullable<ClientRecord['Tasks']> }

/** What the practice remembers of a farm: a year and a half for a herd, the last weeks for a few animals. */
export function makePast(index: number, animals: number, calendar: Calendar): Past {
  const chance = new Chance(`past ${index}`)
  const months = Math.min(18, Math.ceil(animals / 10))
  const Tasks = Array.from({ length: months }, (_, month) => {
    const [Type, Name] = visits[month % visits.length]!
    // The offset stays below 30, so the months don't overlap and the list runs from new to old: 8
    // to 25 days back, then 38 to 55.
    return { Date: calendar.ago(month * 30 + chance.whole(8, 25)), Type, Name, Vet: chance.pick(vets), DataEntries: chance.whole(3, 30) }
  })
  // One more than the visits, but no more than there are animals: 45 animals give 5 visits and 6
  // events, a single one gives one of each.
  const Events = Array.from({ length: Math.min(animals, months + 1) }, (_, month) => {
    const [Type, Name] = events[month % events.length]!
    return { Date: calendar.ago(month * 30 + chance.whole(3, 28)), Type, Name }
  })
  // With their documents they are most of what a device downloads: one client in five has some.
  const charged = animals > 20 && index % 5 === 0 ? Tasks.slice(0, 3) : []
  return { Tasks, Events, DeliveryNotes: charged.map((visit, place) => noteOn(visit, idOf(`note ${index}/${place}`), place, calendar)) }
}

/** The last note has several documents, the one before a single one, the oldest none. */
function noteOn({ Date, Name, Vet }: Past['Tasks'][number], DeliveryNoteID: string, place: number, calendar: Calendar): ClientDeliveryNote {
  const blank = { BatchNo: '', ExpiryDateParsed: null, TreatedQty: '', AnimalCount: null }
  const Items = [
    {
      ...blank,
      Type: 'Product',
      Position: 2,
      Description: productName('Meloxicam', 'en'),
      DeliveredQty: '100 ml',
      BatchNo: `B${DeliveryNoteID.slice(0, 5)}`,
      ExpiryDateParsed: calendar.ago(-400, 0),
      TreatedQty: '40 ml',
      AnimalCount: 2,
    },
    { ...blank, Type: 'Service', Position: 1, Description: Name, DeliveredQty: '1' },
    {
      ...blank,
      Type: 'ClinicalNote',
      Position: 3,
      Description: 'Two cows with a swollen hock. Keep them on straw and look at them again in ten days.',
      DeliveredQty: '',
    },
  ]
  // Prints the items in the order of the array, not by Position. The filter drops an empty
  // quantity, which would leave a colon behind the clinical note.
  const paper = (title: string): string =>
    makeDocument([
      'Fellbridge Farm Vets',
      '',
      `${title}, ${Date.slice(0, 10)}`,
      '',
      ...Items.map(({ Description, DeliveredQty }) => [Description, DeliveredQty].filter(Boolean).join(': ')),
    ])
  // Spreading false adds nothing, so a note without a document lacks that field altogether.
  return {
    DeliveryNoteID,
    DateCreated: Date,
    TaskDate: Date,
    Task: Name,
    TaskType: 'Routine',
    VetName: Vet,
    Items,
    ...(place < 2 && { DeliveryNotePDF: paper('Delivery note') }),
    ...(!place && { MedicineBookPDF: paper('Medicine book'), PrescriptionPDF: paper('Prescription') }),
  }
}
