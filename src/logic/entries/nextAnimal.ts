import { computed, shallowRef, type Ref } from 'vue'
import { choose, toast } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import { isSameAnimal, isSomebody, nobody, numberFor, type Chosen, type Picking } from './animalSelector'
import type { useRecord } from './record'

/** What becomes of a sheet, which is whatever is being entered about one animal, when another animal is chosen. */
export type Fate =
  /** Nothing: it is the same animal. */
  | 'stays'
  /** It is saved for the animal on screen, and the next one gets a sheet of her own. */
  | 'saved'
  /** The next animal takes it over. */
  | 'goesAlong'
  /** The user says whose it is. */
  | 'asked'
  /** The next animal can't take it over: she has a record already. */
  | 'refused'

export interface Sheet {
  /** False while it has none yet, or one whose number is still growing. */
  hasAnimal: boolean
  /** Something was entered for an animal. */
  isFilled: boolean
  /** It was stored before. */
  isCorrection?: boolean
  /** It was stored for the wrong animal, and goes to the one that is chosen next. */
  isMoving?: boolean
  /** It may be so long that a tap alone doesn't say whose it is. */
  asks?: boolean
}

export interface Next {
  isSame: boolean
  /** She has a record other than this one, and can't have several. */
  isRecorded: boolean
  /** The animal before was only the beginning of her number. */
  typedOn: boolean
}

export function fateOf({ hasAnimal, isFilled, isCorrection, isMoving, asks }: Sheet, { isSame, isRecorded, typedOn }: Next): Fate {
  if (isMoving) return isRecorded ? 'refused' : 'goesAlong'
  if (isSame) return 'stays'
  if (isFilled && !hasAnimal) return isRecorded ? 'refused' : 'goesAlong'
  if (!isFilled && !isCorrection) return 'goesAlong'
  return asks && !isCorrection && !isRecorded && !typedOn ? 'asked' : 'saved'
}

export interface Host {
  /** The one on screen. */
  animal: Readonly<Ref<Chosen>>
  /** Asked once at each choice. */
  sheet(typedOn: boolean): Sheet
  isRecorded?(next: Chosen): boolean
  /** False when something in it has to be corrected before anybody is asked whose it is. */
  isReady?(): boolean
  /** What is on its way to the disk without an animal having been chosen. */
  saving?(): Promise<unknown> | null
  /** Saves the sheet and has a free one. False when its animal has to keep it. */
  putAway(typedOn: boolean): boolean | Promise<boolean>
  /** Shows the next animal, with the sheet that is there now or with her own record. */
  turnTo(next: Chosen, typedOn: boolean): void
}

export const tellRecorded = (one: Chosen): void => toast.again('warning', format(res.FORMATO0FORMATCHasARecordAlready, numberFor(one)))

/**
 * From one animal to the next, for everything that is entered about one at a time: what was entered stays with its animal, and is saved
 * before the next one shows. `AnimalSelector` takes it as `ask`. It answers at once where the host saves at once.
 */
export function useNextAnimal(host: Host): NonNullable<Picking['ask']> {
  const { animal } = host
  /** Who is tapped meanwhile has to wait: the sheet isn't free yet. */
  let turning: Promise<Chosen> | null = null

  function turnTo(next: Chosen, typedOn: boolean): Chosen {
    host.turnTo(next, typedOn)
    return animal.value
  }

  function saveFirst(next: Chosen, typedOn: boolean): Chosen | Promise<Chosen> {
    const goOn = (isFree: boolean): Chosen => (isFree ? turnTo(next, typedOn) : animal.value)
    const answer = host.putAway(typedOn)
    return typeof answer === 'boolean' ? goOn(answer) : answer.then(goOn)
  }

  async function askWhose(next: Chosen): Promise<Chosen> {
    const answer = await choose(res.WhichAnimalIsThisFor, [...[next, animal.value].map(numberFor), res.Cancel])
    if (answer === 0) return turnTo(next, false)
    return answer === 1 ? saveFirst(next, false) : animal.value
  }

  function refuse(next: Chosen, { isMoving }: Sheet, typedOn: boolean): Chosen {
    // The next digit may bring somebody who can take it.
    if (!isMoving) return turnTo(nobody, typedOn)
    tellRecorded(next)
    return animal.value
  }

  function decide(next: Chosen, typedOn: boolean, isSettled: boolean): Chosen | Promise<Chosen> {
    const sheet = host.sheet(typedOn)
    if (isSettled) sheet.asks = false
    const fate = fateOf(sheet, { isSame: isSameAnimal(next, animal.value), isRecorded: !!host.isRecorded?.(next), typedOn })
    if (fate === 'goesAlong') return turnTo(next, typedOn)
    if (fate === 'saved') return saveFirst(next, typedOn)
    if (fate === 'refused') return refuse(next, sheet, typedOn)
    return fate === 'asked' && host.isReady?.() !== false ? askWhose(next) : animal.value
  }

  return function ask(next, typedOn, isSettled = false): Chosen | Promise<Chosen> {
    const first = turning ?? host.saving?.()
    if (first) return first.catch(() => {}).then(() => ask(next, typedOn, isSettled))
    const answer = decide(next, typedOn, isSettled)
    return answer instanceof Promise ? (turning = answer.finally(() => (turning = null))) : answer
  }
}

/** Says for whom something was saved before the next animal shows. */
export const savingAloud = (animal: Readonly<Ref<Chosen>>, save: () => Promise<boolean>) => async (): Promise<boolean> => {
  const before = numberFor(animal.value)
  const isFree = await save()
  if (isFree) toast.again('success', format(res.SavedForFORMATO0FORMATC, before))
  return isFree
}

type Edited = Pick<ReturnType<typeof useRecord>, 'animal' | 'hasContent' | 'isBlank' | 'goesAlong'>

/** The same for a dialog. `save` has it free for the next animal, or says why it can't. */
export function useNextInDialog({ animal, hasContent, isBlank, goesAlong }: Edited, save: () => Promise<boolean>) {
  /** The stored record goes to the animal that is chosen next: it was entered for the wrong one. */
  const isMoving = shallowRef(false)
  const isEntered = (): boolean => hasContent() && !isBlank()

  function turnTo(next: Chosen): void {
    isMoving.value = false
    animal.value = next
  }

  return {
    isMoving,
    /** A number that is typed now has to be whole before anything is saved. */
    isWaiting: computed(() => !isMoving.value && isSomebody(animal.value) && isEntered()),
    choose: useNextAnimal({
      animal,
      sheet: (typedOn) => ({ hasAnimal: !goesAlong(typedOn), isFilled: isEntered(), isMoving: isMoving.value }),
      putAway: savingAloud(animal, save),
      turnTo,
    }),
  }
}
