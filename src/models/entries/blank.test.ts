/*
 * Takes each kind of record through the same cycle: move it to a day, add an animal, store it,
 * reopen it from the stored JSON, then change one thing. Until that change the record must count
 * as blank, and afterwards it must not. The table `tried` supplies the cases, each with a class, a
 * change and the own fields that are missing from the payload under their names. As the table is
 * typed as a Record over FormType, type checking fails for a form type without an entry. The cases
 * share the animal lookup, into which the test puts its cow before a record is made.
 */
import { expect, it } from 'vitest'
import { isRef, toRaw } from 'vue'
import type { AnimalRecord } from '@/data/contract/animals'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { DataEntryFormTypes as types, type FormType } from '@/static/forms'
import { blankAnimal } from '../../../practice/demo/herds'
import { animalKeys, type AnimalForm } from './AnimalForm'
import { BackFat } from './breeding/backFat'
import { BeefFertility } from './beef/beefFertility'
import { BCS_Form } from './breeding/bodyCondition'
import { HeatService_Form } from './breeding/breedingEvents'
import { CalfHealth } from './calves/calfHealth'
import { CalfWatch } from './calves/calfWatch'
import { Lameness_Form } from './feet/claws'
import { Dermatitis_Form } from './feet/dermatitis'
import { UdderFarm } from './farmUdder'
import { Treatments_Form } from './farmTreatments'
import { GeneralNotes_Form } from './generalNotes'
import { TreatmentMedicine } from './TreatmentMedicine'
import { HeightsAndWeight_Form } from './heightsWeights'
import { VetTech_Wrap } from './herdVisit/herdVisit'
import { NewBeefFertility } from './beef/newBeefFertility'
import { Fertility_Form } from './breeding/scanning'
import { TCM_Form } from './breeding/transition'
import { DiagnosisTreatment } from '../treatments/DiagnosisTreatment'
import { International_Mobility_Form, Mobility_Form } from './feet/mobility'
import { FarmDynamic } from './feet/trimmingSession'
import { Udder_CMT } from './udder/milkTest'
import { Udder_DryOff } from './udder/dryingOff'
import { Udder_Examination } from './udder/examination'
import { Udder_ICSCC } from './udder/cellCount'
import { Udder_Treatment } from './udder/treatment'

/**
 * Later than the calving on 2026-12-01 that the test gives its cow, so on this day she calved 90
 * days ago.
 */
const day = '2027-03-01T10:00:00.0000000'

/** The fields that only this record has, without worked-out values. */
function ownFields(record: AnimalForm): string[] {
  // `AnimalSelector` and `FormType` aren't among the `animalKeys` but don't belong to a single
  // form either, so they are left out by name.
  const ofAll: readonly string[] = [...animalKeys, 'AnimalSelector', 'FormType']
  // Vue's reactive proxy hands out the value inside a ref, so `isRef` on the record itself would
  // miss the worked-out fields. `toRaw` reaches the object behind the proxy, where they are still
  // refs. Private `#` fields don't appear in `Object.keys` at all.
  return Object.keys(record).filter((name) => !ofAll.includes(name) && !isRef((toRaw(record) as unknown as Record<string, unknown>)[name]))
}

/** `unstored`: own fields that the practice doesn't get by their names. A new field is stored, by the `keys` of its mapping, or joins them. */
const enter = <Form extends AnimalForm>(Kind: new(payload?: object) => Form, change: (record: Form) => unknown, unstored: readonly (keyof Form)[] = []) =>
  [Kind.name, Kind, change as (record: AnimalForm) => unknown, unstored as readonly string[]] as const

/**
 * Shared by three of the udder forms. The drying off and the treatment list `Row` and `choice`
 * instead, because the comparison in the test is exact and a name too many fails as well.
 */
const ofUdder = ['IsRecordLocked', 'Row'] as const
/** "Recheck" is stored as `RecheckRequired`. */
const ofScan = ['CountedDays', 'KeptStatus', 'Recheck', 'TrueCalving'] as const

/** Each form has its line. Null: its records are about no single animal. */
const tried: Readonly<Record<FormType, readonly ReturnType<typeof enter>[] | null>> = {
  [types.BackFat]: [enter(BackFat, (record) => (record.Result = '12'))],
  [types.BCS]: [enter(BCS_Form, (record) => record.addDryDate(day))],
  [types.HeatService]: [enter(HeatService_Form, (record) => record.setType('Heat'), ['CurrentData'])],
  [types.CalfHealth]: [enter(CalfHealth, (record) => (record.COLOSTRUM.Result = '24'))],
  [types.CalfWatch]: [enter(CalfWatch, (record) => (record.HW.Weight = '80'))],
  [types.Lameness]: [enter(Lameness_Form, (record) => record.addRecheckDate(day))],
  [types.Dermatitis]: [enter(Dermatitis_Form, (record) => record.LH.chooseStage('M1'))],
  [types.GeneralNotes]: [enter(GeneralNotes_Form, (record) => (record.Notes = 'Lame'))],
  [types.Treatments]: [enter(Treatments_Form, (record) => record.ChosenProducts.push(new TreatmentMedicine()))],
  [types.HeightsWeights]: [enter(HeightsAndWeight_Form, (record) => record.setBorn('2025-01-01T00:00:00'))],
  [types.VetTech]: [enter(VetTech_Wrap, (record) => record.Mobility.push({ isBlank: () => false } as never))],
  [types.BeefFertility]: [enter(BeefFertility, (record) => (record.BCS.Score = '3.00'))],
  [types.NewBeefFertility]: [enter(NewBeefFertility, (record) => (record.HW.Weight = '300'))],
  [types.Fertility]: [
    enter(Fertility_Form, (record) => record.setSampleType('Milk'), ofScan),
    enter(Fertility_Form, (record) => (record.Recheck = false), ofScan),
  ],
  [types.TCM]: [enter(TCM_Form, (record) => record.toggle('Twins'), ['Told'])],
  [types.DiagnosisTreatments]: [enter(DiagnosisTreatment, (record) => record.addService('Dehorning'), ['BeforeCascade', 'BulkUnknowns', 'PreviousTreatment'])],
  [types.FarmDynamic]: [enter(FarmDynamic, (record) => record.BR.setTrim('Routine'))],
  [types.Udder]: [
    enter(Udder_CMT, (record) => (record.FL = 2), ofUdder),
    enter(Udder_DryOff, (record) => record.changeDate(day), ['Row', 'choice']),
    enter(Udder_Examination, (record) => (record.Notes = 'Hard'), ofUdder),
    enter(Udder_ICSCC, (record) => (record.Result = 250), ofUdder),
    enter(Udder_ICSCC, (record) => (record.Result = 0), ofUdder),
    enter(Udder_Treatment, (record) => record.choice.Line.chooseProduct({ value: 'Penicillin', data: 'P' }), ['Row', 'choice']),
  ],
  [types.UdderFarm]: [enter(UdderFarm, (record) => (record.CMT.FL = 2))],
  [types.Mobility]: [enter(Mobility_Form, (record) => (record.Score = '2'), ['SelectorManagementGroupId'])],
  [types.InternationalMobility]: [enter(International_Mobility_Form, (record) => (record.Score = '2'))],
  ...{ [types.ExDxTxPx]: null, [types.LabCase]: null, [types.StandingIndex]: null, [types.SyndromicSurveillance]: null, [types.TreatmentTracker]: null },
}

/**
 * A null entry becomes an empty list and so adds no case, while a form with several lines adds one
 * case for each: `Udder` gives six. Cases of the same class, such as the two for `Fertility_Form`,
 * also share their title, since `%s` takes the class name.
 */
const lines = Object.values(tried).flatMap((ofForm) => ofForm ?? [])

// Data that comes with the animal or the day must not be mistaken for something that the user
// entered, neither on a new record nor on a reopened one.
it.each(lines)('%s: an animal alone is nothing that was entered, stored and opened again too', (_name, Kind, change, unstored) => {
  // The cow comes with a past of her own, so a form that takes over her dates or her recheck must
  // still count as blank. It also gives meaning to the line that sets `Recheck` to false, which
  // departs from what the practice has.
  const stats = { RecheckRequired: true, ServiceDates: [], Calved: '2026-12-01T00:00:00' }
  // `structuredClone` keeps the shared `blankAnimal` unchanged, whatever a form does to the animal
  // in its case.
  updateLookup([
    {
      ...structuredClone(blankAnimal),
      ID: 'C0',
      AnimalID: 'UK 1',
      ManagementID: '1',
      DOB: '2024-01-01T00:00:00',
      FertilityStats: stats,
    } as unknown as AnimalRecord,
  ])
  const record = new Kind()
  // The day comes before the animal, so that whatever a form works out on taking her is worked out
  // for this day.
  record.moveTo(day)
  record.addAnimal(_getAnimal('C0'))
  // Going through JSON text gives the constructor plain data, as from storage: no refs, no class
  // instances, and no fields that were undefined.
  const reopened = new Kind(JSON.parse(record.toPayload()) as object)
  // Compared as a pair, so that a failure shows whether the new or the reopened record was taken
  // as filled.
  expect([record.isBlank(), reopened.isBlank()]).toEqual([true, true])
  const stored = JSON.parse(record.toPayload()) as object
  // Equality works both ways: a new field that isn't stored fails here, and so does a listed one
  // that is stored after all. Sorting makes the order of declaration irrelevant. A field holding
  // null is still found in the payload, but one holding undefined is not.
  expect(ownFields(record).filter((name) => !(name in stored)).sort()).toEqual([...unstored].sort())
  // The change is made to the reopened record, so this also shows that a restored record still
  // notices an entry.
  change(reopened)
  expect(reopened.isBlank()).toBe(false)
})
