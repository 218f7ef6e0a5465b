/*
 * Reports what a farmer has given to animals, as one table of treatments by animal and one of
 * withdrawal periods by medicine. The task's treatment entries are unpacked to records, and each
 * record is split by animal into single givings, which are the rows of both tables. The second
 * table folds repeated givings together. The definition at the end ties the rows, the count and
 * the parts to the report's type and route.
 */
import { convertMonthYearDate, dayAndHour } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { getNameFromId } from '@/data/libraries/names'
import { animalName } from '@/models/clients/names'
import { animalOf, byAnimal, farmersCourse, productOf, type Given } from '@/models/entries/farmGiven'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import { entriesOf, payloadOf } from '@/models/tasks/DataEntry'
import type { Task } from '@/models/tasks/Task'
import { getCourseStringFromDxTx } from '@/models/treatments/course'
import { getProductId, getProductName, getRouteName, getUnitName, inUnits, isNullOrEmpty, keyify } from '@/models/treatments/names'
import { DataEntryFormTypes } from '@/static/forms'
import { optionText } from '@/static/options'
import { reportType } from '@/static/reports'
import { mastitisScores, milkSigns, quartersIn, scoreOf } from '@/static/udder'
import { filledColumns, whole, type Column } from '@/ui/tableRows'
import { defineReport, tableOf, type Parts, type ReportPart } from './report'

const nameOf = (given: Given, texts: Texts): string => getProductName(productOf(given), undefined, texts)

/** "Quarters: FL, BR". What nobody has said has no label either. */
function mastitisWords(given: Given, texts: Texts): string[] {
  // Without a mastitis mode nothing about the udder is told, even if quarters or a score are
  // filled in.
  if (!given.MastitisMode) return []
  // The record names quarters by left and right first, while quartersIn takes front and back
  // first: MastitisLF becomes FL, and MastitisRH becomes BR.
  const { MastitisLF: FL, MastitisRF: FR, MastitisLH: BL, MastitisRH: BR, MastitisScore = '', MastitisMilk = '' } = given
  const score = scoreOf({ MastitisScore })
  // Spaces are taken out before comparing, so "A B" finds the sign whose value is "AB". An unknown
  // sign is left out.
  const sign = milkSigns.find(({ value }) => value === MastitisMilk.replace(/\s/g, ''))
  const said = [
    [texts.Quarters, quartersIn({ FL, FR, BL, BR }, texts)],
    [texts.Score, score && `${score} ${optionText(mastitisScores, score, texts)}`],
    [texts.MilkSigns, sign && texts[sign.keyValue]],
  ]
  // Drops each label whose words are empty or missing.
  return said.flatMap(([label, words]) => (words ? `${label}: ${words}` : []))
}

/**
 * The library's name for the reason wins over the typed one, which is used when the ID gives no
 * name. Empty pieces are dropped before joining, so no dash is left hanging.
 */
const reasonOf = (given: Given, texts: Texts): string =>
  [getNameFromId(['Diagnoses_Treatments', 'Diagnoses_Peverel'], given.ReasonId, texts) ?? given.Reason, ...mastitisWords(given, texts)].filter(Boolean).join(
    ' - ',
  )

/**
 * The same rows go to the table and to filledColumns, so the columns are chosen from what the
 * table will show. Animals are grouped by animalOf and not by the name on display.
 */
const treatments = (rows: readonly Given[], texts: Texts): ReportPart => ({
  title: 'Treatments',
  tables: [tableOf<Given>({
    rows,
    groupBy: 'Animal',
    orders: [{ key: 'TreatmentDate' }],
    columns: filledColumns<Given>(rows, [
      {
        key: 'Animal',
        label: texts.Animal,
        value: ({ ID, ManagementID }) => animalName({ ManagementID, AnimalID: whole(ID ?? '') }),
        groupKey: animalOf,
      },
      { key: 'TreatmentName', label: texts.Treatment, value: (given) => nameOf(given, texts) },
      { key: 'BatchNo', label: texts.BatchNo },
      {
        key: 'Expiration',
        label: texts.Expiration,
        kind: 'date',
        // The month and year become a date for the column's value, while the text below shows the
        // expiry as it was entered.
        value: ({ Expiration }) => convertMonthYearDate(Expiration ?? ''),
        text: ({ Expiration }) => Expiration ?? '',
      },
      { key: 'TreatmentDate', label: texts.StartDate, kind: 'date', text: ({ TreatmentDate }) => dayAndHour(TreatmentDate) ?? '' },
      { key: 'Dosage', label: texts.Dosage, value: ({ Dosage, UnitId, Unit }) => inUnits(Dosage ?? '', getUnitName(UnitId, Unit, texts), undefined, texts) },
      { key: 'Course', label: texts.Course, value: (given) => getCourseStringFromDxTx({ Course: !!given.Course, ...farmersCourse(given) }, texts) },
      { key: 'Route', label: texts.Route, value: ({ RouteId, Route }) => getRouteName({ ID: RouteId ?? '', Name: Route }, texts) },
      { key: 'Reason', label: texts.Reason, value: (given) => reasonOf(given, texts) },
      { key: 'Comment', label: texts.Comments, wide: true },
    ]),
  })],
})

/** A typed medicine has no ID, and goes by its name. */
const medicineOf = (given: Given): string => getProductId(productOf(given)) || (given.TreatmentName ?? '').trim()

/** How long each medicine keeps an animal's meat and milk away from people, once for everybody who has given it so. */
function withdrawals(given: readonly Given[], texts: Texts): ReportPart {
  // A map keeps the last value set for a key, but at the place where the key first came. Going
  // through the list backwards therefore keeps the first giving, at the place of the last: A1, B,
  // A2 is read as A2, B, A1, the map holds A1, B, and turned round again that is B, A1. A
  // different person or period makes another key and so another row.
  const rows = [
    ...new Map(
      given.toReversed().map((one) => [keyify(medicineOf(one), one.Administer, one.WithdrawalMeat, one.WithdrawalMilk), one]),
    ).values(),
  ].toReversed()
  // Both periods share this column, and an empty one says that it is unknown instead of leaving a
  // blank that could pass for no waiting time.
  const period = (key: 'WithdrawalMeat' | 'WithdrawalMilk', label: string): Column<Given> => ({
    key,
    label,
    kind: 'number',
    text: (one) => (isNullOrEmpty(one[key]) ? texts.Unknown : String(one[key])),
  })
  // Grouping by medicineOf puts everybody who gave the same medicine under one heading, also when
  // it was typed and has no ID.
  return {
    title: 'WithdrawalPeriods',
    tables: [tableOf<Given>({
      rows,
      groupBy: 'Medicine',
      columns: filledColumns<Given>(rows, [
        { key: 'Medicine', label: texts.Treatment, value: (one) => nameOf(one, texts), groupKey: medicineOf },
        { key: 'Administer', label: texts.PersonAdministering },
        period('WithdrawalMeat', `${texts.MeatWithdrawel} (${texts.Days})`),
        period('WithdrawalMilk', `${texts.MilkWithdrawel} (${texts.Hours})`),
      ]),
    })],
  }
}

const parts: Parts<Given> = (rows, texts) => [treatments(rows, texts), withdrawals(rows, texts)]

/**
 * Takes the entries of the treatments form alone; other entries of the task do not reach this
 * report.
 */
const recordsIn = (task: Task): Readonly<FarmTreatments>[] => entriesOf(task, DataEntryFormTypes.Treatments).map((entry) => payloadOf(entry))

/** What a farmer has given on one event, and how long each medicine has to be waited for. */
export const farmTreatmentsReport = defineReport<Given>({
  type: reportType.Treatment,
  name: 'Treatment',
  route: '#TreatmentReport',
  orientation: 'l',
  title: (texts) => texts.TreatmentReport,
  undated: true,
  // One row for each giving, with the groups by animal flattened.
  rows: (task) => recordsIn(task).flatMap((record) => byAnimal(record).flat()),
  // Counts animals within each record, not givings: a record with three givings to one animal and
  // one to another has four rows but counts 2. An animal in two records counts twice.
  count: (task) => recordsIn(task).reduce((count, record) => count + byAnimal(record).length, 0),
  load: async () => ({ parts }),
})
