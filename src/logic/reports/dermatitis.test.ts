/*
 * Runs the dermatitis report's parts on made-up herds with English texts and checks the figures a
 * reader would see. The summary's blocks are picked by their kind: facts, shares and charts. One
 * case goes through the rates and the ring, one has the same cow twice, and the last holds the bar
 * against the ring where rounding could part them.
 */
import { beforeAll, expect, it } from 'vitest'
import { _setRes, res } from '@/core/texts'
import { Dermatitis_Form } from '@/models/entries/feet/dermatitis'
import type { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { parts } from './dermatitis'
import { legendOf } from './report'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

it('tells how much of a herd is ill, counting only cows whose feet were scored', () => {
  // The last cow has an empty score on both feet, since '' && 'M0' stays empty, so five of six are
  // scored. The M0 on the other foot must not hide the worse one.
  const cows = ['M0', 'M0', 'M1', 'M2 White', 'M4', ''].map((Score) =>
    JSON.parse(new Dermatitis_Form({ Yield: '30', Extra: true, Total: '40', LH: { Score }, RF: { Score: Score && 'M0' } }).toPayload()) as Dermatitis_Form
  )
  const above = parts(cows, res, {} as Task)[0]!.above!
  // Three ill of five is 60%, still in the middle colour, as the next begins above 60. Two active
  // of three ill is 67%.
  expect(above.flatMap((one) => (one.kind === 'shares' ? [[one.parts[0]!.text, one.parts[0]!.colour]] : []))).toEqual([['60%', '--waiting'], ['67%', '--due']])
  // 5 scored of a group of 40 is 12.5%, rounded to 13%.
  expect(above.flatMap((one) => (one.kind === 'facts' ? one.facts.map(({ value }) => value) : []))).toEqual(['5', '13%'])
  const [ring] = above.flatMap((one) => (one.kind === 'charts' ? one.charts : []))
  expect(legendOf(ring!).map(({ text, colour }) => (colour ? `- ${text}` : text))).toEqual([
    'Active - 2 (40%)',
    '- Early - 1 (20%)',
    '- Acute - 1 (20%)',
    '- Chronic and Acute - 0 (0%)',
    'Inactive - 1 (20%)',
    '- Healing - 0 (0%)',
    '- Chronic - 1 (20%)',
    '- Clear - 2 (40%)',
  ])
})

it('counts a cow once that two devices have scored', () => {
  const cows = ['M2 Red', 'M0'].map((Score) => new Dermatitis_Form({ ID: 'UK 1', LH: { Score } }))
  const [summary, list] = parts(cows, res, {} as Task)
  // The count takes the cow once, while the table keeps both records as rows.
  expect([summary!.above![0], list!.tables![0]!.rows.length]).toEqual([{ kind: 'facts', facts: [{ label: 'Cows scored', value: '1' }] }, 2])
})

it.each([
  { cows: '23 ill of 40, which is 57.5%', ill: 23, all: 40, bar: '58%', ring: ['Active - 23 (58%)', 'Inactive - 0 (0%)', 'Clear - 17 (42%)'] },
  { cows: '2 ill of 3', ill: 2, all: 3, bar: '67%', ring: ['Active - 2 (67%)', 'Inactive - 0 (0%)', 'Clear - 1 (33%)'] },
])('its bar and its ring tell the same of $cows', ({ ill, all, bar, ring }) => {
  // The first cows get M1 and the others M0, so nobody is inactive and the ill share equals the
  // active one.
  const cows = Array.from({ length: all }, (_, place) => new Dermatitis_Form({ LH: { Score: place < ill ? 'M1' : 'M0' } }))
  const above = parts(cows, res, {} as Task)[0]!.above!
  const [rate] = above.flatMap((one) => (one.kind === 'shares' ? one.parts[0]!.text : []))
  const [chart] = above.flatMap((one) => (one.kind === 'charts' ? one.charts : []))
  expect([rate, legendOf(chart!).map(({ text }) => text).filter((text) => /^(Active|Inactive|Clear) /.test(text))]).toEqual([bar, ring])
})
