import { computed, shallowRef, watch } from 'vue'
import type { WallTime } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { entryState, updateCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { during } from '@/core/progress'
import { appRouting } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { res } from '@/core/texts'
import { _getAnimal, getFilteredAnimals, type Animal } from '@/models/clients/animals'
import { groupName } from '@/models/clients/groups'
import { blankNotes, Mobility_Form, type MobilityNotes } from '@/models/entries/Mobility_Form'
import { _getMobilityGroups, addGroup } from '@/models/entries/mobilityGroups'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import type { MobilityScale } from '@/static/mobility'
import type { Recorded } from './animalSelector'
import { useEntriesAtOnce } from './atOnce'
import type { AnimalEntryForm } from './forms'

export interface MobilityForm extends AnimalEntryForm<Mobility_Form> {
  scale: MobilityScale
}

/** A cow that waits for her score. */
export type Mobility_Batch = Pick<Mobility_Form, 'UID' | 'ID' | 'ManagementID'>

/** What every cow without a score gets. */
export interface BulkScores extends MobilityNotes {
  Score: string
  EventDate: WallTime
  /** Only those of this management group; all without one. */
  ManagementGroup: string
}

const identityOf = (animal: Animal): Mobility_Batch => ({ UID: animal.ID, ID: animal.AnimalID, ManagementID: animal.ManagementID })
const isKnown = ({ UID }: Pick<Mobility_Batch, 'UID'>): boolean => !!UID && !sameId(UID, emptyGuid())

/**
 * Scores cows as they walk past. A score goes to the cow whose number stands large: a result that was tapped, or else the
 * first one of the queue. In the parlour that holds the whole row; walking by, only the cow chosen last.
 */
export function useMobility(form: MobilityForm, id: string | null) {
  const task = taskModel.value!
  const { entries, put, remove, save } = useEntriesAtOnce(task, form.type)

  const isParlour = shallowRef(!isPhone())
  const queue = shallowRef<readonly Mobility_Batch[]>([])
  /** Tried to score nobody. */
  const isMissing = shallowRef(false)

  /** The result that somebody chose; until then the newest one takes the notes. */
  const chosen = shallowRef(id && upper(id))
  /** From a tap on it until it has its new score. */
  const isOpen = shallowRef(!!id)
  const found = computed(() => (chosen.value ? entries.value.find((entry) => upper(entry.ID) === chosen.value) : undefined))
  const noted = computed(() => found.value ?? entries.value.at(-1))
  const corrected = computed(() => (isOpen.value ? found.value : undefined))
  const current = computed(() => (corrected.value ? payloadOf<Mobility_Form>(corrected.value) : queue.value[0]))

  const last = entries.value.at(-1)
  const ownGroup = shallowRef(groupName(entryState.currentGroup) || (last && payloadOf<Mobility_Form>(last).Group) || '')
  watch(() => entryState.currentGroup, (group) => (ownGroup.value = groupName(group)))
  void _getMobilityGroups().catch(BrisvoErrorHandler)

  const change = (entry: DataEntry, fields: Partial<Mobility_Form>): void => put(dataEntry(form.type, form.make({ ...payloadOf(entry), ...fields }), entry.ID))

  function open(entry: string): void {
    chosen.value = upper(entry)
    isOpen.value = true
  }

  function enqueue(cow: Mobility_Batch): void {
    isOpen.value = isMissing.value = false
    const isThere = isKnown(cow) && queue.value.some(({ UID }) => sameId(UID, cow.UID))
    if (!isThere) queue.value = isParlour.value ? [...queue.value, cow] : [cow]
  }

  /** Without an animal the ID stands for an unknown one, or for nobody. */
  function choose(animal: Animal | null, ID: string): void {
    const scored = animal && entries.value.findLast(({ UID }) => sameId(UID, animal.ID))
    if (scored) return open(scored.ID)
    if (animal || ID) return enqueue(animal ? identityOf(animal) : { UID: emptyGuid(), ID, ManagementID: '' })
    isOpen.value = false
    queue.value = []
  }

  function scoreNext(Score: string): void {
    const [cow, ...others] = queue.value
    isMissing.value = !cow
    if (!cow) return
    const record = { ...cow, Score, Group: ownGroup.value, EventDate: entryState.currentDateTime, SelectorManagementGroupId: entryState.currentGroup }
    put(dataEntry(form.type, form.make(record)))
    queue.value = others
    chosen.value = null
    void addGroup(ownGroup.value).catch(RecordError)
  }

  async function leave(hash: string): Promise<void> {
    await save()
    await appRouting.run(hash)
  }

  // A phone starts on the animal of the form before. A queue begins with the cow that comes first.
  const before = _getAnimal(entryState.currentAnimalUID)
  if (!id && !isParlour.value && before && !entries.value.some(({ UID }) => sameId(UID, before.ID))) enqueue(identityOf(before))
  watch(current, (cow) => Object.assign(entryState, { currentAnimalUID: cow?.UID || emptyGuid(), currentAnimalID: cow?.ID || null }), { immediate: true })

  return {
    isParlour,
    queue,
    isMissing,
    /** The entry that takes the notes. */
    noted,
    /** The entry that takes the next score. */
    corrected,
    notes: computed((): Readonly<MobilityNotes> => (noted.value ? form.make(payloadOf(noted.value)) : blankNotes)),
    recorded: computed((): Recorded[] => entries.value.map((entry) => ({ UID: entry.UID, ID: entry.Name, text: form.label(payloadOf<Mobility_Form>(entry)), entry: entry.ID }))),
    /** Where cows stand: of the result that is being corrected, or of those that come. */
    group: computed({
      get: () => (corrected.value ? payloadOf<Mobility_Form>(corrected.value).Group : ownGroup.value),
      set: (Group) => (corrected.value ? change(corrected.value, { Group }) : (ownGroup.value = Group)),
    }),
    day: computed({
      get: () => (corrected.value ? payloadOf<Mobility_Form>(corrected.value).EventDate : entryState.currentDateTime),
      set: (day) => (corrected.value ? change(corrected.value, { EventDate: day ?? '' }) : updateCurrentDateTime(day)),
    }),
    choose,

    /** A second tap on a result closes it again. */
    open: (entry: string): void => (corrected.value?.ID === entry ? void (isOpen.value = false) : open(entry)),

    score(Score: string): void {
      if (!corrected.value) return scoreNext(Score)
      change(corrected.value, { Score })
      isOpen.value = false
    },

    note: (fields: Partial<MobilityNotes>): void => void (noted.value && change(noted.value, fields)),

    /** Brings a cow of the queue to its front. */
    bring(cow: Mobility_Batch): void {
      isOpen.value = false
      queue.value = [cow, ...queue.value.filter((other) => other !== cow)]
    },

    /** The first cow of the queue isn't there. */
    dismiss: (): void => void (queue.value = queue.value.slice(1)),

    setParlour(now: boolean): void {
      isParlour.value = now
      if (!now) queue.value = queue.value.slice(0, 1)
    },

    /** Deletes a result, and its cow waits for her score again. */
    async discard(entry: DataEntry): Promise<void> {
      if (!(await ask(res.AreYouSureYouWantToDeleteThis, res.Delete, res.Cancel))) return
      const { UID, ID, ManagementID } = payloadOf<Mobility_Form>(entry)
      await remove(entry)
      chosen.value = null
      enqueue({ UID, ID, ManagementID })
    },

    /** False when there is nobody left to score. */
    async bulkScores({ ManagementGroup, ...fields }: BulkScores): Promise<boolean> {
      await save()
      const scored = new Set(entries.value.map(({ UID }) => upper(UID)))
      const cows = getFilteredAnimals('', false, ManagementGroup, true).filter(({ ID }) => !scored.has(upper(ID)))
      if (!cows.length) {
        toast.again('warning', res.AllAnimalsHaveAlreadyBeenScored)
        return false
      }
      // The same record on both scales: nobody chose these cows from the selector's groups.
      const changes = cows.map((cow) => ({ after: dataEntry(form.type, new Mobility_Form({ ...identityOf(cow), ...fields })) }))
      await during(res.BulkScoring, () => changeEntries(task, changes))
      const done = new Set(cows.map(({ ID }) => upper(ID)))
      queue.value = queue.value.filter(({ UID }) => !done.has(upper(UID)))
      toast.info(`${cows.length} ${res.AnimalsHaveBeenScored} (${fields.Score})!`)
      return true
    },

    async done(): Promise<void> {
      if (id) return leave('#ViewData')
      // The next form starts on no cow that nobody chose.
      isOpen.value = false
      queue.value = []
      entryState.currentGroup = null
      await leave(`#TaskManager/${task.getID()}`)
    },

    cancel: () => leave(id ? '#ViewData' : '#EnterData'),
  }
}
