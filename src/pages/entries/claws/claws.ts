/*
 * Registers hoof trimming as a form with one record per animal. Its model, defaults and components
 * are fetched together when the form is first needed, and make then builds a record from either a
 * stored or a new payload. Label, column, findings and services are all worked out from the
 * payload with the same helpers for feet and marks, so they agree with each other.
 */
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { Lameness_Form } from '@/models/entries/feet/claws'
import type { Trimming } from '@/models/entries/findings'
import { clawServicesIn, feetOf, marksOf, trimmingIn, worstOn } from '@/models/entries/feet/clawRecords'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

/**
 * A payload with an LF key already has its feet; one for a cow just chosen doesn't. Undefined
 * counts as new.
 */
const isStored = (payload: object = {}): boolean => 'LF' in payload

export const claws = registerAnimalForm<Lameness_Form>({
  type: DataEntryFormTypes.Lameness,
  title: 'HoofTrimming',
  order: [2, 10],
  route: '#Lameness',
  // Who trims in sessions does so only.
  isAvailable: () => isAccessible(solutions.Lameness) && !isAccessible(solutions.FarmDynamic),
  async load() {
    const [{ Lameness_Form }, { byDefault }, { default: fields }, { default: soFar }] = await Promise.all([
      import('@/models/entries/feet/claws'),
      import('@/logic/entries/feet/claws'),
      import('./Claws.vue'),
      import('./LastCows.vue'),
    ])
    // Defaults are laid only under a new payload, whose own values win. A stored record is taken
    // as it is, or opening it would add marks that nobody made.
    return { make: (payload) => new Lameness_Form(isStored(payload) ? payload : { ...byDefault(), ...payload }), fields, soFar }
  },
  // The highest value over the feet. If that is 0, there is nothing to grade and the tick only
  // says that a record exists.
  label: (payload) => String(Math.max(...feetOf(payload).map(worstOn)) || '✓'),
  records: {
    ...ownEntries(DataEntryFormTypes.Lameness),
    // One mark per foot, the last of its list, or null for a foot without marks.
    columns: () => [{ key: 'Feet', label: res.Limbs, feet: ({ payload }) => feetOf(payload).map((foot) => marksOf(foot).at(-1) ?? null) }],
  },
  libraries: 'Lameness',
  report: defineReport<Trimming>({
    type: reportType.Lameness,
    name: 'Lameness',
    route: '#LamenessReport',
    orientation: 'p',
    title: (texts) => texts.HoofTrimmingReport,
    // Findings are gathered by kind and not by form, so those of other entry types are dropped
    // here.
    rows: (task) => findings(task, 'trimmings').filter(({ entry }) => entry.DataEntryType === DataEntryFormTypes.Lameness),
    load: () => import('@/logic/reports/claws'),
  }),
  tells: { findings: { trimmings: (payload) => [trimmingIn(payload)] }, subServices: clawServicesIn },
})
