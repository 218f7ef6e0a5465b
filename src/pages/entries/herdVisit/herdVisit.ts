/*
 * Registers the herd visit as an animal form in which one record can carry many kinds of entry,
 * and exports it so that others can reach its report. The form works with VetTech_Wrap, while the
 * summary, the label and the animal are read from the same payload seen as a stored record. Model
 * and components are fetched together when load runs, among them the page for preparing the visit.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries, type Tells } from '@/logic/entries/forms'
import { joinHerdVisit } from '@/logic/entries/herdVisit/join'
import { shortResult, summaryOf } from '@/logic/entries/herdVisit/kinds'
import { defineReport } from '@/logic/reports/report'
import { herdFindings, treatingOfHerdVisit } from '@/models/entries/herdVisit/herdFindings'
import type { StoredAnimal, VetTech_Wrap } from '@/models/entries/herdVisit/herdVisit'
import { dayOfHerdVisit } from '@/models/tasks/herdVisit'
// The home of its records.
import '@/models/tasks/herdVisitStore'
import { isHeldByDocument } from '@/models/tasks/locks'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

/**
 * Changes the type alone; nothing is copied or converted at run time, so callers still hold the
 * same object.
 */
const stored = (payload: Readonly<VetTech_Wrap>): StoredAnimal => payload as unknown as StoredAnimal

export const herdVisit = registerAnimalForm<VetTech_Wrap>({
  type: DataEntryFormTypes.VetTech,
  title: 'Multidata',
  route: '#VetTech',
  order: [2, 2],
  isAvailable: () => isAccessible(solutions.VetTech),
  libraries: 'HerdVisit',
  takesTreatments: false,
  hasOwnDay: false,
  joinTo: joinHerdVisit,
  async load() {
    // The four modules are loaded side by side, and load fails as a whole if one of them can't be
    // fetched.
    const [{ VetTech_Wrap }, { default: fields }, { default: facts }, { default: content }] = await Promise.all([
      import('@/models/entries/herdVisit/herdVisit'),
      import('./HerdVisit.vue'),
      import('./HerdTreatmentFacts.vue'),
      import('./Selection.vue'),
    ])
    return { make: (payload) => new VetTech_Wrap(payload), fields, facts, preparation: { title: 'DataSelection', content } }
  },
  records: {
    ...ownEntries(DataEntryFormTypes.VetTech),
    isLocked: isHeldByDocument,
    // Stands after the spread of ownEntries, as do the lock and the columns, so these win over
    // anything of the same name in it.
    animalOf: (payload) => stored(payload).Animal,
    columns: () => [{ key: 'Kinds', label: res.DataTypes, wide: true, value: ({ payload }) => summaryOf(stored(payload)) }],
  },
  tells: { findings: herdFindings as unknown as Tells<VetTech_Wrap>['findings'], treating: treatingOfHerdVisit },
  label: (payload) => shortResult(stored(payload)),
  report: defineReport<StoredAnimal>({
    type: reportType.VetTech,
    name: 'VetTech',
    route: '#VetTechReport',
    orientation: 'p',
    dayOf: dayOfHerdVisit,
    title: (texts) => texts.VetTechReport,
    hasCalendar: true,
    load: () => import('@/logic/reports/herdVisit'),
  }),
})
