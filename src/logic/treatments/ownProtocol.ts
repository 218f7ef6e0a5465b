import { ref } from 'vue'
import { useEditing } from '@/core/editing'
import { guardEdits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { taskModel } from '@/models/tasks/current'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import { changesOf, protocolIn, Udder_Protocol } from '@/models/treatments/OwnProtocol'

/** A protocol on its way into the open visit. Nothing of it is stored before it is finished. */
export function useOwnProtocol(id: string | null, menu: string) {
  const task = taskModel.value!
  const before = id ? findDataEntry(task, id) : undefined
  const editing = useEditing(
    () => (before ? protocolIn(task, before) : new Udder_Protocol()),
    (one) => one.problems(),
    (one) => JSON.stringify(one.toStored()),
  )
  const { record, attempts, problems, isChanged, isValid } = editing
  /** The step that is open. */
  const step = ref('')

  function startOver(next?: Udder_Protocol): void {
    editing.startOver(next)
    step.value = ''
  }

  guardEdits({ isChanged, cancel: startOver })

  /** False when something has to be put right first; that then shows. */
  async function save(): Promise<boolean> {
    if (!isValid()) return false
    await changeEntries(task, changesOf(task, record.value))
    startOver(new Udder_Protocol())
    return true
  }

  return {
    record,
    step,
    attempts,
    problems,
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
