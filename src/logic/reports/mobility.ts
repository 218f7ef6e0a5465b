import { calendarDays, dayStart, minusDays, short, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import type { Texts } from '@/core/texts'
import { groupBy, TryParseInt } from '@/core/values'
import { commentWords } from '@/data/libraries/names'
import { _getAnimal, animalsLookup } from '@/models/clients/animals'
import type { ScoredCow } from '@/models/entries/findings'
import { feet } from '@/models/entries/feet/mobility'
import type { MobilityCategory, MobilityScale, MobilityScore } from '@/static/mobility'
import { seriesColour, type Drawing } from '@/ui/chart'
import { sortRows, type Colour, type Column } from '@/ui/tableRows'
import { latestOfEach } from '../entries/findings'
import { doughnut, share } from './doughnuts'
import { animalColumns, tableOf, tally, type Parts, type ReportPart } from './report'

/** A cow with what her scores together say; without a category when she isn't one of the herd, or has no score. */
interface JudgedCow extends ScoredCow {
  category?: MobilityCategory
  /** On which she was judged, of the herd's earlier days. */
  earlier: Scores
}

/** When the herd was scored, counted back from the day that the report is about. */
interface ScoringDays {
  day: WallTime | null
  /** How many days before it, the latest first. */
  earlier: readonly number[]
  /** Those of each farm. */
  ofFarm: ReadonlyMap<string, readonly number[]>
  /** The same for each date that stands in the herd's history. */
  daysBefore: ReadonlyMap<string, number | null>
}

/** The day on which most of them were scored; the last one of several. */
function mainDay(cows: readonly ScoredCow[]): WallTime | null {
  const counts = tally(cows.flatMap(({ EventDate }) => dayStart(EventDate) || []))
  const [first] = [...counts].sort(([day, count], [otherDay, others]) => others - count || (day < otherDay ? 1 : -1))
  return first?.[0] ?? null
}

function scoringDays(cows: readonly ScoredCow[]): ScoringDays {
  const day = mainDay(cows)
  // A herd is scored on few days: thousands of scores share their dates.
  const dates = new Set(animalsLookup.value.flatMap(({ MobilityScores }) => (MobilityScores ?? []).map(({ ScoreDate }) => ScoreDate)))
  const daysBefore = new Map([...dates].map((date) => [date, calendarDays(date, day)]))
  const farms = new Set(cows.flatMap(({ UID }) => farmOf(UID) ?? []))
  const ofFarm = new Map(
    [...groupBy(animalsLookup.value, ({ HoldingID }) => upper(HoldingID))].filter(([farm]) => farms.has(farm)).map(([farm, herd]) => {
      const past = herd.flatMap(({ MobilityScores }) => (MobilityScores ?? []).map(({ ScoreDate }) => daysBefore.get(ScoreDate) ?? 0))
      return [farm, latestDays(past.filter((days) => days > 0)).slice(0, 4)]
    }),
  )
  return { day, earlier: latestDays([...ofFarm.values()].flat()), ofFarm, daysBefore }
}

const latestDays = (days: readonly number[]): number[] => [...new Set(days)].sort((one, other) => one - other)

/** A client may have several, each of which is scored on days of its own. */
function farmOf(UID: string): string | undefined {
  const animal = _getAnimal(UID)
  return animal ? upper(animal.HoldingID) : undefined
}

type Scores = readonly (number | null | undefined)[]

/** Hers on the herd's earlier days: null where she has none, undefined for days that aren't before this very score. */
function scoresBefore(cow: ScoredCow, { day, earlier, ofFarm, daysBefore }: ScoringDays): Scores {
  const history = _getAnimal(cow.UID)?.MobilityScores ?? []
  const scoreOn = (days: number): number | null => TryParseInt(history.findLast(({ ScoreDate }) => daysBefore.get(ScoreDate) === days)?.Score, null)
  // A task may take several days, and the practice may have sent back the scores of the first.
  const own = calendarDays(cow.EventDate, day) ?? 0
  const hers = ofFarm.get(farmOf(cow.UID) ?? '') ?? []
  return earlier.map((days) => (days > own && hers.includes(days) ? scoreOn(days) : undefined))
}

/** The latest of them, as many as count with the present one. */
const judgedOn = (scores: Scores, count: number): Scores =>
  scores.map((score, index) => (scores.slice(0, index).filter((other) => typeof other === 'number').length < count - 1 ? score : null))

function judge(cow: ScoredCow, days: ScoringDays, scale: MobilityScale): JudgedCow {
  const now = TryParseInt(cow.Score, null)
  if (now === null || !_getAnimal(cow.UID)) return { ...cow, earlier: [] }
  const scores = scoresBefore(cow, days)
  // The null at the end stands for all the days before: a cow without any earlier score is judged too.
  const key = scale.calculateFromScores([now, ...scores.filter((score) => score !== undefined), null])
  const category = scale.categories.find(({ dataKey }) => dataKey === key)
  return { ...cow, category, earlier: judgedOn(scores, category?.previousCount ?? 0) }
}

const countScore = (cows: readonly ScoredCow[], { dataKey }: MobilityScore): number => cows.filter(({ Score }) => String(Score) === dataKey).length

function overview(cows: readonly JudgedCow[], { scores, categories, showsUnknown }: MobilityScale, texts: Texts): ReportPart {
  const dynamics = categories.map((one) => ({ label: texts[one.res], colour: one.color, count: cows.filter(({ category }) => category === one).length }))
  // Also of those whose score isn't on the scale.
  const ofAll = (count: number): string => share(count, cows.length)
  const unknown = { label: texts.Unknown, colour: '#777777', count: cows.filter(({ category }) => !category).length }
  return {
    title: 'Overview',
    above: [{
      kind: 'charts',
      charts: [
        doughnut(texts.LamenessDynamics, showsUnknown && unknown.count ? [...dynamics, unknown] : dynamics, ofAll),
        doughnut(
          texts.CurrentScoresBreakdown,
          scores.map((score) => ({ label: texts[score.res], colour: score.button, count: countScore(cows, score) })),
          ofAll,
        ),
      ],
    }],
  }
}

interface Group {
  name: string
  colour: Colour
  cows: readonly ScoredCow[]
}

function groupsOf(cows: readonly ScoredCow[]): Group[] {
  const groups = groupBy(cows, ({ Group: group }) => group ?? '')
  const names = sortRows([...groups.keys()], [{ key: 'name', label: '', value: (name) => name }], [{ key: 'name' }])
  return names.map((name, index) => ({ name: name || '–', colour: seriesColour(index), cows: groups.get(name)! }))
}

/** Says something only where there are groups to compare. */
function groupScores(cows: readonly ScoredCow[], { scores }: MobilityScale, texts: Texts): ReportPart {
  const groups = groupsOf(cows)
  if (groups.length < 2) return { title: 'GroupScores' }
  const percent = (group: Group, score: MobilityScore): number => (100 * countScore(group.cows, score)) / group.cows.length
  const column = (score: MobilityScore): Column<Group> => ({
    key: score.res,
    label: texts[score.res],
    kind: 'number',
    value: (group) => percent(group, score),
    text: (group) => share(countScore(group.cows, score), group.cows.length),
  })
  const drawing: Drawing = {
    kind: 'bar',
    categories: scores.map(({ res }) => texts[res]),
    series: groups.map((group) => ({ label: group.name, colour: group.colour, values: scores.map((score) => percent(group, score)) })),
    y: { title: '', min: 0 },
  }
  return {
    title: 'GroupScores',
    above: [{ kind: 'charts', charts: [{ title: texts.ShareOfGroup, drawing }] }],
    tables: [
      tableOf<Group>({ search: false, rows: groups, columns: [{ key: 'name', label: texts.Group, colour: ({ colour }) => colour }, ...scores.map(column)] }),
    ],
  }
}

const commentsOf = ({ Comments, CommentIDs, CommentNote }: ScoredCow, texts: Texts): string =>
  Comments || commentWords(CommentIDs ?? [], CommentNote ?? '', 'Mobility_Comments', texts)

const colourOf = ({ scores }: MobilityScale, score: unknown): Colour | null => scores.find(({ dataKey }) => dataKey === String(score))?.button ?? null

const worstFirst = [{ key: 'Score', descending: true }, { key: 'ManagementID' }]

function currentScores(cows: readonly ScoredCow[], scale: MobilityScale, texts: Texts): ReportPart {
  const isGrouped = cows.some(({ Group }) => Group)
  return {
    title: 'CurrentScores',
    tables: [tableOf<ScoredCow>({
      rows: cows,
      groupBy: isGrouped ? 'Group' : undefined,
      orders: worstFirst,
      columns: [
        { key: 'Group', label: texts.Group, hidden: !isGrouped },
        ...animalColumns(texts),
        { key: 'Limbs', label: texts.Limbs, value: (cow) => feet.filter((foot) => cow[foot]).map((foot) => texts[foot]).join(', ') },
        { key: 'Score', label: texts.Score, kind: 'number', main: true, colour: ({ Score }) => colourOf(scale, Score) },
        { key: 'Comments', label: texts.Comments, wide: true, value: (cow) => commentsOf(cow, texts) },
        { key: 'EventDate', label: texts.EventDate, kind: 'date' },
      ],
    })],
  }
}

function historicScores(cows: readonly JudgedCow[], { day, earlier }: ScoringDays, scale: MobilityScale, texts: Texts): ReportPart {
  // The same order in every language.
  const keys = scale.categories.map(({ dataKey }) => dataKey).sort()
  return {
    title: 'HistoricScores',
    tables: [tableOf<JudgedCow>({
      rows: cows.filter(({ category }) => category),
      groupBy: 'category',
      orders: worstFirst,
      columns: [
        {
          key: 'category',
          label: texts.LamenessDynamics,
          kind: 'number',
          value: ({ category }) => keys.indexOf(category!.dataKey),
          text: ({ category }) => texts[category!.res],
          colour: ({ category }) => category!.color,
        },
        ...animalColumns(texts),
        { key: 'Score', label: short(day) ?? texts.Score, kind: 'number', main: true, colour: ({ Score }) => colourOf(scale, Score) },
        ...earlier.map((days, index): Column<JudgedCow> => ({
          key: `before${days}`,
          label: short(minusDays(day, days))!,
          kind: 'number',
          value: (cow) => cow.earlier[index],
          colour: (cow) => colourOf(scale, cow.earlier[index]),
        })),
      ],
    })],
  }
}

/** Both scales are told of in the same way. */
export const partsOn = (scale: MobilityScale): Parts<ScoredCow> => (scored, texts) => {
  const days = scoringDays(scored)
  const cows = scored.map((cow) => judge(cow, days, scale))
  return [
    overview(latestOfEach(cows), scale, texts),
    groupScores(latestOfEach(cows), scale, texts),
    currentScores(cows, scale, texts),
    historicScores(cows, days, scale, texts),
  ]
}
