import { calendarDays, isLater, long, readDate, sameDay, startOfToday, type WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import type { Texts } from '@/core/texts'
import type { BCSStats } from '@/data/contract/animals'
import { _getAnimal, animalsLookup } from '@/models/clients/animals'
import { getStageNumber, stages } from '@/models/clients/lactation'
import { animalName } from '@/models/clients/names'
import type { ConditionScore } from '@/models/entries/breeding/bodyCondition'
import type { Axis, Point, Series, Story } from '@/ui/chart'
import type { ReportChart } from './report'

/** A cow, or one score of hers, with what the graph tells of her. */
export type GraphedCow = Pick<ConditionScore, 'ID' | 'ManagementID' | 'EventDate' | 'Score' | 'CalvedDate' | 'DryDate'> & {
  /** Her earlier scores, where they are drawn too. */
  history?: Pick<BCSStats, 'Calved' | 'DryOff' | 'Scores'>
}

interface Spot {
  /** The place along the axis. */
  x: number
  score: number
}

/** Scores that count together for one point of the average line. */
interface Average {
  at: number
  label: string
  holds: (x: number) => boolean
}

/** What one graph of condition scores has of its own. */
export interface ScoreGraph<Cow extends GraphedCow> {
  title: string
  x: Axis
  averages: readonly Average[]
  spots: (cow: Cow) => readonly Spot[]
  /** What else is known of a cow that is tapped. */
  historyOf?: (cow: Cow) => GraphedCow['history']
  /** Of the others only the averages know. */
  isDrawn?: (cow: Cow) => boolean
}

const between = (from: number, to: number) => (x: number): boolean => x >= from && x <= to

const scoreAxis = (title: string): Axis => ({ title, min: 0, max: 5, step: 0.25 })

/** Scores of cows, those of equal cows in one spot, with a line through the averages of all; a search may have left some to draw. */
export function scoreGraph<Cow extends GraphedCow>(graph: ScoreGraph<Cow>, texts: Texts, all: readonly Cow[], shown = all): ReportChart {
  const { title, x, averages, spots, historyOf = ({ history }) => history } = graph
  const means = meansOf(averages, all.flatMap(spots))
  const average: Series = { label: texts.LineOfBestFit, colour: '--ink', points: means.map(({ at, mean }) => ({ x: at, y: mean })) }
  const averageStory: Story = {
    title: texts.LineOfBestFit,
    headings: [x.title, texts.AverageScore],
    lines: means.map(({ label, mean }) => [label, mean.toFixed(2)]),
  }
  const storyOf = (cow: Cow): Story => ({
    title: animalName({ ManagementID: cow.ManagementID, AnimalID: cow.ID }),
    headings: [texts.Date, texts.Event],
    lines: eventsOf({ ...cow, history: historyOf(cow) }, texts),
    path: spots(cow).toSorted((one, other) => one.x - other.x).map(({ x: place, score }) => ({ x: place, y: score })),
  })
  return {
    title,
    large: true,
    drawing: {
      kind: 'scatter',
      x,
      y: scoreAxis(texts.Score),
      // Quiet, so that the line of a cow that is tapped stands out.
      series: [{ colour: '--muted', shows: 'points', points: inSpots(graph, shown) }, average],
      story: ({ of }, series) => (series === average ? [averageStory] : (of as Cow[]).map(storyOf)),
    },
  }
}

function inSpots<Cow extends GraphedCow>({ x: { min = 0, max = Infinity }, spots, isDrawn = () => true }: ScoreGraph<Cow>, cows: readonly Cow[]): Point[] {
  const points = new Map<number, Point & { of: Cow[] }>()
  for (const cow of cows.filter(isDrawn)) {
    for (const { x, score } of spots(cow).filter((spot) => between(min, max)(spot.x))) {
      const key = x * 1000 + score * 100
      const point = points.get(key)
      if (!point) points.set(key, { x, y: score, of: [cow] })
      // She may have been scored twice on a day.
      else if (point.of.at(-1) !== cow) point.of.push(cow)
    }
  }
  return [...points.values()]
}

function meansOf(averages: readonly Average[], spots: readonly Spot[]): (Average & { mean: number })[] {
  return averages.flatMap((average) => {
    const scores = spots.filter((spot) => average.holds(spot.x)).map(({ score }) => score)
    return scores.length ? [{ ...average, mean: scores.reduce((sum, score) => sum + score, 0) / scores.length }] : []
  })
}

/** What is known of her, the earliest first, each once. */
function eventsOf({ CalvedDate, DryDate, EventDate, Score, history }: GraphedCow, texts: Texts): string[][] {
  const scored = (date: WallTime, score: string | number): [WallTime | null | undefined, string] => [date, `${texts.BCS}: ${Number(score).toFixed(2)}`]
  const events = [
    [CalvedDate, texts.Calving],
    [DryDate, texts.DryOff],
    ...(Score ? [scored(EventDate, Score)] : []),
    [history?.Calved, texts.Calving],
    [history?.DryOff, texts.DryOff],
    ...(history?.Scores ?? []).map(({ Date, Score: score }) => scored(Date, score)),
  ] as [WallTime | null | undefined, string][]
  const inOrder = events.flatMap(([date, event]) => readDate(date) ? [{ time: readDate(date)!.valueOf(), day: long(date)!, event }] : []).sort((one, other) =>
    one.time - other.time
  )
  return [...new Map(inOrder.map(({ day, event }) => [`${day} ${event}`, [day, event]])).values()]
}

const isScore = (score: string | null): score is string => !!score && !Number.isNaN(Number(score))

// ---------------------------------------------------------------- along the stages of lactation

/** What the practice knew of her before her record. */
function historyBefore({ UID, EventDate }: ConditionScore): GraphedCow['history'] {
  const known = _getAnimal(UID)?.BCSStats
  const until = (date: WallTime | null | undefined): WallTime | null => (date && !isLater(date, EventDate) ? date : null)
  return known
    ? { Calved: until(known.Calved), DryOff: until(known.DryOff), Scores: (known.Scores ?? []).filter(({ Date }) => isLater(EventDate, Date)) }
    : undefined
}

export const byStage = (texts: Texts): ScoreGraph<ConditionScore> => ({
  title: texts.BodyConditionScores,
  x: { title: texts.Stage, words: stages.map(({ res }) => texts[res]) },
  averages: stages.map(({ num, res }) => ({ at: num, label: texts[res], holds: (x) => x === num })),
  spots: ({ Stage, Score }) => (isScore(Score) ? [{ x: getStageNumber(Stage ?? ''), score: Number(Score) }] : []),
  historyOf: historyBefore,
})

// ---------------------------------------------------------------- around calving

/** In days, before and after. */
const transition = 90

/** The one from which her days count: the practice may know a later one. */
function calvingOf({ CalvedDate, history }: GraphedCow): WallTime | null | undefined {
  const official = history?.Calved
  return !readDate(CalvedDate) || (calendarDays(CalvedDate, official) ?? 0) > 0 ? official : CalvedDate
}

function spotsAroundCalving(cow: GraphedCow): Spot[] {
  const calving = calvingOf(cow)
  const spot = (date: WallTime, score: string | number): Spot[] => {
    const x = calendarDays(calving, date)
    return x === null || Number.isNaN(Number(score)) ? [] : [{ x, score: Number(score) }]
  }
  const before = (cow.history?.Scores ?? []).flatMap(({ Date, Score }) => spot(Date, Score))
  return [...before, ...(isScore(cow.Score) ? spot(cow.EventDate, cow.Score) : [])]
}

/** A cow shows whole or not at all, by where she stands on the day of her record. */
export const aroundCalving = (title: string, texts: Texts): ScoreGraph<GraphedCow> => ({
  title,
  x: { title: texts.DaysPrePostCalving, min: -transition, max: transition, step: 10 },
  averages: [
    { at: -90, label: `≥80 ${texts.DaysPreCalving}`, holds: between(-Infinity, -80) },
    { at: -55, label: texts.Between40Amp70DaysPreCalving, holds: between(-70, -40) },
    { at: 0, label: `10 ${texts.DaysPrePostCalving}`, holds: between(-10, 10) },
    { at: 60, label: texts.Between50Amp70DaysPostCalving, holds: between(50, 70) },
    { at: 90, label: `≥80 ${texts.DaysPostCalving}`, holds: between(80, Infinity) },
  ],
  spots: spotsAroundCalving,
  isDrawn: (cow) => between(-transition, transition)(calendarDays(calvingOf(cow), cow.EventDate) ?? Infinity),
})

/** The practice may have sent the visit's own scores back, and some were corrected since. */
const withoutDay = <History extends Pick<BCSStats, 'Scores'>>(history: History | undefined, day: WallTime): History | undefined =>
  history && { ...history, Scores: (history.Scores ?? []).filter(({ Date }) => !sameDay(Date, day)) }

/** The herd's scored cows, each with her last score of this visit. */
export function scoredHerd(scores: readonly ConditionScore[]): GraphedCow[] {
  const EventDate = startOfToday()
  const cows = new Map<string, GraphedCow>()
  for (const { ID, AnimalID, ManagementID, BCSStats: history } of animalsLookup.value) {
    if (history?.Calved && history.Scores?.length)
      cows.set(upper(ID), { ID: AnimalID ?? '', ManagementID: ManagementID ?? '', EventDate, Score: null, CalvedDate: '', DryDate: '', history })
  }
  for (const { UID, ID, ManagementID, EventDate: day, Score, CalvedDate, DryDate } of scores.filter(({ Score: score }) => isScore(score))) {
    const key = sameId(UID, emptyGuid()) ? ID : upper(UID)
    const cow = { ID, ManagementID, EventDate: day, Score, CalvedDate, DryDate, history: withoutDay(cows.get(key)?.history, day) }
    if (calvingOf(cow)) cows.set(key, cow)
  }
  return [...cows.values()]
}
