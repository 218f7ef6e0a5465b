import { short } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { TryParseInt } from '@/core/values'
import type { Dermatitis_Form, Dermatitis_Hoof } from '@/models/entries/dermatitis'
import { dermatitisScoreHelper, dermatitisStages, stageNamed, worstStage, type Stage } from '@/static/dermatitis'
import { dermatitisGroups, dermatitisLocations } from '@/static/hoof'
import { limbFields } from '@/static/limbs'
import { getMobilityScoringToUse } from '@/static/mobility'
import { optionText } from '@/static/options'
import type { Shares } from '@/ui/shares'
import type { Colour, Column } from '@/ui/tableRows'
import { doughnut } from './doughnuts'
import { animalColumns, tableOf, type Above, type Parts, type ReportChart } from './report'

type Cow = Readonly<Dermatitis_Form>

/** The back feet, where the disease mostly sits, first. */
const feet = [limbFields.BL, limbFields.BR, limbFields.FL, limbFields.FR]
const scoresOf = (cow: Cow): string[] => feet.flatMap((foot) => cow[foot].Score || [])

const percent = (count: number, total: number): number => (count ? Math.round((count / total) * 100) : 0)

/** M2 counts as one, red or white. */
const worstOf = (cow: Cow): Stage => {
  const worst = worstStage(scoresOf(cow))
  return worst?.name === 'M2 White' ? stageNamed('M2 Red')! : (worst ?? stageNamed('M0')!)
}

/** How much of a whole, between the best and the worst herds. */
function rate(title: string, share: number, [part, rest]: readonly [string, string], texts: Texts): Shares {
  const colour: Colour = share > 60 ? '--due' : share > 30 ? '--waiting' : '--good'
  return {
    kind: 'shares',
    title,
    scale: [texts.Best, texts.Average, texts.Worst],
    parts: [{ label: part, text: `${share}%`, share, colour }, { label: rest, text: `${100 - share}%`, share: 100 - share, colour: '--line' }],
  }
}

/** Who scored how many of which cows, and where. */
function scoring(cows: readonly Cow[], scored: number, texts: Texts): Above[] {
  const count = { label: texts.NoCowsScored, value: String(scored) }
  const details = cows.find(({ Extra }) => Extra)
  if (!details) return [{ kind: 'facts', facts: [count] }]
  const total = TryParseInt(details.Total, 0)
  const words = [
    [texts.Group, details.GroupScored && optionText(dermatitisGroups, details.GroupScored, texts)],
    [texts.Location, details.Location && optionText(dermatitisLocations, details.Location, texts)],
    [texts.NameOfScorer, details.Person],
  ]
  return [
    { kind: 'facts', facts: [count, { label: texts.PercentageOfGroup, value: total > 0 ? `${Math.round((scored / total) * 100)}%` : texts.Unknown }] },
    { kind: 'text', text: words.flatMap(([label, value]) => (value ? `${label}: ${value}` : [])).join(' · ') },
  ]
}

/** How many feet are at each stage, red and white M2 on one bar. */
function stageBars(cows: readonly Cow[], texts: Texts): ReportChart {
  const all = cows.flatMap(scoresOf)
  const count = (name: string): number => all.filter((score) => score === name).length
  const stages = dermatitisStages.filter(({ name }) => name !== 'M2 White')
  return {
    title: texts.DigitalDermatitisScores,
    drawing: {
      kind: 'bar',
      bars: 'stacked',
      categories: stages.map(({ name, res: key }) => (name === 'M2 Red' ? texts.M2 : texts[key])),
      series: [
        { values: stages.map(({ name }) => count(name)), colours: stages.map(({ colour }) => colour) },
        { label: texts.M2White, colour: stageNamed('M2 White')!.colour, values: stages.map(({ name }) => (name === 'M2 Red' ? count('M2 White') : 0)) },
      ],
      x: { title: '' },
      y: { title: texts.Limbs, min: 0, step: Math.ceil(all.length / 6) },
    },
  }
}

function mobilityDoughnut(cows: readonly Cow[], texts: Texts): ReportChart {
  const slices = getMobilityScoringToUse().scores.map(({ dataKey, res: key, color }) => ({ label: texts[key], colour: color, count: cows.filter(({ MobilityScore }) => MobilityScore === dataKey).length }))
  return doughnut(texts.MobilityScores, slices)
}

const footColumns = (foot: (typeof feet)[number], texts: Texts): Column<Cow>[] => {
  const column = (name: string, label: string, text: (hoof: Dermatitis_Hoof) => string, wide?: true): Column<Cow> =>
    ({ key: `${foot} ${name}`, label, under: texts[foot], value: (cow) => text(cow[foot]), wide })
  return [
    column('Score', texts.Score, ({ Score }) => dermatitisScoreHelper.tryTranslateFromName(Score, texts)),
    column('Details', texts.Details, ({ Details }) => Details.map(({ Name }) => dermatitisScoreHelper.tryTranslateFromName(Name, texts)).join(', ')),
    column('ActualSize', texts.ActualSize, ({ ActualSize, Details }) => (ActualSize && Details.length ? `${ActualSize} ${texts.Cm}` : '')),
    column('Comments', texts.Comments, ({ Comments }) => Comments),
  ]
}

export const parts: Parts<Cow> = (cows, texts) => {
  const worst = cows.filter((cow) => scoresOf(cow).length).map(worstOf)
  const ill = worst.filter(({ name }) => name !== 'M0')
  const active = ill.filter(({ isActive }) => isActive)
  const share = (some: readonly Stage[]): string => `${some.length} (${percent(some.length, worst.length)}%)`
  const stages = dermatitisStages.filter(({ name }) => name !== 'M2 White')
  return [
    {
      title: 'Summary',
      above: [
        ...scoring(cows, worst.length, texts),
        rate(texts.YourDdRate, ill.length ? 100 - percent(worst.length - ill.length, worst.length) : 0, [texts.Dd, texts.NoLesions], texts),
        rate(texts.YourActiveDdRate, percent(active.length, ill.length), [texts.Active, texts.Inactive], texts),
        ...(ill.length ? [{ kind: 'facts' as const, facts: [{ label: texts.Active, value: share(active) }, { label: texts.Inactive, value: share(ill.filter(({ isActive }) => !isActive)) }, { label: texts.NoLesions, value: share(worst.filter(({ name }) => name === 'M0')) }] }] : []),
        {
          kind: 'charts',
          charts: [
            ...(ill.length ? [doughnut(texts.ActiveInactive, stages.map((stage) => ({ label: texts[stage.category], colour: stage.colour, count: worst.filter((one) => one === stage).length })))] : []),
            mobilityDoughnut(cows, texts),
            stageBars(cows, texts),
          ],
        },
      ],
    },
    {
      title: 'DigitalDermatitisOverview',
      tables: [tableOf<Cow>({
        rows: cows,
        columns: [
          ...animalColumns(texts),
          ...feet.flatMap((foot) => footColumns(foot, texts)),
          { key: 'Yield', label: texts.Yield },
          { key: 'MobilityScore', label: texts.MobilityScore },
          { key: 'EventDate', label: texts.EventDate, kind: 'date', text: ({ EventDate }) => short(EventDate) ?? '' },
        ],
      })],
    },
  ]
}
