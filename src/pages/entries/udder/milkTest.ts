/*
 * Importing this adds the milk test to the diagnosing section. Each quarter holds a grade: the
 * label shows it as it was entered, while the visit hears only whether the quarter counts as sick.
 */
import { foundIn } from '@/models/entries/findings'
import type { Udder_CMT } from '@/models/entries/udder/milkTest'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { limbs } from '@/static/limbs'
import { gradesIn, type Grade } from '@/static/udder'
import { registerUdderRecord } from './udder'

/** A trace alone is no mastitis. */
const isThick = (grade: Grade | null): boolean => Number(grade) > 0

registerUdderRecord<Udder_CMT>('diagnose', {
  title: 'CMT',
  kind: { row: udderDataTypes.CMT, code: 'CMT', details: gradesIn },
  part: async () => (await import('@/logic/reports/udder')).milkTests,
  async load() {
    const [{ Udder_CMT }, { default: fields }] = await Promise.all([import('@/models/entries/udder/milkTest'), import('./MilkTestFields.vue')])
    return { make: (payload) => new Udder_CMT(payload), fields }
  },
  tells: {
    findings: {
      // The grades '-', 'T', 2 and null become false, false, true and false: text that is no
      // number gives NaN, which is not above 0, and null gives 0.
      sickQuarters: ({ FL, FR, BL, BR, ...payload }) => [{ ...foundIn(payload), FL: isThick(FL), FR: isThick(FR), BL: isThick(BL), BR: isThick(BR) }],
    },
  },
  label: (record) => limbs.map((quarter) => record[quarter] ?? '·').join(' '),
})
