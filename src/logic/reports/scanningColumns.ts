/*
 * Defines the columns that the scanning tables choose from, and how each value of a scan is
 * worded. Counts of days are parsed with 0 for what can't be read, and the helpers then decide
 * whether 0 means today or unknown. Where a column has both value and text, the first is the bare
 * number or date and the second its wording. The length of gestation comes in from the caller and
 * moves only the due date.
 */
import { minusDays, sameDay, short, type WallTime } from '@/core/dates'
import { format, hasText, type TextKey, type Texts } from '@/core/texts'
import { TryParseInt } from '@/core/values'
import { chosenOn, type Scan } from '@/models/entries/findings'
import { isNullOrEmpty } from '@/models/treatments/names'
import { withItsComma } from '@/static/figures'
import { ketoUnits } from '@/static/ketosis'
import { counted } from '@/static/units'
import { whole, type Colour, type Column } from '@/ui/tableRows'

type Days = Scan['Days'] | null

/** Of a cow that isn't pregnant. */
export const statusColours = { PDNegative: '#d9534f', FreshCow: '#ec971f', NotSeenBulling: '#286090' } as const satisfies Partial<Record<TextKey, Colour>>

/**
 * Status may be any string, so it is looked up in a Map: one without a colour gives null, and so
 * does a missing one.
 */
const colourOf = ({ Status }: Scan): Colour | null => new Map<string, Colour>(Object.entries(statusColours)).get(Status ?? '') ?? null

/**
 * Translates what is a known text key and shows anything else as it was recorded; null and
 * undefined become an empty string.
 */
const worded = (text: string | null | undefined, texts: Texts): string => (text && hasText(text) ? texts[text] : (text ?? ''))

const inDays = (days: Days, texts: Texts): string => (days ? whole(counted(days, 'Days', texts)) : '')

/** `noted`: an event of the day itself is 0 days ago, as is one that never happened. */
function dayBefore({ EventDate }: Scan, days: Days, noted: readonly (WallTime | null)[], texts: Texts): string {
  const count = TryParseInt(days, 0)
  // A count of 0 is believed only if a noted date falls on the day of the scan. With 21 the text
  // is the date 21 days earlier and the count in brackets; with 0 and a heat noted that day it is
  // the scan's own date and 0 days; with 0 and no such date it is empty.
  const isKnown = count > 0 || noted.some((date) => sameDay(date, EventDate))
  return isKnown ? `${short(minusDays(EventDate, count)) ?? ''} (${whole(counted(count, 'Days', texts))})` : ''
}

/**
 * The delay stands once, behind all the names, and is left out when it is 0 or when there are no
 * names.
 */
function protocols(scan: Scan, texts: Texts): string {
  const names = chosenOn(scan, 'TreatmentProtocol', texts)
  const delay = TryParseInt(scan.Delay, 0)
  return names && delay > 0 ? `${names} (${format(texts.DelayFORMATO0FORMATCDays, delay)})` : names
}

/** "2 (UM)": one letter for each, as the record has them. */
const foetuses = ({ Multiple = '', Sex = [] }: Scan): string => (Sex.length ? `${Multiple} (${Sex.map(({ ID }) => ID).join('')})` : String(Multiple))

function calvingToConception({ Calved, Days }: Scan): number | null {
  const [calved, pregnant] = [TryParseInt(Calved, 0), TryParseInt(Days, 0)]
  // Calved 150 days ago and 60 days pregnant gives 90. A cow with no known calving has 0 there,
  // which is never more than her days pregnant, so she gets null instead of a negative number.
  return pregnant > 0 && calved > pregnant ? calved - pregnant : null
}

function due({ EventDate, Days }: Scan, gestation: number): WallTime | null {
  const pregnant = TryParseInt(Days, 0)
  // Subtracting a negative number moves forward: at 60 days pregnant and a gestation of 280,
  // minusDays gets -220, which is 220 days after the scan. Without days pregnant there is no due
  // date.
  return pregnant ? minusDays(EventDate, pregnant - gestation) : null
}

/** What the report's tables can show. Each chooses from it, and the order is the same in all of them. */
export const columnsOf = (texts: Texts, gestation: number) =>
  [
    { key: 'Status', label: texts.Status, text: ({ Status }) => worded(Status, texts), colour: colourOf },
    { key: 'ManagementID', label: texts.ManagementID },
    { key: 'ID', label: texts.AnimalID, text: ({ ID = '' }) => whole(ID) },
    { key: 'EventDate', label: texts.EventDate, kind: 'date', text: ({ EventDate }) => short(EventDate) ?? '' },
    // A heifer hasn't calved 0 days ago.
    { key: 'Calved', label: texts.DaysCalved, kind: 'number', value: ({ Calved, CalvedDate }) => TryParseInt(Calved, 0) || (CalvedDate ? 0 : '') },
    { key: 'BCS', label: texts.BCS, kind: 'number' },
    { key: 'LastHeat', label: texts.LastHeat, kind: 'number', align: 'left', text: (scan) => dayBefore(scan, scan.LastHeat, [scan.HeatDate ?? null], texts) },
    {
      key: 'LastService',
      label: texts.LastService,
      kind: 'number',
      align: 'left',
      // A cow may have several service dates, and one of them on the day of the scan is enough to
      // make 0 days a real answer.
      text: (scan) => dayBefore(scan, scan.LastService, scan.ServiceDates ?? [], texts),
    },
    { key: 'Services', label: texts.Services, kind: 'number' },
    { key: 'LeftOvary', label: texts.LeftOvary, value: (scan) => chosenOn(scan, 'LeftOvary', texts) },
    { key: 'RightOvary', label: texts.RightOvary, value: (scan) => chosenOn(scan, 'RightOvary', texts) },
    { key: 'UterusVagina', label: texts.UterusVaginalExam, value: (scan) => chosenOn(scan, 'UterusVagina', texts) },
    {
      key: 'SampleType',
      label: texts.Ketotest,
      // The threshold is added only behind a sample type, so that it never stands in the cell
      // alone.
      text: ({ SampleType, Threshold }) => worded(SampleType, texts) + (SampleType && Threshold ? withItsComma(` (${Threshold} ${ketoUnits.Blood})`) : ''),
    },
    {
      key: 'TestResult',
      label: texts.Result,
      // A sample type without a unit leaves a space behind the number, which the trim takes off.
      text: ({ TestResult, SampleType }) => (isNullOrEmpty(TestResult) ? '' : withItsComma(`${TestResult} ${ketoUnits[SampleType ?? ''] ?? ''}`).trim()),
    },
    { key: 'Protocols', label: texts.TreatmentProtocols, value: (scan) => protocols(scan, texts) },
    { key: 'Days', label: texts.DaysPregnant, kind: 'number' },
    { key: 'Viability', label: texts.Viability, text: ({ Viability }) => worded(Viability, texts) },
    { key: 'Multiple', label: texts.Multiple, text: foetuses },
    { key: 'CowComments', label: texts.CowComments, value: (scan) => chosenOn(scan, 'CowComment', texts) },
    { key: 'Comments', label: texts.Notes, wide: true },
    { key: 'RecheckRequired', label: texts.RecheckRequired, value: ({ RecheckRequired }) => (RecheckRequired ? texts.Yes : texts.No) },
    {
      key: 'Conception',
      label: texts.CalvingToConception,
      kind: 'number',
      align: 'left',
      value: calvingToConception,
      // Uses the same calculation as value, so that number and wording agree; null becomes an
      // empty cell.
      text: (scan) => inDays(calvingToConception(scan), texts),
    },
    {
      key: 'Due',
      label: texts.CalvingDueDateASTERIX,
      kind: 'date',
      main: true,
      value: (scan) => due(scan, gestation),
      text: (scan) => short(due(scan, gestation)) ?? '',
    },
  ] as const satisfies readonly Column<Scan>[]

/**
 * The as const above keeps each key a literal, so this is the union of the real column keys, and a
 * list in scanning.ts that names a column which isn't here doesn't compile.
 */
export type Key = ReturnType<typeof columnsOf>[number]['key']
