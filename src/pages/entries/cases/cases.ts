/*
 * Registers the form for syndromic surveillance, with the cases of a visit as its records. Items
 * are built from casesOf, and the columns, the lock, the deletion question and the removal all
 * start from them or their IDs. Page and report are imported only when they are wanted.
 */
import { res } from '@/core/texts'
import { deletionOf, isHeld, removeCase } from '@/logic/cases/caseDeletion'
import { ownEntries, registerForm, type EntryForm } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { casesOf, countAnimals, signsOf, type SyndromicCase } from '@/models/cases/case'
import { getSyndromicMode } from '@/models/treatments/mode'
import { DataEntryFormTypes } from '@/static/forms'
import { reportType } from '@/static/reports'

export const cases = registerForm<EntryForm<SyndromicCase>>({
  type: DataEntryFormTypes.SyndromicSurveillance,
  title: 'SyndromicSurveillance',
  route: '#SyndromicSurveillance',
  page: () => import('./Cases.vue'),
  // Asked at each call, so a changed mode counts without registering the form again.
  isAvailable: () => getSyndromicMode() !== 'None',
  order: [2, 2],
  libraries: 'Syndromic',
  records: {
    ...ownEntries(DataEntryFormTypes.SyndromicSurveillance),
    hasAnimal: false,
    items: (task) => casesOf(task).map((one) => ({ ID: one.ID, payload: one })),
    deletion: (one) => deletionOf(one),
    remove: removeCase,
    // Without an item there is nothing to hold, so the answer is false; otherwise the ID of the
    // case decides.
    isLocked: (task, item) => !!item && isHeld(task, item.ID),
    fixed: [],
    // The number shown is that of the animals over all groups: groups of 1, 1 and 5 give 7, where
    // the length of the list would give 3.
    columns: () => [
      { key: 'Name', label: res.CaseName, value: ({ payload }) => payload.Name },
      { key: 'Animals', label: res.AnimalCount, kind: 'number', value: ({ payload }) => countAnimals(payload) },
      { key: 'Syndromes', label: res.Syndromes, wide: true, value: ({ payload }) => signsOf(payload).map(({ Name }) => Name).join(', ') },
    ],
  },
  report: defineReport<Readonly<SyndromicCase>>({
    type: reportType.SyndromicSurveillance,
    name: 'SyndromicSurveillance',
    route: '#SyndromicSurveillanceReport',
    orientation: 'p',
    title: (texts) => texts.SyndromicSurveillance,
    undated: true,
    load: () => import('@/logic/reports/cases'),
  }),
})
