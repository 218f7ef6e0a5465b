/*
 * Checks when a form counts as filled. What the herd data brings along and what was entered and
 * taken back must not count, whereas a typed value that is no number must. The tests put a cow
 * into the lookup where a form draws on her, open a record with `useRecord`, change it, and then
 * compare `hasContent`, `isBlank` and `isChanged`. For the calf form, an `OpenKind` holds the
 * pending edit and is set as `part`, so that edits not yet joined are covered too.
 */
import { beforeAll, expect, it } from 'vitest'
import { Draft } from '@/core/model'
import { _setRes, res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { updateLookup } from '@/models/clients/animals'
import { blankFertility } from '@/models/clients/animalStats'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import { Fertility_Form } from '@/models/entries/breeding/scanning'
import { TCM_Form } from '@/models/entries/breeding/transition'
import type { CH_ZST } from '@/models/entries/calves/bloodTests'
import type { CH_DEATHS, CH_TREATMENT } from '@/models/entries/calves/calfEvents'
import { CalfHealth } from '@/models/entries/calves/calfHealth'
import type { CH_HW } from '@/models/entries/calves/calfWeighings'
import type { Part } from '@/models/entries/parts'
import { Udder_Examination } from '@/models/entries/udder/examination'
import { Udder_Treatment } from '@/models/entries/udder/treatment'
import { TreatmentMedicine } from '@/models/entries/TreatmentMedicine'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../practice/demo/herds'
import { OpenKind, type Kind } from './hub'
import { useRecord } from './record'

const EventDate = '2026-12-01T10:30:00.0000000'

/**
 * A second call replaces what the lookup knows of the same cow, as the ID stays 'C'. The spread
 * copies only the top level of `blankAnimal`; the clone keeps its nested objects from being shared
 * between tests.
 */
function learn(Calved: string): void {
  updateLookup([structuredClone<AnimalRecord>({ ...blankAnimal, ID: 'C', AnimalID: 'UK 1 700000', FertilityStats: { ...blankFertility, Calved } })])
}

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

it.each([BeefFertility, Fertility_Form])('what the practice tells of an animal while her form is open is nothing that somebody entered', (Form) => {
  learn('2025-10-01T00:00:00')
  const begun = useRecord<BeefFertility | Fertility_Form>(() => new Form({ EventDate }))
  // `UID` is the ID in the lookup, and `ID` is the number she wears, which the lookup calls
  // `AnimalID`.
  begun.animal.value = { UID: 'C', ID: 'UK 1 700000' }
  const stored = begun.record.value.toPayload()
  const opened = useRecord<BeefFertility | Fertility_Form>(() => new Form(JSON.parse(stored) as object))
  // The calving moves from October 2025 to November 2026 while both forms are open, one of them
  // new and one read from a stored payload.
  learn('2026-11-01T00:00:00')
  // Proves that the new calving did reach the form. Without this, the next check would also pass
  // for a form that ignores the herd data.
  expect(begun.record.value.toPayload()).not.toBe(stored)
  expect([begun.hasContent(), opened.isChanged()]).toEqual([false, false])
  // The counterpart: one day later, set by hand, is a change.
  opened.record.value.EventDate = '2026-12-02T10:30:00.0000000'
  expect(opened.isChanged()).toBe(true)
})

it('takes a weight that could be two numbers for something typed, so that it stays with its cow', () => {
  const { record, hasContent, isChanged, isValid } = useRecord(() => new DiagnosisTreatment({ ID: 'UK 1' }))
  expect(hasContent()).toBe(false)
  // NaN stands for text that was typed but can't be read as one number, so it counts as content
  // and is invalid at the same time.
  record.value.Weight = NaN
  expect([hasContent(), isChanged(), isValid()]).toEqual([true, true, false])
  const draft = new Draft<{ Weight: number | null }>({ Weight: null })
  // JSON writes NaN as null, so comparing JSON texts alone would find no difference from the empty
  // weight.
  draft.pending.Weight = NaN
  expect(draft.isChanged()).toBe(true)
})

/**
 * The cast lets rows with different forms share one table, and `as const` keeps each row a tuple.
 */
const enter = <Form extends AnimalForm>(what: string, Kind: new(payload?: object) => Form, change: (record: Form) => void) =>
  [what, Kind, change as (record: AnimalForm) => void] as const

it.each([
  enter('a recheck', Fertility_Form, (one) => [true, false].forEach((on) => (one.Recheck = on))),
  enter('an event', HeatService_Form, (one) => ['Heat' as const, null].forEach((type) => one.setType(type))),
  enter('a reading with its sample', TCM_Form, (one) => {
    one.setSampleType('Blood')
    Object.assign(one, { Threshold: '1.2', BHBA: '1.4' })
    // Threshold and reading were assigned directly, so taking back the sample type has to clear
    // them as well.
    one.setSampleType(null)
  }),
  enter('a lactation number', TCM_Form, (one) => [4, 3].forEach((number) => one.setLactation(number))),
  enter('a lactation number, emptied', TCM_Form, (one) => [4, null].forEach((number) => one.setLactation(number))),
  enter('a sample with its number', Udder_Examination, (one) => {
    one.setSample(true)
    one.SampleID = '7'
    // The number '7' has to go with its sample, or the form would still have content.
    one.setSample(false)
  }),
  enter('a product, for protocols', Udder_Treatment, (one) => {
    one.choice.Line.chooseProduct({ value: 'Penicillin', data: 'P' })
    // Switching to protocols has to drop the chosen product, and the switch itself must not count
    // as an entry.
    one.choice.setProtocol(true)
  }),
])('%s that was taken back is nothing that was entered', (_what, Kind, change) => {
  // Lactation 3 is what the herd data says. Entering 4 and then 3 is therefore back where the form
  // began, and emptying the field leaves nothing entered either.
  updateLookup([structuredClone<AnimalRecord>({ ...blankAnimal, ID: 'C', AnimalID: 'UK 1', TCMStats: { Lactation: 3 } as AnimalRecord['TCMStats'] })])
  const { record, animal, hasContent, isBlank } = useRecord(() => new Kind({ EventDate }))
  animal.value = { UID: 'C', ID: 'UK 1' }
  change(record.value)
  // The last check reads the payload back into a new form, so that no leftover hides in what would
  // be stored.
  expect([hasContent(), isBlank(), new Kind(JSON.parse(record.value.toPayload()) as object).isBlank()]).toEqual([false, true, true])
})

/**
 * A parameter of type `never` accepts a function for whichever part the row is about. `isEntered`
 * is the expected answer, false unless a row says otherwise.
 */
const edit = (what: string, key: 'HW' | 'ZST' | 'DEATHS' | 'TREATMENT', change: (part: never) => void, isEntered = false) =>
  [what, key, change as (part: Part) => void, isEntered] as const

// A day of birth counts by itself, while the day of a test needs a result beside it.
it.each([
  edit('a birth weight that was emptied', 'HW', (part: CH_HW) => ['40', ''].forEach((weight) => (part.BirthWeight = weight))),
  edit('another weighing, left blank', 'HW', (part: CH_HW) => part.addWeighing()),
  edit('a day of birth that nobody knew', 'HW', (part: CH_HW) => (part.DOB = '2026-10-01T00:00:00.0000000'), true),
  edit('the day of a test without a result', 'ZST', (part: CH_ZST) => (part.TestDate = '2026-11-30T00:00:00.0000000')),
  edit('of what a calf has died that lives', 'DEATHS', (part: CH_DEATHS) => {
    part.setMethod('Dead')
    part.Reason = 'Scour'
    // Clearing the method has to take the reason along, since a living calf has none.
    part.setMethod(null)
  }),
  edit(
    'the day that came with a diagnosis',
    'TREATMENT',
    (part: CH_TREATMENT) => [{ ID: '1', Name: 'Scour' }, undefined].forEach((one) => part.setDiagnosis(one)),
  ),
  edit('a day that somebody has chosen', 'TREATMENT', (part: CH_TREATMENT) => {
    // Chosen before the diagnosis, the day belongs to the user and stays when the diagnosis goes.
    // In the row above, it only came with the diagnosis and goes with it.
    part.chooseDay(EventDate)
    part.setDiagnosis({ ID: '1', Name: 'Scour' })
    part.setDiagnosis(undefined)
  }, true),
])('%s counts only where something is left of it', (_what, key, change, isEntered) => {
  updateLookup([structuredClone<AnimalRecord>({ ...blankAnimal, ID: 'C', AnimalID: 'UK 1' })])
  const { record, part, animal, hasContent } = useRecord(() => new CalfHealth({ EventDate }))
  animal.value = { UID: 'C', ID: 'UK 1' }
  const open = new OpenKind({ key, title: 'Weight', fields: {} } as unknown as Kind, record.value, false)
  part.value = open
  change(open.pending)
  // Nothing has been joined yet: `hasContent` has to see the pending edit through `part` and agree
  // with the open part itself.
  expect([open.isChanged(), hasContent()]).toEqual([isEntered, isEntered])
})

// Unlike in the table above, the diagnosis was stored before, so taking it out is a change
// although nothing remains.
it('leaves nothing of a stored diagnosis that is taken out, its day included', () => {
  const { record, part, isBlank } = useRecord(() =>
    new CalfHealth({ EventDate, TREATMENT: { Date: '2026-12-01T00:00:00.0000000', Diagnosis: { ID: '1', Name: 'Scour' } } as CH_TREATMENT })
  )
  const open = new OpenKind({ key: 'TREATMENT', title: 'Treatment', fields: {} } as unknown as Kind, record.value, false)
  part.value = open
  ;(open.pending as CH_TREATMENT).setDiagnosis(undefined)
  // The order matters: `join` has to bring the removal into the record before `isBlank` looks at
  // it.
  expect([open.isChanged(), open.join(), isBlank()]).toEqual([true, true, true])
})

// NaN comes in through setters in two forms and through the payload in the third, and all three
// report the same text.
it('refuses what is no number', () => {
  const scan = new Fertility_Form({ TreatmentProtocolIDs: ['P'] })
  scan.setDelay(NaN)
  const calved = new TCM_Form()
  calved.setLactation(NaN)
  expect([scan.problems().Delay, calved.problems().Lactation, new TreatmentMedicine({ OriginalDosage: NaN }).problems().OriginalDosage])
    .toEqual(Array(3).fill(res.EnterANumber))
})
