import { computed, shallowRef, type Ref } from 'vue'
import { animalKey, isSameAnimal, isSomebody, nobody, type Chosen } from './animalSelector'

/** In forms that take several animals, those that get the same by one Next. The one chosen last stands large. */
export function useAnimalQueue(animal: Ref<Chosen>, isCorrection: () => boolean) {
  const queue = shallowRef<readonly Chosen[]>([])

  /** Who waited before the number that is being typed: she stays, also when her number is the beginning of this one. */
  let before: readonly Chosen[] = []

  function lineUp(animals: readonly Chosen[]): Chosen {
    queue.value = animals
    return (animal.value = animals.at(-1) ?? nobody)
  }

  function without(animals: readonly Chosen[], line = queue.value): Chosen[] {
    const out = new Set([nobody, ...animals].map(animalKey))
    return line.filter((one) => !out.has(animalKey(one)))
  }

  return {
    queue,
    waiting: computed(() => (isCorrection() ? [] : queue.value.filter(isSomebody))),
    lineUp,

    /** Joins those that get the same. A number that is still growing takes the place of its beginning. */
    enqueue(next: Chosen, typedOn: boolean): Chosen {
      if (!typedOn) before = queue.value
      return lineUp([...without([next], before), next])
    },

    /** Adds animals to those that get the same. */
    addAll: (animals: readonly Chosen[]): void => void lineUp([...without(animals), ...animals]),

    /** Her tag was read: she waits at their end, once. What is being corrected stays open. */
    join(next: Chosen): void {
      if (queue.value.some((one) => isSameAnimal(one, next))) return
      queue.value = [...without([]), next]
      if (!isCorrection()) animal.value = next
    },

    /** Takes one out again. */
    takeOut: (one: Chosen): void => void lineUp(without([one])),
  }
}
