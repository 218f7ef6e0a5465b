import { computed, reactive, shallowRef } from 'vue'
import { dayEnd, dayStart, localText, onTheWall, sameDay, startOfToday, type WallTime } from '@/core/dates'
import { ask, choose } from '@/core/dialogs'
import { useProblems, type Problems } from '@/core/editing'
import { entryState, recordingDate, updateCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, PlatformError, RecordError } from '@/core/errors'
import { upper } from '@/core/ids'
import { guardEdits, mayLeave, type TypedWork } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { res } from '@/core/texts'
import { removeHyphensSpacesAndLowerCase as plain } from '@/core/values'
import type { TrackedTreatmentDTO, TreatmentTrackerRecord } from '@/data/contract/animals'
import { animalsLookup, getOfficialAnimalIDFromID, _getAnimal } from '@/models/clients/animals'
import { animalsIn, loadGroups } from '@/models/clients/groups'
import { saveUpdates, trackerEntries, updatesElsewhere } from '@/models/treatments/tracker'
import { taskModel } from '@/models/tasks/current'
import { payloadOf } from '@/models/tasks/DataEntry'
import { isHeldByDocument } from '@/models/tasks/locks'
import type { Task } from '@/models/tasks/Task'
import { rememberBatch } from '@/models/treatments/batches'
import { latestUpdates, periodsBy, problemsOf, trackedTreatments, updateOf, updatesIn, type TrackedTreatment } from '@/models/treatments/scheduled'
import { openedFrom, type Item } from '../entries/forms'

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
    // One of a record may have been corrected to another day.
    payload: {
      ...update,
      EventDate: dayStart(update.StartDate) ?? payloadOf<TreatmentTrackerRecord>(entry).EventDate,
      ManagementID: _getAnimal(update.AnimalID)?.ManagementID ?? '',
      ID: getOfficialAnimalIDFromID(update.AnimalID),
    },
  })))

/** What can be changed in a treatment. Who gets how much of what was planned by the practice. */
export type TrackedFields = Pick<
  TrackedTreatment,
  'Route' | 'VolumeType' | 'BatchNo' | 'Expiration' | 'Dispensed' | 'WithdrawalMeat' | 'WithdrawalMilk' | 'PersonAdministered'
>

const textOf = ({ Animal, TreatmentText }: TrackedTreatment): string =>
  `${plain(Animal.ManagementID ?? '')}\n${plain(Animal.AnimalID ?? '')}\n${plain(TreatmentText.value)}`

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one ?? '') === JSON.stringify(other ?? '')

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
  /** Of a correction. */
  const own: ReadonlySet<string> = new Set(corrected?.map(({ TreatmentID }) => upper(TreatmentID)))
  const chosen = shallowRef(own)
  /** The chosen one was only opened to look at it. */
  const isLook = shallowRef(false)
  /** What is typed, for each treatment that was chosen at that moment: a batch never reaches what is ticked later. */
  const changes = shallowRef<ReadonlyMap<string, Partial<TrackedFields>>>(new Map())

  let recordedDay = corrected?.[0]?.EventDate ?? null
  const correctedDay = shallowRef(recordedDay)
  const day = computed({
    get: () => (corrected ? correctedDay.value : entryState.currentDateTime),
    set: (now) => (corrected ? void (correctedDay.value = now) : updateCurrentDateTime(now)),
  })

  const dayToSave = (): WallTime => (corrected ? correctedDay.value : recordingDate(false)) || startOfToday()

  /** A correction keeps the hour as long as it keeps the day. Where nobody knows it, the end of the day counts. */
  function timeToSave({ TreatmentID }: TrackedTreatment): WallTime {
    if (!corrected) return recordingDate(true) || localText()
    const said = corrected.find((update) => upper(update.TreatmentID) === upper(TreatmentID))?.StartDate
    const hasHour = onTheWall(said) !== onTheWall(dayStart(said))
    return said && hasHour && sameDay(said, dayToSave()) ? said : dayEnd(dayToSave())!
  }

  void loadGroups().catch(BrisvoErrorHandler)
  const elsewhere = shallowRef<readonly TrackedTreatmentDTO[]>([])
  void updatesElsewhere(task).then((said) => (elsewhere.value = said)).catch(BrisvoErrorHandler)
  const known = computed(() => latestUpdates([...trackerEntries(task).flatMap(updatesIn), ...updates.value]))
  const all = computed(() => trackedTreatments(animalsLookup.value, day.value, known.value, latestUpdates(elsewhere.value)))
  const texts = computed(() => all.value.map(textOf))
  const treatments = computed(() => {
    if (corrected) return all.value.filter(({ TreatmentID }) => own.has(upper(TreatmentID)))
    const typed = plain(search.text)
    const offered = new Set(animalsIn(entryState.currentGroup))
    const found = all.value.filter(({ Confirmed, Animal }, index) =>
      (search.showsConfirmed || !Confirmed) && offered.has(Animal) && texts.value[index]!.includes(typed)
    )
    // Half the herd has a 5 in its tags: cow 5 comes first.
    const isNamed = ({ Animal }: TrackedTreatment): boolean => plain(Animal.ManagementID ?? '') === typed
    return typed ? found.toSorted((one, other) => Number(isNamed(other)) - Number(isNamed(one))) : found
  })
  const selected = computed(() =>
    all.value.filter(({ TreatmentID }) => chosen.value.has(upper(TreatmentID))).map((treatment) => ({
      ...treatment,
      ...changes.value.get(upper(treatment.TreatmentID)),
    }))
  )
  const { problems, isValid, startOver } = useProblems(() => Object.assign({}, ...selected.value.map(problemsOf)) as Problems)
  /** Typing for a treatment ticks it. */
  const hasTicks = computed(() => selected.value.length > 0 && (!isLook.value || changes.value.size > 0))

  /** A correction always has something to save: without a choice it is about all of its treatments. */
  function select(treatmentIDs: readonly string[], look = false): void {
    // Past midnight, the day on the screen is the one that will be saved.
    if (!corrected) recordingDate(false)
    chosen.value = treatmentIDs.length ? new Set(treatmentIDs) : own
    changes.value = new Map([...changes.value].filter(([key]) => chosen.value.has(key)))
    isLook.value = look
    startOver()
  }

  const typing: TypedWork = { isChanged: () => changes.value.size > 0, cancel: () => void (changes.value = new Map()) }
  const choice: TypedWork = {
    isChanged: () => (corrected ? typing.isChanged() : hasTicks.value),
    cancel() {
      typing.cancel()
      select([])
    },
  }
  guardEdits(choice)
  guardEdits({ isChanged: () => updates.value.length > 0, cancel: () => void (updates.value = []) })
  guardEdits({ isChanged: () => correctedDay.value !== recordedDay, cancel: () => void (correctedDay.value = recordedDay) })

  /** Whether they were given; null when the user goes back. */
  async function areGiven(): Promise<boolean | null> {
    if (selected.value.every(({ Dispensed }) => Dispensed === 'Administered'))
      return (await ask(res.ThisWillSaveAndConfirmTheTreatmentAsBeingAdministered, res.OK, res.Cancel)) || null
    return [true, false][await choose(res.DoYouWantToSaveAndConfirmTheTreatmentAsAdministeredOrJustUpdateTheTreatment, [res.Confirm, res.Update, res.Cancel])]
      ?? null
  }

  async function store(said: readonly TrackedTreatmentDTO[]): Promise<void> {
    // A document may have become final since the page was opened.
    if (isHeldByDocument(task)) throw new PlatformError(res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions)
    await saveUpdates(task, dayToSave(), said)
    const batches = new Map(said.map((update) => [`${update.StandardProductID} ${update.BatchNo}`, update]))
    for (const update of batches.values()) void remember(update).catch(RecordError)
  }

  /** False when something is missing, or the user goes back. */
  async function save(): Promise<boolean> {
    const given = isValid() ? await areGiven() : null
    if (given === null) return false
    const said = selected.value.map((treatment) =>
      updateOf({ ...treatment, Confirmed: given, Dispensed: given ? 'Administered' : treatment.Dispensed }, timeToSave(treatment))
    )
    if (corrected) await store(said)
    else updates.value = [...updates.value, ...said]
    recordedDay = correctedDay.value
    choice.cancel()
    if (corrected) await appRouting.run(openedFrom())
    return true
  }

  return {
    search,
    day,
    treatments,
    selected,
    problems,
    typing,
    /** How many wait to be stored. */
    waiting: computed(() => latestUpdates(updates.value).size),
    isCorrection: !!corrected,
    /** What was given is only to be looked at, until it is corrected from View Data. */
    isLocked: computed(() => isHeldByDocument(task) || (!corrected && selected.value.some(({ Confirmed }) => Confirmed))),
    isSelected: ({ TreatmentID }: TrackedTreatment): boolean => chosen.value.has(upper(TreatmentID)),
    isTicked: ({ TreatmentID }: TrackedTreatment): boolean => hasTicks.value && chosen.value.has(upper(TreatmentID)),

    /** This one alone. False when the user goes on with the others. */
    async open({ TreatmentID }: TrackedTreatment): Promise<boolean> {
      const key = upper(TreatmentID)
      if (chosen.value.size === 1 && chosen.value.has(key)) return true
      if (!(await mayLeave([choice]))) return false
      select([key], true)
      return true
    },

    endLook(): void {
      if (isLook.value) select([])
    },

    /** One more, or one less. */
    async toggle({ TreatmentID }: TrackedTreatment): Promise<void> {
      const key = upper(TreatmentID)
      const ticked = hasTicks.value ? [...chosen.value] : []
      if (!ticked.includes(key)) return select([...ticked, key])
      const isTypedForItAlone = changes.value.size === 1 && changes.value.has(key)
      if (!isTypedForItAlone || (await mayLeave([typing]))) select(ticked.filter((one) => one !== key))
    },

    /** What was taken back is nothing. */
    change(fields: Partial<TrackedFields>): void {
      const { Route } = fields
      const planned = all.value.filter(({ TreatmentID }) => chosen.value.has(upper(TreatmentID)))
      changes.value = new Map(planned.flatMap((one) => {
        const key = upper(one.TreatmentID)
        const before = changes.value.get(key)
        const typed = { ...before, ...fields, ...(Route && periodsBy({ ...one, ...before }, Route, before)) }
        const changed = Object.entries(typed).filter(([field, value]) => !isSame(value, one[field as keyof TrackedFields]))
        return changed.length ? [[key, Object.fromEntries(changed) as Partial<TrackedFields>] as const] : []
      }))
    },

    save,

    /** What is still ticked is saved first, which asks a question of its own. */
    async done(): Promise<void> {
      if (!(hasTicks.value ? await save() : await ask(res.AreYouSure, res.OK, res.Cancel))) return
      await store(updates.value)
      updates.value = []
      entryState.currentGroup = null
      await appRouting.run(`#TaskManager/${task.getID()}`)
    },

    cancel: (): Promise<void> => appRouting.run(id ? openedFrom() : '#EnterData'),
  }
}

const remember = ({ StandardProductID, TreatmentText, ProdProcCode, ProdProcName, BatchNo, Expiration }: TrackedTreatmentDTO): Promise<void> =>
  rememberBatch({
    Product: { data: StandardProductID, value: TreatmentText },
    PracticeProduct: ProdProcCode ? { data: ProdProcCode, value: ProdProcName } : null,
    BatchNo,
    Expiration,
  })
