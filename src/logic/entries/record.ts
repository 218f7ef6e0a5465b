import { computed, shallowRef } from 'vue'
import { hasProblems, useEditing, type Problems } from '@/core/editing'
import type { TypedWork } from '@/core/leaving'
import { _getAnimal } from '@/models/clients/animals'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { isSomebody, type Chosen } from './animalSelector'

/** A part of a record that is edited by itself. What was typed in it counts as entered, and joins the record before that is saved. */
export interface OpenPart extends TypedWork {
  /** False when something in it has to be corrected first. */
  join(): boolean
  /** Done leaves it out, and asks before. */
  isLeftOut: boolean
  /** What stands in it by default, as long as nobody has agreed to that: only `join` records it. */
  offered?: string
}

/** A field that may keep its record from being saved: with half a date, or with a question that wants an answer. */
export interface OpenField {
  /** Somebody has typed what says nothing yet. */
  isUnread(): boolean
  /** False when something has to be done first, which it says itself. */
  settle(): boolean
  /** The record goes, and what was typed for it. */
  forget(): void
}

/**
 * One editing session: a record about an animal, and what somebody has entered in it. It knows no task, no page and no
 * storage; `make` gives the record with which each new session begins. A dialog that asks for more than the record does says so in `find`.
 */
export function useRecord<Form extends AnimalForm>(make: () => Form, find: (record: Form) => Problems = (one) => one.problems()) {
  const editing = useEditing(make, find)
  const { record, content, attempts, problems } = editing
  /** What the record says while nothing but its animal and its day stand in it; null once there was more when these changed. */
  const blank = shallowRef<string | null>(content.value)
  const part = shallowRef<OpenPart | null>(null)
  const fields = new Set<OpenField>()

  const isPartChanged = (): boolean => !!part.value?.isChanged() || [...fields].some((field) => field.isUnread())
  const isBlank = (): boolean => record.value.isBlank() && !isPartChanged()
  /** What was taken back leaves a difference at most, such as a date that came along. */
  const hasContent = (): boolean => content.value !== blank.value && !isBlank() || isPartChanged()

  /** Otherwise what was meant would be lost, or another day stored. */
  const areSettled = (): boolean => [...fields].filter((field) => !field.settle()).length === 0

  /** False when what is open can't be saved as it is. */
  const joinPart = (): boolean => areSettled() && (!part.value?.isChanged() || part.value.join())

  /** Another animal or day is nothing that somebody has recorded. */
  function adjust(change: (record: Form) => void): void {
    const hadContent = hasContent()
    change(record.value)
    blank.value = hadContent ? null : content.value
  }

  /** Whom it is about: what a selector chooses. */
  const animal = computed({
    get: (): Chosen => ({ UID: record.value.UID, ID: record.value.ID }),
    set: ({ UID, ID }) => adjust((one) => one.addAnimal(_getAnimal(UID), ID)),
  })
  let isAnybodys = false

  return {
    record,
    part,
    attempts,
    problems,
    /** Whether it says anything else than at its beginning. */
    isChanged: (): boolean => editing.isChanged() || isPartChanged(),
    isDefault: (): boolean => record.value.isDefault() && !isPartChanged(),
    isWorthKeeping: (): boolean => record.value.isWorthKeeping() || isPartChanged(),
    /** Whether there is more in it than its animal, and what came along from the one before. */
    hasContent,
    /** Whether it has its animal alone. */
    isBlank,
    adjust,

    animal,

    /** What was entered before an animal was chosen goes to the first one, once its number is complete. To be asked at each choice. */
    goesAlong: (typedOn: boolean): boolean => (isAnybodys = (typedOn && isAnybodys) || (hasContent() && !isSomebody(animal.value))),

    joinPart,
    fields,
    areSettled,

    isValid(): boolean {
      attempts.value++
      return joinPart() && record.value.ValidityCheck() && !hasProblems(problems.value)
    },

    startOver(next: Form = make()): void {
      part.value = null
      for (const field of fields) field.forget()
      editing.startOver(next)
      blank.value = content.value
    },
  }
}
