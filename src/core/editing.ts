import { computed, shallowRef } from 'vue'
import { enteredIn, type Model } from './model'

/** What keeps something from being saved, by the field that has to say it. */
export type Problems = Partial<Record<string, string>>

export const hasProblems = (problems: Problems): boolean => Object.values(problems).some(Boolean)

/** Mistakes are named when the user wants to save, not while they type. From then on, they follow what is typed. */
export function useProblems<Found extends Problems>(find: () => Found) {
  const attempts = shallowRef(0)
  return {
    /** To save it. Whoever finds something wrong before the user does begins with one. */
    attempts,
    /** None before the first attempt. */
    problems: computed((): Partial<Found> => (attempts.value ? find() : {})),
    /** For an attempt to save: false when something has to be corrected first. */
    isValid(): boolean {
      attempts.value++
      return !hasProblems(find())
    },
    startOver: (): void => void (attempts.value = 0),
  }
}

/** A record that somebody edits, or a copy of a stored one: what they typed in it, and what is wrong with that. `content` is what counts as typed. */
export function useEditing<T extends Model>(
  begin: () => T,
  find: (record: T) => Problems,
  content: (record: T) => string = enteredIn,
) {
  const record = shallowRef(begin())
  const present = computed(() => content(record.value))
  let untouched = present.value
  const { startOver: forget, ...checked } = useProblems(() => find(record.value))

  /** With the next one, or as at the beginning. */
  function startOver(next = begin()): void {
    record.value = next
    untouched = present.value
    forget()
  }

  return { ...checked, record, content: present, startOver, isChanged: () => present.value !== untouched, cancel: () => startOver() }
}
