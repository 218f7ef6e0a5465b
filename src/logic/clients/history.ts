import { emptyGuid } from '@/core/ids'
import { isPhone } from '@/core/screen'
import type { TextKey } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { _getAnimal } from '@/models/clients/animals'
import type { Client } from '@/models/clients/Client'
import { Client_Animal } from '@/models/clients/Client_Animal'
import { getCurrentClient } from '@/models/clients/current'
import type { HistoryTable } from '@/models/clients/HistoryTable'
import { DataEntryFormTypes as forms } from '@/static/forms'

interface View {
  label: TextKey
  table?: (animal: Client_Animal) => HistoryTable | undefined
  /** Counted without making the table. */
  count?: (animal: Client_Animal) => number
  /** The forms from which the history opens at this view. */
  forms?: readonly number[]
}

/** What can be seen of an animal, in the order of the tabs. */
export const historyViews = {
  AnimalDetails: { label: 'AnimalDetails' },
  Scoring: { label: 'Scoring', table: (animal) => animal.ScoringResults, count: (animal) => animal.ScoringCount, forms: [forms.BCS, forms.BackFat] },
  Welfare: { label: 'Welfare', table: (animal) => animal.WelfareResults, count: (animal) => animal.WelfareCount },
  HeightsAndWeights: {
    label: 'HeightsWeights',
    table: (animal) => animal.HWResults,
    count: (animal) => animal.HeightWeights?.length,
    forms: [forms.HeightsWeights, forms.CalfWatch],
  },
  DigitalDermatitisScoring: {
    label: 'DigitalDermatitisScoring',
    table: (animal) => animal.DDSResults,
    count: (animal) => animal.DDS?.length,
    forms: [forms.Dermatitis],
  },
  Milk: { label: 'Milk', table: (animal) => animal.ICSCCResults, count: (animal) => animal.ICSCCStats?.length },
  HoofTrimming: { label: 'HoofTrimming', table: (animal) => animal.LameResults, forms: [forms.Lameness, forms.FarmDynamic] },
  MobilityScoring: {
    label: 'MobilityScoring',
    table: (animal) => animal.MobResults,
    count: (animal) => animal.MobilityScores?.length,
    forms: [forms.Mobility],
  },
  Fertility: {
    label: 'Fertility',
    table: (animal) => animal.ScanResults,
    count: (animal) => animal.FertilityStats?.FertilityEvents?.length ?? 0,
    forms: [forms.Fertility, forms.HeatService, forms.BeefFertility, forms.NewBeefFertility],
  },
  TransitionCowMonitoring: { label: 'TransitionCowMonitoring', table: (animal) => animal.TCMResults, forms: [forms.TCM] },
  ClinicalExaminations: {
    label: 'ClinicalExaminations',
    table: (animal) => animal.ClinicalExaminationResults,
    count: (animal) => animal.ClinicalExaminations?.length,
  },
  ExaminationTreatments: {
    label: 'ExaminationTreatments',
    table: (animal) => animal.TreatResults,
    count: (animal) => animal.Treatments?.length,
    forms: [forms.Treatments],
  },
  LabResults: { label: 'LabResults', table: (animal) => animal.LabResults, count: (animal) => animal.Labs?.length },
  Notes: { label: 'Notes', table: (animal) => animal.NoteResults, count: (animal) => animal.Notes?.length },
} satisfies Record<string, View>

export type ViewName = keyof typeof historyViews

const names = Object.keys(historyViews) as ViewName[]
const view = (name: ViewName): View => historyViews[name]

/** The views in the order of this device: a phone lists the dermatitis scores near the end. */
export const viewOrder = (): ViewName[] => (isPhone()
  ? [...names.filter((name) => !['DigitalDermatitisScoring', 'Notes'].includes(name)), 'DigitalDermatitisScoring', 'Notes']
  : names)

export const tableOf = (name: ViewName, animal: Client_Animal): HistoryTable | undefined => view(name).table?.(animal)

/** How much there is to see in a view; null for one without a table. */
export function countOf(name: ViewName, animal: Client_Animal): number | null {
  const { count, table } = view(name)
  return count ? (count(animal) ?? 0) : table ? (table(animal)?.rows.length ?? 0) : null
}

/** The view that fits the form in use: who scores mobility sees the mobility first. */
export const viewForForm = (formType: number): ViewName => names.find((name) => view(name).forms?.includes(formType)) ?? 'AnimalDetails'

/** Shows an animal's history over any screen; set by the page that does. */
export const historyDialog = { show: (_animal: Client_Animal, _client: Client | null, _name?: ViewName): void => {} }

/** Opens it at a view; without one, at that of the form in use. */
export const showAnimalHistory = (record: AnimalRecord, client: Client | null, name?: ViewName): void =>
  historyDialog.show(new Client_Animal(record), client, name)

/** Opens the history of an animal of the open client; does nothing for one that isn't known. */
export function viewAnimalHistory(id: string | null | undefined): void {
  const animal = id && id !== emptyGuid() ? _getAnimal(id) : null
  if (animal) showAnimalHistory(animal, getCurrentClient())
}
