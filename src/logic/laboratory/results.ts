import { askToDelete } from '@/core/dialogs'
import { res } from '@/core/texts'
import type { LabResult } from '@/models/laboratory/case'
import type { Laboratory } from './laboratory'

export const removeResult = (laboratory: Laboratory, result: LabResult): Promise<void> => laboratory.changeResults([], [result])

export async function deleteResult(laboratory: Laboratory, result: LabResult): Promise<void> {
  if (await askToDelete(`${result.SampleID} · ${result.Test?.Name ?? ''}\n${res.AreYouSureYouWantToDeleteThis}`)) await removeResult(laboratory, result)
}
