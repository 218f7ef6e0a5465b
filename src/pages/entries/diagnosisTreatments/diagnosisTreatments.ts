/*
 * Registers the form for diagnoses and treatments, and has the batches of saved treatments
 * remembered. The form tells other parts what an entry treats and, if a weight was entered, that
 * the animal was weighed. Its report takes in more than its own records: whatever in the visit
 * treats an animal or a planned case belongs there. Importing this module does both registrations,
 * the form's and the listener's.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { isEntered } from '@/core/values'
import { treatingOf } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { givenToCases } from '@/logic/reports/treated'
import { migrateDxTxToMultiTreatments, treatmentWords, type DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { followEntries } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { rememberBatches } from '@/models/treatments/batches'
import { treatingOfDiagnosis } from '@/models/treatments/treating'
import { DataEntryFormTypes, farmersForms } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

export const dxtxAvailable = (): boolean => isAccessible(solutions.DiagnosisTreatments)

export const diagnosisTreatments = registerAnimalForm<DiagnosisTreatment>({
  type: DataEntryFormTypes.DiagnosisTreatments,
  title: 'DiagnosisAndTreatments',
  route: '#DiagnosisTreatments',
  isAvailable: dxtxAvailable,
  libraries: 'DxTx',
  // The four parts are fetched side by side; the form is ready only when all have arrived, and if
  // one fails, so does the whole load.
  async load() {
    const [{ DiagnosisTreatment }, { default: fields }, { default: facts }, { default: typed }] = await Promise.all([
      import('@/models/treatments/DiagnosisTreatment'),
      import('./TreatmentForm.vue'),
      import('./DiagnosisFacts.vue'),
      import('./ManyUnknown.vue'),
    ])
    return { make: (payload) => new DiagnosisTreatment(payload), fields, facts, typed }
  },
  // The first that isn't empty of name, case and first service, cut to eight characters:
  // 'Inflammation' becomes 'Inflamma'. With none of them a dash is shown.
  label: ({ Name, CaseID, Services }) => (Name || CaseID || Services?.[0]?.value || '–').slice(0, 8),
  records: {
    ...ownEntries(DataEntryFormTypes.DiagnosisTreatments),
    // The payload is migrated before its treatments are put into words, so records with a single
    // treatment read like those with several. The name stands in if there are no such words, the
    // services follow, and empty parts are dropped so that no stray comma appears.
    columns: () => [
      {
        key: 'Name',
        label: res.Treatment,
        value: ({ payload }) =>
          [treatmentWords(migrateDxTxToMultiTreatments(payload)) || payload.Name, ...(payload.Services ?? []).map(({ value }) => value)].filter(Boolean).join(
            ', ',
          ),
      },
      { key: 'CaseID', label: res.Diagnoses, value: ({ payload }) => payload.CaseID },
    ],
    isLocked: isHeldByDocument,
  },
  isTimed: true,
  isRepeatable: true,
  takesTreatments: false,
  tells: {
    treating: (entry) => [treatingOfDiagnosis(entry)],
    findings: {
      // A weighing is reported only if a weight was entered; otherwise the list is empty. The
      // weight becomes text, and the fields this form doesn't ask for are filled with empty
      // strings to give the shape of a weighing.
      weighings: (
        { Weight, Notes, ...payload },
      ) => (isEntered(Weight ?? '') ? [{ ...payload, Weight: String(Weight), Notes: Notes ?? '', DOB: '', Height: '', Stage: '' }] : []),
    },
  },
  report: defineReport<DataEntry>({
    type: reportType.DiagnosisTreatment,
    name: 'DiagnosisTreatment',
    route: '#DiagnosisTreatmentsReport',
    orientation: 'p',
    title: (texts) => texts.DiagnosisAndTreatments,
    // A visit that only deals with what was planned before has a calendar too.
    rows: (task) => {
      // Here entry is an ID, not an object, which is why the filter below looks up entry.ID.
      const cases = new Set(givenToCases(task).map(({ entry }) => entry))
      // Farmers' forms are left out whatever they contain. Of the rest, an entry stays if it is a
      // treatment tracker, treats something itself, or had something given to its case; one of the
      // three is enough.
      return task.DataEntries.filter((entry) =>
        !farmersForms.has(entry.DataEntryType)
        && (entry.DataEntryType === DataEntryFormTypes.TreatmentTracker || treatingOf(entry).length || cases.has(entry.ID))
      )
    },
    hasCalendar: true,
    load: () => import('@/logic/reports/treatments'),
  }),
})

// Runs after the registration for changes to entries of every form, not only this one. A deleted
// entry has no after and is passed over, so removing a treatment doesn't remember its batches.
followEntries((_task, changes, batch) => {
  for (const treating of changes.flatMap(({ after }) => (after ? treatingOf(after) : []))) rememberBatches(treating, batch)
})
