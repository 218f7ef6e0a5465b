/*
 * Builds the parts of a treatment report: diagnoses, treatments, protocols, clinical notes and a
 * calendar. `parts` reads the records of the task once and hands the same list to each of them;
 * the treatments table alone also gets what `givenTogether` adds. In that table a row is one dose,
 * joined to the line it was recorded on through an id made from the line's index. `treatmentsPart`
 * is exported and takes the records and the day to compare with, so it doesn't depend on the task
 * itself.
 */
import { getTreatmentFakeProtocolID, isOfLine } from '@/data/noteKeys'
import { long, readDate, sameDay, type WallTime } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { visitDate } from '@/models/tasks/state'
import { emptyPeriod } from '@/models/treatments/withdrawalBook'
import { courseIn, getCourseStringFromDxTx } from '@/models/treatments/course'
import { dosage, getPracticeProductName, getProductName, getProtocolName, getRouteName } from '@/models/treatments/names'
import { applicationName, type Application, type StoredLine, type Treating } from '@/models/treatments/treating'
import { counted } from '@/static/units'
import { filledColumns, whole } from '@/ui/tableRows'
import { calendarPart } from './calendar'
import { getDxTxProtocolAdmins, getReason, protocolsPart } from './protocols'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart } from './report'
import { givenTogether, treatedIn, type Treated } from './treated'

/**
 * A diagnosis that the library can't name shows the value stored with it.
 */
const diagnosesOf = ({ Diagnoses }: Treating, texts: Texts): string =>
  Diagnoses.map(({ data, value }) => getNameFromId('DxTx_Diagnoses', data, texts) ?? value).join(', ')

/**
 * The practice's own product goes first; `Product` is read when the line has none.
 */
const lineName = (
  { PracticeProduct, Product }: StoredLine,
  texts: Texts,
): string => (PracticeProduct ? getPracticeProductName(PracticeProduct, undefined, texts) : getProductName(Product, undefined, texts))

/**
 * Protocols come before single lines, one name to a text line. Empty names are dropped, so they
 * leave no blank lines.
 */
const treatmentsOf = ({ Protocols, MultiTreatments }: Treating, texts: Texts): string =>
  [...Protocols.map((protocol) => getProtocolName(protocol, texts)), ...MultiTreatments.map((line) => lineName(line, texts))].filter(Boolean).join('\n')

/**
 * Names come from two places: the doses of single lines, and the protocols through
 * `getDxTxProtocolAdmins`. The set removes repeats and the filter removes blanks, so Ann, nobody,
 * Ben and Ann again read "Ann, Ben".
 */
function personsOf(record: Treated): string {
  const given = record.applications.filter(isOfLine).map(({ Administer }) => Administer)
  return [...new Set([...given, ...record.Protocols.flatMap((protocol) => getDxTxProtocolAdmins(record, protocol))])].filter(Boolean).join(', ')
}

/**
 * A record without a diagnosis gets the word for none, so the rows without one share a group with
 * a readable heading.
 */
function diagnoses(records: readonly Treated[], texts: Texts): ReportPart {
  return {
    title: 'Diagnoses',
    tables: [tableOf<Treated>({
      rows: records,
      groupBy: 'Diagnoses',
      orders: byAnimal,
      columns: filledColumns<Treated>(records, [
        { key: 'Diagnoses', label: texts.Diagnoses, value: (record) => diagnosesOf(record, texts) || texts.None, counted: true },
        ...animalColumns(texts),
        { key: 'Notes', label: texts.Notes, wide: true },
        { key: 'Treatment', label: texts.Treatment, value: (record) => treatmentsOf(record, texts) },
        { key: 'Administer', label: texts.PersonAdministering, value: personsOf },
      ]),
    })],
  }
}

/** One dose, or a course of equal ones. */
interface Given extends Pick<Treated, 'ID' | 'ManagementID' | 'UnknownDelay' | 'PrescriptionNo'> {
  /**
   * Its `step` is the word "treatment" for what stands for the line itself, or else a number that
   * `courseOf` multiplies by the interval.
   */
  dose: Application
  line: StoredLine
}

/**
 * The line's own dose describes the whole course. A repeat tells how long after the start it
 * falls: step 2 of a course every 3 days comes after 6 days. Without a unit the interval counts as
 * days, and without a readable number it counts as 0.
 */
function courseOf({ line, dose: { step } }: Given, texts: Texts): string {
  const course = courseIn(line)
  if (step === 'treatment') return getCourseStringFromDxTx({ Course: !!line.Course, ...course }, texts)
  return whole(`${texts.After} ${counted(Number(step) * TryParseFloat(course.Course_Every, 0), course.Course_Every_Duration || 'Days', texts)}`)
}

/**
 * Doses find their line by its position, so `MultiTreatments` must keep the order in which the ids
 * were given. A line with three doses gives three rows, one with none gives no row, and doses of
 * the stored protocols match no line here. Records from `givenTogether` have one line and one
 * dose, both under index 0.
 */
const givenTreatments = ({ ID, ManagementID, UnknownDelay, PrescriptionNo, MultiTreatments, applications }: Treated): Given[] =>
  MultiTreatments.flatMap((line, index) =>
    applications.filter(({ protocol }) => protocol === getTreatmentFakeProtocolID(index)).map((dose) => ({
      ID,
      ManagementID,
      UnknownDelay,
      PrescriptionNo,
      dose,
      line,
    }))
  )

/** Some courses stand as one dose. */
const timesOf = ({ dose: { time, courseDates = [time] } }: Given): readonly WallTime[] => courseDates

/**
 * Repeats are removed after formatting, so two times on 3 May and one on 4 May name two days, not
 * three.
 */
const daysOf = (given: Given, texts: Texts): string => (given.UnknownDelay ? texts.StartNotKnownYet : [...new Set(timesOf(given).map(long))].join(', '))

/** `named`: the day that the document names. As soon as one dose is due on another, all of them say theirs: withdrawal periods count from there. */
export function treatmentsPart(records: readonly Treated[], named: WallTime, texts: Texts): ReportPart {
  const rows = records.flatMap(givenTreatments)
  // Decided for the table as a whole: if the document names 3 May and one of ten rows is due on 5
  // May, all ten show their days. An unknown start has the same effect, while a date that can't be
  // read doesn't count as another day.
  const isDated = rows.some((given) => given.UnknownDelay || timesOf(given).some((time) => readDate(time) && !sameDay(time, named)))
  return {
    title: 'Treatments',
    orientation: 'l',
    tables: [tableOf<Given>({
      rows,
      groupBy: 'Product',
      orders: byAnimal,
      columns: filledColumns<Given>(rows, [
        { key: 'Product', label: texts.Product, value: ({ dose }) => applicationName(dose, texts) || texts.Unknown, counted: true },
        ...animalColumns(texts),
        { key: 'PrescriptionNo', label: texts.PrescriptionNumber },
        { key: 'Route', label: texts.Route, value: ({ dose }) => getRouteName(dose.Route, texts) },
        { key: 'BN', label: texts.BN, value: ({ dose }) => dose.BatchNo },
        { key: 'Exp', label: texts.Exp, kind: 'date', value: ({ dose }): WallTime => dose.Expiration },
        { key: 'Dosage', label: texts.Dosage, main: true, value: ({ dose }) => whole(dosage(dose.quantity, dose.Units, texts)) },
        { key: 'Date', label: texts.Date, kind: 'date', value: ({ dose }) => dose.time, text: (given) => (isDated ? daysOf(given, texts) : '') },
        { key: 'Course', label: texts.Course, value: (given) => courseOf(given, texts) },
        { key: 'Reason', label: texts.Reason, value: ({ line }) => getReason(line, texts) },
        {
          key: 'WithdrawalMeat',
          label: `${texts.MeatWithdrawel} (${texts.Days})`,
          kind: 'number',
          value: ({ dose }) => dose.WithdrawalMeat,
          // `??` and not `||`: a withdrawal period of 0 is an answer and reads "0", whereas a
          // missing one gets the text of `emptyPeriod`.
          text: ({ dose }) => String(dose.WithdrawalMeat ?? emptyPeriod(texts)),
        },
        {
          key: 'WithdrawalMilk',
          label: `${texts.MilkWithdrawel} (${texts.Hours})`,
          kind: 'number',
          value: ({ dose }) => dose.WithdrawalMilk,
          text: ({ dose }) => String(dose.WithdrawalMilk ?? emptyPeriod(texts)),
        },
        { key: 'Administer', label: texts.PersonAdministering, value: ({ dose }) => dose.Administer },
      ]),
    })],
  }
}

function clinicalNotes(records: readonly Treated[], texts: Texts): ReportPart {
  // One measurement is enough to get a row; the cells of the others then stay empty.
  const rows = records.filter(({ Weight, Temp, Heart, Resp }) => Weight || Temp || Heart || Resp)
  return {
    title: 'ClinicalNotes',
    tables: [tableOf<Treated>({
      rows,
      orders: byAnimal,
      columns: filledColumns<Treated>(rows, [
        ...animalColumns(texts),
        { key: 'Weight', label: texts.WeightKg, kind: 'number' },
        {
          key: 'Temperature',
          label: texts.Temperature,
          kind: 'number',
          // `Temp` tells whether a temperature was taken and `Temperature` holds it. Without the
          // first, the stored number is held back.
          value: ({ Temp, Temperature }) => (Temp ? Temperature : null),
          // The unit follows the record and nothing is converted, so °C and °F may stand in one
          // column.
          text: ({ Temp, Temperature, Celsius }) => (Temp ? `${Temperature} ${Celsius ? '°C' : '°F'}` : ''),
        },
        { key: 'HeartRate', label: texts.HeartRateBeatsPM, kind: 'number', value: ({ Heart, HeartRate }) => (Heart ? HeartRate : null) },
        { key: 'RespRate', label: texts.RespiratoryRateBreathsPM, kind: 'number', value: ({ Resp, RespRate }) => (Resp ? RespRate : null) },
      ]),
    })],
  }
}

/**
 * The entries handed in aren't used: `treatedIn` goes through the task, because it needs the
 * delivery note to correct batches and order types before any table reads them.
 */
export const parts: Parts = (_entries, texts, task) => {
  const records = treatedIn(task)
  return [
    diagnoses(records, texts),
    treatmentsPart([...records, ...givenTogether(task, texts)], visitDate(task), texts),
    protocolsPart(records, visitDate(task), texts),
    clinicalNotes(records, texts),
    calendarPart(records, task, texts),
  ]
}
