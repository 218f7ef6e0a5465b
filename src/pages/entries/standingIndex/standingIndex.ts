/*
 * Registers the standing index as a form about sheds and not about an animal, with its page, its
 * record column and its report. Page and report are loaded only when they are asked for.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries, registerForm, type EntryForm } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { StandingIndex } from '@/models/entries/standingIndex'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'

/**
 * Within records, hasAnimal stands after the spread of ownEntries so that false wins over a value
 * from there.
 */
export const standingIndex = registerForm<EntryForm<StandingIndex>>({
  type: DataEntryFormTypes.StandingIndex,
  title: 'StandingIndex',
  route: '#StandingIndex',
  page: () => import('./StandingIndex.vue'),
  isAvailable: () => isAccessible(solutions.StandingIndex),
  records: {
    ...ownEntries(DataEntryFormTypes.StandingIndex),
    hasAnimal: false,
    columns: () => [{
      key: 'Score',
      label: res.Score,
      wide: true,
      // All sheds of an entry share one cell: North with 80 and South with 75 read "North: 80,
      // South: 75". An entry without sheds gives an empty text.
      value: ({ payload }) => payload.Sheds.map(({ Name, StandingIndex: index }) => `${Name}: ${index}`).join(', '),
    }],
  },
  report: defineReport<Readonly<StandingIndex>>({
    type: reportType.StandingIndex,
    name: 'StandingIndex',
    route: '#StandingIndexReport',
    orientation: 'p',
    title: (texts) => texts.StandingIndexReport,
    load: () => import('@/logic/reports/standingIndex'),
  }),
})
