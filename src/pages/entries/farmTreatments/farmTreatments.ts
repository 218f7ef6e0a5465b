import { ownEntries, registerForm } from '@/logic/entries/forms'
import { farmTreatmentsReport } from '@/logic/reports/farmTreatments'
import { treatingOfFarm } from '@/models/entries/farmGiven'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { DataEntryFormTypes } from '@/static/forms'

export const farmTreatments = registerForm({
  type: DataEntryFormTypes.Treatments,
  title: 'Treatments',
  route: '#Treatments',
  // Nobody can fill it in yet: what a visit holds of it is only reported.
  isAvailable: () => false,
  page: () => Promise.reject(new Error('This form has no page')),
  records: { ...ownEntries<FarmTreatments>(DataEntryFormTypes.Treatments), columns: () => [] },
  tells: { treating: treatingOfFarm },
  report: farmTreatmentsReport,
})
