/*
 * Plays through visits in which cows are treated, corrected and deleted, and checks who shares a
 * prescription and under which number. A Visit carries the note, the present treatments and a
 * counter of numbers from one call to the next, so a chain of calls is a history and its order
 * matters. Its changes go onto the note through place, then prescribe groups the cows anew from
 * the note it left before. The result is flattened to short texts that the table compares; two
 * further tests look at the keys themselves.
 */
import { beforeAll, expect, test } from 'vitest'
import { _setRes } from '@/core/texts'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { applicationsOf, untreated, type StoredLine, type Treating } from '../treatments/treating'
import { newNote, type Note } from './note'
import { place } from './place'
import { isFinalised, prescribe } from './prescriptions'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

/** "10 ml" of a product in the morning, unless something else is said. */
const given = (Quantity: number, more: Partial<StoredLine> = {}, hour = '08'): Partial<Treating> => ({
  MultiTreatments: [{
    Product: { data: 'OXY', value: 'Oxytetracycline' },
    Quantity,
    StartDate: `2027-06-10T${hour}:00:00.0000000`,
    WithdrawalMeat: 28,
    ...more,
  }],
})

/** A visit on which cows are treated, corrected and deleted, one after the other. */
class Visit {
  note: Note = newNote({ ProcessMode: 'France' })
  readonly cows = new Map<string, Treating>()
  private last = 0

  /**
   * Null deletes the record. The note is changed cow by cow, but prescribe runs once, after the
   * last of them: two cows corrected in one call move together and keep their number, while two
   * calls would split them in between.
   */
  treat(...changes: readonly [cow: string, said: Partial<Treating> | null][]): this {
    for (const [DataEntryID, said] of changes) {
      const [before, after] = [
        this.cows.get(DataEntryID),
        said && ({
          ...untreated,
          DataEntryType: 27,
          DataEntryID,
          UID: DataEntryID,
          ID: DataEntryID,
          ManagementID: '',
          EventDate: '2027-06-10T08:00:00.0000000',
          ProtocolStartDate: '2027-06-10T08:00:00.0000000',
          ...said,
        }),
      ]
      if (after) this.cows.set(DataEntryID, after)
      else this.cows.delete(DataEntryID)
      // Undefined stands for no treatment, so a new record has no former side and a deleted one no
      // present side.
      const [was, is] = [before, after].map((one) => (one ? { applications: applicationsOf(one) } : undefined))
      this.note = place(this.note, DataEntryID, was, is, { isPractice: false })
    }
    return this.edit((note) => note)
  }

  edit(change: (note: Note) => Note): this {
    // The counter moves on just when prescribe asks for a number; one that was freed is given out
    // again without it.
    this.note = prescribe(change(this.note), [...this.cows.values()], () => `RX-${++this.last}`)
    return this
  }

  /**
   * Any text in Pdf makes a prescription final. Nothing is grouped again here; that waits for the
   * next treat or edit.
   */
  finalise(number: string): this {
    const Prescriptions = this.note.Prescriptions.map((one) => (one.PrescriptionNo === number ? { ...one, Pdf: 'signed' } : one))
    this.note = { ...this.note, Prescriptions }
    return this
  }

  /** "RX-1 a b", with "!" where it is final. */
  get all(): string[] {
    return this.note.Prescriptions.map((one) => [one.PrescriptionNo + (isFinalised(one) ? '!' : ''), ...one.DataEntries].join(' '))
  }
}

/**
 * Hours 08 and 18 differ, but the key holds the midnight of the day, so both cows share RX-1.
 */
const two = (): Visit => new Visit().treat(['a', given(10)]).treat(['b', given(10, {}, '18')])
const advise = (note: Note): Note => ({ ...note, Products: note.Products.map((line) => ({ ...line, Advice: 'Keep cool' })) })
/**
 * Once AnimalText is filled, prescribe doesn't free the number: RX-1 is lost with its cows and the
 * next is RX-2.
 */
const drawn = (note: Note): Note => ({ ...note, Prescriptions: note.Prescriptions.map((one) => ({ ...one, AnimalText: 'For a cow' })) })

// Dose 12 for a leaves RX-1 to b, whose text still matches, and a gets RX-2. Back at 10, a joins
// RX-1 behind b, hence "b a", and the unseen RX-2 is free for c.
test.each<[string, () => Visit, string[]]>([
  ['cows treated alike, in the morning and in the evening', two, ['RX-1 a b']],
  ['advice for all of them', () => two().edit(advise), ['RX-1 a b']],
  ['another dose for one', () => two().treat(['a', given(12)]), ['RX-1 b', 'RX-2 a']],
  ['the former dose again', () => two().treat(['a', given(12)]).treat(['a', given(10)]), ['RX-1 b a']],
  ['the number that this has freed', () => two().treat(['a', given(12)]).treat(['a', given(10)]).treat(['c', given(20)]), ['RX-1 b a', 'RX-2 c']],
  ['no number that somebody may have seen', () => two().edit(drawn).treat(['a', null], ['b', null]).treat(['c', given(20)]), ['RX-2 c']],
  ['all corrected alike at once', () => two().treat(['a', given(12)], ['b', given(12)]), ['RX-1 a b']],
  ['the treatment passed to another record', () => two().treat(['a', null], ['b', null], ['c', given(10)]), ['RX-1 c']],
  ['meat forbidden is not meat at once', () => new Visit().treat(['a', given(10, { WithdrawalMeat: 0 })], ['b', given(10, { WithdrawalMeat: '' })]), [
    'RX-1 a',
    'RX-2 b',
  ]],
  ['the same for another reason', () => two().treat(['c', { ...given(10), Diagnoses: [{ data: 'MASTITIS', value: 'Mastitis' }] }]), ['RX-1 a b', 'RX-2 c']],
  ['a final one stays with its cows', () => two().finalise('RX-1').treat(['a', given(12)], ['c', given(10)]), ['RX-1! a b', 'RX-2 c']],
  ['nothing for a cow that was only looked at', () => new Visit().treat(['a', {}]), []],
])('prescriptions: %s', (_, make, expected) => {
  expect(make().all).toEqual(expected)
})

test('nothing is written for what doesn’t change, and days count from their midnight', () => {
  const visit = two()
  const before = visit.note.Prescriptions
  // Compared by identity: prescribe has to hand back the very same list when nothing changes.
  expect(visit.edit((note) => note).note.Prescriptions).toBe(before)
  // Midnight of 10 June is 22:00 UTC on the day before, as local time is two hours ahead in June.
  expect(before[0]!.KeySet).toMatchObject([{ Quantity: 10, WithdrawalMeat: 28, WithdrawalMilk: null, MidnightApplicationTime: '2027-06-09T22:00:00.000Z' }])
})

test('a cow of a herd visit, treated in several parts of hers, has one prescription', () => {
  // Both parts come from visits of their own but share the record a, by which they are grouped.
  // Their keys are sorted by text, so 5 comes before 6.
  const [part, other] = [5, 6].map((dose): Treating => {
    const [known] = new Visit().treat(['a', given(dose)]).cows.values()
    return known!
  }) as [Treating, Treating]
  const { Prescriptions } = prescribe(newNote(), [part, other], () => 'RX-1')
  expect(Prescriptions).toMatchObject([{ DataEntries: ['a'], KeySet: [{ Quantity: 5 }, { Quantity: 6 }] }])
})
