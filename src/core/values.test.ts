/*
 * Checks the reading of typed numbers, mail addresses and animal IDs, and the form in which IDs
 * are sorted.
 */
import { expect, test } from 'vitest'
import { convertGuidToSqlServerOrderable, newGuid } from './ids'
import { removeHyphensSpacesAndLowerCase, TryParseFloat, TryParseInt, validateEmail, validateEmails } from './values'

// Typed fractions are cut towards zero, so -3.9 gives -3 and not -4. A value that already is a
// number comes back untouched, even 12.7.
test.each([
  [' 12 ', 12],
  ['12.7', 12],
  ['-3.9', -3],
  [12.7, 12.7],
  ['', 'no'],
  ['12 cows', 'no'],
  ['0x10', 'no'],
  [true, 'no'],
  [null, 'no'],
])('the whole number in %j is %j', (value, expected) => expect(TryParseInt(value, 'no')).toBe(expected))

test('a typed number keeps its fraction', () => expect(TryParseFloat('2.75', null)).toBe(2.75))

test('addresses come back last first, or not at all', () => {
  // Entries may hold several addresses; they are split at ";", trimmed and rid of empty ones
  // before the order is turned round.
  expect(validateEmails(['one@farm.ie; two@farm.ie', 'three@farm.co.uk', ''])).toBe('three@farm.co.uk;two@farm.ie;one@farm.ie')
  expect(validateEmails(['one@farm.ie', 'two@farm'])).toBeNull()
  expect(['a.b-c@x.farm.ie', "o'brien+cows@hill.company", 'a..b@farm.ie', 'a@farm.ie b', '.a@farm.ie', 'a@-farm.ie'].map(validateEmail)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ])
})

test('IDs sort as in the practice’s database', () => {
  // The groups are taken from last to first. The last two keep their byte order, while the first
  // three are reversed byte by byte: 00112233 becomes 33221100.
  expect(convertGuidToSqlServerOrderable('00112233-4455-6677-8899-aabbccddeeff')).toBe('AABBCCDDEEFF88997766554433221100')
  expect(newGuid()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[0-9a-f]{4}-[0-9a-f]{12}$/)
})

test('a typed animal ID is compared without its spacing', () => expect(removeHyphensSpacesAndLowerCase('UK 12-0034\t56')).toBe('uk12003456'))
