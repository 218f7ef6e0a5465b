import { computed, ref, shallowRef } from 'vue'
import { guardEdits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import type { Problems } from '@/models/entries/AnimalForm'
import { taskModel } from '@/models/tasks/current'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import { changesOf, protocolIn, Udder_Protocol } from '@/models/treatments/OwnProtocol'

/** A protocol on its way into the open visit. Nothing of it is stored before it is finished. */
export function useOwnProtocol(id: string | null, menu: string) {
  const task = taskModel.value!
  const before = id ? findDataEntry(task, id) : undefined
  const begin = (): Udder_Protocol => (before ? protocolIn(task, before) : new Udder_Protocol())
  const record = shallowRef(begin())
  /** The step that is open. */
  const step = ref('')
  /** To save it. From the first one on, what is wrong shows. */
  const attempts = ref(0)
  const content = (): string => JSON.stringify(record.value.toStored())
  let untouched = content()

  function startOver(next: Udder_Protocol): void {
    record.value = next
    untouched = content()
    attempts.value = 0
    step.value = ''
  }

  guardEdits({ isChanged: () => content() !== untouched, cancel: () => startOver(begin()) })

  /** False when something has to be put right first; that then shows. */
  async function save(): Promise<boolean> {
    attempts.value++
    if (Object.keys(record.value.problems()).length) return false
    await changeEntries(task, changesOf(task, record.value))
    startOver(new Udder_Protocol())
    return true
  }

  return {
    record,
    step,
    attempts,
    problems: computed((): Problems => (attempts.value ? record.value.problems() : {})),
    isCorrection: !!before,

    addStep(): void {
      step.value = record.value.addStep().DataID
    },

    next: async (): Promise<void> => void (record.value.isBlank() || (await save())),

    async done(): Promise<void> {
      if (record.value.isBlank() || (await save())) await appRouting.run(before ? '#ViewData' : menu)
    },

    cancel: (): Promise<void> => appRouting.run(before ? '#ViewData' : menu),
  }
}
