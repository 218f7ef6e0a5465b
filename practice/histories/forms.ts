/*
 * Holds two tables with the same keys: one tells what a stored record changes on its animal, the
 * other which treatments it stands for. A function of the first takes the animal, the payload and
 * the practice's words and returns changed fields, or a whole animal, without changing the one it
 * was given. Where a form touches several things, the result of one step is passed on as the
 * animal of the next, so that nothing learnt before is lost. Functions of the second table take
 * the whole entry and read its payload themselves.
 */
import type { AnimalRecord } from '@/data/contract/animals'
import { eventsIn, scanIn, type Beef } from '@/models/entries/beef/beefFindings'
import type { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import type { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import type { CalfForm } from '@/models/entries/calves/calfForm'
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import type { CalfWatch } from '@/models/entries/calves/calfWatch'
import { eventsOnDates } from '@/models/entries/findings'
import { treatingOfFarm, treatingOfFarmUdder } from '@/models/entries/farmGiven'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import type { HeightsAndWeight_Form } from '@/models/entries/heightsWeights'
import { treatingOfHerdVisit } from '@/models/entries/herdVisit/herdFindings'
import type { Fertility_Form } from '@/models/entries/breeding/scanning'
import type { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import type { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import { dryOffStart, recordIn } from '@/models/entries/udder/given'
import { treatingOfResult } from '@/models/laboratory/treatment'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { chosenForDryOff, chosenForUdder, treatingOfChoice, type UdderTreatment } from '@/models/treatments/choice'
import { treatingOfDiagnosis, treatingOfProtocols, type Planned, type Treating } from '@/models/treatments/treating'
import { DataEntryFormTypes as types, type FormType } from '@/static/forms'
import { withEvents, withScan } from './breeding'
import { withDisposal } from './calves'
import { treatingOfAsked } from './farm'
import { withClaws } from './feet'
import { withHerdVisit } from './herdVisit'
import type { Words } from './histories'
import { withLabResult } from './laboratory'
import { withDermatitis, withSession } from './scoredFeet'
import { withBackFat, withCondition, withMobility } from './scores'
import { withTransition } from './transition'
import { examinationIn } from './treatments'
import { withCellCount, withDryingOff, withFarmUdder, withUdderExamination, withUdderTreatment } from './udder'
import { calvingsIn, withBirthWeight, withWeighings } from './weighings'

/** What a form's record changes on its animal, as later visits find it. */
type Teaching<Payload = never> = (animal: AnimalRecord, payload: Readonly<Payload>, words: Words) => Partial<AnimalRecord>

/** The notes are about the weighing of now. */
const weighedNow = (animal: AnimalRecord, { Notes, ...HW }: CalfWatch['HW'], WeighDate: string, words: Words): AnimalRecord =>
  withWeighings(withBirthWeight(animal, HW, words), [{ ...HW, Notes, WeighDate }], words)

/** Both forms for suckler herds store the same. */
function withBeef(animal: AnimalRecord, record: Beef, words: Words): AnimalRecord {
  // Condition, weights, events and scans follow one another, each on the animal that the step
  // before returned. Events come before scans here, as they do for fertility forms and herd
  // visits.
  const scored = withCondition(animal, record.EventDate, record.BCS?.Score ?? null, words)
  // The weighing is optional, and weighedNow would throw on a missing HW when it takes it apart.
  const weighed = record.HW ? weighedNow(scored, record.HW, record.EventDate, words) : scored
  // A record may hold several scans, and each is applied to the animal as the scan before left it.
  return scanIn(record).reduce((known, scan) => withScan(known, scan, words), withEvents(weighed, eventsIn(record), words))
}

/**
 * Both parts start from the same animal. Where both return a field, that of withDisposal wins,
 * because it is spread last.
 */
const withCalf = (animal: AnimalRecord, record: CalfForm, words: Words): AnimalRecord => ({
  ...withEvents(animal, calvingsIn(record), words),
  ...withDisposal(animal, record, words),
})

/**
 * The first half asks for a line for each form type, the second lets the names of lists in as
 * well.
 */
type Table<Line> = Readonly<Record<FormType, Line | null> & Record<string, Line | null>>

/**
 * Each form has its line: null if it tells nothing of single animals. One whose records don't lie among the entries goes by the name of their
 * list: `'Udder.ICSCCs'`.
 */
const teaching: Table<Teaching> = {
  [types.GeneralNotes]: ({ Notes }, { EventDate, Notes: text }: GeneralNotes_Form, { source }) => ({
    Notes: [...Notes, { Date: EventDate, Notes: text, Source: source, DataEntryTypeID: types.GeneralNotes }],
  }),
  // The score is used twice: as a condition score of its own day, and under the name BCS in the
  // record from which the calving and drying-off events are made.
  [types.BCS]: (animal, record: BCS_Form, words) =>
    withEvents(
      withCondition(animal, record.EventDate, record.Score, words),
      eventsOnDates({ ...record, BCS: record.Score }, { 'Calving': record.CalvingDates, 'Dry Off': record.DryDates }),
      words,
    ),
  [types.Lameness]: withClaws,
  [types.Mobility]: withMobility,
  [types.InternationalMobility]: withMobility,
  // The dates typed on the form become events before the scan is applied, so withScan already
  // finds those calvings and services on the animal.
  [types.Fertility]: (animal, record: Fertility_Form, words) => {
    const events = eventsOnDates(record, { Calving: record.CalvingDates, Service: record.ServiceDates, Heat: record.HeatDates })
    return withScan(withEvents(withCondition(animal, record.EventDate, record.BCS, words), events, words), record, words)
  },
  [types.TCM]: withTransition,
  [types.BackFat]: withBackFat,
  // Only the examination is told here. What was given with it comes from the line for the same
  // form in the other table.
  [types.DiagnosisTreatments]: ({ ClinicalExaminations }, record: DiagnosisTreatment) => ({
    ClinicalExaminations: [...ClinicalExaminations, ...examinationIn(record)],
  }),
  // The empty object means that the entry is about an animal but changes nothing beyond its
  // treatments, which the other table tells.
  [types.SyndromicSurveillance]: () => ({}),
  // Of the animal that withWeighings returns, only the weights are taken over. An animal without a
  // weight passes an empty text, which adds no weighing.
  [types.ExDxTxPx]: (animal, record: DiagnosisTreatment, words) => ({
    ClinicalExaminations: [...animal.ClinicalExaminations, ...examinationIn(record)],
    HeightWeights: withWeighings(animal, [{ WeighDate: record.EventDate, Weight: record.Weight ?? '', Stage: '', Notes: '' }], words).HeightWeights,
  }),
  // One record may hold several heats and services. All of them become events first, then the
  // condition score of each is added under its own date.
  [types.HeatService]: (animal, { Data }: HeatService_Form, words) =>
    Data.reduce((scored, { Date, BCS }) => withCondition(scored, Date, BCS, words), withEvents(animal, Data, words)),
  [types.Dermatitis]: withDermatitis,
  [types.FarmDynamic]: withSession,
  // The form has no date of its own for the weighing, so the day of the record serves.
  [types.HeightsWeights]: (animal, record: HeightsAndWeight_Form, words) => withWeighings(animal, [{ ...record, WeighDate: record.EventDate }], words),
  // The birth weight goes in first, then the weighings, which bring their own dates. Calvings and
  // disposal are applied to the calf that results.
  [types.CalfHealth]: (animal, record: CalfHealth, words) =>
    withCalf(withWeighings(withBirthWeight(animal, record.HW, words), record.HW.NewWeighings, words), record, words),
  [types.BeefFertility]: withBeef,
  [types.NewBeefFertility]: withBeef,
  'VetTech.AllVetTechs': withHerdVisit,
  'LabTest.Results': withLabResult,
  'Udder.Lab.Results': withLabResult,
  // Unlike the calf health form, this one holds a single weighing, which is dated by the record
  // itself.
  [types.CalfWatch]: (animal, record: CalfWatch, words) => withCalf(weighedNow(animal, record.HW, record.EventDate, words), record, words),
  'Udder.Examinations': withUdderExamination,
  'Udder.ICSCCs': withCellCount,
  'Udder.Treatments': withUdderTreatment,
  'Udder.DryOffs': withDryingOff,
  [types.Treatments]: () => ({}),
  [types.UdderFarm]: withFarmUdder,
  // Nothing is learnt but the treatment, which treatingOfAsked reads, and which is empty until the
  // request is confirmed.
  AskedTreatment: () => ({}),
  ...{ [types.Udder]: null, [types.VetTech]: null, [types.LabCase]: null, [types.StandingIndex]: null, [types.TreatmentTracker]: null },
}
/**
 * The wider key lets callers look up any kind they meet. A kind without a line gives undefined,
 * not null.
 */
export const forms: Readonly<Record<string | number, Teaching | null>> = teaching

/**
 * Beef forms keep their protocols under SCAN, not at the top of the record. A record without a
 * scan is treated as an empty plan.
 */
const ofBeef = (entry: DataEntry): readonly Treating[] => treatingOfProtocols(entry, payloadOf<{ SCAN?: Planned }>(entry).SCAN ?? {})

/** What they have given, by the same names: null if that isn't their business. */
const given: Table<(entry: DataEntry) => readonly Treating[]> = {
  // A diagnosis makes one treating, wrapped in a list because the table asks for lists.
  [types.DiagnosisTreatments]: (entry) => [treatingOfDiagnosis(entry)],
  [types.SyndromicSurveillance]: (entry) => [treatingOfDiagnosis(entry)],
  [types.ExDxTxPx]: (entry) => [treatingOfDiagnosis(entry)],
  // The protocols lie at the top of this record, so no second argument is needed, unlike for beef.
  [types.Fertility]: (entry) => treatingOfProtocols(entry),
  [types.BeefFertility]: ofBeef,
  [types.NewBeefFertility]: ofBeef,
  'VetTech.AllVetTechs': treatingOfHerdVisit,
  'LabTest.Results': treatingOfResult,
  'Udder.Lab.Results': treatingOfResult,
  'Udder.Treatments': (entry) => treatingOfChoice(chosenForUdder(payloadOf<UdderTreatment>(entry)), recordIn(entry)),
  'Udder.DryOffs'(entry) {
    // One payload is read in two ways: as the drying off, which tells the start, and as the
    // treatment that was chosen with it.
    const record = payloadOf<Udder_DryOff & UdderTreatment>(entry)
    // The third argument sets the start from the drying off itself. Udder treatments pass none.
    return treatingOfChoice(chosenForDryOff(record), recordIn(entry), dryOffStart(record))
  },
  [types.Treatments]: treatingOfFarm,
  [types.UdderFarm]: treatingOfFarmUdder,
  AskedTreatment: treatingOfAsked,
  ...{ [types.Udder]: null, [types.VetTech]: null, [types.LabCase]: null, [types.StandingIndex]: null, [types.TreatmentTracker]: null },
  ...{ [types.GeneralNotes]: null, [types.HeightsWeights]: null, [types.CalfHealth]: null, [types.CalfWatch]: null, [types.HeatService]: null },
  ...{ [types.BCS]: null, [types.BackFat]: null, [types.TCM]: null, [types.Mobility]: null, [types.InternationalMobility]: null },
  ...{ [types.Dermatitis]: null, [types.Lameness]: null, [types.FarmDynamic]: null },
}
export const treating: Readonly<Record<string | number, ((entry: DataEntry) => readonly Treating[]) | null>> = given
