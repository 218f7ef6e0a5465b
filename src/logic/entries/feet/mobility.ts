import { computed, shallowRef, toRef, watch } from 'vue'
import type { WallTime } from '@/core/dates'
import { askToDelete, toast } from '@/core/dialogs'
import { entryState, forgetAnimal, recordingDate, updateCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { mayLeave } from '@/core/leaving'
import { during } from '@/core/progress'
import { appRouting } from '@/core/routing'
import { format, res } from '@/core/texts'
import { _getAnimal, getFilteredAnimals, type Animal } from '@/models/clients/animals'
import { animalsIn, groupName } from '@/models/clients/groups'
import { blankNotes, Mobility_Form, notesIn, type MobilityNotes } from '@/models/entries/feet/mobility'
import { _getMobilityGroups, addGroup } from '@/models/entries/feet/mobilityGroups'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { findTask } from '@/models/tasks/open'
import type { MobilityScale } from '@/static/mobility'
import { isKnown, isSomebody, type Chosen, type RecordedAnimal } from '../animalSelector'
import { useEntriesAtOnce } from '../atOnce'
import { openedFrom, type EntryForm } from '../forms'
import { mayMiss, queueOf, startsInParlour, wornBy, type Mobility_Batch } from './mobilityQueue'

export interface MobilityForm extends EntryForm<Mobility_Form> {
  make: (payload?: object) => Mobility_Form
  /** What an animal's tile says of its result in a few letters. */
  label: (payload: Readonly<Mobility_Form>) => string
  scale: MobilityScale
}

/** What every cow without a score gets. */
export interface BulkScores extends MobilityNotes {
  Score: string
  EventDate: WallTime
  /** Only those of this management group; all without one. */
  ManagementGroup: string | null
}

const identityOf = (animal: Animal): Mobility_Batch => ({ UID: animal.ID, ID: animal.AnimalID, ManagementID: animal.ManagementID })

/**
 * Scores cows as they walk past. A score goes to the cow whose number stands large: a result that was tapped, or else the
 * first one of the queue. In the parlour that holds the whole row; walking by, only the cow chosen last. Notes go to the
 * result that was tapped or whose number was typed again, or else to the cow just scored.
 */
export function useMobility(form: MobilityForm, id: string | null) {
  const task = taskModel.value!
  const { entries, put, remove, save } = useEntriesAtOnce(task, form.type)

  const queue = queueOf(task)
  const isParlour = shallowRef(startsInParlour(queue.value))
  /** Tried to score nobody. */
  const isMissing = shallowRef(false)

  /** The result that somebody tapped, until it has its new score. */
  const opened = shallowRef(id)
  /** The entry that was scored last, be it anew. */
  const scored = shallowRef<string | null>(null)
  const entryWith = (entryID: string | null): DataEntry | undefined => (entryID ? entries.value.find(({ ID }) => sameId(ID, entryID)) : undefined)
  const entryOf = (
    cow: Mobility_Batch | undefined,
  ): DataEntry | undefined => (cow && isKnown(cow) ? entries.value.findLast(({ UID }) => sameId(UID, cow.UID)) : undefined)

  const corrected = computed(() => entryWith(opened.value))
  /** Who was brought to the front by a tap or a number. Who moves up by herself leaves the notes to the cow before her. */
  const brought = shallowRef<Mobility_Batch>()
  const noted = computed(() =>
    corrected.value ?? (queue.value[0] === brought.value ? entryOf(brought.value) : undefined) ?? entryWith(scored.value) ?? entries.value.at(-1)
  )
  const current = computed(() => (corrected.value ? payloadOf<Mobility_Form>(corrected.value) : queue.value[0]))
  /** What the cow that stands large has already: also one who was scored before and whose number was typed again. */
  const held = computed(() => corrected.value ?? entryOf(queue.value[0]))

  const last = entries.value.at(-1)
  const ownGroup = shallowRef(groupName(entryState.currentGroup) || (last && payloadOf<Mobility_Form>(last).Group) || '')
  watch(() => entryState.currentGroup, (group) => (ownGroup.value = groupName(group)))
  void _getMobilityGroups().catch(BrisvoErrorHandler)

  const change = (entry: DataEntry, fields: Partial<Mobility_Form>): void => put(dataEntry(form.type, form.make({ ...payloadOf(entry), ...fields }), entry.ID))

  /** Brings a cow of the queue to its front. */
  function bring(cow: Mobility_Batch): void {
    opened.value = null
    brought.value = cow
    queue.value = [cow, ...queue.value.filter((other) => other !== cow)]
  }

  function enqueue(cow: Mobility_Batch): void {
    isMissing.value = false
    const waiting = isKnown(cow) && queue.value.find(({ UID }) => sameId(UID, cow.UID))
    if (waiting) return bring(waiting)
    opened.value = null
    queue.value = isParlour.value ? [...queue.value, cow] : [cow]
    if (queue.value[0] === cow) brought.value = cow
  }

  const animal = computed((): Chosen => ({ UID: current.value?.UID || emptyGuid(), ID: current.value?.ID ?? '' }))

  /** A number that is being typed opens no result: it may only be the beginning of another one. */
  function choose(next: Chosen): Chosen {
    const known = _getAnimal(next.UID)
    if (isSomebody(next)) enqueue(known ? identityOf(known) : { ...next, ManagementID: '' })
    else {
      opened.value = null
      queue.value = []
    }
    return animal.value
  }

  function scoreAgain(entry: DataEntry, Score: string): void {
    change(entry, { Score })
    scored.value = entry.ID
    if (id && sameId(entry.ID, id)) return void leave(openedFrom())
    if (corrected.value) opened.value = null
    else queue.value = queue.value.slice(1)
  }

  function scoreNext(Score: string): void {
    const [cow, ...others] = queue.value
    isMissing.value = !cow
    if (!cow) return
    const record = { ...cow, Score, Group: ownGroup.value, EventDate: recordingDate(false), SelectorManagementGroupId: entryState.currentGroup }
    const entry = dataEntry(form.type, form.make(record))
    put(entry)
    queue.value = others
    scored.value = entry.ID
    void addGroup(ownGroup.value).catch(RecordError)
  }

  /** All that a bulk score would go to. */
  function unscored(group: string | null): Animal[] {
    const done = new Set(entries.value.map(({ UID }) => upper(UID)))
    return getFilteredAnimals('', false, true, animalsIn(group)).filter(({ ID }) => !done.has(upper(ID)))
  }

  /** What was changed since then was looked at, and stays. */
  async function takeBack(added: readonly DataEntry[], waited: readonly Mobility_Batch[]): Promise<void> {
    await save()
    const now = await findTask(task.getID())
    if (!now) return
    const untouched = new Map(added.map(({ ID, Payload }) => [ID, Payload]))
    const changes = now.DataEntries.filter(({ ID, Payload }) => untouched.get(ID) === Payload).map((before) => ({ before }))
    await during(res.Saving, () => changeEntries(now, changes))
    if (!queue.value.length) queue.value = waited
  }

  /** The next form starts on no cow that nobody has chosen there. Those that wait go on waiting. */
  async function leave(hash: string): Promise<void> {
    if (!(await mayLeave())) return
    forgetAnimal()
    await appRouting.run(hash)
  }

  // A phone starts on the animal of the form before. A queue begins with the cow that comes first.
  if (!isParlour.value) queue.value = []
  const before = _getAnimal(entryState.currentAnimalUID)
  if (!id && !isParlour.value && before && !entries.value.some(({ UID }) => sameId(UID, before.ID))) enqueue(identityOf(before))
  watch(animal, ({ UID, ID }) => Object.assign(entryState, { currentAnimalUID: UID, currentAnimalID: ID || null }), { immediate: true })

  return {
    isParlour,
    queue,
    isMissing,
    /** The entry that takes the notes. */
    noted,
    /** The result that was tapped: it takes the next score. */
    corrected,
    held,
    notes: computed((): Readonly<MobilityNotes> => (noted.value ? notesIn(payloadOf(noted.value)) : blankNotes)),
    recorded: computed((): RecordedAnimal[] =>
      entries.value.map((entry) => ({ UID: entry.UID, ID: entry.Name, text: form.label(payloadOf<Mobility_Form>(entry)), entry: entry.ID }))
    ),
    /** Where cows stand: of the result that is being corrected, or of those that come. */
    group: computed({
      get: () => (corrected.value ? payloadOf<Mobility_Form>(corrected.value).Group : ownGroup.value),
      set: (Group) => (corrected.value ? change(corrected.value, { Group }) : (ownGroup.value = Group)),
    }),
    day: computed({
      get: () => (corrected.value ? payloadOf<Mobility_Form>(corrected.value).EventDate : entryState.currentDateTime),
      set: (day) => (corrected.value ? change(corrected.value, { EventDate: day ?? '' }) : updateCurrentDateTime(day)),
    }),
    animal,
    /** The management group whose cows are offered. */
    herdGroup: toRef(entryState, 'currentGroup'),
    choose,

    /** Who waits, or has her score, is left alone. */
    join(next: Chosen): void {
      const cow = _getAnimal(next.UID)
      if (!cow || [...queue.value, ...entries.value].some(({ UID }) => sameId(UID, cow.ID))) return
      isMissing.value = false
      queue.value = [...queue.value, identityOf(cow)]
    },

    bring,

    /** A second tap on a result closes it again. */
    open: (entry: string): void => void (opened.value = corrected.value?.ID === entry ? null : entry),

    score: (Score: string): void => (held.value ? scoreAgain(held.value, Score) : scoreNext(Score)),

    note: (fields: Partial<MobilityNotes>): void => void (noted.value && change(noted.value, fields)),

    /** The first cow of the queue isn't there. */
    dismiss: (): void => void (queue.value = queue.value.slice(1)),

    setParlour(now: boolean): void {
      isParlour.value = now
      if (!now) queue.value = queue.value.slice(0, 1)
    },

    /** Deletes a result, and its cow waits for her score again, unless another one stands in her place by now. */
    async discard(entry: DataEntry): Promise<void> {
      const { UID, ID, ManagementID, Score } = payloadOf<Mobility_Form>(entry)
      const cow = { UID, ID, ManagementID }
      if (!(await askToDelete(format(res.DeleteScoreFORMATO0FORMATCOfFORMATO1FORMATC, Score, wornBy(cow))))) return
      const removed = remove(entry)
      opened.value = null
      if (isParlour.value || !queue.value.length) enqueue(cow)
      await removed
    },

    unscored,

    /** False when there is nobody left to score. */
    async bulkScores({ ManagementGroup, ...fields }: BulkScores): Promise<boolean> {
      await save()
      const cows = unscored(ManagementGroup)
      if (!cows.length) {
        toast.again('warning', res.AllAnimalsHaveAlreadyBeenScored)
        return false
      }
      // The same record on both scales: nobody chose these cows from the selector's groups.
      const added = cows.map((cow) => dataEntry(form.type, new Mobility_Form({ ...identityOf(cow), ...fields })))
      await during(res.BulkScoring, () => changeEntries(task, added.map((after) => ({ after }))))
      const done = new Set(cows.map(({ ID }) => upper(ID)))
      const waited = queue.value
      queue.value = waited.filter(({ UID }) => !done.has(upper(UID)))
      toast.offer(format(res.FORMATO0FORMATCAnimalsScoredFORMATO1FORMATC, cows.length, fields.Score), {
        label: res.TakeBack,
        go: () => void takeBack(added, waited).catch(BrisvoErrorHandler),
      })
      return true
    },

    async done(): Promise<void> {
      if (id) return leave(openedFrom())
      if (isParlour.value && !(await mayMiss(queue.value, res.Done))) return
      if (!(await mayLeave())) return
      // The next form starts on no cow that nobody chose.
      opened.value = null
      queue.value = []
      entryState.currentGroup = null
      await appRouting.run(`#TaskManager/${task.getID()}`)
    },

    /** Closes a correction first. */
    async cancel(): Promise<void> {
      if (id) return leave(openedFrom())
      if (!corrected.value) return leave('#EnterData')
      opened.value = null
    },
  }
}
