import { toRaw } from 'vue'
import type { WallTime } from '@/core/dates'
import { write } from '@/data/store'
import { VetTechs_DataEntries } from '@/data/tables'
import { DataEntryFormTypes } from '@/static/forms'
import { finishedElsewhere } from './current'
import { payloadOf, type DataEntry } from './DataEntry'
import { entriesOf, followEntries, inTaskTurn } from './entries'
import { storingHerdVisit, type HerdVisit, type VetTech_Animal } from './herdVisit'
import { registerHome } from './homes'
import { isAsKnown, savingOn, storeBegun } from './store'
import type { Task } from './Task'

const type = DataEntryFormTypes.VetTech

// The practice knows the animals by a table of their own, whose rows belong to the visit's record.
registerHome(type, {
  table: VetTechs_DataEntries,
  owner: ({ HerdVisit }) => HerdVisit.ID,
  animal: (payload) => (payload as { Animal: VetTech_Animal }).Animal,
  complete: (
    payload,
    { HerdVisit },
  ) => ((payload as { EventDate?: WallTime }).EventDate || !HerdVisit.EventDate ? payload : { ...payload, EventDate: HerdVisit.EventDate }),
})

// Its record is there with the first of them, and says on which day that was.
followEntries((task, changes, batch) => {
  const now = new Map(changes.flatMap(({ after }) => (after?.DataEntryType === type ? [[after.ID, after] as const] : [])))
  if (!now.size) return
  const [first] = entriesOf(task, type)
  const { EventDate } = payloadOf<{ EventDate?: WallTime }>((first && now.get(first.ID)) ?? first ?? [...now.values()][0]!)
  const visit: HerdVisit = { ...task.HerdVisit, EventDate: EventDate || task.HerdVisit.EventDate }
  batch.add(storingHerdVisit(task.getID(), visit))
  return () => void (task.HerdVisit = visit)
})

/** Each change starts from what the one before has left, however fast they come. */
export const changeHerdVisit = (task: Task, change: (visit: HerdVisit) => HerdVisit): Promise<void> =>
  inTaskTurn(() => savingOn(task, async () => {
    const visit = change(task.HerdVisit)
    if (visit === task.HerdVisit) return
    await storeBegun(task)
    // What another device has completed stays as it is: the choice is stored with the next animal, on a task of its own.
    if (!finishedElsewhere.has(toRaw(task))) await write([isAsKnown(task), storingHerdVisit(task.getID(), visit)])
    task.HerdVisit = visit
  }))

/** One for each of its animals. */
export const herdVisitEntries = (task: Task): DataEntry[] => entriesOf(task, type)
