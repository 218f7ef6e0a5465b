import { computed, shallowRef, watch } from 'vue'
import type { WallTime } from '@/core/dates'
import { BrisvoErrorHandler } from '@/core/errors'
import { upper } from '@/core/ids'
import { res } from '@/core/texts'
import type { TreatmentAnswer } from '@/data/contract/animals'
import { getFilteredAnimals, type Animal } from '@/models/clients/animals'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { entriesElsewhere } from '@/models/tasks/elsewhere'
import { changeEntries, entriesOf } from '@/models/tasks/entries'
import { answersFrom, dueTreatments, type DueTreatment } from '@/models/treatments/due'
import { DataEntryFormTypes } from '@/static/forms'
import { useClaim } from '../entries/claim'

const type = DataEntryFormTypes.UdderFarm_Task

export type Due = DueTreatment<Animal>

/** What there is to say of the herd's treatments on a day, for one event: each answer is stored at once. */
export function useDueTreatments(day: () => WallTime) {
  const task = taskModel.value!
  const elsewhere = shallowRef<readonly DataEntry[]>([])
  // What is said after an event was sent begins another one.
  watch(() => task.getID(), async () => {
    try {
      elsewhere.value = await entriesElsewhere(task, type)
    } catch (failure) {
      BrisvoErrorHandler(failure)
    }
  }, { immediate: true })
  const answers = computed(() => answersFrom([...elsewhere.value, ...entriesOf(task, type)].map((entry) => payloadOf<TreatmentAnswer>(entry))))
  const today = computed(() => day().slice(0, 10))
  const { tell } = useClaim(() => false)

  return {
    due: computed(() => dueTreatments(getFilteredAnimals('', false, true), today.value, answers.value)),

    async answer({ task: Task, animal, treatment }: Due, Value: boolean): Promise<void> {
      const answer: TreatmentAnswer = { AnimalID: upper(animal.ID), TreamentID: treatment.ID, Task, Value }
      const said = dataEntry(type, { UID: animal.ID, ID: animal.AnimalID, toPayload: () => JSON.stringify(answer) })
      await changeEntries(task, [{ after: said }])
      const words = Task === 'Treatment' ? res.Confirmed : `${res.Outcome}: ${Value ? res.Yes : res.No}`
      // No list shows it any more: this is the way back from a tap on the wrong cow.
      tell(`${animal.Name} · ${words}`, { label: res.TakeBack, go: () => void changeEntries(task, [{ before: said }]).catch(BrisvoErrorHandler) })
    },
  }
}
