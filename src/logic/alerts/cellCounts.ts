import { long } from '@/core/dates'
import { format, type TextKey, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import type { CellCounts } from '@/data/contract/alerts'
import type { AlertModel } from '@/models/alerts/AlertModel'
import { usualLimits, type Client } from '@/models/clients/Client'
import { reportType } from '@/static/reports'
import { cellCountCategories, getSCCCategoryColor } from '@/static/udder'
import { whole, type Column } from '@/ui/tableRows'
import type { DocumentKind } from '../documents/kinds'
import { documentFrom, tableOf, withContent, type Above, type ReportChart, type ReportPart, type Shown } from '../reports/report'
import { reportsAlert } from './documents'

export type CountedCow = CellCounts['ICSCCs'][number]

/** As the practice sends them. Where it names no threshold, the client's counts: with none at all, every cow would be a new case. */
export function countsFrom(data: Partial<CellCounts> | null, client: Pick<Client, 'SCC_Threshold'> | null): CellCounts {
  const Threshold = [data?.Threshold, client?.SCC_Threshold].map(Number).find((limit) => limit > 0) ?? usualLimits.SCC_Threshold
  return { Threshold, ICSCCs: data?.ICSCCs ?? [] }
}

/** In the order in which the bars stand. */
const categories = Object.keys(cellCountCategories)

/** What a cow's last two counts say. From the threshold on a count is high; one that was never taken isn't. */
function categoryOf({ LastResult, PreviousResult }: CountedCow, threshold: number): string {
  const isHigh = (count: number | null | undefined): boolean => count != null && Number(count) >= threshold
  if (isHigh(LastResult)) return isHigh(PreviousResult) ? 'Chronic' : 'NewInfection'
  return isHigh(PreviousResult) ? 'Cured' : 'Clear'
}

const columnsOf = (texts: Texts): Column<CountedCow>[] => [
  { key: 'ManagementID', label: texts.ManagementID },
  { key: 'AnimalID', label: texts.AnimalID, text: ({ AnimalID }) => whole(AnimalID ?? '') },
  { key: 'MilkID', label: texts.MilkRecordOfficalId, text: ({ MilkID }) => (MilkID ?? '').replace(/\s/g, '') },
  { key: 'LastDate', label: texts.LastDate, kind: 'date' },
  { key: 'LastResult', label: texts.LastIcscc, kind: 'number', main: true },
  { key: 'PreviousDate', label: texts.PreviousDate, kind: 'date' },
  { key: 'PreviousResult', label: texts.PreviousIcscc, kind: 'number' },
  { key: 'LastDryOffDate', label: texts.LastDryOff, kind: 'date' },
]

/** Their cows have a tab each, those that need the vet first. The client reads of these alone. */
const cases = [
  {
    title: 'NewCases',
    category: 'NewInfection',
    note: 'TheAnimalsBelowHaveExceededTheHoldingThresholdOfFORMATO0FORMATCForTheirLastIcsccRecording',
  },
  {
    title: 'PotentialChronicCases',
    category: 'Chronic',
    note: 'TheAnimalsBelowHaveExceededTheHoldingThresholdOfFORMATO0FORMATCForTheirLast2IcsccRecordings',
  },
  { title: 'Cured', category: 'Cured' },
  { title: 'FreeOfInfection', category: 'Clear' },
] as const satisfies readonly { title: TextKey; category: string; note?: TextKey }[]

/** What a milk recording says of a herd beside the one before. On the screen, where a tap opens a cow, it names all that the bars count. */
export function partsOfCounts({ Threshold, ICSCCs: cows }: CellCounts, texts: Texts, open?: (cow: CountedCow) => void): ReportPart[] {
  const groups = groupBy(cows, (cow) => categoryOf(cow, Threshold))
  const counts = categories.map((category) => groups.get(category)?.length ?? 0)
  const bars: ReportChart = {
    title: cows[0]
      ? format(texts.IcsccResultsForAnimalsTestedOnFORMATO0FORMATCAgainstPreviousRecordingThresholdFORMATO1FORMATC, long(cows[0].LastDate) ?? '', Threshold)
      : texts.ICSCCResults,
    drawing: {
      kind: 'bar',
      bars: 'lying',
      categories: categories.map((category, index) => `${texts[cellCountCategories[category]!.title]} (${counts[index]})`),
      series: [{ values: counts, colours: categories.map((category) => getSCCCategoryColor(category)!) }],
      x: { title: '', min: 0, step: Math.ceil(Math.max(...counts) / 6) },
      tip: (_, count) => format(texts.FORMATO0FORMATCTests, count),
    },
  }
  return withContent([
    {
      title: 'Overview',
      above: [
        { kind: 'text', text: format(texts.AnimalsTestedTotalFORMATO0FORMATC, cows.length) },
        cows.length ? { kind: 'charts', charts: [bars] } : { kind: 'heading', text: bars.title },
      ],
    },
    ...cases.filter((one) => open || 'note' in one).map((one): ReportPart => ({
      title: one.title,
      tables: [tableOf<CountedCow>({
        rows: groups.get(one.category) ?? [],
        columns: columnsOf(texts),
        note: ['note' in one && format(texts[one.note], Threshold), open && texts.ClickOnRowToViewAnimalHistory].filter(Boolean).join('. '),
        orders: [{ key: 'ManagementID' }],
        open,
      })],
    })),
  ])
}

/** The client's copy, below what the vet writes about it. */
export const cellCountDocument = (alert: AlertModel, counts: CellCounts, shown?: Shown): DocumentKind =>
  documentFrom(
    {
      type: reportType.AlertDocument,
      name: 'Other Documents',
      logged: 'ICSCC',
      orientation: 'l',
      title: (texts) => texts.ICSCCAlertReport,
      notesOnPaper: true,
      needsNoAddress: true,
      queued: reportsAlert(alert),
    },
    async (texts, { subject = '', notes }) => {
      const written: Above[] = [{ kind: 'heading', text: subject }, { kind: 'text', text: notes }]
      return withContent([{ title: 'Notes', above: written.filter((one) => 'text' in one && one.text.trim()) }, ...partsOfCounts(counts, texts)])
    },
    shown,
  )
