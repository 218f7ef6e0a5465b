/*
 * Opens the dialog for a new task whose herd visit starts with one group, made of the animals
 * stored on the given task's visit.
 */
import { dayjs, localText } from '@/core/dates'
import { res } from '@/core/texts'
import type { StoredAnimal } from '@/models/entries/herdVisit/herdVisit'
import { payloadOf } from '@/models/tasks/DataEntry'
import { newHerdVisit } from '@/models/tasks/herdVisit'
import { herdVisitEntries } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'
import { openAddTaskModal } from '@/logic/tasks/dialogs'
import { counted } from '@/static/units'

/** Plans another visit to the same animals, a month ahead. It is stored with its task. */
export function planFollowUp(task: Task): void {
  const Animals = herdVisitEntries(task).map((entry) => payloadOf<StoredAnimal>(entry).Animal)
  // The holdings are copied, so the new task's list can change without touching the old one. A
  // visit without entries still opens the dialog, with a count of 0 and an empty group.
  openAddTaskModal({
    start: localText(dayjs().add(1, 'month')),
    client: task.Client ?? undefined,
    given: {
      Title: `${res.Multidata} (${counted(Animals.length, 'Animals')})`,
      HoldingIDs: [...task.HoldingIDs],
      HerdVisit: newHerdVisit({ CustomGroups: [{ ID: 0, Name: res.TreatedAnimals, Animals }] }),
    },
  })
}
