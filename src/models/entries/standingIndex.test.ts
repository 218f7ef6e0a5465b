/*
 * Checks how a shed's two counts become a percentage, a traffic light and a list of problems, and
 * what a whole record looks like once it is turned into JSON.
 */
import { beforeAll, expect, it, test } from 'vitest'
import { _setRes } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { getStandingIndexTrafficLightColor, StandingIndex, StandingIndexShed } from './standingIndex'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

// Some rows sit on the limits: 20 is still amber, as red needs more than 20, and 10 is amber
// already.
test.each([
  [3, 6, '33.33', 'red'],
  [2, 8, '20', 'amber'],
  [1, 9, '10', 'amber'],
  [1, 7, '12.5', 'amber'],
  [1, 19, '5', 'green'],
  [0, 5, '0', 'green'],
  [0, 0, '', null],
  [null, 4, '0', 'green'],
])('%s standing and %s lying give %s', (CowsStanding, CowsLaying, index, light) => {
  const shed = new StandingIndexShed({ CowsLaying })
  shed.CowsStanding = CowsStanding
  // A null count adds 0 to the sum, so the index is '0', but it is still reported as missing. The
  // string '0' is truthy, so only the row without cows expects the Sheds problem.
  expect([shed.StandingIndex, getStandingIndexTrafficLightColor(shed.StandingIndex), Object.keys(shed.problems())]).toEqual([
    index,
    light,
    index ? (CowsStanding === null ? ['CowsStanding'] : []) : ['Sheds'],
  ])
})

it('is stored as the practice knows it, and works out anew what it reads again', () => {
  const shed = { DataID: 'd1', Name: 'North', CowsLaying: 6, CowsStanding: 3 }
  const record = new StandingIndex(
    { EventDate: '2027-01-05T00:00:00.0000000', TimeSinceMilking: 1, Sheds: [{ ...shed, StandingIndex: '99' }], ReportDT: [] } as object,
  )
  // The second line is there because 1 hour is less than 2.
  const occasion =
    '05/01/2027 Hours since last milking: 1\nFor best results, measure the standing index 2 hours after a group event such as milking or feeding.'
  expect(JSON.parse(JSON.stringify(record))).toEqual({
    EventDate: '2027-01-05T00:00:00.0000000',
    TimeSinceMilking: 1,
    IsValid: [],
    Sheds: [{ ...shed, IsValid: [], StandingIndex: '33.33' }],
    ReportDT: [[occasion, 'North', 6, 3, '33.33%']],
  })
})
