/*
 * Checks what becomes of a half-entered sheet when another animal is chosen. A table runs the pure
 * `fateOf` first; then `useNextAnimal` is driven through small hosts made here. These keep the
 * shown animal in a `shallowRef` that `turnTo` replaces, so the tests can compare whom `putAway`
 * saved for with who shows afterwards.
 */
import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import { speaker } from '@/core/dialogs'
import { res } from '@/core/texts'
import { nobody, type Chosen } from './animalSelector'
import { fateOf, useNextAnimal, type Fate, type Next, type Sheet } from './nextAnimal'

const empty: Sheet = { hasAnimal: true, isFilled: false }
const filled: Sheet = { hasAnimal: true, isFilled: true }
const another: Next = { isSame: false, isRecorded: false, typedOn: false }

// Rows name only what differs from `empty` and `another`. A stored record that was merely opened
// is 'saved' although `isFilled` is false, because `isCorrection` alone keeps it from going along.
it.each<[string, Partial<Sheet>, Partial<Next>, Fate]>([
  ['the same animal is tapped', filled, { isSame: true }, 'stays'],
  ['a cow was only looked at', empty, {}, 'goesAlong'],
  ['a cow was scored', filled, {}, 'saved'],
  ['a number grows beyond the cow that was scored', { ...filled, asks: true }, { typedOn: true }, 'saved'],
  ['it was scored before its number', { hasAnimal: false, isFilled: true, asks: true }, {}, 'goesAlong'],
  [
    'it was scored before its number, which is that of a recorded cow so far',
    { hasAnimal: false, isFilled: true },
    { isRecorded: true, typedOn: true },
    'refused',
  ],
  ['a long form was filled', { ...filled, asks: true }, {}, 'asked'],
  ['a long form was filled, and the next cow has hers', { ...filled, asks: true }, { isRecorded: true }, 'saved'],
  ['a long form was corrected', { ...filled, isCorrection: true, asks: true }, {}, 'saved'],
  ['a stored record was opened', { isCorrection: true }, {}, 'saved'],
  ['it was stored for the wrong cow', { ...filled, isCorrection: true, isMoving: true, asks: true }, {}, 'goesAlong'],
  ['it was stored for the wrong cow, and the right one has hers', { ...filled, isCorrection: true, isMoving: true }, { isRecorded: true }, 'refused'],
])('when %s', (_, sheet, next, fate) => expect(fateOf({ ...empty, ...sheet }, { ...another, ...next })).toBe(fate))

const cow = (ID: string): Chosen => ({ ...nobody, ID })

it('saves each cow before the next one shows, also when two are tapped during the save', async () => {
  const animal = shallowRef(cow('1'))
  const scores: string[] = []
  let score = '2.75'
  let isBroken = true
  const choose = useNextAnimal({
    animal,
    sheet: () => ({ hasAnimal: true, isFilled: !!score }),
    async putAway() {
      // Keeps the save for cow 1 under way while cow 3 is tapped, so that tap has to wait for
      // `turning`.
      await new Promise((resolve) => setTimeout(resolve, 5))
      if (isBroken) return false
      scores.push(`${animal.value.ID}: ${score}`)
      // The sheet is free from here on: cow 3 then finds `isFilled` false and takes it over
      // without a second save.
      score = ''
      return true
    },
    turnTo: (next) => void (animal.value = next),
  })
  // A save that fails leaves cow 1 on screen with her score.
  expect(await choose(cow('2'), false)).toEqual(cow('1'))
  isBroken = false
  await Promise.all([choose(cow('2'), false), choose(cow('3'), false)])
  expect([scores, animal.value]).toEqual([['1: 2.75'], cow('3')])
})

// The answer is the index of a button: 0 hands the sheet to cow 2 unsaved, 1 saves it for cow 1
// first, and -1 leaves everything as it was.
it.each([
  { answer: 0, shown: '2', saved: '' },
  { answer: 1, shown: '2', saved: '1' },
  { answer: -1, shown: '1', saved: '' },
])('asks whose a long form is: answer $answer shows $shown', async ({ answer, shown, saved }) => {
  const animal = shallowRef(cow('1'))
  let savedFor = ''
  speaker.ask = async (_text, buttons) => (expect(buttons).toEqual(['2', '1', res.Cancel]), answer)
  const choose = useNextAnimal({
    animal,
    sheet: () => ({ ...filled, asks: true }),
    // Gives true at once, as the ID isn't empty, and reads the animal before `turnTo` replaces
    // her.
    putAway: () => !!(savedFor = animal.value.ID),
    turnTo: (next) => void (animal.value = next),
  })
  await choose(cow('2'), false)
  expect([animal.value.ID, savedFor]).toEqual([shown, saved])
})
