/*
 * Checks how taps on the limb and trim buttons turn into trims on a cow's feet, and how lesions
 * and comments turn into advice, questions and the stored payload. The first two tests drive
 * `useTrimming`, which gets the record through a getter and writes trims straight into it, so they
 * look at the record afterwards. The later ones call `FarmDynamic` directly: a lesion is tapped
 * first and scored second. Tests that need a record build their own; the texts loaded beforehand
 * are shared.
 */
import { beforeAll, expect, it, test } from 'vitest'
import { shallowRef } from 'vue'
import { _setRes, hasText, res } from '@/core/texts'
import { feetOf, trimOn, type SessionTrim } from '@/models/entries/feet/sessionRecords'
import { FarmDynamic } from '@/models/entries/feet/trimmingSession'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { fd_CommonDiagnoses, fd_LimbComments, fd_OtherDiagnoses, fd_Treatments, hoofText } from '@/static/hoof'
import { limbs, type Limb, type LimbGroup } from '@/static/limbs'
import type { OpenPart } from '../record'
import { useTrimming } from './trimmingSession'

// The advice and questions expected below are English sentences, so that language has to be there
// before the first test runs.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

type Tap = Limb | LimbGroup | SessionTrim

// One letter stands for each foot: FL, FR, BL, BR. A reason that came with the choice of feet is
// still unsaid: in ALL, Routine, Routine the first Routine confirms it and the second removes it,
// which leaves ----. A further single foot is merely selected: FL, FR stays R---, and Routine then
// makes it RR--. Lame, FL, FL, BL takes FL back but keeps the lameness, which goes to BL.
test.each<[Tap[], string]>([
  [['ALL'], 'RRRR'],
  [['ALL', 'Lame'], 'LLLL'],
  [['ALL', 'Routine'], 'RRRR'],
  [['ALL', 'Routine', 'Routine'], '----'],
  [['ALL', 'FL', 'Routine'], 'RRRR'],
  [['ALL', 'Lame', 'Lame'], '----'],
  [['ALL', 'FRONT'], 'RR--'],
  [['FL'], 'R---'],
  [['FL', 'FR'], 'R---'],
  [['FL', 'FR', 'Routine'], 'RR--'],
  [['FL', 'Lame', 'FRONT'], 'LL--'],
  [['Lame', 'BL'], '--L-'],
  [['Routine'], 'RRRR'],
  [['Routine', 'Routine'], '----'],
  [['ALL', 'ALL'], '----'],
  [['FL', 'FL'], '----'],
  [['ALL', 'Routine', 'ALL'], 'RRRR'],
  [['ALL', 'FL', 'FL'], 'RRRR'],
  [['Lame', 'FL', 'FL', 'BL'], '--L-'],
])('taps on %j trim the feet %s', (taps, trimmed) => {
  const record = new FarmDynamic()
  const { tapLimb, tapTrim } = useTrimming(() => record, () => ({}))
  for (const tap of taps)
    if (tap === 'Routine' || tap === 'Lame') tapTrim(tap)
    else tapLimb(tap)
  // `trimOn` gives nothing for an untrimmed foot, which becomes the dash.
  expect(feetOf(record).map((foot) => trimOn(foot)?.charAt(0) ?? '-').join('')).toBe(trimmed)
})

it('keeps a cow that is lame until somebody has said on which foot', () => {
  const record = new FarmDynamic()
  const part = shallowRef<OpenPart | null>(null)
  const { tapLimb, tapTrim, isFootMissing } = useTrimming(() => record, () => ({}), part)
  tapTrim('Lame')
  // The order counts: `join` sets `isFootMissing`, so the flag is read after it. It answers false
  // as long as she is lame without a foot.
  expect([part.value!.isChanged(), part.value!.join(), isFootMissing.value]).toEqual([true, false, true])
  tapLimb('BL')
  // `choose` reads the lameness before it clears it, so BL gets Lame while `part` and the flag are
  // reset.
  expect([part.value, isFootMissing.value, trimOn(record.BL)]).toEqual([null, false, 'Lame'])
})

const lesion = (name: string) => [...fd_CommonDiagnoses, ...fd_OtherDiagnoses].find(({ Name }) => Name === name)!

/** Names a lesion and scores it. */
function find(record: FarmDynamic, limb: Limb, name: string, score: number): boolean {
  record.tapLesion(limb, lesion(name))
  return record.score(limb, score)
}

it('writes the advice that follows from a lesion once, as long as a foot needs it', () => {
  const record = new FarmDynamic({ CowComment: 'Slow' })
  for (const limb of ['BL', 'BR'] as const) find(record, limb, 'Joint Sepsis', 2)
  expect(record.CowComment).toBe('Slow. Refer to vet.')
  // A second tap takes the lesion off the foot. BR still has it, so the advice has to stay.
  record.tapLesion('BL', lesion('Joint Sepsis'))
  expect(record.CowComment).toBe('Slow. Refer to vet.')
  record.tapLesion('BR', lesion('Joint Sepsis'))
  expect(record.CowComment).toBe('Slow.')
  // The German sentence counts as the same advice although the texts are English: it isn't added
  // again, and it goes with the lesion. The comment is read once before the comma expression taps
  // the lesion off, and once after.
  const german = new FarmDynamic({ CowComment: 'Dem Tierarzt vorstellen.' })
  find(german, 'BL', 'Joint Sepsis', 2)
  expect([german.CowComment, (german.tapLesion('BL', lesion('Joint Sepsis')), german.CowComment)]).toEqual(['Dem Tierarzt vorstellen.', ''])

  find(record, 'FL', 'Foul', 4)
  find(record, 'FL', 'Sole Ulcer', 4)
  find(record, 'FR', 'Sole Ulcer', 4)
  // Three scored lesions add two sentences, behind what was typed.
  expect(record.CowComment).toBe('Slow. Requires injection, consult vet. Seek Vet Advice.')
})

it('keeps a typed comment whole, whatever it begins with', () => {
  const { FL } = new FarmDynamic()
  FL.comment({ CommentIDs: ['Existing Block'] })
  for (const CommentNote of ['Injury', 'Injury ', 'Injury to the toe']) {
    // Passing the note alone leaves the chosen IDs as they are. Injury is also the ID of a listed
    // comment, and must not be taken for one when typed.
    FL.comment({ CommentNote })
    expect(FL.comments).toEqual({ CommentIDs: ['Existing Block'], CommentNote })
  }
  FL.comment({ CommentIDs: [] })
  expect(FL.LimbComment).toBe('Injury to the toe')
})

it('keeps a lesion without its score from being lost', () => {
  const record = new FarmDynamic({ ID: 'UK 1' })
  record.tapLesion('FL', lesion('Sole Ulcer'))
  expect([record.isWorthKeeping(), record.problems()]).toEqual([true, { FL: 'Sole Ulcer: how bad, from 1 to 4?' }])
  // Elements are evaluated from left to right: the problems are read once the ulcer has its score
  // and before the next lesion is tapped.
  expect([record.score('FL', 3), record.problems(), find(record, 'FL', 'Digital Dermatitis', 1)]).toEqual([false, {}, true])
})

it('is stored as the practice knows it, and stays so when it is corrected', () => {
  const record = new FarmDynamic({ UID: 'A1', ID: 'UK 1', ManagementID: '1', EventDate: '2027-01-05T00:00:00.0000000' })
  find(record, 'FL', 'Sole Ulcer', 3)
  record.FL.setTrim('Lame')
  record.FL.toggleTreatment(fd_Treatments[0]!)
  record.FL.comment({ CommentIDs: ['Injury'] })
  record.FL.comment({ CommentNote: 'at the toe' })
  record.RecheckDate = 6
  // `IsRoutine` is true even for a foot that nobody trimmed, so by itself it is no sign of a trim.
  const untouched = { LimbComment: '', IsRoutine: true, Diagnoses: [], Treatments: [], DDS: null }
  expect(JSON.parse(record.toPayload())).toEqual({
    DataEntryID: null,
    UID: 'A1',
    ManagementID: '1',
    ID: 'UK 1',
    EventDate: '2027-01-05T00:00:00.0000000',
    RecheckDate: 6,
    CowComment: '',
    FL: {
      Name: 'FL',
      LimbComment: 'Injury, at the toe',
      IsRoutine: false,
      DDS: null,
      Diagnoses: [{ ID: 'C9FBDC44-753A-461B-A4A0-6BE4815216E6', Name: 'Sole Ulcer', Score: 3 }],
      Treatments: [{ ID: '14D1D322-C60A-414C-BA41-B0F237C2619E', Name: 'Lame Trim' }, { ID: '6251EEB7-8649-418A-891B-22A90FDAA6EC', Name: 'Block' }],
    },
    ...Object.fromEntries(limbs.slice(1).map((Name) => [Name, { Name, ...untouched }])),
  })
  record.BR.setTrim(undefined)
  // Compared as strings, so the order of the keys has to survive reading and writing too.
  expect(new FarmDynamic(JSON.parse(record.toPayload()) as object).toPayload()).toBe(record.toPayload())
})

it('has a text for everything in its lists, and leaves words of one’s own alone', () => {
  for (const { Name } of [fd_CommonDiagnoses, fd_OtherDiagnoses, fd_Treatments, fd_LimbComments].flat())
    expect([Name, hoofText(Name, { ...res, [Name.replace(/[^A-Za-z]/g, '')]: 'x' })]).toEqual([Name, 'x'])
  // A text with this key exists, but the word is in none of the hoof lists.
  expect([hasText('Done'), hoofText('Done')]).toEqual([true, 'Done'])
})
