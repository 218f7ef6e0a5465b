/*
 * Adds the laboratory test to the diagnosing section, with a page of its own instead of fields on
 * the common one. The page gets a setup that extends `udderSetup` with the protocols for mastitis
 * and a way to turn the chosen one into an udder treatment. Records and the check for samples come
 * from the same `udderSetup`.
 */
import { h } from 'vue'
import { labTestMastitisProtocols } from '@/data/libraries/lookups'
import { udderSetup, type LaboratorySetup } from '@/logic/laboratory/laboratory'
import { hasSamples, sampleRecords, type TakenSample } from '@/logic/laboratory/records'
import { resultLines } from '@/models/laboratory/plate'
import { dataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { registerUdderKind } from './udder'

/** What grew says how a cow is treated. That is a record like any other treatment of an udder. */
async function loadSetup(): Promise<LaboratorySetup> {
  const { Udder_Treatment } = await import('@/models/entries/udder/treatment')
  return {
    ...udderSetup,
    treating: {
      protocols: () => labTestMastitisProtocols.value,
      record({ UID, ID }, choice, start) {
        // The cow is taken over first, then the choice is laid on the record and marked as coming
        // from the laboratory. The day has to be set before `dataEntry` gets the record.
        const record = Object.assign(new Udder_Treatment().takeOver(UID, ID), { choice, IsLab: true })
        record.moveTo(start)
        return dataEntry(udderSetup.type, record)
      },
    },
  }
}

registerUdderKind<TakenSample>('diagnose', {
  title: 'LabTest',
  kind: {
    row: udderDataTypes.Lab_Result,
    code: 'LAB',
    // Parts that are missing or empty drop out, so no separator stands alone.
    details: ({ SampleID, Sample, Test, Data }) => [SampleID, Sample?.Name, Test?.Name, ...resultLines(Data)].filter(Boolean).join(' · '),
  },
  records: sampleRecords(udderSetup),
  hasDay: hasSamples(udderSetup),
  libraries: 'Udder',
  part: async () => (await import('@/logic/reports/samples')).samples,
  async page(result) {
    const [{ default: LaboratoryPage }, setup] = await Promise.all([import('../laboratory/LaboratoryPage.vue'), loadSetup()])
    return { default: () => h(LaboratoryPage, { setup, result, back: '#Udder' }) }
  },
})
