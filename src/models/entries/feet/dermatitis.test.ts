/*
 * Checks how the stage of a foot's lesion comes about, what counts as a problem and when a record
 * is worth keeping. `session.isBrisvo` decides between two ways: where it is true a vet chooses a
 * stage, which brings its details, and where it is false a farmer's colours, profile and size lead
 * to the stage. The flag is shared, so it is set back to the vet's before each test, and a
 * farmer's test clears it first.
 */
import { beforeAll, beforeEach, expect, it, test } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { Dermatitis_Form, Dermatitis_Hoof } from './dermatitis'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})
beforeEach(() => void (session.isBrisvo = true))

/** What the practice gets, and a form that is opened on it again. */
const reopened = (record: Dermatitis_Form) => new Dermatitis_Form(JSON.parse(record.toPayload()) as object)

// A raised lesion needs no size for its stage, and red or white makes it M4.1. On a flat one red
// goes before white, and 1 cm parts M1 from M2.
test.each([
  [['Raised 3mm+', 'Brown', 'White'], 1, 'M4.1'],
  [['Raised 3mm+', 'Black'], 5, 'M4'],
  [['Flat', 'Red'], 1, 'M1'],
  [['Flat', 'White', 'Red'], 3, 'M2 Red'],
  [['Flat', 'White', 'Brown'], 2, 'M2 White'],
  [['Flat', 'Brown'], 5, 'M3'],
  [['Flat', 'Red'], 0, ''],
  [['Red'], 3, ''],
])('a farmer describes a lesion as %s, %i cm: %s', (details, size, stage) => {
  session.isBrisvo = false
  const foot = new Dermatitis_Hoof()
  for (const detail of details)
    if (detail === 'Flat' || detail.startsWith('Raised')) foot.toggleProfile(detail)
    else foot.toggleColour(detail)
  if (size) foot.toggleSize(size)
  // Any detail counts as a lesion, so what is missing is asked for: the size in the row with 0,
  // the profile in the last.
  expect([foot.Score, Object.keys(foot.problems())]).toEqual([stage, stage ? [] : size ? ['profile'] : ['size']])
})

it('a vet’s stage brings its details, and refuses a size that it can’t have', () => {
  const record = new Dermatitis_Form()
  const sizes = [['M1', 3], ['M1', 2], ['M2 Red', 1], ['M2 White', 2], ['M2 Red', 0], ['M0', 5]] as const
  expect(sizes.map(([stage, size]) => {
    // The score is emptied because choosing M1 while it is M1 would take it back. A size of 0 was
    // never measured and so can't be wrong.
    Object.assign(record.LH, { Score: '', ActualSize: size })
    record.LH.chooseStage(stage)
    return record.problems().LH
  })).toEqual([res.M1CanTBeHigherThan2Cm, undefined, res.M2CanTBeLowerThan2Cm, undefined, undefined, undefined])

  record.LH.chooseStage('M2 Red')
  // A detail toggled by itself leaves the vet's stage alone. The size of 5 is left from the last
  // pair above.
  record.LH.toggleDetail({ ID: 'x', Name: 'Brown' })
  const stored = JSON.parse(record.toPayload()) as Dermatitis_Form
  expect(stored.LH).toEqual({
    Name: 'LH',
    ScoreID: 'BD4A2F9D-D51E-4D63-A96A-7BAD9215F195',
    Score: 'M2 Red',
    ActualSize: 5,
    Comments: '',
    Details: [
      { ID: 'F90C9B6C-7EA3-4EBC-9DC6-6BC80B02824B', Name: '> 2cm', NameKey: 'GreaterThan2cm' },
      { ID: '195E6D56-581F-444A-B621-F4F0149D6784', Name: 'Flat', NameKey: 'Flat' },
      { ID: '7CD65AE4-9A6F-4F24-B793-862A036B7649', Name: 'Red', NameKey: 'Red' },
      { ID: 'x', Name: 'Brown', NameKey: 'Brown' },
    ],
  })
  expect([stored.LocationKey, stored.GroupScoredKey, stored.mobilityOutOf]).toEqual([null, null, 3])
  // Taking the stage back also drops the brown added by hand, but not the size.
  record.LH.chooseStage('M2 Red')
  expect([record.LH.Score, record.LH.Details, record.LH.ActualSize]).toEqual(['', [], 5])
})

it('a foot that a farmer found healthy is still so when its record is corrected', () => {
  session.isBrisvo = false
  const record = new Dermatitis_Form()
  record.RF.setDD(false)
  const { RF, LF } = reopened(record)
  // `DD` isn't stored: it is worked out from the score, false for M0 and null for an empty one.
  expect([RF.DD, RF.Score, LF.DD, LF.Score]).toEqual([false, 'M0', null, ''])
})

it('a lesion that a farmer has told of isn’t left out for want of its description', () => {
  session.isBrisvo = false
  const record = new Dermatitis_Form()
  record.LH.setDD(true)
  expect([record.isWorthKeeping(), Object.keys(record.LH.problems()), record.LF.problems()]).toEqual([true, ['colour', 'size', 'profile'], {}])
})

it('a vet’s size without a stage is no record', () => {
  // The same size from a farmer would count as a description.
  const record = new Dermatitis_Form({ LH: { ActualSize: 3 } })
  expect(record.isWorthKeeping()).toBe(false)
})

it('keeps a cow of whom only something else was noted', () => {
  const untouched = new Dermatitis_Form({ ID: 'UK 1', Extra: true, Person: 'Maeve' })
  expect(untouched.isWorthKeeping()).toBe(false)
  for (const noted of [{ Yield: '31' }, { MobilityScore: '2' }, { ChildDataEntries: [{ Type: 37, DataEntryID: 'T' }] }, { LF: { Comments: 'sore' } }])
    expect(new Dermatitis_Form(noted).isWorthKeeping()).toBe(true)
})
