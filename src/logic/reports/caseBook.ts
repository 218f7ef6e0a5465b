/*
 * Writes a case book as an overview table followed by one page for each case. A case page puts its
 * diagnoses and notes above a table of animals, where all treatments of an animal are joined into
 * a single cell of several lines. The helpers return plain strings and turn stored IDs and names
 * into the reader's language on the way; empty pieces are dropped before joining, so no stray
 * separators are left.
 */
import type { Texts } from '@/core/texts'
import { getNameFromId, getNameFromName } from '@/data/libraries/names'
import type { BookAnimal, BookCase, CaseDiagnosis } from '@/models/caseBook/case'
import { doseOf, givenTo, type CaseTreatment } from '@/models/caseBook/treatments'
import { getCourseStringFromDxTx } from '@/models/treatments/course'
import { getPracticeProductName, getServiceName, inUnits } from '@/models/treatments/names'
import { withdrawalIn } from '@/models/treatments/supplies'
import { measureWords } from '../caseBook/words'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart } from './report'

/**
 * Takes the texts first and returns a function, so that it can be handed straight to map. A
 * diagnosis marked Unknown skips the library and keeps its stored name, as does one for which the
 * library has no name.
 */
const diagnosisIn = (texts: Texts) => ({ ID, Name, Unknown }: CaseDiagnosis): string =>
  (Unknown ? undefined : getNameFromId('DorVex_Diagnoses', String(ID), texts)) ?? Name

const diagnosesOf = ({ Diagnoses }: BookCase, texts: Texts): string => Diagnoses.map(diagnosisIn(texts)).join(', ')

/**
 * Products and services are named by different lookups, which take the same pair of ID and stored
 * description.
 */
function nameOf({ ProductId: data, ProductDescription: value, IsProduct }: CaseTreatment, texts: Texts): string {
  return IsProduct ? getPracticeProductName({ data, value }, undefined, texts) : getServiceName({ data, value }, texts)
}

/** "A71 10/2027" */
const batchOf = ({ BN, Exp }: CaseTreatment): string => [BN, /\d/.test(Exp ?? '') && Exp].filter(Boolean).join(' ')

/** "Halofuginone 10 ml", and below it how, from which batch, and for how long nobody may drink the milk. */
function treatmentWords(one: CaseTreatment, texts: Texts): string {
  const { TxRoute, TxWithdrawal, TxFrequency, TxFrequencyType, TxDuration, TxDurationType, Course, UnitType, ProductId } = one
  // The course text is built from fields with other names than those of a treatment, so they are
  // mapped here one by one.
  const course = { Course, Course_Every: TxFrequency, Course_Every_Duration: TxFrequencyType, Course_For: TxDuration, Course_For_Duration: TxDurationType }
  // The order here is the order on the page. A route of "N/A" counts as none, and whatever is
  // blank disappears together with its separator.
  const details = [
    TxRoute === 'N/A' ? '' : getNameFromName('Route', TxRoute, texts),
    getCourseStringFromDxTx(course, texts),
    batchOf(one),
    withdrawalIn(TxWithdrawal, ProductId, texts),
  ].filter(Boolean)
  const dose = inUnits(doseOf(one), getNameFromName('Units', UnitType, texts), undefined, texts)
  // Without any details the second line is dropped, so the cell doesn't end in an empty line.
  return [`${nameOf(one, texts)} ${dose}`, details.join(' · ')].filter(Boolean).join('\n')
}

/**
 * Each treatment brings its own line breaks, so one animal may fill many lines. An animal without
 * treatments joins to an empty string, which gives way to the text that says so.
 */
const given = (animal: BookAnimal, texts: Texts): string => givenTo(animal).map((one) => treatmentWords(one, texts)).join('\n') || texts.NoTreatments

/** A page of its own, for whoever it is handed on to. */
const partOf = (one: BookCase, texts: Texts): ReportPart => ({
  title: 'Case',
  about: one,
  above: [one.Diagnoses.length && `${texts.Diagnoses}: ${diagnosesOf(one, texts)}`, one.Notes].flatMap((text) => (text ? [{ kind: 'text', text }] : [])),
  tables: [tableOf<BookAnimal>({
    title: texts.Treatments,
    search: one.Animals.length > 10,
    rows: one.Animals,
    orders: byAnimal,
    columns: [
      ...animalColumns(texts),
      { key: 'Treatments', label: texts.Treatments, wide: true, value: (animal) => given(animal, texts) },
      { key: 'Measures', label: texts.Details, value: (animal) => measureWords(animal, texts) },
      { key: 'Notes', label: texts.Notes },
    ],
  })],
})

/**
 * No order is passed for this table, unlike the one of animals. The pages after it follow the
 * cases as they were handed in.
 */
export const parts: Parts<BookCase> = (cases, texts) => [
  {
    title: 'Overview',
    tables: [tableOf<BookCase>({
      rows: cases,
      columns: [
        { key: 'EventDate', label: texts.EventDate, kind: 'date' },
        { key: 'Name', label: texts.CaseName },
        { key: 'Animals', label: texts.Animals, kind: 'number', value: ({ Animals }) => Animals.length },
        { key: 'Diagnoses', label: texts.Diagnoses, wide: true, value: (one) => diagnosesOf(one, texts) },
      ],
    })],
  },
  ...cases.map((one) => partOf(one, texts)),
]
