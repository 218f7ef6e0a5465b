import { computed, shallowRef, watch } from 'vue'
import type { WallTime } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { CurrentDateNotTaskDateWarning, entryState, recordingDate, setCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, PlatformError } from '@/core/errors'
import { emptyGuid } from '@/core/ids'
import { guardEdits, mayLeave, type Edits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'
import type { Animal } from '@/models/clients/animals'
import type { AnimalForm, Problems } from '@/models/entries/AnimalForm'
import { followingParent } from '@/models/entries/children'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry, type Recorded as Stored } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry } from '@/models/tasks/entries'
import type { Recorded } from './animalSelector'
import { useEntriesAtOnce } from './atOnce'
import { removeEntry, type AnimalEntryForm } from './forms'
import { treatmentIn } from './treatmentDialog'

/** The form after this one starts on the same animal. */
const chooseAnimal = (uid: string, animalID: string | null): void => void Object.assign(entryState, { currentAnimalUID: uid || emptyGuid(), currentAnimalID: animalID || null })

/**
 * What every form about one animal does: it starts on the animal of the form before, saves and goes on to the next one, opens
 * what was recorded already, and never loses what was typed.
 */
export function useEntry<Form extends AnimalForm>({ type, make, label, isLocked }: AnimalEntryForm<Form>, id: string | null) {
  const task = taskModel.value!
  /** The entry that is being corrected; null for a new one. */
  const edited = shallowRef<DataEntry | null>(null)
  const record = shallowRef(start())
  /** To save the record. From the first one on, what is wrong shows. */
  const attempts = shallowRef(0)
  const problems = computed((): Problems => (attempts.value ? record.value.problems() : {}))
  let untouched = ''
  show((id && findDataEntry(task, id)) || null)

  function start(carried?: object): Form {
    const form = make(carried).takeOver(entryState.currentAnimalUID, entryState.currentAnimalID)
    setCurrentDateTime()
    form.EventDate = dayOf(form)
    return form
  }

  function dayOf({ UseTime }: AnimalForm): WallTime {
    return (UseTime ? entryState.currentDateTimeExact : entryState.currentDateTime) ?? ''
  }

  function show(entry: DataEntry | null, carried?: object): void {
    edited.value = entry
    // A copy of its own: what is typed must not reach the entry that lists and reports read.
    record.value = entry ? make(JSON.parse(entry.Payload) as object) : start(carried)
    if (entry) chooseAnimal(record.value.UID, record.value.ID)
    untouched = record.value.toPayload()
    attempts.value = 0
  }

  /** What came along from the animal before is nothing that somebody entered here. */
  const isFilled = (): boolean => (!!edited.value || !record.value.isDefault()) && record.value.toPayload() !== untouched

  const edits: Edits = { isChanged: isFilled, cancel: discard }
  guardEdits(edits)

  /** A treatment that was added here is a record of its own: it stays, unless the user says otherwise. */
  function discard(): void {
    const treatment = !edited.value && treatmentIn(task, record.value)
    show(edited.value)
    if (treatment) toast.offer(res.TheTreatmentStaysRecorded, { label: res.Delete, go: () => void removeEntry(task, treatment).catch(BrisvoErrorHandler) })
  }

  watch(() => dayOf(record.value), (day) => edited.value || record.value.moveTo(day))

  /** Asked at every turn: a document may have become final since the form was opened. */
  const isFinal = (): boolean => !!isLocked?.(task, edited.value ? { ID: edited.value.ID, payload: record.value } : undefined)

  function isValid(): boolean {
    attempts.value++
    if (isFinal()) throw new PlatformError(res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions)
    return record.value.ValidityCheck()
  }

  /** Those of animals before may still be on their way to the disk; the list goes on from them at once. */
  const { entries, put, save: settle } = useEntriesAtOnce(task, type)

  /** New ones, or the newer state of the one that is being corrected. */
  function toEntries(): DataEntry[] {
    if (!edited.value) {
      record.value.moveTo(recordingDate(record.value.UseTime))
      CurrentDateNotTaskDateWarning.checkAndDisplay()
    }
    return record.value.forEachAnimal().map((one: Stored) => dataEntry(type, one, edited.value?.ID))
  }

  async function store(): Promise<void> {
    const before = edited.value ?? undefined
    await changeEntries(task, [...toEntries().map((after) => ({ before, after })), ...followingParent(task, record.value, before && payloadOf<Form>(before))])
  }

  /** False when there is no animal to save it for. */
  async function save(): Promise<boolean> {
    if (!isValid()) return false
    await store()
    return true
  }

  /** What was saved is no longer worth a question. */
  async function leave(hash: string): Promise<void> {
    show(null)
    await appRouting.run(hash)
  }

  return {
    record,
    problems,
    attempts,
    edited,
    /** It can only be looked at. */
    isLocked: computed(() => !!edited.value && isFinal()),
    isCorrection: computed(() => !!edited.value),
    recorded: computed((): Recorded[] => entries.value.map((entry) => ({ UID: entry.UID, ID: entry.Name, text: label(payloadOf<Form>(entry)), entry: entry.ID }))),

    choose(animal: Animal | null, typed: string): void {
      record.value.addAnimal(animal, typed)
    },

    /** An animal that was recorded already. */
    async open(entryID: string): Promise<void> {
      await settle()
      const entry = findDataEntry(task, entryID)
      if (entry && (await mayLeave([edits]))) show(entry)
    },

    /** Moves on at once: on a slow device the next animal is tapped while this one is being stored. */
    next(): void {
      const typed = record.value
      if (typed.isWorthKeeping()) {
        if (!isValid()) return
        put(...toEntries())
      }
      chooseAnimal('', null)
      show(null, typed.carriedOver())
    },

    /** Nothing is asked and nothing stored when nothing was entered. */
    async done(): Promise<void> {
      await settle()
      if (isFilled() && (!record.value.ValidityCheck() || (await ask(res.AreYouSure, res.OK, res.Cancel)))) {
        if (!(await save())) return
      } else if (isFilled()) return
      chooseAnimal('', null)
      entryState.currentGroup = null
      await leave(`#TaskManager/${task.getID()}`)
    },

    /** Another form on the same animal. */
    async more(): Promise<void> {
      await settle()
      if (!isFilled() || (await save())) await leave('#EnterData')
    },

    /** After a correction the user is back where they were: in View Data, or with the next animal. */
    async saveCorrection(): Promise<void> {
      if (isFilled() && !(await save())) return
      chooseAnimal('', null)
      if (id) await leave('#ViewData')
      else show(null)
    },

    async cancel(): Promise<void> {
      if (id) return appRouting.run('#ViewData')
      if (!edited.value) return appRouting.run('#EnterData')
      if (!(await mayLeave([edits]))) return
      chooseAnimal('', null)
      show(null)
    },
  }
}
