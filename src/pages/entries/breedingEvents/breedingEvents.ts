/*
 * Registers the breeding events form with its tile label, list column, report and findings. Each
 * entry's `Data` is flattened into single events that carry the animal's identity, and the report
 * reads those back from the whole task under `breedingEvents`. Entries that also hold a score
 * yield a condition score, with the dates and stage worked out from their events.
 */
import { long, type WallTime } from '@/core/dates'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import type { FertilityStats } from '@/data/contract/animals'
import '@/logic/entries/breeding/bulls'
import { findings } from '@/logic/entries/findings'
import { ownEntries } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import { _getAnimal } from '@/models/clients/animals'
import { getKeyForRes, stageByDay } from '@/models/clients/lactation'
import type { ConditionScore } from '@/models/entries/breeding/bodyCondition'
import type { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import { foundIn, latestFirst, type BreedingEvent } from '@/models/entries/findings'
import { breedingEventTypes } from '@/static/breeding'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { optionText, type Option } from '@/static/options'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

const typeText = ({ Type }: { Type: string }): string => optionText(breedingEventTypes, Type)

/** For an animal's tile. */
const shortTypes: readonly Option[] = [
  { value: 'Heat', keyValue: 'HeatInShort' },
  { value: 'Service', keyValue: 'ServiceInShort' },
  { value: 'Calving', keyValue: 'CalvingInShort' },
  { value: 'Dry Off', keyValue: 'DryOffInShort' },
]

/** The last one, and how many more there are. */
function inShort({ Data }: Readonly<HeatService_Form>): string {
  // With a Service as the latest of three events, `last` is that Service and `others` holds two,
  // giving its short name and "+2".
  const [last, ...others] = Data.toSorted(latestFirst)
  if (!last) return '–'
  // With a single event the count is 0, which the filter drops, so no "+0" appears.
  return [optionText(shortTypes, last.Type), others.length && `+${others.length}`].filter(Boolean).join(' ')
}

/** Older entries have one score of the cow beside her events. */
type Older = Readonly<HeatService_Form> & { readonly BCS?: string | null; readonly Comment?: string; readonly Stats?: Partial<FertilityStats> | null }

/**
 * Gives at most one finding, shaped like one from the body condition form so that both can be read
 * together.
 */
function olderScore(payload: Older): ConditionScore[] {
  const { BCS, Comment = '', Data, Stats, EventDate } = payload
  if (!BCS) return []
  // The newest event of that type in this entry, or an empty string when it has none.
  const lastOf = (type: string): WallTime => Data.filter(({ Type }) => Type === type).toSorted(latestFirst)[0]?.Date ?? ''
  // `||` is needed because `lastOf` answers with an empty string, which `??` would keep. The
  // entry's own events go before the stored statistics.
  const [CalvedDate, DryDate] = [lastOf('Calving') || (Stats?.Calved ?? ''), lastOf('Dry Off') || (Stats?.DryOff ?? '')]
  const animal = _getAnimal(payload.UID)
  // The stage is reckoned for the day of the entry, not for today. The animal may be missing from
  // the lookup, hence the optional access.
  const Stage = getKeyForRes(stageByDay(EventDate, CalvedDate, DryDate, animal?.BCSStats?.PredictedCalving, animal))
  return [{ ...foundIn(payload), Score: BCS, Comments: Comment, CalvedDate, DryDate, Stage }]
}

/** Forms with a field for each kind of event: there each kind counts, on all others the animal. */
const asksByKind: readonly number[] = [DataEntryFormTypes.TCM, DataEntryFormTypes.BCS, DataEntryFormTypes.Fertility]

export const breedingEventsForm = registerAnimalForm<HeatService_Form>({
  type: DataEntryFormTypes.HeatService,
  title: 'BreedingEvents',
  route: '#HeatService',
  isAvailable: () => isAccessible(solutions.HeatService),
  order: [10, 1],
  async load() {
    const [{ HeatService_Form }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/breeding/breedingEvents'),
      import('./BreedingEvents.vue'),
      import('./BreedingEventsFacts.vue'),
    ])
    return { make: (payload) => new HeatService_Form(payload), fields, facts }
  },
  label: inShort,
  records: {
    ...ownEntries(DataEntryFormTypes.HeatService),
    // Sorting works on a copy, so the payload keeps its order.
    columns: () => [{
      key: 'Data',
      label: res.Events,
      wide: true,
      value: ({ payload }) => payload.Data.toSorted(latestFirst).map((event) => `${typeText(event)}: ${long(event.Date) ?? ''}`).join(', '),
    }],
  },
  report: defineReport<BreedingEvent>({
    type: reportType.HeatService,
    name: 'BreedingEvents',
    logged: 'HeatService',
    route: '#HeatServiceReport',
    orientation: 'l',
    title: (texts) => texts.BreedingEventsReport,
    rows: (task) => findings(task, 'breedingEvents'),
    // The set removes repeats. A Calving and a Dry Off of animal a1 from a body condition entry
    // make the keys "a1 Calving" and "a1 Dry Off", so 2; the same two from this form both make
    // "a1", so 1. An animal found in both sorts of form counts under both.
    count: (task) =>
      new Set(findings(task, 'breedingEvents').map(({ entry, Type }) => (asksByKind.includes(entry.DataEntryType) ? `${entry.ID} ${Type}` : entry.ID))).size,
    load: () => import('@/logic/reports/breedingEvents'),
  }),
  tells: {
    findings: {
      conditionScores: olderScore,
      // The identity and date of the entry are spread last, so they replace equal names in the
      // event.
      breedingEvents: ({ UID, ID, ManagementID, EventDate, Data }) => Data.map((event) => ({ ...event, UID, ID, ManagementID, EventDate }) as BreedingEvent),
    },
  },
})
