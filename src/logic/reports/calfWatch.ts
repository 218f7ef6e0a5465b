/*
 * Builds a single page with the shared figures on top and one table below. A record becomes one
 * row, or, if it holds calvings, a row for each stillborn calf and none for the dam. Those rows
 * lack the record itself, and the last column takes that absence as its sign for "Yes".
 */
import { calendarDays } from '@/core/dates'
import { calfColumns, diseaseOf, figures, inWeeks, stillbornOf, type Calf, type CalfRow } from './calves'
import { share } from './doughnuts'
import { byAnimal, tableOf, type Parts } from './report'

interface Row extends CalfRow, Partial<Pick<Calf, 'First' | 'Last' | 'DLWG'>> {
  calf?: Calf
}

const eightWeeks = 56

const rowsOf = (calf: Calf): Row[] => {
  if (calf.CALVINGS.length) return stillbornOf(calf)
  const { ManagementID, ID, UNKNOWN, HW, EventDate, First, Last, DLWG } = calf
  // A younger one has gained up to its weight of today, which says nothing of its ninth week.
  const isOld = (calendarDays(HW.DOB, EventDate) ?? 0) >= eightWeeks
  // Without a birth date the weights and the gain are left out altogether. With one, the later
  // weight stays blank at 55 days and shows from 56.
  return [{ ManagementID, ID, Dam: UNKNOWN.DAM_ID, DOB: HW.DOB, ...(HW.DOB && { First, Last: isOld ? Last : '', DLWG }), calf }]
}

/**
 * Gives the date that diseaseOf finds, which is the day of treatment unless the disease was the
 * cause of death. As diseaseOf names one disease at most, a row fills only one of the two date
 * columns.
 */
const diedOf = (disease: string) => ({ calf }: Row): string => {
  const found = calf && diseaseOf(calf)
  return found?.disease === disease ? found.date : ''
}

export const parts: Parts<Calf> = (calves, texts) => [{
  title: 'Overview',
  above: figures(calves, texts, share),
  tables: [tableOf<Row>({
    rows: calves.flatMap(rowsOf),
    orders: byAnimal,
    columns: [
      ...calfColumns(texts),
      { key: 'First', label: inWeeks(0, 2, texts), under: texts.WeightKg, kind: 'number', value: ({ First }) => First },
      { key: 'Last', label: inWeeks(8, 10, texts), under: texts.WeightKg, kind: 'number', value: ({ Last }) => Last },
      { key: 'DLWG', label: texts.DlwgKgDay, kind: 'number', main: true, value: ({ DLWG }) => DLWG },
      { key: 'Protein', label: texts.TotalProtein, kind: 'number', value: ({ calf }) => calf?.PROTEIN.Result },
      { key: 'ZST', label: texts.ZST, kind: 'number', value: ({ calf }) => calf?.ZST.Result },
      { key: 'Pneumonia', label: texts.Pneumonia, kind: 'date', value: diedOf('Pneumonia') },
      { key: 'Scour', label: texts.Scour, kind: 'date', value: diedOf('Scour') },
      { key: 'Stillborn', label: texts.Stillborn, value: ({ calf }) => (calf ? '' : texts.Yes) },
    ],
  })],
}]
