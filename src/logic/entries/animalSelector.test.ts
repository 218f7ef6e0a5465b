/*
 * Checks which animal typed text chooses, which tiles are offered, and how several animals wait
 * together in a queue. Most tests fill the shared lookup with enterHerd, drive a selector by type,
 * take or goOn, and compare what its ask callback was told. That callback stands for the form:
 * what it returns is the animal the form accepts. Lookup, layout, current and group are shared by
 * the tests, so they are reset before each one.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { computed, effectScope, nextTick, ref } from 'vue'
import { speaker } from '@/core/dialogs'
import { emptyGuid } from '@/core/ids'
import { layout, layoutFor } from '@/core/screen'
import { res } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { _getAnimal, animalsLookup, updateLookup } from '@/models/clients/animals'
import { closeLookup, expectAnimals, lookupOwner } from '@/models/clients/animalStore'
import { groupingOf } from '../clients/groups'
import { blankAnimal } from '../../../practice/demo/herds'
import { useAnimalQueue } from './animalQueue'
import { nobody, numberFor, numberOf, tileRows, useAnimalSelector, type Chosen, type RecordedAnimal } from './animalSelector'

const phone = layoutFor(412, 915)
const tablet = layoutFor(1280, 800)

/**
 * IDs follow the position, not the number: the third animal is a2 with UK 1 700002. Odd positions
 * are bulls, the others female. Several expectations below count on this.
 */
const enterHerd = (...numbers: (number | string)[]): void =>
  updateLookup(
    numbers.map((number, index) =>
      structuredClone<AnimalRecord>({
        ...blankAnimal,
        ID: `a${index}`,
        ManagementID: String(number),
        AnimalID: `UK 1 ${700_000 + index}`,
        Sex: index % 2 ? 'Bull' : 'Female',
      })
    ),
  )

const malesAndBulls = '00000000-0000-0000-0000-000000000005'
const current = ref(nobody)
const group = ref<string | null>(null)

function open(recorded: RecordedAnimal[] = []) {
  const told: string[] = []
  // Accepts whatever is asked and notes it: "cow 45" for one in the lookup, the bare ID for an
  // unknown animal, "nobody" for none.
  const ask = (next: Chosen): Chosen => (told.push(_getAnimal(next.UID) ? `cow ${_getAnimal(next.UID)!.ManagementID}` : next.ID || 'nobody'), next)
  // The scope gives the selector's effects an owner outside a component. A scope that has just
  // been made is active, so run does return a value.
  const selector = effectScope().run(() => useAnimalSelector(current, group, () => recorded, { ask }))!
  return { ...selector, told, offers: () => selector.animals.value.map(({ ManagementID }) => ManagementID).join(' ') }
}

beforeEach(() => {
  closeLookup()
  // Changes the shared object in place, as the code under test holds the same one.
  Object.assign(layout, phone)
  current.value = nobody
  group.value = null
})

it.each([
  { typed: '4', chosen: 'cow 4' },
  { typed: '45', chosen: 'cow 45' },
  { typed: '045', chosen: 'cow 45' },
  { typed: '459', chosen: 'nobody' },
  { typed: '12', chosen: 'nobody', why: 'two wear it' },
  { typed: '123456', chosen: 'cow 123456' },
  { typed: '700 002', chosen: 'cow 12' },
  { typed: 'b-7', chosen: 'cow B 7' },
  { typed: 'UK 2 700002', chosen: 'nobody', why: 'another herd has the same number' },
])('typed "$typed" chooses $chosen', ({ typed, chosen }) => {
  // The first of the two with number 12 is at position 2 and so has UK 1 700002. Typing 12 is
  // ambiguous, but the end of her official number finds her.
  enterHerd(4, 45, 12, 12, 123456, 'B 7')
  const { type, told } = open()
  type(typed)
  expect(told).toEqual([chosen])
})

it('has the animal from before back when the typed text is deleted, and forgets the text when the form goes on', () => {
  enterHerd(4, 45)
  const { take, type, animals, text, told } = open()
  take(animals.value[1]!)
  type('4')
  type('')
  // Deleting the text asks for cow 45 again, so the form hears of her return like of any other
  // choice.
  expect(told).toEqual(['cow 45', 'cow 4', 'cow 45'])
  expect(current.value).toEqual({ UID: 'a1', ID: 'UK 1 700001' })
  type('4')
  // Set from outside, as a form does when it goes on. The text is read without waiting a tick, so
  // it has to be cleared at once.
  current.value = nobody
  expect(text.value).toBe('')
})

it('offers the ten after the animal recorded last, what the next digit may bring, or a whole group', () => {
  enterHerd(...Array.from({ length: 130 }, (_, index) => index + 1))
  const record = (UID: string): RecordedAnimal => ({ UID, ID: '', text: '3.00', entry: UID })
  // IDs start at a0, so a119 is number 120 and the offers begin at 121. The last record names
  // nobody and must not move that place.
  const { type, offers } = open([record('a99'), record('a119'), record(emptyGuid())])
  expect(offers()).toBe('121 122 123 124 125 126 127 128 129 130')
  // After number 127 three are left, then the offers go round to 1.
  expect(open([record('a126')]).offers()).toBe('128 129 130 1 2 3 4 5 6 7')
  type('1')
  expect(offers()).toBe('121 122 123 124 125 126 127 128 129 130')
  type('11')
  // The exact number comes first, then longer ones that begin with it, up to ten in all.
  expect(offers()).toBe('11 110 111 112 113 114 115 116 117 118')
  type('')
  group.value = malesAndBulls
  // Not cut to ten: half of the 130 are bulls.
  expect(offers().split(' ')).toHaveLength(65)
  // Somebody has deleted it.
  group.value = 'gone'
  expect(offers()).toBe('121 122 123 124 125 126 127 128 129 130')
})

it('puts the tiles of a divided group under its headings, and in one list otherwise', () => {
  enterHerd(100, 12, 7, 1, 2)
  const { animals } = open()
  const shown = (key: string) =>
    tileRows(animals.value, 2, groupingOf(key)).map((row) => (typeof row === 'string' ? row : row.map(({ ManagementID }) => ManagementID).join(' ')))
  // Strings are headings, arrays are rows of at most two tiles. Positions 1 and 3, numbers 12 and
  // 1, are the bulls.
  expect(shown('$.Sex')).toEqual(['Bull', '1 12', 'Female', '2 7', '100'])
  // Sorted as numbers: as text, 100 would come before 12.
  expect(shown('')).toEqual(['1 2', '7 12', '100'])
})

it("records an unknown ID when it is nobody else's; a tablet says why not", () => {
  const warnings: string[] = []
  speaker.toast = (_kind, text) => void warnings.push(text)
  enterHerd(45)
  const { type, takeUnknown, isUnknownOffered, told } = open()
  type('45')
  expect(isUnknownOffered.value).toBe(false)
  type('9999')
  expect(isUnknownOffered.value).toBe(true)
  takeUnknown()
  // Typing 9999 chose nobody; the ID itself was told only by takeUnknown.
  expect(told).toEqual(['cow 45', 'nobody', '9999'])

  Object.assign(layout, tablet)
  type('45')
  // Here the offer stands even for a known number; taking it warns and leaves the choice alone.
  expect(isUnknownOffered.value).toBe(true)
  takeUnknown()
  expect(told.at(-1)).toBe('cow 45')
  expect(warnings).toHaveLength(1)
})

it('a number whose animal the form refuses ends once somebody goes on below it', () => {
  enterHerd(1, 2, 12)
  const refused = '1'
  const ask = (next: Chosen): Chosen => (_getAnimal(next.UID)?.ManagementID === refused ? nobody : next)
  const { text, type, goOn } = effectScope().run(() => useAnimalSelector(current, group, () => [], { ask }))!
  type('1')
  // The array is evaluated from left to right, so it reads the text before and after goOn. The
  // number stays while 12 may still come of it, and is cleared by going on.
  expect([text.value, goOn(), text.value]).toEqual(['1', false, ''])
  type('9')
  expect([goOn(), text.value], 'who names nobody may still say that it is an unknown ID').toEqual([false, '9'])
  type('92')
  // The 9 was finished by goOn, so of 92 only the added 2 counts, which is cow 2 at position 1.
  expect([text.value, current.value.UID], 'what is typed later is another number').toEqual(['2', 'a1'])
})

it('waits with unknown IDs while the herd is loading, and takes any where there is none', async () => {
  lookupOwner.clientID = 'C'
  // A promise that never resolves keeps the herd loading until enterHerd fills the lookup.
  expectAnimals('c', new Promise(() => {}))
  const { type, isUnknownOffered, told } = open()
  type('45')
  expect([told, isUnknownOffered.value]).toEqual([['nobody'], false])
  enterHerd(45)
  // The text typed earlier is looked up again once the herd is there, without another key press.
  await nextTick()
  expect(told.at(-1)).toBe('cow 45')

  closeLookup()
  type('46')
  expect(told.at(-1)).toBe('46')
})

it.each([
  ['an official number', { ManagementID: '', AnimalID: 'UK 896478 700038' }, '700038'],
  ['a cow with a number of her farm', { ManagementID: '12', AnimalID: 'UK 896478 700038' }, '12'],
  ['an unknown animal', { ManagementID: '', AnimalID: 'calf red' }, 'calf red'],
  ['one with a long number', { ManagementID: '', AnimalID: '12345678' }, '12345678'],
])('%s is called by what one reads on it', (_, animal, number) => expect(numberOf(animal)).toBe(number))

it('a number that was typed last counts as tapped by Done, and one that nobody wears keeps the dialog open', () => {
  enterHerd(4, 45)
  const told: string[] = []
  speaker.toast = (_kind, text) => void told.push(text)
  // A dialog hears of the choice before its selector does.
  const later = computed({ get: () => nobody, set: () => {} })
  const ask = (next: Chosen): Chosen => (told.push(next.ID), next)
  // With byTap, typing alone asks nothing; settle does it. As the ref above always reads nobody,
  // settle cannot learn from it that the choice was taken.
  const { type, settle } = effectScope().run(() => useAnimalSelector(later, group, () => [], { ask, byTap: true, knownOnly: true }))!
  type('45')
  expect(settle()).toBe(true)
  type('905')
  expect(settle()).toBe(false)
  // Choices and warnings go into one list, which also proves that neither call of type asked for
  // anything.
  expect(told).toEqual(['UK 1 700001', `${res.UnknownAnimal}: 905`])
})

it.each([
  { why: 'a typed number is a cow of its own', steps: ['7', 'tap 8', 'tap 9'], waiting: '7 8 9' },
  { why: 'it may be the beginning of the one that is tapped', steps: ['1', 'tap 12'], waiting: '12' },
  { why: 'who waits stays when a number begins like hers', steps: ['1', 'end', 'tap 8', '1', '12'], waiting: '1 8 12' },
  { why: 'a number is corrected', steps: ['tap 8', '2', '22', 'end', 'over 2', '23'], waiting: '8 23' },
  { why: 'a number is deleted, and another one begun', steps: ['tap 8', 'tap 22', 'over ', '9'], waiting: '8 9' },
])('of several animals that get the same, $why', ({ steps, waiting: expected }) => {
  enterHerd(1, 2, 7, 8, 9, 12, 22, 23)
  // The queue has a ref of its own, apart from the selector's current. Outside a correction,
  // waiting shows who is queued.
  const { enqueue, takeOut, waiting } = useAnimalQueue(ref(nobody), () => false)
  const { animals, type, take, goOn } = effectScope().run(() => useAnimalSelector(current, group, () => [], { ask: enqueue, takeOut }))!
  for (const step of steps) {
    // The step "over " leaves an empty number, which deletes the text. A bare number is typed,
    // "end" goes on, and "over 2" replaces what was there.
    const [act, number = ''] = step.split(' ')
    if (act === 'tap') take(animals.value.find(({ ManagementID }) => ManagementID === number)!)
    else if (act === 'end') goOn()
    else type(act === 'over' ? number : step, act === 'over')
  }
  // In the third case, 1 and 8 wait when 1 is typed again, which moves her behind 8. When it grows
  // to 12, the queue is rebuilt from those two, so she is back in front: 1 8 12.
  expect(waiting.value.map(numberFor).join(' ')).toBe(expected)
})

it.each([
  { answer: '17', asked: ['17', '18, settled'] },
  { answer: '7', asked: ['17'] },
])('whose a long form is gets settled with the typed number, before the next cow follows: answer $answer', async ({ answer, asked }) => {
  enterHerd(7, 17, 18)
  const herd = new Map(animalsLookup.value.map(({ ID: UID, AnimalID: ID, ManagementID }) => [ManagementID, { UID, ID }]))
  current.value = herd.get('7')!
  const told: string[] = []
  async function ask(next: Chosen, _typedOn: boolean, isSettled?: boolean): Promise<Chosen> {
    told.push(numberFor(next) + (isSettled ? ', settled' : ''))
    // The first question gets the prepared answer, later ones are accepted. The push comes before,
    // so the length is 1 at the first.
    return told.length > 1 ? next : herd.get(answer)!
  }
  const { type, take } = effectScope().run(() => useAnimalSelector(current, group, () => [], { ask, whole: true }))!
  type('1')
  type('17')
  // Tapping 18 first has the typed 17 asked about. If the form stays with 7, cow 18 is never asked
  // for.
  take(animalsLookup.value.find(({ ManagementID }) => ManagementID === '18')!)
  // The answers arrive asynchronously, so the list is polled until it matches.
  await vi.waitFor(() => expect(told).toEqual(asked))
  expect(numberFor(current.value)).toBe(asked[1] ? '18' : '7')
})
