/*
 * Turns the scored feet of a herd into a summary and a table of all records. Each cow is first
 * reduced to her latest record with a score, then to the worst stage of her feet, and from these
 * stages come the count, the two rates and the ring. The bars by stage count feet instead, and the
 * table shows the records as they came. The rates and the ring share one way of rounding, so that
 * they agree.
 */
import { short } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { TryParseInt } from '@/core/values'
import type { Dermatitis_Form, Dermatitis_Hoof } from '@/models/entries/feet/dermatitis'
import { dermatitisScoreHelper, dermatitisStages, stageNamed, worstStage, type Stage } from '@/static/dermatitis'
import { dermatitisGroups, dermatitisLocations } from '@/static/hoof'
import { limbFields } from '@/static/limbs'
import { getMobilityScoringToUse } from '@/static/mobility'
import { optionText } from '@/static/options'
import type { Shares } from '@/ui/shares'
import { filledColumns, type Colour, type Column } from '@/ui/tableRows'
import { latestTold } from '../entries/findings'
import { doughnut, groupedDoughnut, percentages } from './doughnuts'
import { animalColumns, byAnimal, tableOf, type Above, type Parts, type ReportChart } from './report'

type Cow = Readonly<Dermatitis_Form>

/** The back feet, where the disease mostly sits, first. */
const feet = [limbFields.BL, limbFields.BR, limbFields.FL, limbFields.FR]
/**
 * An empty score adds nothing, so a cow whose feet were not scored gives an empty list, which the
 * callers use as their test.
 */
const scoresOf = (cow: Cow): string[] => feet.flatMap((foot) => cow[foot].Score || [])

/** M2 counts as one, red or white. */
const worstOf = (cow: Cow): Stage => {
  // M0 also stands in for a cow without any score, so callers must leave out unscored cows first
  // or they would count as healthy.
  const worst = worstStage(scoresOf(cow))
  // The ring has no slice for M2 White, so a cow left at that stage would be missing from it.
  return worst?.name === 'M2 White' ? stageNamed('M2 Red')! : (worst ?? stageNamed('M0')!)
}

/** How much of a whole, between the best and the worst herds. */
function rate(title: string, share: number, [part, rest]: readonly [string, string], texts: Texts): Shares {
  // The bounds belong to the milder side: exactly 60 is still waiting, and exactly 30 is still
  // good.
  const colour: Colour = share > 60 ? '--due' : share > 30 ? '--waiting' : '--good'
  return {
    kind: 'shares',
    title,
    scale: [texts.Best, texts.Average, texts.WorstRate],
    parts: [{ label: part, text: `${share}%`, share, colour }, { label: rest, text: `${100 - share}%`, share: 100 - share, colour: '--line' }],
  }
}

/** Who scored how many of which cows, and where. */
function scoring(cows: readonly Cow[], scored: number, texts: Texts): Above[] {
  const count = { label: texts.NoCowsScored, value: String(scored) }
  // What is said of the group is read from the first cow that carries Extra. Without one there is
  // just the count.
  const details = cows.find(({ Extra }) => Extra)
  if (!details) return [{ kind: 'facts', facts: [count] }]
  // A total that cannot be read becomes 0. With 0, or with fewer animals than were scored, the
  // percentage is given as unknown instead of going above 100.
  const total = TryParseInt(details.Total, 0)
  const words = [
    [texts.Group, details.GroupScored && optionText(dermatitisGroups, details.GroupScored, texts)],
    [texts.Location, details.Location && optionText(dermatitisLocations, details.Location, texts)],
    [texts.NameOfScorer, details.Person],
  ]
  return [
    {
      kind: 'facts',
      facts: [count, { label: texts.PercentageOfGroup, value: total >= scored && total > 0 ? `${Math.round((scored * 100) / total)}%` : texts.Unknown }],
    },
    { kind: 'text', text: words.flatMap(([label, value]) => (value ? `${label}: ${value}` : [])).join(' · ') },
  ]
}

/** How many feet are at each stage, red and white M2 on one bar. */
function stageBars(cows: readonly Cow[], texts: Texts): ReportChart {
  // Each scored foot counts here, so one cow can add up to four.
  const all = cows.flatMap(scoresOf)
  const barOf = ({ name, res: key }: Stage): string => (name.startsWith('M2') ? texts.M2 : texts[key])
  // Both M2 stages give the same bar name, and the set keeps it once, in the order of the stages.
  const bars = [...new Set(dermatitisStages.map(barOf))]
  // Each stage is a series with its count at its own bar and 0 at the others. Stacking then puts
  // red and white M2 on top of each other and leaves the other bars in one colour.
  return {
    title: texts.DigitalDermatitisScores,
    drawing: {
      kind: 'bar',
      bars: 'stacked',
      categories: bars,
      series: dermatitisStages.map((stage) => ({
        label: texts[stage.res],
        colour: stage.colour,
        values: bars.map((bar) => (bar === barOf(stage) ? all.filter((score) => score === stage.name).length : 0)),
      })),
      x: { title: '' },
      y: { title: texts.Limbs, min: 0, step: Math.ceil(all.length / 6) },
    },
  }
}

/** The cows by their worst stage, those that spread the disease first, each group under its total. */
function activityRing(worst: readonly Stage[], texts: Texts): ReportChart {
  // Stages are compared as objects, so the ones in worst must be the very objects that the list of
  // stages and stageNamed hand out.
  const slicesOf = (stages: readonly Stage[]) =>
    stages.map((stage) => ({ label: texts[stage.category], colour: stage.colour, count: worst.filter((one) => one === stage).length }))
  // M0 has a group of its own below, and white M2 has already become red in worstOf.
  const ill = dermatitisStages.filter(({ name }) => name !== 'M0' && name !== 'M2 White')
  const groups = [
    { title: texts.Active, slices: slicesOf(ill.filter(({ isActive }) => isActive)) },
    { title: texts.Inactive, slices: slicesOf(ill.filter(({ isActive }) => !isActive)) },
    { title: '', slices: slicesOf([stageNamed('M0')!]) },
  ]
  // The groups stand in the same order as the counts that parts gives to percentages: active,
  // inactive, clear. Equal fractions and counts are settled by order, so changing one order alone
  // could part the bar from the ring.
  return groupedDoughnut(texts.ActiveInactive, groups)
}

function mobilityDoughnut(cows: readonly Cow[], texts: Texts): ReportChart {
  // A cow whose mobility score is missing, or not in the scoring in use, falls in no slice and is
  // not in the total either.
  const slices = getMobilityScoringToUse().scores.map(({ dataKey, res: key, color }) => ({
    label: texts[key],
    colour: color,
    count: cows.filter(({ MobilityScore }) => MobilityScore === dataKey).length,
  }))
  return doughnut(texts.MobilityScores, slices)
}

const footColumns = (foot: (typeof feet)[number], texts: Texts): Column<Cow>[] => {
  // The key joins foot and name to stay unique over four feet. It names no field of the cow, so
  // the column needs its own value.
  const column = (name: string, label: string, text: (hoof: Dermatitis_Hoof) => string, wide?: true): Column<Cow> => ({
    key: `${foot} ${name}`,
    label,
    under: texts[foot],
    value: (cow) => text(cow[foot]),
    wide,
  })
  // The size is shown only for a foot that also has details; a size alone stays blank.
  return [
    column('Score', texts.Score, ({ Score }) => dermatitisScoreHelper.tryTranslateFromName(Score, texts)),
    column('Details', texts.Details, ({ Details }) => Details.map(({ Name }) => dermatitisScoreHelper.tryTranslateFromName(Name, texts)).join(', ')),
    column('ActualSize', texts.ActualSize, ({ ActualSize, Details }) => (ActualSize && Details.length ? `${ActualSize} ${texts.Cm}` : '')),
    column('Comments', texts.Comments, ({ Comments }) => Comments),
  ]
}

export const parts: Parts<Cow> = (records, texts) => {
  // Two devices may have scored the same one.
  const cows = latestTold(records, (cow) => scoresOf(cow).length > 0)
  // Filtering again keeps unscored cows away from the M0 that worstOf falls back on, whatever
  // latestTold returns.
  const worst = cows.filter((cow) => scoresOf(cow).length).map(worstOf)
  // Ill means any worst stage but M0, so inactive stages count as well.
  const ill = worst.filter(({ name }) => name !== 'M0')
  const active = ill.filter(({ isActive }) => isActive).length
  // As the ring has them.
  const [activeShare = 0, inactiveShare = 0] = percentages([active, ill.length - active, worst.length - ill.length])
  // The first rate adds the two rounded shares of the ring instead of rounding anew. The second is
  // a share of the ill cows, not of the herd: 2 active of 3 ill gives 67% even if 5 were scored.
  // Without ill cows it is 0% and the ring is left out.
  return [
    {
      title: 'Summary',
      above: [
        ...scoring(cows, worst.length, texts),
        rate(texts.YourDdRate, activeShare + inactiveShare, [texts.Dd, texts.NoLesions], texts),
        rate(texts.YourActiveDdRate, percentages([active, ill.length - active])[0]!, [texts.Active, texts.Inactive], texts),
        {
          kind: 'charts',
          charts: [
            ...(ill.length ? [activityRing(worst, texts)] : []),
            mobilityDoughnut(cows, texts),
            stageBars(cows, texts),
          ],
        },
      ],
    },
    {
      title: 'DigitalDermatitisOverview',
      tables: [tableOf<Cow>({
        rows: records,
        orders: byAnimal,
        columns: [
          ...animalColumns(texts),
          ...filledColumns(records, [
            ...feet.flatMap((foot) => footColumns(foot, texts)),
            { key: 'Yield', label: texts.Yield },
            { key: 'MobilityScore', label: texts.MobilityScore },
          ]),
          { key: 'EventDate', label: texts.EventDate, kind: 'date', text: ({ EventDate }) => short(EventDate) ?? '' },
        ],
      })],
    },
  ]
}
