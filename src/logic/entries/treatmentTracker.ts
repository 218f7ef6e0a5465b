import { computed, reactive, shallowRef, watch } from 'vue'
import { startOfToday, type WallTime } from '@/core/dates'
import { ask, choose } from '@/core/dialogs'
import { entryState, updateCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, PlatformError, RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { guardEdits, mayLeave, type Edits } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'
import { removeHyphensSpacesAndLowerCase as plain } from '@/core/values'
import type { TrackedTreatmentDTO, TreatmentTrackerRecord } from '@/data/contract'
import { animalsLookup, getOfficialAnimalIDFromID, _getAnimal } from '@/models/clients/animals'
import { loadGroups } from '@/models/clients/groups'
import { saveUpdates, trackerEntries, updatesElsewhere } from '@/models/entries/TreatmentTracker'
import { taskModel } from '@/models/tasks/current'
import { payloadOf } from '@/models/tasks/DataEntry'
import { isHeldByDocument } from '@/models/tasks/locks'
import type { Task } from '@/models/tasks/Task'
import { rememberBatch } from '@/models/treatments/batches'
import { isTreatmentValid, latestUpdates, trackedTreatments, updateOf, updatesIn, type TrackedTreatment } from '@/models/treatments/scheduled'
import type { Item } from './forms'

/** What View Data lists: what the visit has said of one treatment. */
export interface TrackedItem extends TrackedTreatmentDTO {
  EventDate: WallTime
  ManagementID: string
  /** The animal's official ID. */
  ID: string
}

/** Under the ID of its record and of the treatment: the record's ID alone opens all of them. */
export const trackedItems = (task: Task): Item<TrackedItem>[] =>
  trackerEntries(task).flatMap((entry) => updatesIn(entry).map((update) => ({
    ID: `${entry.ID}.${update.TreatmentID}`,
    payload: { ...update, EventDate: payloadOf<TreatmentTrackerRecord>(entry).EventDate, ManagementID: _getAnimal(update.AnimalID)?.ManagementID ?? '', ID: getOfficialAnimalIDFromID(update.AnimalID) },
  })))

/** What can be changed in a treatment. Who gets how much of what was planned by the practice. */
export type TrackedFields = Pick<TrackedTreatment, 'Route' | 'VolumeType' | 'BatchNo' | 'Expiration' | 'Dispensed' | 'WithdrawalMeat' | 'WithdrawalMilk' | 'PersonAdministered'>

const textOf = ({ Animal, TreatmentText }: TrackedTreatment): string => `${plain(Animal.ManagementID ?? '')}\n${plain(Animal.AnimalID ?? '')}\n${plain(TreatmentText.value)}`

/**
 * The treatments that the practice has planned, for one visit. One or several are chosen, corrected and saved together; what
 * was saved waits on the screen until everything goes into one record. With the ID of an item, the visit's own updates are
 * corrected: they are stored at once.
 */
export function useTreatmentTracker(id: string | null) {
  const task = taskModel.value!
  const corrected = id === null ? null : trackedItems(task).filter((item) => upper(item.ID).startsWith(upper(id))).map(({ payload }) => payload)
  const search = reactive({ text: '', showsConfirmed: false })
  /** Saved, and not stored yet. */
  const updates = shallowRef<readonly TrackedTreatmentDTO[]>([])
  const chosen = shallowRef<ReadonlySet<string>>(new Set(corrected?.map(({ TreatmentID }) => upper(TreatmentID))))
  const changes = shallowRef<Partial<TrackedFields>>({})
  const isInvalid = shallowRef(false)

  const correctedDay = shallowRef<WallTime | null>(corrected?.[0]?.EventDate ?? null)
  const day = computed({
    get: () => (corrected ? correctedDay.value : entryState.currentDateTime),
    set: (now) => (corrected ? void (correctedDay.value = now) : updateCurrentDateTime(now)),
  })

  watch(animalsLookup, () => void loadGroups().catch(BrisvoErrorHandler), { immediate: true })
  const elsewhere = shallowRef<readonly TrackedTreatmentDTO[]>([])
  void updatesElsewhere(task).then((said) => (elsewhere.value = said)).catch(BrisvoErrorHandler)
  const known = computed(() => latestUpdates([...trackerEntries(task).flatMap(updatesIn), ...updates.value]))
  const all = computed(() => trackedTreatments(animalsLookup.value, day.value, known.value, latestUpdates(elsewhere.value)))
  const texts = computed(() => all.value.map(textOf))
  /** Of a correction. */
  const own = chosen.value
  const treatments = computed(() => {
    if (corrected) return all.value.filter(({ TreatmentID }) => own.has(upper(TreatmentID)))
    const typed = plain(search.text)
    const group = entryState.currentGroup
    return all.value.filter(({ Confirmed, Animal }, index) => (search.showsConfirmed || !Confirmed) && (!group || Animal.Groups.includes(group)) && texts.value[index]!.includes(typed))
  })
  const selected = computed(() => all.value.filter(({ TreatmentID }) => chosen.value.has(upper(TreatmentID))).map((treatment) => ({ ...treatment, ...changes.value })))

  function select(treatmentIDs: Iterable<string>): void {
    chosen.value = new Set(treatmentIDs)
    isInvalid.value = false
    if (!chosen.value.size) changes.value = {}
  }

  /** What is typed for the selected treatments. */
  const edits: Edits = { isChanged: () => Object.keys(changes.value).length > 0, cancel: () => void (changes.value = {}) }
  guardEdits(edits)
  guardEdits({ isChanged: () => updates.value.length > 0, cancel: () => void (updates.value = []) })

  /** Whether they were given; null when the user goes back. */
  async function areGiven(): Promise<boolean | null> {
    if (selected.value.every(({ Dispensed }) => Dispensed === 'Administered')) return (await ask(res.ThisWillSaveAndConfirmTheTreatmentAsBeingAdministered, res.OK, res.Cancel)) || null
    return [true, false][await choose(res.DoYouWantToSaveAndConfirmTheTreatmentAsAdministeredOrJustUpdateTheTreatment, [res.Confirm, res.Update, res.Cancel])] ?? null
  }

  async function store(): Promise<void> {
    // A document may have become final since the page was opened.
    if (isHeldByDocument(task)) throw new PlatformError(res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions)
    const saved = updates.value
    await saveUpdates(task, day.value || startOfToday(), saved)
    updates.value = []
    const batches = new Map(saved.map((update) => [`${update.StandardProductID} ${update.BatchNo}`, update]))
    for (const update of batches.values()) void remember(update).catch(RecordError)
  }

  return {
    search,
    day,
    treatments,
    selected,
    isInvalid,
    edits,
    /** How many wait to be stored. */
    waiting: computed(() => latestUpdates(updates.value).size),
    isCorrection: !!corrected,
    /** What was given is only to be looked at, until it is corrected from View Data. */
    isLocked: computed(() => isHeldByDocument(task) || (!corrected && selected.value.some(({ Confirmed }) => Confirmed))),
    isSelected: ({ TreatmentID }: TrackedTreatment): boolean => chosen.value.has(upper(TreatmentID)),

    /** This one alone. False when the user goes on with what is typed for others. */
    async open({ TreatmentID }: TrackedTreatment): Promise<boolean> {
      if (!(await mayLeave([edits]))) return false
      select([upper(TreatmentID)])
      return true
    },

    /** One more, or one less. */
    toggle({ TreatmentID }: TrackedTreatment): void {
      const key = upper(TreatmentID)
      select(chosen.value.has(key) ? [...chosen.value].filter((one) => one !== key) : [...chosen.value, key])
    },

    deselect: (): void => select([]),

    change(fields: Partial<TrackedFields>): void {
      changes.value = { ...changes.value, ...fields }
    },

    /** False when something is missing, or the user goes back. */
    async save(): Promise<boolean> {
      isInvalid.value = !selected.value.every(isTreatmentValid)
      const given = isInvalid.value ? null : await areGiven()
      if (given === null) return false
      const said = selected.value.map((treatment) => updateOf({ ...treatment, Confirmed: given, Dispensed: given ? 'Administered' : treatment.Dispensed }, day.value || startOfToday()))
      updates.value = [...updates.value, ...said]
      select([])
      if (!corrected) return true
      await store()
      await appRouting.run('#ViewData')
      return true
    },

    async done(): Promise<void> {
      if (!(await mayLeave([edits])) || !(await ask(res.AreYouSure, res.OK, res.Cancel))) return
      await store()
      entryState.currentGroup = null
      await appRouting.run(`#TaskManager/${task.getID()}`)
    },

    cancel: (): Promise<void> => appRouting.run(id ? '#ViewData' : '#EnterData'),
  }
}

const remember = ({ StandardProductID, TreatmentText, ProdProcCode, ProdProcName, BatchNo, Expiration }: TrackedTreatmentDTO): Promise<void> =>
  rememberBatch({ Product: { data: StandardProductID, value: TreatmentText }, PracticeProduct: ProdProcCode ? { data: ProdProcCode, value: ProdProcName } : null, BatchNo, Expiration })
