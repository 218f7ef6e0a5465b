/*
 * Sorts what the records of a beef visit hold into a series of report tables. Findings that a
 * record has once, such as a weight, go straight from the record into their table. Scans and
 * events are first gathered from all the records into two flat lists, from which each table picks
 * its own rows. A part is returned even when no row is left for it.
 */
import { calendarDays } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { animalName } from '@/models/clients/names'
import { usualLimits } from '@/models/clients/Client'
import { getCurrentClient } from '@/models/clients/current'
import { stageID, stageName } from '@/models/clients/growth'
import { BF_BCS } from '@/models/entries/beef/beefEvents'
import { eventsIn, scanIn, type Beef, type BeefEvent } from '@/models/entries/beef/beefFindings'
import { BF_TREATMENT } from '@/models/entries/calves/calfEvents'
import type { Scan } from '@/models/entries/findings'
import { BF_HW } from '@/models/entries/calves/weight'
import { serviceMethods, type BreedingEventType } from '@/static/breeding'
import { calfHealthOptions, calvingCodes, cowHealthOptions } from '@/static/calving'
import { optionText, type Option } from '@/static/options'
import { filledColumns, type Column } from '@/ui/tableRows'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart } from './report'
import { columnsOf, type Key } from './scanningColumns'

/** A table about what each record holds once. */
const perAnimal = (title: ReportPart['title'], rows: readonly Beef[], columns: readonly Column<Beef>[], texts: Texts): ReportPart => ({
  title,
  tables: [tableOf<Beef>({ rows, orders: byAnimal, columns: [{ key: 'EventDate', label: texts.Date, kind: 'date' }, ...animalColumns(texts), ...columns] })],
})

/**
 * Shared by both scan tables, so a key added here appears in each of them.
 */
const animal: readonly Key[] = ['EventDate', 'ManagementID', 'ID']
const remarks: readonly Key[] = ['RecheckRequired', 'CowComments', 'Comments']
/**
 * The order matters: parts takes the results apart by position, the pregnant first.
 */
const scanTables = [
  { title: 'Pregnant', isPregnant: true, keys: [...animal, 'Days', 'Viability', 'Multiple', ...remarks] },
  { title: 'NotPregnant', isPregnant: false, keys: [...animal, 'Status', 'LeftOvary', 'RightOvary', 'UterusVagina', 'Protocols', ...remarks] },
] as const satisfies readonly { title: ReportPart['title']; isPregnant: boolean; keys: readonly Key[] }[]

/**
 * Picks one table's rows and columns from what all scans share, so a new table needs only another
 * entry in scanTables.
 */
function scanPart({ title, isPregnant, keys }: (typeof scanTables)[number], scans: readonly Scan[], texts: Texts): ReportPart {
  // Without a current client, the usual limits stand in for the client's own.
  const { AGP } = getCurrentClient() ?? usualLimits
  // The keys only choose. The columns keep the order that columnsOf gives them, so rearranging the
  // keys changes nothing on the page.
  const columns: readonly Column<Scan>[] = columnsOf(texts, AGP).filter(({ key }) => (keys as readonly Key[]).includes(key))
  // Compared strictly: a scan whose Pregnant is neither true nor false stands in neither table.
  return { title, orientation: 'l', tables: [tableOf<Scan>({ rows: scans.filter(({ Pregnant }) => Pregnant === isPregnant), columns, orders: byAnimal })] }
}

/**
 * A column for a question with fixed answers: the event stores a code, and the options give its
 * wording.
 */
const answer = (key: keyof BeefEvent & string, label: string, options: readonly Option[], texts: Texts): Column<BeefEvent> => ({
  key,
  label,
  // An event without this answer is looked up as an empty string, not as the text "undefined".
  text: (event) => optionText(options, String(event[key] ?? ''), texts),
})

/** Events stand by animal, the latest first. */
function eventPart(
  title: ReportPart['title'],
  type: BreedingEventType,
  events: readonly BeefEvent[],
  more: readonly Column<BeefEvent>[],
  texts: Texts,
): ReportPart {
  // Title and type are passed separately because they can differ: the weaning table is filled from
  // events of type "Dry Off".
  const rows = events.filter(({ Type }) => Type === type)
  // The date column is headed by the table's own title, so title must also be a key of the texts.
  // The days lie between the event and the date of its record.
  const columns: Column<BeefEvent>[] = [
    { key: 'Animal', label: texts.AnimalID, value: ({ ManagementID, ID }) => animalName({ ManagementID, AnimalID: ID }) },
    { key: 'Date', label: texts[title], kind: 'date', main: true },
    { key: 'Days', label: texts.DaysBefore, kind: 'number', value: ({ Date, EventDate }) => calendarDays(Date, EventDate) },
    ...more,
    { key: 'Comment', label: texts.Comments, wide: true },
  ]
  return {
    title,
    tables: [tableOf<BeefEvent>({ rows, groupBy: 'Animal', orders: [{ key: 'Date', descending: true }], columns: filledColumns(rows, columns) })],
  }
}

export const parts: Parts<Beef> = (records, texts) => {
  // One record may give several scans or events, or none, so these lists can be longer or shorter
  // than the records.
  const [scans, events] = [records.flatMap(scanIn), records.flatMap(eventsIn)]
  const [pregnant, empty] = scanTables.map((table) => scanPart(table, scans, texts))
  // The parts appear in this order. For the tables with one row per record, the finding is wrapped
  // in its model just to ask whether it is blank, which drops records with nothing to show. The
  // columns then read the plain finding, hence the ?. in them. Weight is first told about its
  // record before it is asked.
  return [
    perAnimal('BodyConditionScoring', records.filter(({ BCS }) => !new BF_BCS(BCS).isBlank()), [
      { key: 'Score', label: texts.BodyConditionScoring, kind: 'number', main: true, value: ({ BCS }) => BCS?.Score },
      { key: 'Comments', label: texts.Comments, wide: true, value: ({ BCS }) => BCS?.Comments },
    ], texts),
    eventPart('Calving', 'Calving', events, [
      answer('CalvingCode', texts.CalvingCode, calvingCodes, texts),
      answer('CowHealth', texts.CowHealth, cowHealthOptions, texts),
      answer('CalfHealth', texts.CalfHealth, calfHealthOptions, texts),
      { key: 'CalfID', label: texts.CalfId },
    ], texts),
    eventPart('Heat', 'Heat', events, [], texts),
    pregnant!,
    empty!,
    eventPart('Service', 'Service', events, [answer('Method', texts.Method, serviceMethods, texts), { key: 'BullName', label: texts.BullName }], texts),
    perAnimal('Treatments', records.filter(({ TREATMENT }) => !new BF_TREATMENT(TREATMENT).isBlank()), [
      { key: 'TreatmentDate', label: texts.TreatmentDate, kind: 'date', value: ({ TREATMENT }) => TREATMENT?.Date },
      { key: 'Reason', label: texts.ReasonForTreatment, wide: true, value: ({ TREATMENT }) => TREATMENT?.Reason },
    ], texts),
    eventPart('Weaning', 'Dry Off', events, [], texts),
    perAnimal('Weight', records.filter((record) => !new BF_HW(record.HW).tell(record).isBlank()), [
      { key: 'DOB', label: texts.Dob, kind: 'date', value: ({ HW }) => HW?.DOB },
      { key: 'BirthWeight', label: texts.BirthWeight, kind: 'number', value: ({ HW }) => HW?.BirthWeight },
      { key: 'Weight', label: texts.WeightKg, kind: 'number', main: true, value: ({ HW }) => HW?.Weight },
      { key: 'Stage', label: texts.Stage, value: ({ HW }) => stageName(stageID(HW?.Stage ?? ''), HW?.Stage, texts) },
      { key: 'Notes', label: texts.Notes, wide: true, value: ({ HW }) => HW?.Notes },
    ], texts),
  ]
}
