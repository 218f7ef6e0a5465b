/*
 * Runs stored records through the forms and compares what they change on a blank cow. Many tests
 * go through withEntry, which gives the whole animal; others call a form's function directly to
 * see just the fields it returns. Syndromic cases and the case book are first split into entries
 * for single animals, and withPlans is asked what is still due. Dates are fixed in the records, so
 * that the expected days can be counted by hand.
 */
import { expect, test } from 'vitest'
import { addFlatAnimalStats } from '@/models/clients/animalStats'
import { DataEntryFormTypes as types } from '@/static/forms'
import type { TaskRecord } from '@/data/contract/tasks'
import { blankAnimal } from '../demo/herds'
import { examinedInBook, givenToCases } from './cases'
import { forms } from './forms'
import { withEntry, withPlans, type Words } from './histories'

/**
 * The brackets show which texts went through the translation: '(Sole Ulcer)' did, while
 * 'Penicillin' is expected just as it was typed.
 */
const words: Words = { say: (english) => `(${english})`, source: 'Practice' }
const EventDate = '2027-01-05T00:00:00.0000000'
/**
 * A foot on which nothing was found. It must not turn up among the limbs of the score.
 */
const blank = { LimbComment: '', Diagnoses: [], Treatments: [], DDS: null }
/**
 * The form is chosen by kind, which can also be the name of a list such as 'Udder.DryOffs'.
 * DataEntryType stays 0 whichever form is tested.
 */
const entryWith = (kind: string | number, record: object) => ({
  kind,
  DataEntryType: 0,
  ID: 'E',
  UID: 'C',
  Name: 'UK 1',
  Known: true,
  DateTimeStamp: EventDate,
  Payload: JSON.stringify(record),
})
/** What a stored record changes on its cow. */
const taughtBy = (kind: string | number, record: object) => withEntry(blankAnimal, entryWith(kind, record), words)
/**
 * The same for the dermatitis form: a foot without a score gives no line.
 */
const unscored = { Score: '', Details: [], ActualSize: 0, Comments: '' }

// In the first case a recheck of 2 comes out as 19 January, two weeks after the record's 5
// January. In the second, LH is kept as 'BLHoof' and the size 2 as '2 cm', and the mobility score
// typed on the same form is stored beside it.
test.each([
  {
    form: types.FarmDynamic,
    payload: {
      EventDate,
      CowComment: 'Slow',
      RecheckDate: 2,
      FL: blank,
      FR: blank,
      BL: {
        ...blank,
        Diagnoses: [{ ID: 'U', Name: 'Sole Ulcer', Score: 3 }],
        Treatments: [{ ID: '14D1D322-C60A-414C-BA41-B0F237C2619E', Name: 'Lame Trim' }, { ID: 'B', Name: 'Block' }],
      },
      BR: blank,
    },
    teaches: {
      LamenessScores: [{
        ScoreDate: EventDate,
        Initials: '',
        CowComment: 'Slow',
        Source: 'Practice',
        LamenessScoreLimbs: [{
          Limb: 'BL',
          Recheck: '2027-01-19T00:00:00.0000000',
          LamenessAreas: [{ Name: '', Diagnoses: [{ Name: '(Sole Ulcer)', Score: '3' }], Treatments: ['(Lame Trim)', '(Block)'] }],
        }],
      }],
    },
  },
  {
    form: types.Dermatitis,
    payload: {
      EventDate,
      MobilityScore: '2',
      LF: unscored,
      RF: unscored,
      LH: { Score: 'M3', Details: [{ Name: 'Flat' }], ActualSize: 2, Comments: 'dry' },
      RH: unscored,
    },
    teaches: {
      DDS: [{ Date: EventDate, Foot: 'BLHoof', Score: 'M3', Details: '(Flat)', ActualSize: '2 cm', Comments: 'dry' }],
      MobilityScores: [{ ScoreDate: EventDate, Score: '2', Feet: '', FeetList: [], Source: 'Practice' }],
    },
  },
])('form $form teaches the practice about a cow’s feet', ({ form, payload, teaches }) => {
  // toEqual also fails on fields that aren't expected, so a form that changed anything else on the
  // cow would show here.
  expect(forms[form]!(blankAnimal as never, payload as never, words)).toEqual(teaches)
})

test('a herd visit teaches the practice all that was recorded on a cow at once', () => {
  // Each list feeds another part of the expected cow. Two things must stay out: the vitamin, which
  // wasn't treated, and the front leg, which was on offer but not chosen.
  const record = {
    ID: 'W',
    Animal: { UID: 'C', ID: 'UK 1', ManagementID: '7' },
    EventDate,
    VetTechBCS: [{ Score: '2.5', Comment: '' }],
    Mobility: [{ Score: '2', vtLH: true }],
    EnterManagement: [{ ManagementID: '712' }],
    KetoBlood: [{ Threshold: '1.2', BHBA: '1.3' }],
    HeatService: [{ ServiceDate: '2026-12-20T00:00:00.0000000', HeatDate: '' }],
    HeightWeight: [{ Height: '', Weight: '480' }],
    VTDiagnosis: [{ vtDiagnosis: 'Scour', Comments: 'mild' }],
    Cleanliness: [{ Score: '3', AreaIDs: ['a'], AreaOptions: [{ dataKey: 'a', res: 'Hleg' }, { dataKey: 'b', res: 'Fleg' }] }],
    Treatments: [
      { Description: 'Penicillin', ProductId: 'P', IsProduct: true, IsTreated: true, Quantity: 20 },
      { Description: 'Vitamin', ProductId: 'V', IsProduct: true, IsTreated: false },
    ],
  }
  // toMatchObject passes over fields that aren't named, but an array must have the same length. A
  // second treatment for the vitamin would therefore fail.
  expect(taughtBy('VetTech.AllVetTechs', record)).toMatchObject({
    ManagementID: '712',
    BCSStats: { Scores: [{ Date: EventDate, Score: 2.5 }] },
    MobilityScores: [{ Score: '2', FeetList: ['BL'] }],
    TCMStats: { KetoTable: [{ SampleType: '(Blood)', Result: 1.3, Threshold: 1.2 }] },
    FertilityStats: { Services: 1 },
    HeightWeights: [{ Weight: 480 }],
    ClinicalExaminations: [{ DiagnosesList: ['Scour'], Notes: 'mild' }],
    Cleanliness: [{ Score: '3', Areas: '(Hind leg)' }],
    Treatments: [{ Treatment: 'Penicillin', Volume: '20' }],
  })
})

test('cell counts and dryings off of finished visits reach the cow, one that is planned doesn’t yet', () => {
  // The cow has one earlier count, in lactation 3, and the new count is expected to carry the same
  // number.
  const cow = { ...blankAnimal, ICSCCStats: [{ LactationNo: 3 }] } as never
  expect(forms['Udder.ICSCCs']!(cow, { EventDate, Result: '250' } as never, words).ICSCCStats!.at(-1)).toMatchObject({
    DateAdded: EventDate,
    Result: 250,
    LactationNo: 3,
    Yield: null,
  })
  // The optional chaining lets a drying off that changes nothing come out as undefined.
  const driedOff = (Date: string) => forms['Udder.DryOffs']!(cow, { EventDate, Date, BCS: '3.0', Comments: '' } as never, words).FertilityStats?.DryOff
  // The year 2999 lies ahead whenever the test runs, so that drying off stays a plan.
  expect(['2026-12-01', '2999-01-01'].map(driedOff)).toEqual(['2026-12-01', undefined])
})

// A value that is a number becomes the Result. '< 5' is none, so it is kept as text and the Result
// stays null. 'No Growth' was found in two sectors but is told once. The last sample has neither
// text nor value and counts as not yet read.
test.each([
  { found: { Text: 'Positive', Value: '1.25' }, told: { CultureResult: '', Result: 1.25, ResultText: 'Positive' } },
  { found: { Text: '', Value: '< 5' }, told: { CultureResult: '', Result: null, ResultText: '< 5' } },
  {
    found: { Sector1: ['E. coli'], Sector2: ['No Growth'], Sector3: ['No Growth'] },
    told: { CultureResult: 'E. coli, No Growth', Result: null, ResultText: '' },
  },
  { found: { Text: '', Value: '' }, told: null },
])('a sample tells of its animal once something was found: $found', ({ found, told }) => {
  const taught = forms['LabTest.Results']!(blankAnimal as never, { EventDate, SampleID: '41', Test: { ID: 'T', Name: 'Culture' }, Data: found } as never, words)
  // An unread sample must give an empty object, not an empty list of Labs, which would wipe the
  // earlier ones when merged.
  expect(taught).toEqual(told ? { Labs: [expect.objectContaining({ DateSubmitted: EventDate, SampleID: '41', TestName: 'Culture', ...told })] } : {})
})

test('what an animal was given by a result counts from its own day', () => {
  // The record is of 5 January, the treatment of 8 January at nine. The start must be the later
  // one.
  const Treatment = { Product: { value: 'Meloxicam', data: 'M' }, Quantity: '5', EventDate: '2027-01-08T09:00:00.0000000' }
  // The sample itself has no finding yet, and the treatment has to count all the same.
  expect(taughtBy('LabTest.Results', { UID: 'C', EventDate, Treatment, Data: { Text: '', Value: '' } })).toMatchObject({
    Treatments: [{ Treatment: 'Meloxicam', Volume: '5', StartDate: Treatment.EventDate }],
  })
})

test('each dose of a protocol counts by itself, whichever form has it, and a course is one treatment', () => {
  // The zero before the day is fixed, so only days 1 to 9 work, and the hour needs two digits.
  const on = (day: number, hour = 10) => `2027-04-0${day}T${hour}:00:00.0000000`
  // Three steps on days 0, 1 and 2 after the start, so a start on 5 April gives doses on the 5th,
  // 6th and 7th.
  const protocol = {
    ID: 'P',
    Name: 'Foot rot',
    Steps: [0, 1, 2].map((Days) => ({ ID: `S${Days}`, Name: 'Tylosin', StandardProductID: 'T', Days, Hours: 0, Volume: 15, Unit: 'ml', UnitID: 'U' })),
  }
  // Once a day for three days: this is one treatment with three recurrences, where the protocol
  // above makes three treatments.
  const line = {
    Product: { value: 'Meloxicam', data: 'M' },
    Quantity: 20,
    Course: true,
    Course_Every: 1,
    Course_Every_Duration: 'Days',
    Course_For: 3,
    Course_For_Duration: 'Days',
  }
  const stored = { EventDate: on(5), Protocols: [protocol] }
  // Only these five fields are compared, in a fixed order, so that one list of expected doses
  // serves for all the forms.
  const givenBy = (kind: string | number, record: object) =>
    taughtBy(kind, record).Treatments.map((
      { Treatment, Volume, StartDate, ProtocolName, Recurrances },
    ) => [Treatment, Volume, StartDate, ProtocolName, Recurrances])
  // The volume is stored as the number 15 but kept in the history as text. Each dose keeps the
  // hour of the start.
  const doses = [5, 6, 7].map((day) => ['Tylosin', '15', on(day), 'Foot rot', 1])

  // The course follows the doses of the protocol and has no protocol name.
  expect(givenBy(types.DiagnosisTreatments, { ...stored, MultiTreatments: [{ ...line, CourseSteps: [{}, {}, {}] }] })).toEqual([...doses, [
    'Meloxicam',
    '20',
    on(5),
    '',
    3,
  ]])
  expect(givenBy(types.Fertility, { ...stored, CalvingDates: [], ServiceDates: [], HeatDates: [], Pregnant: null })).toEqual(doses)
  // Here the protocol lies under SCAN, which has its own EventDate.
  expect(givenBy(types.BeefFertility, { EventDate: on(5), SCAN: stored })).toEqual(doses)
  // The drying off has its protocols at the top and its start in Date.
  expect(givenBy('Udder.DryOffs', { EventDate: on(5), Date: on(5), BCS: null, Protocols: [protocol] })).toEqual(doses)
  // A herd visit keeps the same record in its list of scans.
  expect(givenBy('VetTech.AllVetTechs', { Animal: { UID: 'C', ID: 'UK 1' }, EventDate: on(5), Scanning: [stored] })).toEqual(doses)
  // All three doses are still listed, but with an empty start instead of a guessed one.
  expect(givenBy(types.DiagnosisTreatments, { ...stored, UnknownDelay: true }).map(([, , start]) => start), 'nobody knows yet when').toEqual(['', '', ''])
  // At six in the evening of 6 April, the doses of the 5th and 6th at ten are past and that of the
  // 7th is next. The expected dates have lost their hour.
  expect(addFlatAnimalStats(taughtBy(types.DiagnosisTreatments, stored), on(6, 18))).toMatchObject({
    LastTreatmentDate: '2027-04-06T00:00:00.0000000',
    NextTreatmentDate: '2027-04-07T00:00:00.0000000',
    LastProtocolName: 'Foot rot',
  })

  // What is left of it waits for the next visit, under the ID that the treatment has in her history.
  const entry = entryWith(types.DiagnosisTreatments, stored)
  const { TrackedTreatments } = withPlans(blankAnimal, [{ entry, visit: {}, isFarmers: false }])
  // The first dose falls on the visit itself and is done, so only the second and third are
  // compared with the plans.
  const [, ...later] = taughtBy(types.DiagnosisTreatments, stored).Treatments
  // The plan for index 0 starts on 06/04/2027 and that for index 1 on 07/04/2027. Here the volume
  // is still the number 15, not text as in the history.
  expect(
    TrackedTreatments!.map(({ TreatmentID, ProdProcName, TreatmentText, StartDate, Volume }) => [TreatmentID, ProdProcName, TreatmentText, StartDate, Volume]),
  )
    .toEqual(later.map(({ ID }, index) => [ID, '', { value: 'Tylosin', data: 'T' }, `0${6 + index}/04/2027`, 15]))
}, 60_000)

test('on a day without an hour, a dose twelve hours later is due by when its vet arrived, as on the device', () => {
  const Steps = [{ ID: 'S', Name: 'Tylosin', StandardProductID: 'T', Days: 0, Hours: 12, Volume: 15 }]
  // The time 23:59 marks a day whose hour isn't known. Counted from there, twelve hours would end
  // on 6 April whenever the vet came.
  const entry = entryWith(types.DiagnosisTreatments, { EventDate: '2027-04-05T23:59:00.0000000', Protocols: [{ ID: 'P', Name: 'Foot rot', Steps }] })
  const dueAfter = (hour: string) =>
    withPlans(blankAnimal, [{ entry, visit: { ActualStartDate: `2027-04-05T${hour}:00.0000000` }, isFarmers: false }]).TrackedTreatments?.map((
      { StartDate },
    ) => StartDate) ?? []
  // From eight, twelve hours end at 20:00 on the same day, so nothing is left to plan. From 14:00
  // they end at 02:00 on the next day, so the dose waits for 6 April.
  expect(['08:00', '14:00'].map(dueAfter)).toEqual([[], ['06/04/2027']])
})

test('an animal of a disease case got its share of what was delivered for that', () => {
  // A line belongs to a case by its CaseID. Those of another case, or of none, must not add to the
  // share.
  const line = (CaseID: string, GroupDeliveredQuantity: number) => ({
    ID: `L${CaseID}`,
    CaseID,
    GroupDeliveredQuantity,
    Product: { value: 'Meloxicam', data: 'M' },
    Dispensed: 'Administered',
  })
  // The 70 delivered for case K are split over 1 + 6 = 7 animals, 10 for each. Pen 3 has no ID, so
  // its 60 reach no history.
  const visit = {
    ActualStartDate: EventDate,
    DeliveryNotes: { Products: [line('K', 70), line('OTHER', 5), line('', 3)] },
    // The disease was seen before the visit that treats it.
    SyndromicCases: [{
      ID: 'K',
      Data: { EventDate: '2026-12-01T00:00:00.0000000', Animals: [{ ID: 'C', AnimalID: 'UK 1', Quantity: 1 }, { AnimalID: 'Pen 3', Quantity: 6 }] },
    }],
  } as unknown as TaskRecord
  // The entries carry their form only as DataEntryType, so it is copied to kind before withEntry
  // applies them.
  const given = givenToCases(visit, EventDate).map((entry) => [entry.UID, withEntry(blankAnimal, { ...entry, kind: entry.DataEntryType }, words).Treatments])
  // One entry is expected, for C alone, starting on the day of the visit and not when the disease
  // was seen in December.
  expect(given).toEqual([['C', [expect.objectContaining({ Treatment: 'Meloxicam', Volume: '10', StartDate: EventDate, Confirmed: true })]]])
})

test('the case book teaches the practice what was measured on each animal, and what each was given', () => {
  // With IsProduct false the line is no product and must not appear among the treatments.
  const given = (Dosage: number | string, IsProduct = true) => ({ ProductId: 'H', ProductDescription: 'Halofuginone', Dosage, TxRoute: 'Oral', IsProduct })
  const calf = { UID: 'C', ID: '', Weight: '60', Notes: 'dull', Parameters: [{ Name: 'Temp °C', Value: '40.1' }], Treatments: [given(10), given(1, false)] }
  // The second animal has no weight, no measurements and a dose of 0. Her examination is still
  // expected, because the diagnosis belongs to the whole case, but no weighing and no treatment.
  const AllCases = [{ ID: 'B', EventDate, Diagnoses: [{ Name: 'Scour' }], Animals: [calf, { UID: 'D', ID: '', Treatments: [given(0)] }] }]
  const taught = examinedInBook({ ExDxTxPx: { AllCases } }).map((entry) => withEntry(blankAnimal, { ...entry, kind: entry.DataEntryType }, words))
  expect(taught).toMatchObject([
    {
      ClinicalExaminations: [{ EventDate, DiagnosesList: ['Scour'], Notes: 'dull', Temp: 40.1, IsCelcius: true, Heart: null, Resp: null }],
      HeightWeights: [{ Weight: 60 }],
      Treatments: [{ Treatment: 'Halofuginone', Volume: '10', Route: 'Oral', StartDate: EventDate, TreatmentReason: 'Scour', Confirmed: true }],
    },
    { ClinicalExaminations: [{ DiagnosesList: ['Scour'], Temp: null }], HeightWeights: [], Treatments: [] },
  ])
})

test('what a farmer gives to an udder counts as given, but for what is due later', () => {
  // One step on the day itself and one a week later.
  const Steps = [0, 7].map((Days) => ({ ID: `S${Days}`, Name: 'Tylosin', StandardProductID: 'T', Days, Hours: 0, Volume: 15 }))
  const udder = {
    EventDate,
    Examination: { Diagnosis: 'Ecoli', Temperature: 40, Notes: '' },
    Treatment: { IsProtocol: true, Protocols: [{ ID: 'P', Name: 'Mastitis', Steps }] },
  }
  // Two examinations are expected, one for the findings and one that lists the protocol. The step
  // of day 7 falls on 12 January and is unconfirmed, since nobody has given it yet.
  expect(taughtBy(types.UdderFarm, udder)).toMatchObject({
    ClinicalExaminations: [{ EventDate, DiagnosesList: ['(E. coli mastitis)'] }, { ProtocolList: ['Mastitis'] }],
    Treatments: [{ Confirmed: true }, { StartDate: '2027-01-12T00:00:00.0000000', Confirmed: null }],
  })
  // The spread keeps the date, while the empty diagnosis replaces the whole examination, so no
  // clinical examination may arise.
  const product = {
    ...udder,
    Examination: { Diagnosis: '' },
    Treatment: { IsProtocol: false, Protocols: [], Product: { data: 'M', value: 'Meloxicam' }, Quantity: '5' },
  }
  expect(taughtBy(types.UdderFarm, product)).toMatchObject({ ClinicalExaminations: [], Treatments: [{ Treatment: 'Meloxicam', Confirmed: true }] })
})

test.each([
  {
    form: types.CalfHealth,
    HW: { DOB: '2026-12-01', BirthWeight: '38', Notes: 'small', NewWeighings: [{ WeighDate: EventDate, Weight: '60', Stage: '', Notes: '' }] },
  },
  { form: types.CalfWatch, HW: { DOB: '2026-12-01', BirthWeight: '38', Weight: '60', Stage: '', Notes: '' } },
])('a typed birth weight reaches the calf from form $form, once, and a corrected one takes its place', ({ form, HW }) => {
  // Sends the form again for a calf that has been through it, with the later weighings emptied in
  // both places where the two forms keep them. Only the birth weight can then make a difference.
  const taught = (calf: object, BirthWeight: string) => ({
    ...calf,
    ...forms[form]!(calf as never, { EventDate, CALVINGS: [], HW: { ...HW, BirthWeight, NewWeighings: [], Weight: '' } } as never, words),
  })
  const weights = (calf: object) => (calf as typeof blankAnimal).HeightWeights.map(({ Weight }) => Weight)
  // The first pass stores both weights: 38 at birth and 60 on the day of the record.
  const calf = {
    ...blankAnimal,
    DOB: '2026-12-01',
    ...forms[form]!({ ...blankAnimal, DOB: '2026-12-01' } as never, { EventDate, CALVINGS: [], HW } as never, words),
  }
  // The same birth weight sent again adds no second line, and 41 replaces the 38 while the 60
  // stays.
  expect([calf, taught(calf, '38'), taught(calf, '41')].map(weights)).toEqual([[38, 60], [38, 60], [41, 60]])
})
