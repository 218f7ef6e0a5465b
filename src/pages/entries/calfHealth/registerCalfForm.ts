/*
 * Builds the registration common to the calf forms from the few things in which they differ. The
 * caller's `weightOf` is the one source for the weight: label, column and finding all go through
 * it. The rest of a payload is read defensively, since a form or an entry may lack whole sections.
 */
import { short } from '@/core/dates'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries, type AnimalEntryForm } from '@/logic/entries/forms'
import { defineReport, type Report } from '@/logic/reports/report'
import type { CalfForm } from '@/models/entries/calves/calfForm'
import { foundIn } from '@/models/entries/findings'
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import { registerAnimalForm } from '../animalForm'

interface CalfConfiguration<Form extends CalfForm> extends Pick<AnimalEntryForm<Form>, 'type' | 'title' | 'route' | 'load' | 'takesTreatments'> {
  module: number
  /** What the calf weighs now; empty when nobody has weighed it. */
  weightOf: (payload: Readonly<Form>) => string
  /**
   * Name and orientation are left out because they are set below for both forms.
   */
  report: Pick<Report<Readonly<Form>>, 'type' | 'title' | 'route' | 'load'>
}

type Recorded = Readonly<
  Pick<CalfForm, 'UNKNOWN' | 'CALVINGS' | 'DEATHS'> & { COLOSTRUM: Partial<CalfHealth['COLOSTRUM']>; TREATMENT: Partial<CalfHealth['TREATMENT']> }
>

/** What has no figure. Calf watch has no colostrum. */
function othersIn({ UNKNOWN, CALVINGS = [], COLOSTRUM, TREATMENT, DEATHS }: Partial<Recorded>): string {
  // Each absent part is falsy and is filtered out before joining. A default stands in for missing
  // calvings, as `map` would otherwise fail.
  const others = [
    (UNKNOWN?.Sex || UNKNOWN?.DAM_ID) && res.UnknownIdDetails,
    ...CALVINGS.map(({ Date }) => `${res.Calving} ${short(Date) ?? ''}`),
    COLOSTRUM?.Result && res.Colostrum,
    (TREATMENT?.Date || TREATMENT?.Diagnosis) && res.DiagnosisAndTreatment,
    (DEATHS?.Method || DEATHS?.DateOut) && res.Disposal,
  ]
  return others.filter(Boolean).join(', ')
}

/** Calf health and calf watch are one form and one report. */
export const registerCalfForm = <Form extends CalfForm>({ module, weightOf, report, ...form }: CalfConfiguration<Form>): AnimalEntryForm<Form> =>
  registerAnimalForm<Form>({
    ...form,
    isAvailable: () => isAccessible(module),
    libraries: 'CalfHealth',
    otherAnimal: 'asks',
    // An empty weight shows a tick, so the label is never blank.
    label: (payload) => weightOf(payload) || '✓',
    records: {
      ...ownEntries(form.type),
      columns: () => [
        { key: 'Weight', label: res.WeightKg, kind: 'number', value: ({ payload }) => weightOf(payload) },
        { key: 'ZST', label: res.ZST, kind: 'number', value: ({ payload }) => payload.ZST?.Result },
        { key: 'TotalProtein', label: res.TotalProtein, kind: 'number', value: ({ payload }) => payload.PROTEIN?.Result },
        { key: 'Others', label: res.Events, wide: true, value: ({ payload }) => othersIn(payload) },
      ],
    },
    tells: {
      findings: {
        otherBreedingDates: ({ CALVINGS = [] }) => CALVINGS.map(({ Date }) => ({ Type: 'Calving', Date })),
        // A disposal needs a method. A date alone is listed among the events but yields no
        // finding.
        disposals: ({ DEATHS, ...payload }) => (DEATHS?.Method ? [{ ...foundIn(payload), Method: DEATHS.Method }] : []),
        // Each payload gives one weighing, whose weight is empty if the calf was not weighed.
        otherWeighings: (payload) => [{ ...foundIn(payload), Weight: weightOf(payload) }],
      },
    },
    report: defineReport<Readonly<Form>>({ ...report, name: 'CalfWatch', orientation: 'l' }),
  })
