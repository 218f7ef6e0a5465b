import { computed, ref, shallowRef } from 'vue'
import type { WallTime } from '@/core/dates'
import { ask, askToDelete } from '@/core/dialogs'
import { hasProblems, useProblems, type Problems } from '@/core/editing'
import { CurrentDateNotTaskDateWarning, entryState, recordingDate, setCurrentDateTime, updateCurrentDateTime } from '@/core/entryState'
import { sameId, upper } from '@/core/ids'
import { guardEdits } from '@/core/leaving'
import { Draft } from '@/core/model'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'
import { animalProblems, basicProblems, caseEntry, caseProblems, casesOf, newCase, type SyndromicCase } from '@/models/cases/case'
import type { Animal } from '@/models/clients/animals'
import { taskModel } from '@/models/tasks/current'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { caseQuantities, isInOrder } from '../notes/checks'
import { deletionOf, removeCase } from './caseDeletion'
import { openedFrom } from '../entries/forms'

/** Those of an animal stand under its place, "1.Stage". */
const problemsIn = (one: SyndromicCase): Problems => ({
  ...caseProblems(one),
  ...Object.fromEntries(
    one.Animals.flatMap((animal, index) => Object.entries(animalProblems(animal, one)).map(([field, text]) => [`${index}.${field}`, text])),
  ),
})

/** The holding that the visit is about, or the client's only one. */
function holdingOf({ Client, HoldingIDs }: Task) {
  const holdings = Client?.Holdings ?? []
  const visited = holdings.filter(({ ID }) => HoldingIDs.some((id) => sameId(id, ID)))
  return [visited, holdings].find(({ length }) => length === 1)?.[0]
}

/** Tells the animals that may be of this species, where the client keeps others too. */
function ofSpecies({ Client }: Task, species: string | undefined): ((animal: Animal) => boolean) | undefined {
  const others = new Set(Client?.Holdings.filter(({ Species }) => !sameId(Species, species)).map(({ ID }) => upper(ID)))
  return species && others.size ? ({ HoldingID }) => !others.has(upper(HoldingID)) : undefined
}

/** The disease cases of the open visit, one of which is edited at a time. What was entered is saved before another one shows. */
export function useCases(parameter: string | null) {
  /** A case, and what of its deliverables is to be opened. */
  const [id, ...item] = parameter?.split('/') ?? []
  const isCorrection = !!id && !item.length
  const task = taskModel.value!
  const cases = computed(() => casesOf(task))
  const edited = shallowRef<Draft<SyndromicCase> | null>(null)
  /** As the visit has it; none while it is new. */
  let before: DataEntry | undefined
  /** The dialog for its name and place. */
  const isNaming = ref(false)
  /** What was delivered for it shows in place of the rest. */
  const isDelivering = ref(false)
  const { attempts, problems, isValid, startOver } = useProblems(() => (edited.value ? problemsIn(edited.value.pending) : {}))

  const namesBut = (one?: SyndromicCase): string[] => cases.value.filter(({ ID }) => ID !== one?.ID).map(({ Name }) => Name)

  function show(one: Readonly<SyndromicCase> | undefined): void {
    edited.value = one ? new Draft<SyndromicCase>(one) : null
    before = one?.ID ? findDataEntry(task, one.ID) : undefined
    startOver()
    isDelivering.value = false
  }

  function begin(): void {
    setCurrentDateTime()
    show(newCase(namesBut(), holdingOf(task)))
    isNaming.value = true
  }

  guardEdits({ isChanged: () => !!edited.value?.isChanged(), cancel: () => edited.value?.cancel(), settle: async () => void (await saving) })
  show(id ? cases.value.find(({ ID }) => sameId(ID, id)) : cases.value.at(-1))
  if (!edited.value) begin()
  isDelivering.value = item.length > 0

  /** False when something has to be put right first; that then shows. */
  function isComplete(one: SyndromicCase): boolean {
    isNaming.value = hasProblems(basicProblems(one, namesBut(one)))
    return isValid() && !isNaming.value
  }

  /** Nothing is asked and nothing stored when nothing was entered, unless the case has to be there. */
  async function store(isNeeded: boolean): Promise<boolean> {
    if (!edited.value?.isChanged() && (before || !isNeeded)) return true
    const one = edited.value!.pending
    if (!isComplete(one)) return false
    if (!before) {
      one.EventDate = recordingDate(false)
      CurrentDateNotTaskDateWarning.checkAndDisplay()
    }
    const after = caseEntry(one)
    const stored = JSON.stringify(one)
    await changeEntries(task, [{ before, after }])
    show(cases.value.find(({ ID }) => ID === after.ID))
    // Nobody waits for the disk before typing on.
    if (edited.value && JSON.stringify(one) !== stored) Object.assign(edited.value.pending, one, { ID: after.ID })
    return true
  }

  let saving: Promise<boolean> | null = null
  /** Whatever is tapped meanwhile waits for the same save: a case is noted once. */
  const save = (isNeeded = false): Promise<boolean> => (saving ??= store(isNeeded).finally(() => (saving = null)))

  const leave = (): Promise<void> => appRouting.run(isCorrection ? openedFrom() : '#EnterData')

  return {
    cases,
    edited,
    isNaming,
    attempts,
    isCorrection,
    isDelivering,
    item: item.join('/'),
    day: computed({
      get: () => (edited.value?.pending.ID ? edited.value.pending.EventDate : entryState.currentDateTime),
      set(day: WallTime | null) {
        if (!edited.value?.pending.ID) updateCurrentDateTime(day)
        else if (day) edited.value.pending.EventDate = day
      },
    }),
    problems,
    nameProblems: (one: SyndromicCase): Problems => basicProblems(one, namesBut(one)),
    among: computed(() => ofSpecies(task, edited.value?.pending.Species)),
    save: (): Promise<boolean> => save(true),

    /** Only to what the visit has can anything be charged. */
    async deliver(isWanted: boolean): Promise<void> {
      isDelivering.value = isWanted && (await save(true))
    },

    /** What the visit has already follows at once. */
    async named(): Promise<void> {
      if (before) await save()
    },

    async open(other: string): Promise<void> {
      if (edited.value?.pending.ID !== other && (await save())) show(cases.value.find(({ ID }) => ID === other))
    },

    async add(): Promise<void> {
      if (await save()) begin()
    },

    async remove(): Promise<void> {
      await saving
      const { pending } = edited.value!
      if (!(await (pending.ID ? askToDelete(deletionOf(pending)) : ask(res.AreYouSureYouWishToCancelCaseCreation, res.Yes, res.No)))) return
      if (pending.ID) await removeCase(task, pending.ID)
      show(cases.value.at(-1))
      if (!edited.value) await leave()
    },

    async done(): Promise<void> {
      if (!(await save()) || !(await isInOrder(task, 'done', [caseQuantities]))) return
      await appRouting.run(isCorrection ? openedFrom() : `#TaskManager/${task.getID()}`)
    },

    cancel: leave,
  }
}
