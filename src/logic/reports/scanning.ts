/*
 * Turns the scans of a visit into report parts: doughnuts with a tally of treatments, condition
 * scores by result, a table for each result, then the protocols and the calendar. Each scan is
 * first copied with the protocols of the treatments added from it, and the tally and the tables
 * read that copy. Small predicates on Pregnant, Status and NotScannedType decide where a scan
 * belongs: groups uses them for the charts, lists for the tables. The charts of results take what
 * latestTold leaves of the scans, while the tables take them all.
 */
import { format, type TextKey, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { usualLimits } from '@/models/clients/Client'
import { getCurrentClient } from '@/models/clients/current'
import type { ChildDataEntry } from '@/models/entries/AnimalForm'
import type { Scan } from '@/models/entries/findings'
import { findDataEntry } from '@/models/tasks/entries'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { getProtocolName } from '@/models/treatments/names'
import { filledColumns, type Column } from '@/ui/tableRows'
import { latestOfEach, latestTold, treatingOf } from '../entries/findings'
import { calendarPart } from './calendar'
import { conditionDoughnut, doughnut } from './doughnuts'
import { columnsOf, statusColours, type Key } from './scanningColumns'
import { protocolsPart } from './protocols'
import { byAnimal, tableOf, tallyByID, type Above, type Parts, type ReportChart, type ReportPart, type ReportTable, type Used } from './report'
import { treatedIn } from './treated'

/** A scan with the protocols of the treatments that were added from it. */
function withTreatments(task: Task, scan: Scan & { ChildDataEntries?: readonly ChildDataEntry[] }): Scan {
  // A child without an ID, or one whose entry isn't found in the task, becomes an empty list and
  // so drops out.
  const treatments = (scan.ChildDataEntries ?? []).flatMap(({ DataEntryID }) => (DataEntryID && findDataEntry(task, DataEntryID)) || [])
  // Her own protocols come first. One that is both on the scan and in a treatment stays twice, and
  // so reaches the tally twice.
  const protocols = [...protocolsOn(scan), ...treatments.flatMap(treatingOf).flatMap(({ Protocols }) => Protocols)]
  // Both lists are built from the same array, so that protocolsOn can pair them by place again.
  // The scan itself is left as it was.
  return { ...scan, TreatmentProtocolIDs: protocols.map(({ ID }) => ID), TreatmentProtocolNames: protocols.map(({ Name }) => Name) }
}

/** Older scans have their names alone. */
const protocolsOn = ({ TreatmentProtocolIDs: ids = [], TreatmentProtocolNames: names = [] }: Scan): Named[] =>
  names.flatMap((Name, place) => (Name ? [{ ID: ids[place] ?? '', Name }] : []))

/**
 * Compared with true and false outright, because a missing Pregnant means that there was no
 * diagnosis and must match neither.
 */
const isPregnant = ({ Pregnant }: Scan): boolean => Pregnant === true
const isNotPregnant = ({ Pregnant }: Scan): boolean => Pregnant === false
/** Not scanned, and why. */
const isLeftOut = ({ Pregnant, NotScannedType }: Scan, reason: Scan['NotScannedType']): boolean => Pregnant == null && (NotScannedType ?? '') === reason

/**
 * A cow that was only scored has neither a diagnosis nor a reason, and so doesn't count as a
 * result.
 */
const hasResult = ({ Pregnant, NotScannedType }: Scan): boolean => Pregnant != null || !!NotScannedType

/** How the herd stands: a cow that wasn't scanned counts beside those that were scanned and have the same status. */
interface Group {
  label: TextKey
  title: TextKey
  colour: string
  holds: (scan: Scan) => boolean
}

/**
 * Not pregnant isn't enough for the second group. Of three scans, one pregnant, one negative with
 * Status PDNegative and one negative with Status FreshCow, these two count 1 and 1, and the third
 * shows only where all the groups are drawn.
 */
const diagnosed: readonly Group[] = [
  { label: 'PDPositive', title: 'PDPositive', colour: '#5cb85c', holds: isPregnant },
  { label: 'PDNegative', title: 'PDNegative', colour: statusColours.PDNegative, holds: (scan) => isNotPregnant(scan) && scan.Status === 'PDNegative' },
]
/**
 * A scan falls in one group at most: Pregnant is true, false or missing, and within the last two a
 * single Status or reason decides.
 */
const groups: readonly Group[] = [
  ...diagnosed,
  {
    label: 'FreshCow',
    title: 'FreshCows',
    colour: statusColours.FreshCow,
    holds: (scan) => (isNotPregnant(scan) && scan.Status === 'FreshCow') || isLeftOut(scan, 'FreshCow'),
  },
  {
    label: 'NotSeenBulling',
    title: 'RepeatBreederNotSeenBulling',
    colour: statusColours.NotSeenBulling,
    // The same state has a shorter name as a Status than as a reason for not scanning, so each
    // side must be compared with its own.
    holds: (scan) => (isNotPregnant(scan) && scan.Status === 'NotSeenBulling') || isLeftOut(scan, 'RepeatBreederNotSeenBulling'),
  },
]

const resultDoughnut = (title: string, shown: readonly Group[], scans: readonly Scan[], texts: Texts): ReportChart =>
  doughnut(title, shown.map(({ label, colour, holds }) => ({ label: texts[label], colour, count: scans.filter(holds).length })))

/** Without scores there is nothing to head. */
const scoresByResult = (scans: readonly Scan[], texts: Texts): Above[] =>
  groups.some(({ holds }) => scans.some((scan) => scan.BCS && holds(scan)))
    ? [
      { kind: 'heading', text: texts.BodyConditionScoresByResult },
      { kind: 'charts', charts: groups.map(({ title, holds }) => conditionDoughnut(texts[title], scans.filter(holds))) },
    ]
    : []

/**
 * Reads the protocols from the scans themselves, so they must have been through withTreatments, or
 * those of the added treatments would be missing from the count.
 */
function treatmentsUsed(scans: readonly Scan[], texts: Texts): ReportTable {
  return tableOf<Used>({
    title: texts.TreatmentsUsed,
    search: false,
    rows: tallyByID(scans.flatMap(protocolsOn)),
    orders: [{ key: 'name' }],
    columns: [
      { key: 'name', label: texts.TreatmentProtocol, value: (one) => getProtocolName(one, texts) },
      { key: 'count', label: texts.NumberUsed, kind: 'number' },
    ],
  })
}

/**
 * These lists build on one another: a key added to animal is offered to all the tables below, one
 * added to cycle to all but that of the pregnant cows.
 */
const animal: readonly Key[] = ['ManagementID', 'ID', 'EventDate', 'Calved', 'BCS', 'LastService', 'CowComments', 'Comments']
const cycle: readonly Key[] = [...animal, 'LastHeat', 'Services']
const examination: readonly Key[] = [...cycle, 'LeftOvary', 'RightOvary', 'UterusVagina', 'Protocols', 'RecheckRequired']
const withKetosis: readonly Key[] = [...examination, 'SampleType', 'TestResult']

interface Listed {
  title: TextKey
  holds: (scan: Scan) => boolean
  keys: readonly Key[]
  groupBy?: Key
  note?: (texts: Texts, gestation: number) => string
}

/**
 * No scan is in two of these tables. They divide differently from the groups above: a cow scanned
 * as not pregnant with Status FreshCow is listed under NotPregnant, and the FreshCow table has
 * only those that were left out for that reason.
 */
const lists: readonly Listed[] = [
  {
    title: 'Pregnant',
    holds: isPregnant,
    keys: [...animal, 'Days', 'Viability', 'Multiple', 'RecheckRequired', 'Conception', 'Due'],
    // Names the same gestation that the Due column reckons with, as listed hands one number to
    // both.
    note: (texts, gestation) => `*${format(texts.CalvingDueDateBasedOnFORMATO0FORMATCDaysGestation, gestation)}`,
  },
  { title: 'NotPregnant', holds: isNotPregnant, keys: ['Status', ...examination], groupBy: 'Status' },
  // She was scored or remarked on, and nothing else.
  { title: 'NotScanned', holds: (scan) => isLeftOut(scan, ''), keys: [...cycle, 'RecheckRequired'] },
  { title: 'FreshCow', holds: (scan) => isLeftOut(scan, 'FreshCow'), keys: withKetosis },
  { title: 'RepeatBreeder', holds: (scan) => isLeftOut(scan, 'RepeatBreederNotSeenBulling'), keys: withKetosis },
]

function listed({ title, holds, keys, groupBy, note }: Listed, scans: readonly Scan[], texts: Texts, gestation: number): ReportPart {
  // The rows are chosen before the columns, because filledColumns has to judge by the rows of this
  // table and not by all the scans.
  const rows = scans.filter(holds)
  const columns: readonly Column<Scan>[] = columnsOf(texts, gestation).filter(({ key }) => keys.includes(key))
  return {
    title,
    orientation: 'l',
    tables: [tableOf<Scan>({ rows, columns: filledColumns(rows, columns), groupBy, orders: byAnimal, note: note?.(texts, gestation) })],
  }
}

/** A table for each result. */
export const scanParts = (scans: readonly Scan[], texts: Texts, task: Task): ReportPart[] => {
  // The length of gestation in days that the due dates rest on; the usual limits serve when there
  // is no current client.
  const { AGP } = getCurrentClient() ?? usualLimits
  return lists.map((list) => listed(list, scans.map((scan) => withTreatments(task, scan)), texts, AGP))
}

/**
 * Gives scanParts the scans as found, since it adds the treatments itself. The enriched copies
 * still carry their ChildDataEntries, so passing those would add each treatment's protocols a
 * second time.
 */
export const parts: Parts<Scan> = (found, texts, task) => {
  const scans = found.map((scan) => withTreatments(task, scan))
  // Why a cow may not have been scanned says nothing once she was.
  const results = latestTold(scans.filter(hasResult), ({ Pregnant }) => Pregnant != null)
  // The scores are drawn from all the scans that have one, not from the results, as a cow may be
  // scored without being scanned.
  const overview = [
    resultDoughnut(texts.PregnancyDiagnosesFORMATO0FORMATCAnimals, diagnosed, results, texts),
    resultDoughnut(texts.ScanningAndPDResultsFORMATO0FORMATCAnimals, groups, results, texts),
    conditionDoughnut(texts.BodyConditionScoresFORMATO0FORMATCAnimals, latestOfEach(scans.filter(({ BCS }) => BCS))),
  ]
  const treated = treatedIn(task)
  return [
    { title: 'Overview', above: [{ kind: 'charts', charts: overview }], tables: [treatmentsUsed(scans, texts)] },
    { title: 'BodyConditionScoring', above: scoresByResult(results, texts) },
    ...scanParts(found, texts, task),
    protocolsPart(treated, visitDate(task), texts),
    calendarPart(treated, task, texts),
  ]
}
