/*
 * Builds one table for each kind of udder record. The exported parts all come from partOf, which
 * picks the entries of its kind by their Row, unpacks them, brings the animal up to date and puts
 * the day and the animal before the columns of that kind. Each can therefore be given the same
 * mixed list of entries.
 */
import { short } from '@/core/dates'
import type { TextKey, Texts } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import type { Udder_ICSCC } from '@/models/entries/udder/cellCount'
import type { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import type { Udder_Examination } from '@/models/entries/udder/examination'
import { doseIn, givenIn, withdrawalIn } from '@/models/entries/udder/given'
import type { Udder_CMT } from '@/models/entries/udder/milkTest'
import type { UdderForm } from '@/models/entries/udder/udderForm'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes } from '@/models/tasks/ownTables'
import type { UdderTreatment } from '@/models/treatments/choice'
import { getProtocolName, getRouteName } from '@/models/treatments/names'
import { optionText } from '@/static/options'
import { limbs } from '@/static/limbs'
import { mastitisTypes, milkSigns, quartersIn, quarterTexts, sampleOf, scoreOf } from '@/static/udder'
import type { Column } from '@/ui/tableRows'
import { animalColumns, tableOf, type Parts } from './report'

/**
 * What the shared columns need, joined with the fields of one kind.
 */
type Stored<Payload = object> = Readonly<Pick<UdderForm, 'UID' | 'ID' | 'ManagementID' | 'EventDate'> & Payload>

/** As the herd's list has the animal now. An unknown one stands where its number is looked for. */
function withAnimal<Payload>(record: Stored<Payload>): Stored<Payload> {
  // If the herd has no such animal, the numbers in the record are used. With only an ID, say 123,
  // that moves to ManagementID and ID becomes empty, so the number isn't shown twice. With both,
  // they stay where they are.
  const { ManagementID, AnimalID: ID } = _getAnimal(record.UID)
    ?? { ManagementID: record.ManagementID || record.ID, AnimalID: record.ManagementID ? record.ID : '' }
  // A copy: the stored record keeps the numbers it was saved with.
  return { ...record, ManagementID, ID }
}

/** "31/05/27" */
const dayColumn = <Row>(key: string, label: string, value: (row: Row) => string | undefined): Column<Row> => ({
  key,
  label,
  kind: 'date',
  value,
  // Only the shown text is shortened; value keeps the full date. A missing date gives an empty
  // cell.
  text: (row) => short(value(row)) ?? '',
})

/** The records of a kind, each with its day and its animal before its own columns. */
const partOf =
  <Payload>(title: TextKey, row: number, columnsOf: (texts: Texts) => readonly Column<Stored<Payload>>[], groupBy?: string): Parts<DataEntry> =>
  (entries, texts) => {
    const day = dayColumn<Stored<Payload>>('EventDate', texts.Date, ({ EventDate }) => EventDate)
    // Nothing checks that a payload has the type named by the caller, so Row is the only guard:
    // the type and the row number passed to partOf must belong together.
    const rows = entries.filter(({ Row }) => Row === row).map((entry) => withAnimal(payloadOf<Stored<Payload>>(entry)))
    return [{
      title,
      tables: [
        tableOf<Stored<Payload>>({
          rows,
          groupBy,
          orders: [{ key: 'ID' }],
          columns: [day, ...animalColumns(texts), ...columnsOf(texts)] as readonly Column<Stored<Payload>>[],
        }),
      ],
    }]
  }

/**
 * The last argument groups the table and has to be the key of one of these columns. A diagnosis
 * without a text falls under Unknown.
 */
export const examinations = partOf<Udder_Examination>('ExaminationDiagnosis', udderDataTypes.Examination, (texts) => [
  { key: 'Diagnosis', label: texts.MastitisType, text: ({ Diagnosis }) => optionText(mastitisTypes, Diagnosis, texts) || texts.Unknown },
  { key: 'Sample', label: texts.Sample, value: sampleOf },
  { key: 'Quarter', label: texts.Quarter, value: (record) => quartersIn(record, texts) },
  { key: 'Score', label: texts.Score, kind: 'number', value: scoreOf },
  { key: 'Sign', label: texts.MilkSigns, value: ({ MilkSigns }) => optionText(milkSigns, MilkSigns ?? '', texts) },
  { key: 'Temperature', label: `${texts.Temperature} (°C)`, kind: 'number' },
  { key: 'Notes', label: texts.Notes, wide: true },
], 'Diagnosis')

/**
 * A column without a value of its own goes by its key, which must then be the name of the field in
 * the record.
 */
export const cellCounts = partOf<Udder_ICSCC>('ICSCC', udderDataTypes.ICSCC, (texts) => [{ key: 'Result', label: texts.Result, kind: 'number', main: true }])

/**
 * The results are stored under the names of the limbs, so these serve as keys, while the headings
 * name the quarters.
 */
export const milkTests = partOf<Udder_CMT>('CMT', udderDataTypes.CMT, (texts) => [
  ...limbs.map((quarter) => ({ key: quarter, label: texts[quarterTexts[quarter]], align: 'center' as const })),
  { key: 'Notes', label: texts.Notes, wide: true },
])

/** A protocol has its own products. */
const ofProduct = (record: UdderTreatment): UdderTreatment => (record.IsProtocol ? {} : record)

/**
 * Only the first column gets the whole record. The others go through ofProduct, which gives an
 * empty object for a protocol, so they find no batch, dose or route there even if the record holds
 * some.
 */
export const treatments = partOf<UdderTreatment>('Treatment', udderDataTypes.Treatment, (texts) => [
  { key: 'Given', label: texts.Product, value: (record) => givenIn(record, texts) },
  { key: 'BatchNo', label: texts.BatchNo, value: (record) => ofProduct(record).BatchNo },
  dayColumn('Expiration', texts.Expiration, (record) => ofProduct(record).Expiration),
  { key: 'Quantity', label: texts.Quantity, value: (record) => doseIn(ofProduct(record), texts) },
  { key: 'Route', label: texts.Route, value: (record) => getRouteName({ ID: ofProduct(record).RouteId ?? '', Name: ofProduct(record).Route }, texts) },
  { key: 'Withdrawal', label: texts.WithdrawalPeriods, value: (record) => withdrawalIn(ofProduct(record), texts) },
  { key: 'Course', label: texts.Course, value: (record) => (ofProduct(record).Course ? texts.Yes : '') },
], 'Given')

/**
 * The day of drying off is a column apart from the day of the record, which partOf puts in front.
 * A record without protocols leaves that cell empty.
 */
export const dryingsOff = partOf<Udder_DryOff & Pick<UdderTreatment, 'Protocols'>>('DryOff', udderDataTypes.DryOff, (texts) => [
  { ...dayColumn('Date', texts.DryOffDate, ({ Date }) => Date), main: true },
  { key: 'Days', label: texts.Days, kind: 'number' },
  { key: 'BCS', label: texts.BodyConditionScoring, kind: 'number' },
  { key: 'Protocols', label: texts.Protocol, value: ({ Protocols = [] }) => Protocols.map((protocol) => getProtocolName(protocol, texts)).join(', ') },
  { key: 'Comments', label: texts.Comments, wide: true },
])
