import { computed, shallowRef } from 'vue'
import { toast } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import { isSameAnimal, isSomebody, numberOf, shownAs, type Chosen } from './animalSelector'
import type { useRecord } from './record'

type Edited = Pick<ReturnType<typeof useRecord>, 'animal' | 'hasContent' | 'isBlank' | 'goesAlong'>

/**
 * A dialog about one animal after the other goes by the rule of the forms: what was entered stays with its animal, and is saved before
 * another one is chosen. `saveFirst` has the dialog free for that one, or says why it can't.
 */
export function useOtherAnimal({ animal, hasContent, isBlank, goesAlong }: Edited, saveFirst: () => Promise<boolean>) {
  /** The stored record goes to the animal that is chosen next: it was entered for the wrong one. */
  const isMoving = shallowRef(false)
  const isEntered = (): boolean => hasContent() && !isBlank()

  function take(next: Chosen): Chosen {
    isMoving.value = false
    return (animal.value = next)
  }

  async function takeAfterSaving(next: Chosen): Promise<Chosen> {
    const before = numberOf(shownAs(animal.value))
    if (!(await saveFirst())) return animal.value
    toast.again('success', format(res.SavedForFORMATO0FORMATC, before))
    return take(next)
  }

  return {
    isMoving,
    /** A number that is typed now has to be whole before anything is saved. */
    isWaiting: computed(() => !isMoving.value && isSomebody(animal.value) && isEntered()),

    choose(next: Chosen, typedOn: boolean): Chosen | Promise<Chosen> {
      const isFree = goesAlong(typedOn) || isMoving.value || isSameAnimal(next, animal.value) || !isEntered()
      return isFree ? take(next) : takeAfterSaving(next)
    },
  }
}
