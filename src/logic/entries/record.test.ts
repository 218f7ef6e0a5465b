import { beforeAll, expect, it } from 'vitest'
import { Draft } from '@/core/model'
import { _setRes, res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { updateLookup } from '@/models/clients/animals'
import { blankFertility } from '@/models/clients/animalStats'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { Fertility_Form } from '@/models/entries/breeding/scanning'
import { TCM_Form } from '@/models/entries/breeding/transition'
import { TreatmentMedicine } from '@/models/entries/TreatmentMedicine'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { blankAnimal } from '../../../practice/demo/herds'
import { useRecord } from './record'

const EventDate = '2026-12-01T10:30:00.0000000'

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
  begun.animal.value = { UID: 'C', ID: 'UK 1 700000' }
  const stored = begun.record.value.toPayload()
  const opened = useRecord<BeefFertility | Fertility_Form>(() => new Form(JSON.parse(stored) as object))
  learn('2026-11-01T00:00:00')
  expect(begun.record.value.toPayload()).not.toBe(stored)
  expect([begun.hasContent(), opened.isChanged()]).toEqual([false, false])
  opened.record.value.EventDate = '2026-12-02T10:30:00.0000000'
  expect(opened.isChanged()).toBe(true)
})

it('takes a weight that could be two numbers for something typed, so that it stays with its cow', () => {
  const { record, hasContent, isChanged, isValid } = useRecord(() => new DiagnosisTreatment({ ID: 'UK 1' }))
  expect(hasContent()).toBe(false)
  record.value.Weight = NaN
  expect([hasContent(), isChanged(), isValid()]).toEqual([true, true, false])
  const draft = new Draft<{ Weight: number | null }>({ Weight: null })
  draft.pending.Weight = NaN
  expect(draft.isChanged()).toBe(true)
})

it('refuses what is no number', () => {
  const scan = new Fertility_Form({ TreatmentProtocolIDs: ['P'] })
  scan.setDelay(NaN)
  const calved = new TCM_Form()
  calved.setLactation(NaN)
  expect([scan.problems().Delay, calved.problems().Lactation, new TreatmentMedicine({ OriginalDosage: NaN }).problems().OriginalDosage])
    .toEqual(Array(3).fill(res.EnterANumber))
})
