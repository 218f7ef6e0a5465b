import { h } from 'vue'
import { udderSetup } from '@/logic/laboratory/laboratory'
import { sampleRecords, type TakenSample } from '@/logic/laboratory/records'
import { resultLines } from '@/models/laboratory/plate'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { registerUdderKind } from './udder'

registerUdderKind<TakenSample>('diagnose', {
  ...sampleRecords(udderSetup),
  title: 'LabTest',
  kind: { row: udderDataTypes.Lab_Result, code: 'LAB', details: ({ SampleID, Sample, Test, Data }) => [SampleID, Sample?.Name, Test?.Name, ...resultLines(Data)].filter(Boolean).join(' · ') },
  libraries: 'Udder',
  async page(result) {
    const { default: LaboratoryPage } = await import('../laboratory/LaboratoryPage.vue')
    return { default: () => h(LaboratoryPage, { setup: udderSetup, result, back: '#Udder' }) }
  },
})
