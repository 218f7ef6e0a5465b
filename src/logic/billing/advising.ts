import { computed, shallowRef } from 'vue'
import { askToDelete } from '@/core/dialogs'
import { recordingDate, setCurrentDateTime } from '@/core/entryState'
import { res } from '@/core/texts'
import { AdviceSheet, adviceOf, firstSheet, sheetFor } from '@/models/billing/adviceSheet'
import { adviceFor, advised, withAdvice } from '@/models/billing/form'
import { courseWords } from '@/models/billing/words'
import { isSomebody, numberFor, type Chosen, type RecordedAnimal } from '../entries/animalSelector'
import { savingAloud, useNextAnimal } from '../entries/nextAnimal'
import { useRecord } from '../entries/record'
import type { useBilling } from './billing'

/** Writes advice for one animal after the other. What was written for the last one stands there for the next. */
export function useAdvising({ billing, edit }: ReturnType<typeof useBilling>) {
  setCurrentDateTime()
  /** As it was last written for somebody new: who is merely looked at hands on nothing. */
  let carried = firstSheet(billing.value, recordingDate(true))
  const edited = useRecord(() => new AdviceSheet(carried))
  const { record, animal } = edited
  /** The animal on screen had advice before. */
  const isKnown = shallowRef(false)

  const isEntered = edited.hasContent

  function turnTo(next: Chosen): void {
    const hers = isSomebody(next) ? adviceFor(billing.value, next) : []
    if (hers.length) edited.startOver(new AdviceSheet(sheetFor(hers, new AdviceSheet(carried))))
    else {
      if (isKnown.value) edited.startOver()
      animal.value = next
    }
    isKnown.value = hers.length > 0
  }

  function startOver(): void {
    edited.startOver()
    isKnown.value = false
  }

  /** Takes back all advice for the animal on screen. False when it stays. */
  async function remove(): Promise<boolean> {
    const hers = animal.value
    const names = adviceFor(billing.value, hers).map(({ ProductDescription }) => ProductDescription)
    if (!(await askToDelete([numberFor(hers), ...names, res.AreYouSureYouWantToDeleteThis].join('\n')))) return false
    await edit((now) => withAdvice(now, hers, []))
    startOver()
    return true
  }

  /** The next animal begins with its values. False when something has to be corrected first. */
  async function save(): Promise<boolean> {
    if (!edited.isValid()) return false
    const sheet = record.value
    if (isKnown.value && sheet.isBlank()) return remove()
    await edit((now) => ({ ...withAdvice(now, sheet, adviceOf(sheet, now)), DNAEventDate: sheet.EventDate }))
    // What was corrected for one animal says nothing of the others.
    if (!isKnown.value && !sheet.isBlank()) carried = sheet.carriedOver()
    startOver()
    return true
  }

  return {
    ...edited,
    isKnown,
    save,
    remove,
    /** Nobody loses what is on screen without a question. */
    draft: { isChanged: () => isEntered() || (isSomebody(animal.value) && !isKnown.value), cancel: () => {} },
    isWaiting: computed(() => isSomebody(animal.value) && isEntered()),
    recorded: computed(() =>
      advised(billing.value).map((own): RecordedAnimal => ({
        UID: own[0]!.Animal.UID,
        ID: own[0]!.Animal.ID,
        text: courseWords({ ...own[0]!, Route: undefined, TxFrequency: 0 }),
        entry: own[0]!.ID,
      }))
    ),
    choose: useNextAnimal({
      animal,
      sheet: (typedOn) => ({ hasAnimal: !edited.goesAlong(typedOn), isFilled: isEntered() }),
      isRecorded: (next) => adviceFor(billing.value, next).length > 0,
      putAway: savingAloud(animal, save),
      turnTo,
    }),
  }
}
