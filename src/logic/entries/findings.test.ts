/*
 * Checks which score `latestOfEach` keeps for a cow: the day of the event decides first, then the
 * time by which the entry was recorded. Cows come out in the order in which they first appear.
 */
import { expect, it } from 'vitest'
import { emptyGuid } from '@/core/ids'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { DataEntryFormTypes } from '@/static/forms'
import { latestOfEach } from './findings'

const { BCS, Fertility } = DataEntryFormTypes

type Scored = [cow: string, score: string, written: string, day?: string, type?: number]

it.each<[what: string, scored: Scored[], counts: string[]]>([
  ['the last score of the day', [['1', '2.00', '09:00'], ['2', '3.00', '09:05'], ['1', '2.50', '10:00']], ['2.50', '3.00']],
  ['that of the later day, in whatever order', [['1', '2.00', '09:00', '11'], ['1', '2.50', '10:00', '10']], ['2.00']],
  ['not the one of which a remark was corrected', [['1', '2.00', '11:00'], ['2', '3.00', '09:05'], ['1', '2.50', '10:00', '10', Fertility]], ['2.50', '3.00']],
])('%s counts', (_what, scored, counts) => {
  // `day` goes into the event and `written` into the stamp. In the last case 11:00 stands before
  // 09:05, so it counts as a later correction and 10:00 wins.
  const found = scored.map(([ID, Score, written, day = '10', DataEntryType = BCS]) => ({
    UID: emptyGuid(),
    ID,
    ManagementID: '',
    EventDate: `2027-04-${day}T00:00:00.0000000`,
    Score,
    entry: { DataEntryType, DateTimeStamp: `2027-04-11T${written}:00.0000000` } as DataEntry,
  }))
  expect(latestOfEach(found).map(({ Score }) => Score)).toEqual(counts)
})
