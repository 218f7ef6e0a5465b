import { computed, shallowRef } from 'vue'
import { _getAnimal } from '@/models/clients/animals'
import type { AnimalForm, Problems } from '@/models/entries/AnimalForm'
import type { Chosen } from './animalSelector'

/**
 * One editing session: a record about an animal, and what somebody has entered in it. It knows no task, no page and no
 * storage; `make` gives the record with which each new session begins.
 */
export function useRecord<Form extends AnimalForm>(make: () => Form) {
  const record = shallowRef(make())
  const payload = computed(() => record.value.toPayload())
  let untouched = payload.value
  /** What the record says while nothing but its animal and its day stand in it; null once there was more when these changed. */
  const blank = shallowRef<string | null>(untouched)
  /** To save it. From the first one on, what is wrong shows. */
  const attempts = shallowRef(0)

  const hasContent = (): boolean => payload.value !== blank.value

  /** Another animal or day is nothing that somebody has recorded. */
  function adjust(change: (record: Form) => void): void {
    const isBlank = !hasContent()
    change(record.value)
    blank.value = isBlank ? payload.value : null
  }

  return {
    record,
    attempts,
    problems: computed((): Problems => (attempts.value ? record.value.problems() : {})),
    /** Whether it says anything else than at its beginning. */
    isChanged: (): boolean => payload.value !== untouched,
    /** Whether there is more in it than its animal, and what came along from the one before. */
    hasContent,
    adjust,

    /** Whom it is about: what a selector chooses. */
    animal: computed({
      get: (): Chosen => ({ UID: record.value.UID, ID: record.value.ID }),
      set: ({ UID, ID }) => adjust((one) => one.addAnimal(_getAnimal(UID), ID)),
    }),

    isValid(): boolean {
      attempts.value++
      return record.value.ValidityCheck()
    },

    startOver(next: Form = make()): void {
      record.value = next
      untouched = blank.value = payload.value
      attempts.value = 0
    },
  }
}
