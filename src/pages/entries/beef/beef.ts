/*
 * Registers two beef fertility forms that differ in model, fields and preparation but share label,
 * findings and the wording of their records. The shared parts sit in `common` and `recordsOf`;
 * each registration spreads the first and calls the second with its own type number. Models and
 * components arrive through dynamic imports in `load`, so registering a form does not pull them
 * in. Access decides between the two forms, and one report is defined, with the form that yields
 * to the newer one.
 */
import { isAccessible, isOn } from '@/core/session'
import { format, res } from '@/core/texts'
import { isEntered } from '@/core/values'
import '@/logic/entries/breeding/bulls'
import { eventWords, scanWords, scoreWords } from '@/logic/entries/breeding/words'
import { ownEntries, type AnimalEntryForm, type Records } from '@/logic/entries/forms'
import { defineReport } from '@/logic/reports/report'
import type { BeefForm } from '@/models/entries/beef/BeefForm'
import { beefFindings, countEvents, eventsIn, type Beef } from '@/models/entries/beef/beefFindings'
import type { BeefFertility } from '@/models/entries/beef/beefFertility'
import type { Scan } from '@/models/entries/findings'
import type { NewBeefFertility } from '@/models/entries/beef/newBeefFertility'
import { payloadOf } from '@/models/tasks/DataEntry'
import { isHeldByDocument } from '@/models/tasks/locks'
import { treatingOfProtocols, type Planned } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { registerAnimalForm } from '../animalForm'

/** The scan's result, else the weight. Without either, a tick. */
function inShort({ SCAN, HW }: Beef): string {
  // A scan at 45 days reads "+45"; with no days, or 0, it is a bare "+".
  if (SCAN?.Pregnant) return `+${SCAN.Days || ''}`
  // The strict comparison matters: a scan without a pregnancy result must fall through to the
  // weight and not read as negative.
  if (SCAN?.Pregnant === false) return 'PD−'
  return HW && isEntered(HW.Weight) ? `${HW.Weight} kg` : '✓'
}

/** Both forms record the same, each in its own way through the herd. */
const common = {
  title: 'BeefFertility',
  libraries: 'BeefFertility',
  isTimed: true,
  label: inShort,
  tells: { findings: beefFindings, treating: (entry) => treatingOfProtocols(entry, payloadOf<{ SCAN?: Planned }>(entry).SCAN ?? {}) },
} satisfies Partial<AnimalEntryForm<BeefForm>>

/**
 * `ownEntries` is spread first, so a key given here wins over one of the same name from there.
 */
const recordsOf = <Form extends BeefForm>(type: number): Records<Form> => ({
  ...ownEntries(type),
  isLocked: isHeldByDocument,
  fixed: ['SCAN'],
  // The parts with words of their own are taken out, so `eventsIn` gets just the rest. SCAN is
  // spread after that rest, so its values win where names collide. An empty BULL list has length 0
  // and adds no word.
  told: ({ BCS, SCAN, HW, TREATMENT, BULL, ...payload }) => [
    ...scanWords({ ...payload, ...SCAN } as unknown as Scan),
    ...scoreWords(BCS?.Score),
    ...(isEntered(HW?.Weight ?? '') ? [`${HW.Weight} kg`] : []),
    ...eventWords(eventsIn(payload)),
    ...[TREATMENT?.Reason, (BULL as unknown as readonly unknown[] | undefined)?.length ? res.BullManagement : ''].filter(Boolean),
  ],
  // As a function it reads the label when columns are asked for, not while the module loads.
  columns: () => [{
    key: 'NumberOfEvents',
    label: res.NumberOfEvents,
    kind: 'number',
    value: ({ payload }) => countEvents(payload),
    text: ({ payload }) => format(res.FORMATO0FORMATCEvents, countEvents(payload)),
  }],
})

export const newBeefFertility = registerAnimalForm<NewBeefFertility>({
  ...common,
  type: DataEntryFormTypes.NewBeefFertility,
  records: recordsOf(DataEntryFormTypes.NewBeefFertility),
  route: '#NewBeefFertility',
  isAvailable: () => isAccessible(solutions.NewBeefFertility),
  otherAnimal: 'asks',
  // The class of the same name as the type above exists at run time just inside this function. One
  // failed import rejects the whole load.
  async load() {
    const [{ NewBeefFertility }, { default: fields }, { default: facts }, { default: content }] = await Promise.all([
      import('@/models/entries/beef/newBeefFertility'),
      import('./NewBeefFertility.vue'),
      import('./BeefFacts.vue'),
      import('./BeefTasks.vue'),
    ])
    return { make: (payload) => new NewBeefFertility(payload), fields, facts, preparation: { content } }
  },
})

export const beefFertility = registerAnimalForm<BeefFertility>({
  ...common,
  type: DataEntryFormTypes.BeefFertility,
  records: recordsOf(DataEntryFormTypes.BeefFertility),
  route: '#BeefFertility',
  // Who has the newer form sees that one alone.
  isAvailable: () => isAccessible(solutions.BeefFertility) && !isAccessible(solutions.NewBeefFertility),
  async load() {
    const [{ BeefFertility }, { default: fields }, { default: facts }, { default: content }] = await Promise.all([
      import('@/models/entries/beef/beefFertility'),
      import('./BeefFertility.vue'),
      import('./BeefFacts.vue'),
      import('./MatingGroups.vue'),
    ])
    // Without management groups the form has no preparation step, though its component has been
    // fetched by then.
    const preparation = isOn(solutions.ManagementGroups) ? { title: 'MatingGroups', content } as const : undefined
    return { make: (payload) => new BeefFertility(payload), fields, facts, preparation }
  },
  report: defineReport<Beef>({
    type: reportType.BeefFertility,
    name: 'BeefFertility',
    route: '#BeefFertilityReport',
    orientation: 'p',
    title: (texts) => texts.BeefFertilityReport,
    load: () => import('@/logic/reports/beefFertility'),
  }),
})
