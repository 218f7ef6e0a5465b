import type { Ref } from 'vue'
import { ask, choose } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { isSomebody, numberFor, numbersFor, type Chosen } from './animalSelector'
import { wordsOf, type AnimalEntryForm } from './forms'
import type { useRecord } from './record'

type Edited<Form extends AnimalForm> = Pick<ReturnType<typeof useRecord>, 'part' | 'areSettled' | 'animal' | 'hasContent' | 'isBlank'> & {
  record: { readonly value: Form }
}

/** The form that asks. */
interface Asking {
  /** Those that get the same. */
  waiting: Readonly<Ref<readonly Chosen[]>>
  /** Whether somebody has entered anything at all. */
  isFilled(): boolean
  isFinal(): boolean
  /** False when something has to be corrected first. */
  isValid(): boolean
  /** False when there is no animal to save it for. */
  save(): Promise<boolean>
  discard(): void
}

export const offerFor = (offered: string, whom: string): string => format(res.FORMATO0FORMATCForFORMATO1FORMATCToo, offered, whom)

/** What somebody who leaves a form is asked: whether they meant what stands in it, and for whom. */
export function useQuestions<Form extends AnimalForm>(
  registered: AnimalEntryForm<Form>,
  { record, part, areSettled, animal, hasContent, isBlank }: Edited<Form>,
  { waiting, isFilled, isFinal, isValid, save, discard }: Asking,
) {
  /** In View Data's words. */
  const words = (labelled: boolean): string => wordsOf(registered, JSON.parse(record.value.toPayload()) as Form, labelled)

  const theirNumbers = (): string => numbersFor(waiting.value.length ? waiting.value : [animal.value])

  /** "12: Score 3.25". */
  function told(): string {
    const sources = record.value.forEachAnimal()
    const whose = waiting.value.length ? theirNumbers() : [...new Set([sources[0], sources.at(-1)])].flatMap((one) => (one ? numberFor(one) : [])).join(' – ')
    return [whose, words(true)].filter(Boolean).join(': ')
  }

  /** An animal may only have been looked at: something has to be entered for it. */
  const isMeant = (): boolean => isFilled() && (!isSomebody(animal.value) || (hasContent() && !isBlank()))

  return {
    isMeant,

    /** Says what would be recorded, and for whom. What is open and doesn't come along goes then. */
    async isSure(): Promise<boolean> {
      const leftOut = part.value?.isLeftOut && part.value.isChanged() ? part.value : null
      if (!leftOut && !isValid()) return false
      const question = leftOut ? res.AreYouSureCurrentEventHasNotBeenSaved : res.AreYouSure
      if (!(await ask(record.value.isBlank() ? question : `${question}\n${told()}`, res.OK, res.Cancel))) return false
      leftOut?.cancel()
      return true
    },

    /** What nobody has entered for this animal is stored only where the user says so. False when they stay on the form. */
    async saveMeant(): Promise<boolean> {
      if (!isFilled()) return true
      if (isMeant()) return save()
      const question = isBlank()
        ? format(res.NothingEnteredForFORMATO0FORMATCRecordHerAllTheSame, theirNumbers())
        : offerFor(words(false), theirNumbers())
      const answer = await choose(question, [res.Record, res.DontRecord])
      if (answer === 0) return save()
      if (answer === 1) discard()
      return answer === 1
    },

    /** A default on the screen looks as if it were recorded. False when they stay on the form. */
    async settleOffered(): Promise<boolean> {
      const offered = part.value?.offered
      if (!offered || isFinal()) return true
      const answer = await choose(offerFor(offered, numberFor(animal.value)), [res.Record, res.DontRecord])
      return answer === 0 ? areSettled() && part.value!.join() : answer === 1
    },
  }
}
