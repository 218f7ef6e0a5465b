/*
 * Lays the standing index records out as one table with a row for each shed. Every row carries its
 * record and that record's place in the list: the occasion column takes the place as its value and
 * the occasion's words as its text, so two records with the same words still differ in value.
 */
import { getStandingIndexTrafficLightColor, lightColours, occasionOf, type StandingIndex, type StandingIndexShed } from '@/models/entries/standingIndex'
import { tableOf, type Parts } from './report'

interface Counted extends Pick<StandingIndexShed, 'Name' | 'CowsLaying' | 'CowsStanding' | 'StandingIndex'> {
  record: Readonly<StandingIndex>
  /** Of its record, among all. */
  place: number
}

/**
 * A record without sheds gives no row but keeps its place: records with 2, 0 and 1 sheds give rows
 * with places 0, 0 and 2.
 */
export const parts: Parts<Readonly<StandingIndex>> = (records, texts) => [{
  title: 'StandingIndex',
  tables: [tableOf<Counted>({
    rows: records.flatMap((record, place) => record.Sheds.map((shed) => ({ ...shed, record, place }))),
    groupBy: 'occasion',
    note: texts.TheStandingIndexIsGoodBelow10AndPoorAbove20,
    columns: [
      { key: 'occasion', label: texts.TimeSinceLastMilking, kind: 'number', value: ({ place }) => place, text: ({ record }) => occasionOf(record, texts) },
      { key: 'Name', label: texts.Shed },
      { key: 'CowsLaying', label: texts.NumberOfCowsLyingInTheBed, kind: 'number' },
      { key: 'CowsStanding', label: texts.NumberOfCowsStoodTouchingTheBed, kind: 'number' },
      {
        key: 'StandingIndex',
        label: texts.Score,
        kind: 'number',
        main: true,
        text: ({ StandingIndex: index }) => `${index}%`,
        // An index without a light passes that empty result on, and `lightColours` isn't asked.
        colour: ({ StandingIndex: index }) => {
          const light = getStandingIndexTrafficLightColor(index)
          return light && lightColours[light]
        },
      },
    ],
  })],
}]
