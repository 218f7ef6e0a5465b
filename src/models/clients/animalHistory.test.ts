/*
 * Checks the stored form of an animal and the history tables, milk curve and yield axis derived
 * from its record. Fixtures hold only the fields that matter to a case and are dated back from
 * today, because the builders count days up to the present. English texts are loaded before the
 * tests, since expected rows contain translated words such as "Back Left".
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { layout, layoutFor } from '@/core/screen'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { blankAnimal } from '../../../practice/demo/herds'
import { milkCurve, transitionTable, trimmingTable, yieldTop } from './animalHistory'
import { Client_Animal } from './Client_Animal'

beforeAll(async () => {
  // Fills the shared object in place: an imported binding can't be reassigned, and the other
  // modules read this same object.
  Object.assign(layout, layoutFor(1280, 800))
  await _setRes('en')
})

/**
 * Starting from midnight keeps the day counts whole, whatever the hour at which the tests run.
 */
const ago = (days: number): string => localText(dayjs().startOf('day').subtract(days, 'day'))
const dmy = (days: number): string => dayjs().subtract(days, 'day').format('DD/MM/YYYY')

describe('the stored and sent animal', () => {
  // The order matters: the names are compared as a list, so a field that moves fails the test just
  // like one that is missing.
  const keys = [
    'HoldingID',
    'ID',
    'ManagementID',
    'AnimalID',
    'Status',
    'Sex',
    'BreedCode',
    'BreedGroup',
    'ManagementGroup',
    'DOB',
    'DateIn',
    'ReasonDisposal',
    'Colour',
    'Groups',
    'Johnes',
    'ScoringTab',
    'WelfareTab',
    'BCSStats',
    'HeightWeights',
    'Cleanliness',
    'HairLossAndLesion',
    'RumenFill',
    'Manure',
    'DDS',
    'ICSCCStats',
    'LamenessScores',
    'MobilityScores',
    'FertilityStats',
    'TCMStats',
    'ClinicalExaminations',
    'Treatments',
    'ExDxTxPx',
    'Labs',
    'Notes',
    'StatusText',
    'ScoringCount',
    'ScoringResults',
    'WelfareCount',
    'WelfareResults',
    'DDSResults',
    'HWResults',
    'ICSCCResults',
    'LameResults',
    'MobResults',
    'ScanResults',
    'TCMResults',
    'ClinicalExaminationResults',
    'NoteResults',
    'TreatResults',
    'JohnesText',
    'LabResults',
    'Name',
  ]
  // RFID and FinalLactation aren't among the keys above and have to follow them; DateModified is
  // sent too, but must not be stored.
  const sent = {
    ...structuredClone(blankAnimal),
    ID: 'a',
    AnimalID: 'UK 1',
    RFID: '826',
    FinalLactation: true,
    DateModified: ago(1),
    TCMStats: { Preventions: [], Diagnoses: [], KetoTable: [], Lactation: 2, Calved: null, DryOff: null },
    MobilityScores: [{ ScoreDate: ago(2), Score: '1', Feet: '', FeetList: [], Source: 'Farm' }],
  }

  it('has its keys in their order, then what the practice sent besides, and reads back as the same', () => {
    const json = new Client_Animal(sent)._JSONify()
    const stored = JSON.parse(json)
    expect(Object.keys(stored)).toEqual([...keys, 'TrackedTreatments', 'RFID', 'FinalLactation'])
    // Cells are stored as texts, the two days since the score included, and the order names its
    // column by position: 0 is the date.
    expect(stored.MobResults).toEqual({
      data: [[dmy(2), '2', '1', '', 'Farm']],
      searching: true,
      scrollY: 385,
      scrollX: false,
      paging: false,
      order: [[0, 'desc']],
      columnDefs: ['Date', 'Days', 'Score', 'Limbs', 'Source'].map((title, targets) => ({
        targets,
        title,
        visible: true,
        ...(targets === 0 && { type: 'date-uk' }),
      })),
    })
    // Comparing the texts, not the objects, also catches a changed key order or a results table
    // that is built differently the second time.
    expect(new Client_Animal(stored)._JSONify()).toBe(json)
  })

  it('shows an edit to nobody before it is saved', () => {
    const animal = new Client_Animal({ ...sent, DOB: ago(400) })
    animal.pending.ManagementID = '12'
    // Null empties the pending date of birth, while the name still comes from the saved animal,
    // which has no management ID.
    animal.addDOB(null)
    expect([animal.Name, animal.pending.DOB, animal.isChanged()]).toEqual(['UK 1', '', true])
    animal.Cancel()
    expect([animal.pending.ManagementID, animal.pending.DOB, animal.isChanged()]).toEqual(['', ago(400), false])
  })
})

describe('hoof trimming', () => {
  const trimmed = (ScoreDate: string, Limb: string) =>
    ({
      ScoreDate,
      CowComment: 'Calm',
      Source: 'Practice',
      LamenessScoreLimbs: [{
        Limb,
        Recheck: null,
        LamenessAreas: [{ Name: 'Sole', Diagnoses: [{ Name: 'Ulcer', Score: '2' }], Treatments: ['Trim', 'Block'] }],
      }],
    }) as AnimalRecord['LamenessScores'][number]
  const scored = (ScoreDate: string, Score: string, ...FeetList: string[]) =>
    ({ ScoreDate, Score, Feet: FeetList.join(), FeetList, Source: 'Farm' }) as AnimalRecord['MobilityScores'][number]

  it('joins the mobility of the same day and limb; what is left has rows of its own', () => {
    // Five days ago the back left limb takes the 3 scored for it, so the 1 without a limb is left
    // over. Nine days ago only a score without a limb exists, and the trimmed limb takes that.
    const table = trimmingTable(
      [trimmed(ago(5), 'BL'), trimmed(ago(9), 'BR')],
      [scored(ago(5), '1'), scored(ago(5), '3', 'BL'), scored(ago(9), '2'), scored(ago(1), '0')],
    )!
    expect(table.rows.map(({ Date, Limb, Mobility, Diagnosis, Treatment }) => [Date, Limb, Mobility, Diagnosis, Treatment])).toEqual([
      [ago(1), '', '0', '', ''],
      [ago(5), 'Back Left', '3', 'Ulcer (2)', 'Trim,Block'],
      [ago(5), '', '1', '', ''],
      [ago(9), 'Back Right', '2', 'Ulcer (2)', 'Trim,Block'],
    ])
    expect(table.rows[1]!.HoofTrimming).toBe(`${dmy(5)} (5 days): Calm`)
  })

  it('of some feet alone, whichever way they were named', () => {
    // LH and BL both mean the back left limb. The score of FL and BL stays because one of its feet
    // is asked for; the one without feet goes, as does the trimming of BR.
    const told = trimmingTable(
      [trimmed(ago(5), 'LH'), trimmed(ago(7), 'BL'), trimmed(ago(9), 'BR')],
      [scored(ago(5), '3', 'BL'), scored(ago(6), '1', 'FL', 'BL'), scored(ago(8), '0')],
      ['BL'],
    )!
    expect(told.rows.map(({ Date, Limb, Mobility }) => [Date, Limb, Mobility])).toEqual([
      [ago(5), 'Back Left', '3'],
      [ago(6), 'FL,BL', '1'],
      [ago(7), 'Back Left', undefined],
    ])
  })
})

it('a second ketosis test of a day stands alone', () => {
  const entry = { Date: ago(3), DIM: null, Source: 'Farm' }
  const test = (Result: number) => ({ ...entry, DIM: 7, Source: 'Practice', SampleType: 'Milk', Result, Threshold: 1.2 })
  // Only the tests know the days in milk, so the first row takes its 7 from there, past the nulls
  // of the other entries.
  const table = transitionTable({
    Preventions: [{ ...entry, Name: 'Bolus' }],
    Diagnoses: [{ ...entry, Name: 'Ketosis' }, { ...entry, Name: 'Milk fever' }],
    KetoTable: [test(1), test(2)],
    Lactation: 3,
    Calved: null,
    DryOff: null,
  })!
  expect(table.rows).toEqual([
    {
      Diagnoses: 'Ketosis, Milk fever',
      Prevention: 'Bolus',
      Date: ago(3),
      Days: 3,
      DIM: 7,
      SampleType: 'Milk',
      Result: 1,
      Threshold: 1.2,
      Source: 'Farm,Practice',
    },
    { Diagnoses: '', Prevention: '', Date: ago(3), Days: 3, DIM: 7, SampleType: 'Milk', Result: 2, Threshold: 1.2, Source: 'Practice' },
  ])
})

it('the milk curve holds one lactation', () => {
  // Each yield equals its age in days, so y shows which recordings are left. Calving was 400 days
  // ago: 500 gives day -100, and 39 gives day 361, both outside the curve.
  const recordings = [500, 400, 399, 40, 39, 10].map((days) => ({ DateAdded: ago(days), Yield: days }) as AnimalRecord['ICSCCStats'][number])
  expect(milkCurve({ ICSCCStats: recordings, FertilityStats: { Calved: ago(400) } as AnimalRecord['FertilityStats'] })).toEqual([
    { x: 0, y: 400 },
    { x: 1, y: 399 },
    { x: 360, y: 40 },
  ])
  // A yield that is itself a multiple of five still gets room above it: 20 gives 25.
  expect([[], [19], [19.5], [20], [25]].map(yieldTop)).toEqual([20, 20, 25, 25, 30])
})
