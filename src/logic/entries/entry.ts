import { computed, shallowRef, toRef, watch } from 'vue'
import type { WallTime } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { CurrentDateNotTaskDateWarning, entryState, recordingDate, setCurrentDateTime } from '@/core/entryState'
import { BrisvoErrorHandler, PlatformError } from '@/core/errors'
import { emptyGuid, sameId } from '@/core/ids'
import { guardEdits, mayLeave, type TypedWork } from '@/core/leaving'
import { appRouting } from '@/core/routing'
import { format, res } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry, type EntrySource } from '@/models/tasks/DataEntry'
import { findDataEntry } from '@/models/tasks/entries'
import { useAnimalQueue } from './animalQueue'
import { isSameAnimal, isSomebody, nobody, numberFor, numbersFor, type Chosen, type RecordedAnimal } from './animalSelector'
import { useEntriesAtOnce } from './atOnce'
import { useClaim } from './claim'
import { menuOf, openedFrom, removeEntry, type AnimalEntryForm, type FormParts } from './forms'
import { tellRecorded, useNextAnimal } from './nextAnimal'
import { offerFor, useQuestions } from './questions'
import { useRecord } from './record'
import { treatmentIn } from '../treatments/treatmentDialog'

/** The form after this one starts on the same animal. */
const passOn = ({ UID, ID }: Chosen): void => void Object.assign(entryState, { currentAnimalUID: UID || emptyGuid(), currentAnimalID: ID || null })

const animalOf = ({ UID, Name }: DataEntry): Chosen => ({ UID, ID: Name })

/**
 * What every form about one animal does: it starts on the animal of the form before, saves and goes on to the next one, opens
 * what was recorded already, and never loses what was typed, nor gives it to another animal unseen.
 */
export function useEntry<Form extends AnimalForm>(registered: AnimalEntryForm<Form>, make: FormParts<Form>['make'], id: string | null) {
  const { type, kind, route, label, isRepeatable, takesSeveral, otherAnimal, joinTo, records: { isLocked, fixed } } = registered
  const task = taskModel.value!
  /** Those of animals before may still be on their way to the disk; the list goes on from them at once. */
  const { entries, waiting: unsaved, put, store, remove, save: settle } = useEntriesAtOnce(task, type, kind?.row)
  const menu = menuOf({ kind, route })
  /** The entry that is being corrected; null for a new one. */
  const edited = shallowRef<DataEntry | null>(null)
  /** The animal that is tapped next gets the record. */
  const isMoving = shallowRef(false)
  /** What a new record starts with. */
  let carried = {}
  const editing = useRecord(blank)
  const {
    record,
    part,
    attempts,
    problems,
    animal,
    isChanged,
    isDefault,
    isBlank,
    hasContent,
    isWorthKeeping,
    adjust,
    goesAlong,
    joinPart,
    fields,
    areSettled,
    isValid: isComplete,
    startOver,
  } = editing
  const { queue, waiting, lineUp, enqueue, addAll, join, takeOut } = useAnimalQueue(animal, () => !!edited.value)

  /** Behind a slash stands what of the entry is meant. */
  const [address, meant] = id?.split('/') ?? []
  const first = address ? findDataEntry(task, address) : recordOf(animal.value)
  if (first) show(first, meant)
  watch(animal, passOn, { immediate: true, flush: 'sync' })

  function blank(): Form {
    const form = make(carried).takeOver(entryState.currentAnimalUID, entryState.currentAnimalID)
    setCurrentDateTime()
    form.moveTo(dayOf(form))
    return form
  }

  function dayOf({ UseTime }: AnimalForm): WallTime {
    return (UseTime ? entryState.currentDateTimeExact : entryState.currentDateTime) ?? ''
  }

  /** A copy of its own: what is typed must not reach the entry that lists and reports read. */
  function recordIn(payload: string): Form {
    return make(JSON.parse(payload) as object)
  }

  function show(entry: DataEntry | null, itsPart?: string): void {
    edited.value = entry
    isMoving.value = false
    startOver(entry ? recordIn(entry.Payload).opened(itsPart) : blank())
    // They still wait after a correction.
    if (!entry && queue.value.length) animal.value = queue.value.at(-1)!
  }

  /** What was set for all animals holds after that record, too. */
  function showRecorded(entry: DataEntry): void {
    if (!edited.value && isDefault()) carried = record.value.carriedOver()
    show(entry)
  }

  function free(): void {
    passOn(nobody)
    show(null)
  }

  /** Begins anew, with a record that has this already. */
  function begin(next: object): void {
    carried = next
    queue.value = []
    show(null)
  }

  /** What came along from the animal before is nothing that somebody entered here. */
  const isFilled = (): boolean => (!!edited.value || !isDefault()) && isChanged()

  /** An animal that was only chosen is quickly chosen again. A treatment that was added for her isn't left in silence. */
  const edits: TypedWork = {
    isChanged: () => isFilled() && (!!edited.value || hasContent() || !isBlank() || !!treatmentIn(task, record.value)),
    cancel: discard,
  }
  guardEdits(edits)
  // A row of them isn't, whose tags were read.
  guardEdits({ isChanged: () => queue.value.length > 1, cancel: () => void (queue.value = []) })

  /** A treatment that was added here is a record of its own: it stays, unless the user says otherwise. */
  function discard(): void {
    const treatment = !edited.value && treatmentIn(task, record.value)
    carried = {}
    if (!edited.value) queue.value = []
    show(edited.value)
    if (treatment) toast.offer(res.TheTreatmentStaysRecorded, { label: res.Delete, go: () => void removeEntry(task, treatment).catch(BrisvoErrorHandler) })
  }

  // Another day was chosen for the whole visit: its records have moved, and that is nothing to be saved.
  watch(() => entries.value.find(({ ID }) => ID === edited.value?.ID), (now) => now && now.Payload !== edited.value?.Payload && !isChanged() && show(now))

  watch(() => dayOf(record.value), (day) => edited.value || adjust((one) => one.moveTo(day)))

  /** Asked at every turn: a document may have become final since the form was opened. */
  const isFinal = (): boolean => !!isLocked?.(task, edited.value ? { ID: edited.value.ID, payload: record.value } : undefined)

  /** Of some entries a document tells only a part. */
  const isPartlyFinal = (): boolean => !!fixed && !!edited.value && isFinal()

  function isFixedChanged(): boolean {
    const before = recordIn(edited.value!.Payload)
    return ['UID', 'EventDate', ...fixed!].some((field) => JSON.stringify(before[field as keyof Form]) !== JSON.stringify(record.value[field as keyof Form]))
  }

  const refusal = (): Error => new PlatformError(res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions)

  /** Everything was taken out of a stored record. One that had its animal alone from the start was meant so, and one with a treatment stays with that. */
  const isEmptied = (): boolean => !!edited.value && isBlank() && !treatmentIn(task, record.value) && !recordIn(edited.value.Payload).isBlank()

  function isValid(): boolean {
    if (isFinal() && !isPartlyFinal()) throw refusal()
    closeUp()
    const isReady = (joinPart() && isEmptied()) || isComplete()
    if (isReady && isPartlyFinal() && isFixedChanged()) throw refusal()
    return isReady && (isEmptied() || registered.mayStore?.(record.value, waiting.value.length || 1, [...unsaved.value.values()]) !== false)
  }

  /** A new record counts from when it is saved, unless the user has chosen another day. */
  const dateNow = (one: Form): void => one.passTo(recordingDate(one.UseTime))

  /** New ones, or the newer state of the one that is being corrected; none when everything was taken out of that. Whoever deleted it meanwhile meant it. */
  function toEntries(): DataEntry[] {
    const corrected = edited.value?.ID
    if (!corrected) {
      dateNow(record.value)
      CurrentDateNotTaskDateWarning.checkAndDisplay()
    } else if (!entries.value.some(({ ID }) => ID === corrected)) throw new Error(res.ThisRecordWasDeleted)
    if (isEmptied()) return []
    return record.value.forEachAnimal(waiting.value).map((one: EntrySource, place: number) => dataEntry(type, one, place ? undefined : corrected))
  }

  /** False when there is no animal to save it for. */
  async function save(): Promise<boolean> {
    if (!isValid()) return false
    const saved = toEntries()
    if (!edited.value || saved.length) await store(...saved)
    else {
      await remove(edited.value)
      tellRemoved(edited.value)
    }
    return true
  }

  const tellRemoved = (entry: DataEntry): void => toast.again('info', format(res.NothingLeftForFORMATO0FORMATCItsRecordIsDeleted, numberFor(animalOf(entry))))

  /** What was saved is no longer worth a question. */
  async function leave(hash: string): Promise<void> {
    queue.value = []
    show(null)
    await appRouting.run(hash)
  }

  const { isMeant, isSure, saveMeant, settleOffered } = useQuestions(registered, editing, { waiting, isFilled, isFinal, isValid, save, discard })

  /** Next passes it by, and says so: it can still be recorded while the others come. */
  const passedBy = useClaim(() => !!edited.value)

  /** The record as it is with what it has by default. */
  function withOffered(stored: DataEntry | undefined): DataEntry | null {
    if (isFinal() || !part.value?.offered || !part.value.join()) return null
    dateNow(record.value)
    return dataEntry(type, record.value, stored?.ID)
  }

  /** The number of the one who stood large was deleted: whoever still waits takes her place. */
  const closeUp = (): void => void (isSomebody(animal.value) || !waiting.value.length || lineUp(waiting.value))

  // ---------------------------------------------------------------- another animal

  /** What an animal has already, where it can't have several. */
  function recordOf(one: Chosen): DataEntry | undefined {
    return isRepeatable || !isSomebody(one) ? undefined : entries.value.findLast((entry) => isSameAnimal(animalOf(entry), one))
  }

  /** Saves what was entered for the animal on screen, and has the form free for another one. False when that animal has to keep it. */
  function putAway(typedOn = false): boolean {
    const isRecorded = hasContent() || (!typedOn && record.value.isToldByChoice)
    const isWorthSaving = edited.value ? isChanged() : isRecorded && !isDefault()
    if (isWorthSaving) {
      if (!isValid()) return false
      const saved = toEntries()
      if (saved[0]) {
        put(...saved)
        left = { saved, isNew: !edited.value && saved.length === 1 }
      } else if (edited.value) {
        void remove(edited.value).catch(BrisvoErrorHandler)
        tellRemoved(edited.value)
      }
      if (!edited.value) {
        carried = record.value.carriedOver()
        queue.value = []
      }
    }
    if (isWorthSaving || edited.value) free()
    return true
  }

  /** A treatment that came along from the animal before, and that nobody has said this one got. None for an animal on the way to a longer number. */
  function unconfirmed(next: Chosen, typedOn: boolean): DataEntry | null {
    if (queue.value.length) return null
    const [one, other] = [animal.value, next].map(numberFor) as [string, string]
    if (typedOn && (one.startsWith(other) || other.startsWith(one))) return null
    if (edited.value || hasContent() || !isSomebody(animal.value) || make(carried).isDefault()) return null
    const theirs = recordIn(record.value.toPayload())
    dateNow(theirs)
    return dataEntry(type, theirs)
  }

  function turnTo(next: Chosen, typedOn: boolean): void {
    if (isMoving.value) return moveTo(next)
    const theirs = recordOf(next)
    skipped = unconfirmed(next, typedOn)
    if (theirs) showRecorded(theirs)
    else if (takesSeveral) lineUp([...queue.value, next])
    else animal.value = next
    tellLeft()
  }

  const chooseNext = useNextAnimal({
    animal,
    sheet: (typedOn) => ({
      hasAnimal: !goesAlong(typedOn),
      isFilled: hasContent() || (!typedOn && record.value.isToldByChoice),
      isCorrection: !!edited.value,
      isMoving: isMoving.value,
      asks: otherAnimal === 'asks',
    }),
    isRecorded(next) {
      const theirs = recordOf(next)
      return !!theirs && theirs.ID !== edited.value?.ID
    },
    isReady: joinPart,
    putAway,
    turnTo,
  })

  /** What was saved because another animal was chosen. */
  let left: { saved: readonly DataEntry[]; isNew: boolean } | null = null
  /** What wasn't, because nothing was entered for its animal alone. */
  let skipped: DataEntry | null = null
  const { tell, tellSkipped, withdraw } = useClaim(hasContent)

  /** It may have been meant for the animal on screen, as long as that one has nothing. */
  function tellLeft(): void {
    if (!left) return skipped ? tellUnconfirmed(skipped) : withdraw()
    const { saved, isNew } = left
    const isFree = isNew && !edited.value && isSomebody(animal.value) && !record.value.isToldByChoice
    tell(
      format(res.SavedForFORMATO0FORMATC, numbersFor(saved.map(animalOf))),
      isFree ? { label: format(res.ItWasForFORMATO0FORMATC, numberFor(animal.value)), go: () => claim(saved[0]!) } : null,
    )
  }

  const tellUnconfirmed = (entry: DataEntry): void => tellSkipped(animalOf(entry), () => put(entry))

  /** The animal on screen takes over what was saved for another one. */
  function claim({ ID, Payload }: DataEntry): void {
    const theirs = recordIn(Payload)
    theirs.addAnimal(_getAnimal(animal.value.UID), animal.value.ID)
    withdraw()
    const moved = dataEntry(type, theirs, ID)
    put(moved)
    show(moved)
  }

  // The practice has corrected whose visit this is: what was entered belongs to the records made for the former client.
  watch(() => task.ClientID, () => {
    left = skipped = null
    if (putAway()) tellLeft()
    queue.value = []
  }, { flush: 'sync' })

  /** False when she can't take what was entered before her number. */
  async function isJoined(entry: DataEntry): Promise<boolean> {
    if (!joinTo || isLocked?.(task, { ID: entry.ID, payload: payloadOf<Form>(entry) })) return false
    if (!joinPart()) return true
    const add = await joinTo(record.value, recordIn(entry.Payload))
    if (!add) return true
    carried = record.value.carriedOver()
    show(entry)
    add(record.value)
    return true
  }

  /** The record that is being corrected was entered for the wrong animal. */
  function moveTo(next: Chosen): void {
    if (!joinPart()) return
    animal.value = next
    isMoving.value = false
  }

  return {
    record,
    part,
    joinPart,
    fields,
    areSettled,
    isReady: isComplete,
    problems,
    attempts,
    edited,
    /** All of this form, the newest last. */
    entries,
    animal,
    group: toRef(entryState, 'currentGroup'),
    isMoving,
    /** Whose the record was until it was moved. */
    movedFrom: computed(() => (edited.value && !isSameAnimal(animalOf(edited.value), animal.value) ? numberFor(animalOf(edited.value)) : '')),
    /** It can only be looked at. */
    isLocked: computed(() => !!edited.value && isFinal() && !isPartlyFinal()),
    /** What of it can only be looked at. */
    fixed: computed(() => (isPartlyFinal() ? fixed! : [])),
    isCorrection: computed(() => !!edited.value),
    /** It goes to another animal only after a question, for which a number has to be whole. */
    isAsking: computed(() => otherAnimal === 'asks' && !edited.value && isSomebody(animal.value) && hasContent()),
    recorded: computed((): RecordedAnimal[] => {
      // One that is about several names none.
      const theirs = entries.value.filter((entry) => isSomebody(animalOf(entry)))
      return theirs.map((entry) => ({ ...animalOf(entry), text: label(payloadOf<Form>(entry)), entry: entry.ID }))
    }),

    /** What was entered stays with its animal. Gives the one on screen then. `typedOn`: the one before was only the beginning of a number. */
    choose(next: Chosen, typedOn: boolean, isSettled?: boolean): Chosen | Promise<Chosen> {
      if (!typedOn && !isSettled) left = null
      return takesSeveral && !edited.value ? enqueue(next, typedOn) : chooseNext(next, typedOn, isSettled)
    },

    waiting,
    addAll,
    join,
    takeOut,

    /** An animal that was recorded already. */
    async open(entryID: string, typedOn = false): Promise<void> {
      const entry = entries.value.find(({ ID }) => sameId(ID, entryID))
      if (!entry || entry.ID === edited.value?.ID) return
      if (isMoving.value) return tellRecorded(animalOf(entry))
      const isAnybodys = goesAlong(typedOn)
      left = null
      skipped = unconfirmed(animalOf(entry), typedOn)
      if (isAnybodys && (await isJoined(entry))) return
      if (!(isAnybodys ? await mayLeave([edits]) : putAway(typedOn))) return
      showRecorded(entry)
      tellLeft()
    },

    /** Moves on at once: on a slow device the next animal is tapped while this one is being stored. */
    next(): void {
      closeUp()
      // A second tap: what came along from the animal before is meant for the next one.
      if (!edited.value && !isSomebody(animal.value) && !hasContent()) return
      const offered = part.value?.offered
      if (offered && !areSettled()) return
      let saved: DataEntry[] = []
      if (isWorthKeeping()) {
        if (!isValid()) return
        put(...(saved = toEntries()))
      }
      withdraw()
      carried = record.value.carriedOver()
      const whom = numberFor(animal.value)
      const entry = withOffered(saved[0])
      queue.value = []
      free()
      if (offered && entry) passedBy.tell(offerFor(offered, whom), { label: res.Record, go: () => put(entry) })
      else passedBy.withdraw()
    },

    begin,

    /** Nothing is asked and nothing stored when nothing was entered. It may go on with something else on the same form. */
    async done(goOn?: () => void): Promise<void> {
      await settle()
      const isAsked = isMeant()
      if (!(await settleOffered())) return
      if (isAsked && !(await isSure())) return
      if (!(await saveMeant())) return
      passOn(nobody)
      if (goOn) {
        begin({})
        return goOn()
      }
      entryState.currentGroup = null
      await leave(`#TaskManager/${task.getID()}`)
    },

    /** Another form or kind on the same animal. */
    async more(): Promise<void> {
      await settle()
      if ((await settleOffered()) && (await saveMeant())) await leave(menu)
    },

    /** After a correction the user is back where they were: in View Data, or with the next animal, who doesn't wait for the disk. */
    async saveCorrection(): Promise<void> {
      if (!(await settleOffered())) return
      if (!id) return void putAway()
      if (isFilled() && !(await save())) return
      passOn(nobody)
      await leave(openedFrom())
    },

    /** Only More Data keeps the animal for the next form. `back`: to where something was chosen on the same form before the animals. */
    async cancel(back?: () => void): Promise<void> {
      if (isMoving.value) return void (isMoving.value = false)
      if (!id && edited.value) return void ((await mayLeave([edits])) && free())
      if (!(await mayLeave())) return
      passOn(nobody)
      if (!back || id) return leave(id ? openedFrom() : menu)
      begin({})
      back()
    },
  }
}
