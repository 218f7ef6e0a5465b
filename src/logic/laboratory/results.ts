import { localText, type WallTime } from '@/core/dates'
import { askToDelete } from '@/core/dialogs'
import { res, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { animalName as nameOf } from '@/models/clients/names'
import { ownerOf, type LabResult, type RequestedTest } from '@/models/laboratory/case'
import { isFor, poolName, withoutForm } from '@/models/laboratory/samples'
import { samplesFor } from '@/models/laboratory/submissions'
import { heirOf, isTreated, resultToTreat, treatmentText } from '@/models/laboratory/treatment'
import { changeEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { resultFields, type TreatmentChoice } from '@/models/treatments/choice'
import type { Column } from '@/ui/tableRows'
import { shownAs } from '../entries/animalSelector'
import { refuseTreatment } from '../entries/refusal'
import type { Laboratory } from './laboratory'

/** An unknown animal has what was typed, a pool a name that is made anew in the reader's language. */
export const animalName = (result: LabResult, texts: Texts = res): string => (result.IsPooled ? poolName(result, texts) : nameOf(shownAs(result)) || result.ID)

const lists = ['LabTest_Samples', 'LabTest_Categories'] as const

/** Of a sample, a category or a test. */
export const labName = (entry: Named | '' | undefined, texts: Texts): string => (entry && (getNameFromId(lists, entry.ID, texts) ?? entry.Name)) || ''

/** Puts the results of an animal together. */
export const animalColumn = (texts: Texts) =>
  ({ key: 'animal', label: texts.Animal, value: (result) => animalName(result, texts), groupKey: ownerOf }) satisfies Column<LabResult>

/** What a final document tells of can't be changed any more. */
export const isFinal = ({ task }: Laboratory, result: LabResult): boolean => isTreated(result) && isHeldByDocument(task)

/** The result with which an animal's treatment lies, or will. None, and the user knows why, when nothing can be given any more. */
export function resultFor({ task, results }: Laboratory, of: LabResult): LabResult | undefined {
  const result = resultToTreat(results.value, of)
  if (isTreated(result) || !isHeldByDocument(task)) return result
  refuseTreatment()
  return undefined
}

export function saveTreatment(laboratory: Laboratory, result: LabResult, choice: TreatmentChoice, start: WallTime): Promise<void> {
  const { task, setup } = laboratory
  if (setup.treating?.record) return changeEntries(task, [{ after: setup.treating.record(result, choice, start) }])
  return laboratory.changeResults([{ ...result, Treatment: { ...resultFields(choice, start), EventDate: start, DateModified: localText() } }])
}

/** False when the user keeps it. */
export async function deleteTreatment(laboratory: Laboratory, result: LabResult): Promise<boolean> {
  if (!(await askToDelete(`${animalName(result)}\n${res.AreYouSureYouWantToDeleteThis}`))) return false
  await laboratory.changeResults([{ ...result, Treatment: undefined }])
  return true
}

const without = ({ results }: Laboratory, gone: readonly LabResult[]): LabResult[] =>
  results.value.filter(({ DataID }) => !gone.some((one) => one.DataID === DataID))

/** Another result of the animal takes over how she is treated: she was. */
async function removeResults(laboratory: Laboratory, gone: readonly LabResult[], tests: readonly RequestedTest[] = laboratory.labCase.Tests): Promise<void> {
  const kept = without(laboratory, gone)
  await laboratory.changeResults(gone.flatMap((result) => heirOf(kept, result) ?? []), gone, { Tests: withoutForm(tests, gone) })
}

export const removeResult = (laboratory: Laboratory, result: LabResult): Promise<void> => removeResults(laboratory, [result])

/** How animals were treated of whom nothing else was tested. */
const lostWith = (laboratory: Laboratory, gone: readonly LabResult[]): string[] =>
  gone.filter(isTreated).filter((result) => !heirOf(without(laboratory, gone), result)).map(({ Treatment }) => treatmentText(Treatment))

/** What is asked before a result is deleted: her treatment goes with it, its withdrawal period and what it costs. */
export const deletionOf = (laboratory: Laboratory, result: LabResult): string =>
  [
    [animalName(result), result.SampleID, labName(result.Test, res)].filter(Boolean).join(' · '),
    ...lostWith(laboratory, [result]),
    res.AreYouSureYouWantToDeleteThis,
  ].join('\n')

export async function deleteResult(laboratory: Laboratory, result: LabResult): Promise<void> {
  if (await askToDelete(deletionOf(laboratory, result))) await removeResult(laboratory, result)
}

/** The laboratory isn't asked for it any more. Its samples go along. */
export async function deleteTest(laboratory: Laboratory, test: RequestedTest): Promise<void> {
  const others = (): RequestedTest[] => laboratory.labCase.Tests.filter(({ ID }) => ID !== test.ID)
  const isAskedTwice = others().some((one) => isFor(one, test))
  const gone = isAskedTwice ? [] : samplesFor(laboratory.results.value, laboratory.labCase, { tests: [test] })
  if (!gone.length) return laboratory.change({ Tests: others() })
  if (gone.some((result) => isFinal(laboratory, result))) return refuseTreatment()
  const samples = gone.map((result) => [animalName(result), result.SampleID].join(' · '))
  if (await askToDelete([labName(test.Test, res), ...samples, ...lostWith(laboratory, gone), res.AreYouSureYouWantToDeleteThis].join('\n')))
    await removeResults(laboratory, gone, others())
}
