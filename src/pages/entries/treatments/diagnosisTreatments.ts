/*
 * Registers diagnoses with their treatments as an animal form and keeps batches in memory for
 * later use. The form turns its entry into a treating through treatingOfDiagnosis. Apart from
 * that, a follower of entry changes passes the treatings of changed entries to rememberBatches.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { registerForm, treatingOf, type AnimalEntryForm } from '@/logic/entries/forms'
import { treatmentReport } from '@/logic/reports/treatments'
import { DiagnosisTreatment } from '@/models/entries/treatment'
import { followEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { rememberBatches } from '@/models/treatments/batches'
import { treatingOfDiagnosis } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'

export const dxtxAvailable = (): boolean => isAccessible(solutions.DiagnosisTreatments)

export const diagnosisTreatments = registerForm<AnimalEntryForm<DiagnosisTreatment>>({
  type: DataEntryFormTypes.DiagnosisTreatments,
  title: 'DiagnosisAndTreatments',
  route: '#DiagnosisTreatments',
  page: () => import('./DiagnosisTreatments.vue'),
  isAvailable: dxtxAvailable,
  libraries: 'DxTx',
  make: (payload) => new DiagnosisTreatment(payload),
  // Falls back from the name to the case and then to a dash, cut to eight characters: "Metritis
  // treatment" becomes "Metritis".
  label: ({ Name, CaseID }) => (Name || CaseID || '–').slice(0, 8),
  columns: () => [
    { key: 'Name', label: res.Treatment, value: ({ payload }) => payload.Name },
    { key: 'CaseID', label: res.Diagnoses, value: ({ payload }) => payload.CaseID },
  ],
  isTimed: true,
  isLocked: isHeldByDocument,
  // The form may tell of several treatings, hence the list, but one entry is one treating here.
  treating: (entry) => [treatingOfDiagnosis(entry)],
  report: treatmentReport,
})

// Hears of changes to entries of other forms too, as treatingOf takes whatever entry it is given.
// Deletions have no after and are passed over, so they bring no batches to remember.
followEntries((_task, changes, batch) => {
  for (const treating of changes.flatMap(({ after }) => (after ? treatingOf(after) : []))) rememberBatches(treating, batch)
})
