/*
 * Registers the farm's treatment form and keeps the medicine stock in step with its entries.
 * Lists, counts and deletion work on items of one animal, which may be just a part of a stored
 * entry. Before storing, the doses are checked against the stock. Changes to entries or whole
 * events then pass through `moveStock`, which hands the old and the new doses to `moveDoses`
 * within the same batch of writes.
 */
import { sameId } from '@/core/ids'
import { isAccessible, session } from '@/core/session'
import { res } from '@/core/texts'
import type { Batch } from '@/data/store'
import { removeEntry, type Item } from '@/logic/entries/forms'
import { farmTreatmentsReport } from '@/logic/reports/farmTreatments'
import { byAnimal, treatingOfFarm, withoutDoses } from '@/models/entries/farmGiven'
import type { FarmTreatments, TreatedAnimal, Treatments_Form } from '@/models/entries/farmTreatments'
import { hasEnough, moveDoses, type Dose } from '@/models/farm/doses'
import { dataEntry, entriesOf, findDataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { changeEntries, followEntries } from '@/models/tasks/entries'
import { followTasks } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { registerAnimalForm } from '../animalForm'
import { givenWords } from './words'

/**
 * Followers may pass entries of other forms or no entry at all. Both yield an empty list, and so
 * does a payload without results.
 */
const given = (entry: DataEntry | undefined): TreatedAnimal[] =>
  entry?.DataEntryType === DataEntryFormTypes.Treatments ? (payloadOf<FarmTreatments>(entry).TreatedAnimalResults ?? []) : []

/** An entry for each animal, as a rule. Of an older one with several, each animal is an item by itself, named by its first dose. */
function itemsOf(entry: DataEntry): Item<Treatments_Form>[] {
  const payload = payloadOf<Treatments_Form>(entry)
  // An entry E with T1 for cow 1, T2 for cow 2 and T3 for cow 1 becomes `E/T1`, holding T1 and T3,
  // and `E/T2`. With a single animal the ID stays plain E.
  const animals = byAnimal(payload)
  return animals.map((lines) => ({
    ID: animals.length > 1 ? `${entry.ID}/${lines[0]!.TID}` : entry.ID,
    payload: { ...payload, TreatedAnimalResults: lines },
  }))
}

const items = (task: Task): Item<Treatments_Form>[] => entriesOf(task, DataEntryFormTypes.Treatments).flatMap(itemsOf)

async function remove(task: Task, id: string): Promise<void> {
  // `E/T2` gives the entry E and the part T2. A plain ID leaves `isPart` undefined, and the whole
  // entry is removed.
  const [entryID = '', isPart] = id.split('/')
  const before = findDataEntry(task, entryID)
  const item = items(task).find(({ ID }) => sameId(ID, id))
  if (!before || !item) return
  if (!isPart) return removeEntry(task, before)
  const left = JSON.stringify(withoutDoses(payloadOf<FarmTreatments>(before), item.payload.TreatedAnimalResults))
  // Keeps the entry's own ID, so the shortened payload replaces the old one instead of becoming a
  // second entry.
  const after = dataEntry(before.DataEntryType, { UID: before.UID, ID: before.Name, toPayload: () => left }, before.ID)
  // With both sides given, the stock follower sees the doses before and after, and can give back
  // those that were dropped.
  await changeEntries(task, [{ before, after }])
}

export const farmTreatments = registerAnimalForm<Treatments_Form>({
  type: DataEntryFormTypes.Treatments,
  title: 'Treatments',
  route: '#Treatments',
  order: [10, 0],
  isAvailable: () => !session.isBrisvo && isAccessible(solutions.Treatments),
  libraries: 'Treatments',
  async load() {
    const [{ Treatments_Form }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/farmTreatments'),
      import('./FarmTreatments.vue'),
      import('../diagnosisTreatments/TreatmentFacts.vue'),
    ])
    return { make: (payload) => new Treatments_Form(payload), fields, facts }
  },
  label: ({ TreatedAnimalResults: [first] }) => (first?.TreatmentName ?? '–').slice(0, 8),
  records: {
    items,
    // Counts animals rather than entries: an older entry with three of them counts as three.
    count: (task) => items(task).length,
    remove,
    // The lines of an item belong to one animal, so the first one is enough to name it.
    animalOf: ({ TreatedAnimalResults: [first] }) => ({ ID: first?.ID ?? '', ManagementID: first?.ManagementID ?? '' }),
    columns: () => [{ key: 'Treatments', label: res.Treatments, wide: true, value: ({ payload }) => givenWords(payload) }],
  },
  isTimed: true,
  isRepeatable: true,
  takesSeveral: true,
  takesTreatments: false,
  // She gets this, too.
  joinTo: async ({ ChosenProducts }) => (record) => void record.ChosenProducts.push(...ChosenProducts),
  // Doses in entries not yet saved are passed along, so that quick successive records can't both
  // claim the same remaining stock.
  mayStore(record, animals, unsaved) {
    const { before, after } = record.doses(animals)
    return hasEnough(before, after, unsaved.flatMap(given))
  },
  tells: { treating: treatingOfFarm },
  report: farmTreatmentsReport,
})

/** A new treatment says what is given as a rule: the cupboard remembers it. */
const withUsual = (entry: DataEntry): Dose[] =>
  given(entry).map((dose) => {
    const chosen = payloadOf<Treatments_Form>(entry).ChosenProducts?.find(({ MedicineID }) => sameId(MedicineID, dose.MedicineID))
    // The product's `OriginalDosage` wins over the dose given: 14 ml once, with an original of 4,
    // leaves 4 as usual. If it is missing or 0, the given dose is used.
    return { ...dose, usual: { Dosage: chosen?.OriginalDosage || dose.Dosage, Administer: dose.Administer } }
  })

/**
 * Only new entries carry a usual dose; a correction passes its doses without one. For a deletion
 * there is no `after`, so the new side is empty and the old doses are given back.
 */
const moveStock = (changes: readonly EntryChange[], batch: Batch): () => void =>
  moveDoses(
    changes.flatMap(({ before }) => given(before)),
    changes.flatMap(({ before, after }): Dose[] => (after && !before ? withUsual(after) : given(after))),
    batch,
  )

// These registrations run when the module is loaded. Without them, entries would be stored with
// the stock unchanged.
followEntries((_task, changes, batch) => moveStock(changes, batch))
followTasks(moveStock)
