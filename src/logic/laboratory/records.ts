/*
 * Lists the samples taken on a task, for a form whose setup names the entry type and its case and
 * result rows, and deletes them. Listing reads the task's entries directly. Deleting builds a
 * Laboratory for the task, finds the result there by its ID and hands both to './results', for the
 * question and for the removal.
 */
import type { WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { res } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import type { LabCase, LabResult } from '@/models/laboratory/case'
import { payloadOf } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { ownEntries, type Records } from '../entries/forms'
import { Laboratory, type LaboratorySetup } from './laboratory'
import { labName } from './results'

/** A sample as View Data lists it. */
export interface TakenSample extends LabResult {
  EventDate: WallTime
  ManagementID: string
}

/** What the laboratory finds comes days after the samples were taken. */
export const hasSamples = ({ type, rows }: LaboratorySetup) => (task: Task): boolean => entriesOf(task, type, rows.case).length > 0

const resultIn = ({ results }: Laboratory, id: string): LabResult | undefined => results.value.find(({ DataID }) => sameId(DataID, id))

/** The samples of a form that takes some. */
export const sampleRecords = (setup: LaboratorySetup): Records<TakenSample> => ({
  ...ownEntries(setup.type, setup.rows.result),
  // The date comes from the last case entry and is the same for all samples; without a case each
  // has its own entry's DateTimeStamp. Both added fields follow the spread, so they win over
  // payload fields of the same name.
  items(task) {
    const labCase = entriesOf(task, setup.type, setup.rows.case).at(-1)
    return entriesOf(task, setup.type, setup.rows.result).map((entry) => ({
      ID: entry.ID,
      payload: {
        ...payloadOf<LabResult>(entry),
        EventDate: labCase ? payloadOf<LabCase>(labCase).EventDate : entry.DateTimeStamp,
        ManagementID: _getAnimal(entry.UID)?.ManagementID ?? '',
      },
    }))
  },
  async deletion({ DataID }, task) {
    const { deletionOf } = await import('./results')
    const laboratory = new Laboratory(task, setup)
    return deletionOf(laboratory, resultIn(laboratory, DataID)!)
  },
  // Asks nothing itself: the question is worded by deletion. An ID that no result has is passed
  // over.
  async remove(task, id) {
    const { removeResult } = await import('./results')
    const laboratory = new Laboratory(task, setup)
    const result = resultIn(laboratory, id)
    if (result) await removeResult(laboratory, result)
  },
  columns: () => [
    { key: 'SampleID', label: res.SampleId, value: ({ payload }) => payload.SampleID },
    { key: 'Test', label: res.Test, value: ({ payload }) => labName(payload.Test, res) },
  ],
})
