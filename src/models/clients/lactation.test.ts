/*
 * Pins the days on which one stage gives way to the next. The table asks the calculation that
 * keeps the hours of a cow's dates; the second test asks the one that drops them, directly and
 * through an animal's record, and then looks up stages by stored key, words, text key and number.
 */
import { expect, it } from 'vitest'
import { dayjs, localText } from '@/core/dates'
import { res } from '@/core/texts'
import { calculateLactationStage, getKeyForRes, getLactationStage, getResForNum, getStageNumber, stageByDay, tryTranslateKey } from './lactation'

// The clocks of the tests change on 28 March: a day counted in hours would show.
const day = dayjs('2027-04-10')
/**
 * Negative days lie ahead, so `ago(-31)` is 31 days after the fixed day.
 */
const ago = (days: number, hour = 0): string => localText(day.subtract(days, 'day').add(hour, 'hour'))

// Day differences are cut towards zero: calved 60 days ago at 10:00 is 59.58 days, so 59 and still
// fresh, and a calving at 18:00 today gives 0, not a negative day. A dry cow without a predicted
// calving is taken to calve 60 days after drying off: at 29 days 31 remain, which is far off, at
// 30 days 30 remain, which is close up.
it.each([
  { cow: 'calved 59 days ago', calved: ago(59), stage: 'FreshCalved' },
  { cow: 'calved 60 days ago', calved: ago(60), stage: 'PeakLactation' },
  { cow: 'calved 60 days ago in the morning', calved: ago(60, 10), stage: 'FreshCalved' },
  { cow: 'calved 119 days ago', calved: ago(119), stage: 'PeakLactation' },
  { cow: 'calved 120 days ago', calved: ago(120), stage: 'MidLactation' },
  { cow: 'calved 180 days ago', calved: ago(180), stage: 'StaleCow' },
  { cow: 'calves later today', calved: ago(0, 18), stage: 'FreshCalved' },
  { cow: 'calves tomorrow', calved: ago(-1), stage: 'Unknown' },
  { cow: 'dry for 29 days', calved: ago(300), dry: ago(29), stage: 'FarOffDry' },
  { cow: 'dry for 30 days', dry: ago(30), stage: 'CloseUpDry' },
  { cow: 'dry for 90 days', dry: ago(90), stage: 'CloseUpDry' },
  { cow: 'dry for 90 days, due in 31', dry: ago(90), due: ago(-31), stage: 'FarOffDry' },
  { cow: 'dried off on the day of calving', calved: ago(10), dry: ago(10), stage: 'FreshCalved' },
  { cow: 'to be dried off by now', calved: ago(300), dryOffDue: ago(3), stage: 'Unknown' },
  { cow: 'to be dried off by now, due in 20 days', calved: ago(300), dryOffDue: ago(3), due: ago(-20), stage: 'CloseUpDry' },
  { cow: 'to be dried off, with an old drying off', calved: ago(100), dry: ago(400), dryOffDue: ago(3), stage: 'PeakLactation' },
  { cow: 'to be dried off in 90 days', calved: ago(115), dryOffDue: ago(-90), stage: 'PeakLactation' },
  { cow: 'without dates', calved: '', dry: '', stage: 'Unknown' },
])('a cow $cow: $stage', ({ calved, dry, due, dryOffDue = null, stage }) => {
  // Asked at 15:00, which is floored to midnight.
  expect(calculateLactationStage(ago(0, 15), calved, dry, due, { DryOffDue: dryOffDue })).toBe(stage)
})

it('reads the dates of an animal, and stages in each form in which records keep them', () => {
  // Counts from the real present, because `getLactationStage` takes today when no day is given.
  const today = (days: number): string => localText(dayjs().subtract(days, 'day'))
  const animal = {
    BCSStats: { Scores: [], AllBackFat: [], LatestScores: [], DryOff: null, PredictedCalving: null },
    FertilityStats: { Calved: today(130) },
    DryOffDue: null,
  } as unknown as Parameters<typeof getLactationStage>[0]
  expect(getLactationStage(animal)).toBe('MidLactation')
  // Without condition figures the calving date isn't used either.
  expect(getLactationStage({ ...animal, BCSStats: null })).toBe('Unknown')
  // Beside "Calved 180 days ago", whatever the hour.
  expect(stageByDay(ago(0, 9), ago(180, 22), null, null)).toBe('StaleCow')
  // Both fall on one day, so she counts as in milk; with the hours kept, the later drying off
  // would make her far off dry.
  expect(stageByDay(ago(0), ago(10, 5), ago(10, 8), null)).toBe('FreshCalved')
  expect(calculateLactationStage('no date', today(3), null, null)).toBe('Unknown')
  // The empty text and the text key `StaleCow` match neither a stored key nor stored words, so
  // both get 1.
  Object.assign(res, { StaleCow: 'Spätlaktation' })
  // The last one is how we worded it once.
  expect(['', 'Stale Cow', 'Spätlaktation', 'StaleCow', 'Secado temprano'].map(getStageNumber)).toEqual([1, 7, 7, 1, 2])
  expect([getKeyForRes('CloseUpDry'), getResForNum('5'), tryTranslateKey('no stage')]).toEqual(['Close up Dry', 'PeakLactation', 'no stage'])
})
