/*
 * Registers the farm's udder health form together with its list column and its report. The form's
 * model and components are imported on demand by `load`, and the report does the same with its
 * part builders. Form, records and report all read entries of the same `type`, so a stored entry
 * turns up in each of them.
 */
import { isAccessible, session } from '@/core/session'
import { res } from '@/core/texts'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { treatingOfFarmUdder } from '@/models/entries/farmGiven'
import type { UdderFarm } from '@/models/entries/farmUdder'
import { partsIn, summaryOf } from '@/models/entries/farmUdderParts'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

const type = DataEntryFormTypes.UdderFarm

export const farmUdder = registerAnimalForm<UdderFarm>({
  type,
  title: 'UdderHealthManagement',
  pageTitle: () => res.MarisaneUdderHealthManagement,
  route: '#UdderFarm',
  // Needs access to the udder solution and is not offered in a `isBrisvo` session.
  isAvailable: () => !session.isBrisvo && isAccessible(solutions.Udder),
  libraries: 'Udder',
  isTimed: true,
  isRepeatable: true,
  takesTreatments: false,
  otherAnimal: 'asks',
  async load() {
    const [{ UdderFarm }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/farmUdder'),
      import('./UdderFarm.vue'),
      import('./UdderStatus.vue'),
    ])
    return { make: (payload) => new UdderFarm(payload), fields, facts }
  },
  records: {
    ...ownEntries(type),
    // Built on each call, so the label is read from `res` at that moment and not when the module
    // loads.
    columns: () => [{ key: 'Summary', label: res.Details, wide: true, value: ({ payload }) => summaryOf(payload) }],
  },
  tells: { treating: treatingOfFarmUdder },
  label: () => '✓',
  report: defineReport<DataEntry>({
    type: reportType.UdderFarm,
    name: 'UdderFarm',
    route: '#UdderFarmReport',
    orientation: 'l',
    title: (texts) => texts.MarisaneUdderHealthManagement,
    // An entry can contribute several rows or none, whereas `count` below counts entries. The two
    // numbers may differ.
    rows: (task) => entriesOf(task, type).flatMap(partsIn),
    count: (task) => entriesOf(task, type).length,
    async load() {
      const { examinations, milkTests, treatments } = await import('@/logic/reports/udder')
      // The three builders get the same arguments, and their parts are joined in this order:
      // examinations, milk tests, treatments.
      return { parts: (...told) => [examinations, milkTests, treatments].flatMap((partsOf) => partsOf(...told)) }
    },
  }),
})
