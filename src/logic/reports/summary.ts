import { calendarDays, isLater, localText, minusMonths, readDate, startOfToday, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { hasText, type TextKey, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import type { ClientRecord } from '@/data/contract/clients'
import { getNameFromId } from '@/data/libraries/names'
import { animalsLookup, type Animal } from '@/models/clients/animals'
import type { Client } from '@/models/clients/Client'
import { membersOf } from '@/models/clients/groups'
import type { Holding } from '@/models/clients/Holding'
import { readField } from '@/models/clients/rules'
import type { Task } from '@/models/tasks/Task'
import { conditionFields } from '@/static/conditions'
import { systemGroups } from '@/static/groups'
import { reportType } from '@/static/reports'
import type { Colour, Column } from '@/ui/tableRows'
import type { DocumentKind, Inputs } from '../documents/kinds'
import { doughnut, share } from './doughnuts'
import { documentFrom, tableOf, tally, withContent, type Above, type ReportChart, type ReportPart } from './report'

/** How a client stands. */
export interface Summary {
  client: Client
  /** The visit on which somebody wants to know, if there is one. */
  task: Task | null
  /** The live animals on the device. */
  herd: readonly Animal[]
  /** How many of them belong to the groups of which a vet asks first. */
  counts: readonly { group: string; name: TextKey; count: number }[]
}

const counted: readonly TextKey[] = [
  'JohnesPositive',
  'HighScc',
  'ExceededVwp',
  'OverConditioned',
  'UnderConditioned',
  'CalvedLastMonth',
  'ScannedLastMonth',
  'ServedLastMonth',
]

/** As the device knows it now. */
export const summarise = (client: Client, task: Task | null): Summary => ({
  client,
  task,
  herd: animalsLookup.value,
  counts: systemGroups.filter(({ name }) => counted.includes(name)).map(({ ID, name }) => ({ group: ID, name, count: membersOf(ID).length })),
})

// ---------------------------------------------------------------- the herd

/** Those that the visit is about, if the client has animals elsewhere too: the herd is only theirs then. */
export function visitedHoldings({ client, task }: Summary): readonly Holding[] | null {
  const isVisited = ({ ID }: Holding): boolean => !!task?.HoldingIDs.some((id) => sameId(id, ID))
  const visited = client.Holdings.filter(isVisited)
  return visited.length && client.Holdings.some((holding) => holding.Animals && !isVisited(holding)) ? visited : null
}

export const countAnimals = (summary: Summary): number => visitedHoldings(summary)?.reduce((sum, { Animals }) => sum + Animals, 0) ?? summary.client.Animals

const colours: Readonly<Record<string, Colour>> = { Male: '#25a0da', Female: '#ff6900', Bull: '#d8e404', Dairy: '#8ebc00', SucklerBeef: '#e61e26' }
const colourOf = (value: string): Colour => colours[value] ?? '#999999'

const wordOf = (value: string, texts: Texts): string => (hasText(value) ? texts[value] : value)

/** As the texts name it: "Suckler/Beef" is `SucklerBeef`. */
const valueOf = (animal: Animal, field: 'Sex' | 'BreedType'): string => animal[field]?.replace('/', '') || 'Unknown'

const doughnutOf = (title: string, herd: readonly Animal[], field: 'Sex' | 'BreedType', texts: Texts): ReportChart =>
  doughnut(
    title,
    [...tally(herd.map((animal) => valueOf(animal, field)))].map(([value, count]) => ({ label: wordOf(value, texts), colour: colourOf(value), count })),
    share,
  )

/** A bar for each category, which shows how many of its animals are of each sex. */
function barsOf(
  title: string,
  herd: readonly Animal[],
  categories: readonly string[],
  categoryOf: (animal: Animal) => string | undefined,
  texts: Texts,
): ReportChart {
  const series = [...groupBy(herd, (animal) => valueOf(animal, 'Sex'))].map(([sex, animals]) => {
    const counts = tally(animals.map(categoryOf))
    return { label: wordOf(sex, texts), colour: colourOf(sex), values: categories.map((category) => counts.get(category) ?? 0) }
  })
  return { title, half: true, drawing: { kind: 'bar', bars: 'stacked', series, categories, y: { title: '' } } }
}

/** In whole years. */
const ages = ['0-1', '1-2', '2-3', '3-4', '4-5', '5-6', '6-7', '7-8', '8+'] as const
const ageInYears = conditionFields.find(({ label }) => label === 'AgeYears')!.ID

/** Without a date of birth, none. */
const ageOf = (animal: Animal, now: WallTime): string | undefined => ages[Math.min(Math.max(Number(readField(ageInYears, animal, now)), 0), ages.length - 1)]

function chartsOf(herd: readonly Animal[], texts: Texts): ReportChart[] {
  const now = localText()
  const breedOf = ({ BreedCode }: Animal): string => BreedCode || texts.Unknown
  return [
    doughnutOf(texts.BreakdownBySex, herd, 'Sex', texts),
    doughnutOf(texts.DairyVsSucklerBeefBreed, herd, 'BreedType', texts),
    barsOf(texts.BreakdownByAge, herd, ages, (animal) => ageOf(animal, now), texts),
    barsOf(texts.BreakdownByBreed, herd, [...new Set(herd.map(breedOf))], breedOf, texts),
  ]
}

// ---------------------------------------------------------------- what has happened

type Visit = NonNullable<ClientRecord['Tasks']>[number]
type FarmEvent = ClientRecord['Events'][number]

const newestFirst = [{ key: 'Date', descending: true }] as const

/** A phone shows the name large, with the days beside it. */
const columnsAround = <Row extends { Date: WallTime; Name: string }>(texts: Texts, between: readonly Column<Row>[]): Column<Row>[] => [
  { key: 'Date', label: texts.Date, kind: 'date', value: ({ Date }) => Date },
  { key: 'Name', label: texts.Name, value: ({ Name }) => Name },
  ...between,
  // What is planned is yet to come.
  {
    key: 'Days',
    label: texts.DaysAgo,
    kind: 'number',
    main: true,
    value: ({ Date }) => (isLater(Date, startOfToday()) ? null : calendarDays(Date, startOfToday())),
  },
]

function activityOf({ Tasks, Events }: Pick<Client, 'Tasks' | 'Events'>, texts: Texts, note?: string): ReportPart[] {
  const visits = tableOf<Visit>({
    rows: Tasks,
    note,
    orders: newestFirst,
    search: Tasks.length > 10,
    columns: columnsAround(texts, [
      { key: 'Type', label: texts.Type, text: ({ Type }) => wordOf(Type, texts) },
      { key: 'Vet', label: texts.Vet },
      { key: 'DataEntries', label: texts.DataEntries, kind: 'number' },
    ]),
  })
  const events = tableOf<FarmEvent>({
    rows: Events,
    note,
    orders: newestFirst,
    search: Events.length > 10,
    columns: columnsAround(texts, [{ key: 'Type', label: texts.Type, text: ({ Type }) => wordOf(Type, texts) }]),
  })
  return [{ title: 'Tasks', tables: [visits] }, { title: 'Events', tables: [events] }]
}

// ---------------------------------------------------------------- screen and document

/** The tabs below the herd's counts. Without animals, `missing` says why. */
export const partsOfSummary = ({ client, herd }: Summary, texts: Texts, missing: string): ReportPart[] => withContent([
  { title: 'HerdOverview', above: [herd.length ? { kind: 'charts', charts: chartsOf(herd, texts) } : { kind: 'text', text: missing }] },
  ...activityOf(client, texts),
])

/** The notes begin with what matters. */
const noteLines = 8

/** What the office has written to the vet isn't for the client. Farmers write to themselves. */
const showsNotes = ({ isOut }: Inputs): boolean => !isOut || !session.isBrisvo

function visitLines({ Title, Type, ClientName, Location, Notes }: Task, inputs: Inputs): string {
  const { texts } = inputs
  const facts = [
    [texts.Title, Title],
    // A type that the practice no longer has is left out.
    [texts.Type, getNameFromId('Task_Types', String(Type), texts)],
    [texts.Client, ClientName],
    [texts.Location, Location],
    [texts.Notes, showsNotes(inputs) && Notes.trim().split('\n').slice(0, noteLines).join('\n')],
  ]
  return facts.flatMap(([label, value]) => (value ? `${label}: ${value}` : [])).join('\n')
}

function herdPart(summary: Summary, texts: Texts): ReportPart {
  const { herd, counts } = summary
  const holdings = visitedHoldings(summary)
  const above: Above[] = [
    { kind: 'heading', text: texts.HerdOverview },
    {
      kind: 'facts',
      facts: [
        { label: texts.Animals, value: String(countAnimals(summary)) },
        ...(herd.length ? counts : []).map(({ name, count }) => ({ label: texts[name], value: String(count) })),
      ],
    },
    { kind: 'charts', charts: chartsOf(herd, texts) },
  ]
  return { title: 'HerdOverview', above: holdings ? above.toSpliced(1, 0, { kind: 'text', text: namesOf(holdings) }) : above }
}

export const namesOf = (holdings: readonly Holding[]): string => holdings.map(({ Name }) => Name).join(', ')

function lastYear({ Tasks, Events }: Client): Pick<Client, 'Tasks' | 'Events'> {
  const start = readDate(minusMonths(startOfToday(), 12))
  const isRecent = ({ Date }: { Date: WallTime }): boolean => !readDate(Date)?.isBefore(start) && !isLater(Date, startOfToday())
  return { Tasks: Tasks.filter(isRecent), Events: Events.filter(isRecent) }
}

/** The client's copy, as the herd stands now: the user may have turned to another one when it is made. */
export const summaryDocument = (summary: Summary): DocumentKind =>
  documentFrom(
    { type: reportType.Summary, name: 'Summary', orientation: 'p', title: (texts) => texts.SummaryReport },
    async (texts, inputs) => withContent([
      ...(summary.task ? [{ title: 'Summary', above: [{ kind: 'text', text: visitLines(summary.task, inputs) }] } as const] : []),
      herdPart(summary, texts),
      ...activityOf(lastYear(summary.client), texts, texts.TheLast12Months),
    ]),
  )
