import { localText, type WallTime } from '@/core/dates'
import { askToDelete, toast } from '@/core/dialogs'
import { res, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { animalName as nameOf } from '@/models/clients/names'
import { ownerOf, type LabResult } from '@/models/laboratory/case'
import { poolName } from '@/models/laboratory/samples'
import { heirOf, isTreated, resultToTreat, treatmentText } from '@/models/laboratory/treatment'
import { changeEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { resultFields, type TreatmentChoice } from '@/models/treatments/choice'
import type { Column } from '@/ui/tableRows'
import { shownAs } from '../entries/animalSelector'
import type { Laboratory } from './laboratory'

/** An unknown animal has what was typed, a pool a name that is made anew in the reader's language. */
export const animalName = (result: LabResult, texts: Texts = res): string => (result.IsPooled ? poolName(result, texts) : nameOf(shownAs(result)) || result.ID)

const lists = ['LabTest_Samples', 'LabTest_Categories'] as const

/** Of a sample, a category or a test. */
export const labName = (entry: Named | '' | undefined, texts: Texts): string => (entry && (getNameFromId(lists, entry.ID, texts) ?? entry.Name)) || ''

/** Puts the results of an animal together. */
export const animalColumn = (texts: Texts) => ({ key: 'animal', label: texts.Animal, value: (result) => animalName(result, texts), groupKey: ownerOf }) satisfies Column<LabResult>

/** What a final document tells of can't be changed any more. */
export const isFinal = ({ task }: Laboratory, result: LabResult): boolean => isTreated(result) && isHeldByDocument(task)

/** The result with which an animal's treatment lies, or will. None, and the user knows why, when nothing can be given any more. */
export function resultFor({ task, results }: Laboratory, of: LabResult): LabResult | undefined {
  const result = resultToTreat(results.value, of)
  if (isTreated(result) || !isHeldByDocument(task)) return result
  toast.again('warning', res.CannotAddDataWhileTheDeliveryNoteHasFinalisedPrescriptions)
  return undefined
}

export function saveTreatment(laboratory: Laboratory, result: LabResult, choice: TreatmentChoice, start: WallTime): Promise<void> {
  const { task, setup } = laboratory
  if (setup.treating) return changeEntries(task, [{ after: setup.treating.record(result, choice, start) }])
  return laboratory.changeResults([{ ...result, Treatment: { ...resultFields(choice, start), EventDate: start, DateModified: localText() } }])
}

/** False when the user keeps it. */
export async function deleteTreatment(laboratory: Laboratory, result: LabResult): Promise<boolean> {
  if (!(await askToDelete(`${animalName(result)}\n${res.AreYouSureYouWantToDeleteThis}`))) return false
  await laboratory.changeResults([{ ...result, Treatment: undefined }])
  return true
}

/** Another result of the animal takes over how she is treated: she was. */
export async function removeResult(laboratory: Laboratory, result: LabResult): Promise<void> {
  const heir = heirOf(laboratory.results.value, result)
  await laboratory.changeResults(heir ? [heir] : [], [result])
}

export async function deleteResult(laboratory: Laboratory, result: LabResult): Promise<void> {
  const isTreatmentLost = isTreated(result) && !heirOf(laboratory.results.value, result)
  const gone = [[animalName(result), result.SampleID, result.Test?.Name].filter(Boolean).join(' · '), ...(isTreatmentLost ? [treatmentText(result.Treatment)] : [])]
  const question = [...gone, res.AreYouSureYouWantToDeleteThis].join('\n')
  if (await askToDelete(question)) await removeResult(laboratory, result)
}
