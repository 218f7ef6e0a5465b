/*
 * Builds blocks for a page from what the practice knows of a herd's udders: tubes bought, cell
 * counts, mastitis cases and pathogens. Dated figures are put in order first and then drawn as a
 * course or as stacked shares by day. The labels come from the shared texts at the moment of the
 * call, so these must be set before.
 */
import { readDate, short } from '@/core/dates'
import { hasText, res } from '@/core/texts'
import type { HerdData } from '@/data/contract/clients'
import type { Axis } from '@/ui/chart'
import { withItsComma } from '@/static/figures'
import { doughnut } from './doughnuts'
import type { Above, ReportChart } from './report'

// What the practice knows of a herd's udders, as parts of a page.

/** How many tubes the herd has bought. */
export const tubeSales = ({ Tubes: { LactatingTubes, DryCowTubes, TeatSealant } }: HerdData): Above[] => [
  { kind: 'text', text: res.TubesPer100Cows },
  {
    kind: 'facts',
    facts: [
      { label: res.LactatingCowTubes, value: String(LactatingTubes) },
      { label: res.DryCowTubes, value: String(DryCowTubes) },
      { label: res.TeatSealantTubes, value: String(TeatSealant) },
    ],
  },
]

/**
 * One dated result, as course draws it.
 */
interface Figure {
  Captured: string
  Result: number
}

const day = (captured: string): string => short(captured) ?? ''

/**
 * Sorts a copy by the date that is read from the text, so the caller's list keeps its order.
 */
const inOrder = <Dated extends { Captured: string }>(figures: readonly Dated[]): Dated[] =>
  figures.toSorted((one, other) => Number(readDate(one.Captured)) - Number(readDate(other.Captured)))

/** One figure after the other, with the last one in its title. */
function course(name: string, figures: readonly Figure[], y?: Omit<Axis, 'title'>): ReportChart {
  const known = inOrder(figures)
  // Points stand at 1, 2, 3 and so on, evenly spaced however far apart the dates are, with the
  // dates as words on the axis. The latest result joins the title, even when it is 0; without
  // figures the title is the name alone.
  return {
    title: withItsComma([name, known.at(-1)?.Result].filter((part) => part !== undefined).join(': ')),
    drawing: {
      kind: 'scatter',
      series: [{ colour: '--ink', points: known.map(({ Result }, place) => ({ x: place + 1, y: Result })) }],
      x: { title: '', words: known.map(({ Captured }) => day(Captured)) },
      y: { title: '', ...y },
      // Places on the axis count from 1 and the list from 0, hence the 1 taken off. A place
      // without a figure gets an empty date.
      tip: (x, result) => `${day(known[Number(x) - 1]?.Captured ?? '')}: ${result}`,
    },
  }
}

/** How the share of each range of cell counts is painted. */
const ranges: readonly { criteria?: string; colour: string }[] = [
  { criteria: 'Under200', colour: '#5cb85c' },
  { criteria: 'Between200And400', colour: '#ec971f' },
  { colour: '#d9534f' },
]

/**
 * Draws a stacked bar for each day, with a series for each range that has figures.
 */
function breakdown(shares: HerdData['SCCRanges']): ReportChart {
  const known = inOrder(shares)
  // Days are compared as shown, so figures captured on the same day share a bar. The list is in
  // order already, and the set keeps that order.
  const days = [...new Set(known.map(({ Captured }) => day(Captured)))]
  const isNamed = (criteria: string): boolean => ranges.some((range) => range.criteria === criteria)
  const series = ranges.flatMap(({ criteria, colour }) => {
    // The range without criteria takes everything the other two do not name.
    const own = known.filter(({ Criteria }) => (criteria ? Criteria === criteria : !isNamed(Criteria)))
    // The label comes from the first figure found, translated if there is a text for it. A range
    // without figures gets no series.
    const name = own[0]?.Criteria
    // A day on which this range has no figure counts as 0, which keeps the values in step with the
    // days. If a day has several, the first one counts.
    return name
      ? [{ label: hasText(name) ? res[name] : name, colour, values: days.map((one) => own.find(({ Captured }) => day(Captured) === one)?.Value ?? 0) }]
      : []
  })
  return { title: res.SccBreakdown, drawing: { kind: 'bar', bars: 'stacked', categories: days, series, y: { title: '%', min: 0, max: 100, step: 5 } } }
}

/**
 * Used in turn, so a ninth pathogen gets the first colour again.
 */
const pathogenColours = ['#337ab7', '#ec971f', '#5cb85c', '#d9534f', '#8e5ea2', '#3aa6a0', '#c8578a', '#9b7653']

/** A year of cell counts, cases and what was found in the milk. */
export function mastitisHistory({ LatestSCC, SCCRanges, Chronics, Pathogens, MastitisCasesPer100CowsLastYear: cases }: HerdData): Above[] {
  // The axis ends at the next full ten, but never below 10: a highest result of 34 gives 40 in
  // steps of 4. The 0 keeps an empty list from giving minus infinity.
  const highest = Math.max(10, Math.ceil(Math.max(0, ...Chronics.map(({ Result }) => Result)) / 10) * 10)
  return [
    { kind: 'facts', facts: [{ label: `${res.MastitisCases} (${res.Per100CowsLastYear})`, value: String(cases) }] },
    {
      kind: 'charts',
      charts: [
        course(res.AverageHerdScc, LatestSCC),
        course(res.ChronicScc, Chronics, { min: 0, max: highest, step: highest / 10 }),
        breakdown(SCCRanges),
        doughnut(
          `${res.PathogenBreakdown}: ${Pathogens.length}`,
          Pathogens.map(({ Pathogen, Value }, place) => ({ label: Pathogen, colour: pathogenColours[place % pathogenColours.length]!, count: Value })),
        ),
      ],
    },
  ]
}
