/*
 * Registers the individual cell count as an udder record for diagnosis, with its fields, its
 * report part and its text. The report part and the form are both imported on demand.
 */
import type { Udder_ICSCC } from '@/models/entries/udder/cellCount'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { registerUdderRecord } from './udder'

/**
 * Serves as details and as label, so both show the same plain number.
 */
const resultOf = ({ Result }: Pick<Udder_ICSCC, 'Result'>): string => String(Result)

registerUdderRecord<Udder_ICSCC>('diagnose', {
  title: 'ICSCC',
  kind: { row: udderDataTypes.ICSCC, code: 'ICSCC', details: resultOf },
  part: async () => (await import('@/logic/reports/udder')).cellCounts,
  async load() {
    const [{ Udder_ICSCC }, { default: fields }] = await Promise.all([import('@/models/entries/udder/cellCount'), import('./CellCountFields.vue')])
    return { make: (payload) => new Udder_ICSCC(payload), fields }
  },
  label: resultOf,
})
