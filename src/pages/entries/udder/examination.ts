/*
 * Adds the examination of an udder to the diagnosing section, as a side effect of being imported.
 * The diagnosis is turned into text by `typeOf`, which serves both the details and the short
 * label. To the rest of the visit an entry tells its four quarters, and one that was not stored
 * counts as healthy.
 */
import { foundIn } from '@/models/entries/findings'
import type { Udder_Examination } from '@/models/entries/udder/examination'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { mastitisTypes } from '@/static/udder'
import { optionText } from '@/static/options'
import { registerUdderRecord } from './udder'

const typeOf = ({ Diagnosis }: Pick<Udder_Examination, 'Diagnosis'>): string => optionText(mastitisTypes, Diagnosis)

registerUdderRecord<Udder_Examination>('diagnose', {
  title: 'ExaminationDiagnosis',
  kind: { row: udderDataTypes.Examination, code: 'EXDX', details: typeOf },
  part: async () => (await import('@/logic/reports/udder')).examinations,
  async load() {
    const [{ Udder_Examination }, { default: fields }] = await Promise.all([import('@/models/entries/udder/examination'), import('./ExaminationFields.vue')])
    return { make: (payload) => new Udder_Examination(payload), fields }
  },
  tells: { findings: { sickQuarters: ({ FL = false, FR = false, BL = false, BR = false, ...payload }) => [{ ...foundIn(payload), FL, FR, BL, BR }] } },
  // Cut to eight characters, so two diagnoses that begin alike get the same label.
  label: (payload) => typeOf(payload).slice(0, 8),
})
