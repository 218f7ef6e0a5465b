/*
 * Builds the overview of back fat results, a single table grouped by how a cow stands to the
 * target, with a chart of result against days in milk. Colour ties the two together: a cow's
 * result in the table and her point in the chart take it from the same map. A point also carries
 * its cow, from which the story about it is told.
 */
import type { Texts } from '@/core/texts'
import { animalName } from '@/models/clients/names'
import type { BackFat } from '@/models/entries/breeding/backFat'
import { seriesColour, type Series } from '@/ui/chart'
import { backFatChart } from '../entries/breeding/backFatChart'
import { animalColumns, tableOf, type Parts } from './report'

type Measured = Readonly<BackFat>

/**
 * A missing or unfamiliar score ends up as unknown, so such cows still get a group.
 */
const targetOf = ({ Score }: Measured, texts: Texts): string => {
  if (Score === 'BELOW') return texts.BelowTarget
  if (Score === 'TARGET') return texts.OnTarget
  return Score === 'ABOVE' ? texts.AboveTarget : texts.Unknown
}

export const parts: Parts<Measured> = (cows, texts) => {
  // The record itself is the key, so the chart must be handed these same objects and not copies.
  // The index is that in the full list, so a cow keeps her colour when fewer are shown.
  const colours = new Map(cows.map((cow, index) => [cow, seriesColour(index)]))
  const colourOf = (cow: Measured) => colours.get(cow)!
  /** One series for each colour: hundreds of them would take a chart a second. */
  const seriesFor = (shown: readonly Measured[]): Series[] => {
    // A result that is no number has no height in the chart; the cow keeps her row in the table.
    const drawn = shown.filter(({ Result }) => !Number.isNaN(Number(Result)))
    return [...new Set(drawn.map(colourOf))].map((colour) => ({
      colour,
      shows: 'points',
      points: drawn.filter((cow) => colourOf(cow) === colour).map((cow) => ({ x: cow.LastCalved, y: Number(cow.Result), of: [cow] })),
    }))
  }
  return [{
    title: 'AnimalOverview',
    tables: [tableOf<Measured>({
      rows: cows,
      groupBy: 'Target',
      orders: [{ key: 'ID' }],
      charts: (shown) => [{
        title: texts.BackFat,
        large: true,
        drawing: {
          ...backFatChart(seriesFor(shown), texts),
          // A point that carries no cows tells nothing, thanks to the empty default.
          story: ({ of = [] }) =>
            (of as Measured[]).map((cow) => ({
              title: animalName({ ManagementID: cow.ManagementID, AnimalID: cow.ID }),
              headings: [texts.DaysInMilk, texts.BackFatMm, texts.BackFatTarget],
              lines: [[String(cow.LastCalved), String(cow.Result), targetOf(cow, texts)]],
            })),
        },
      }],
      columns: [
        { key: 'Target', label: texts.BackFatTarget, value: (cow) => targetOf(cow, texts) },
        { key: 'EventDate', label: texts.EventDate, kind: 'date' },
        ...animalColumns(texts),
        { key: 'Result', label: texts.Result, kind: 'number', main: true, colour: colourOf },
        { key: 'LastCalved', label: texts.DaysInMilk, kind: 'number' },
        { key: 'Comments', label: texts.Notes, wide: true },
      ],
    })],
  }]
}
