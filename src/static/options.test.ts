/*
 * Guards the fixed lists against slips that the compiler can't see, such as a number used twice or
 * a stored value that has drifted from its English text. The lookups read the shared res, so
 * German texts are put into it before the tests and taken out afterwards; expected texts are
 * therefore German.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import texts from '../../locale/static.json'
import { res } from '@/core/texts'
import { calfHealthOptions, calvingCodes, cowHealthOptions } from './calving'
import { DataEntryFormTypes } from './forms'
import { dermatitisGroups, dermatitisLocations, footAreaResMap, footAreaText } from './hoof'
import { solutions } from './modules'
import { optionText } from './options'
import { reportType } from './reports'

const dictionary = res as Record<string, string>
const german = Object.fromEntries(Object.entries(texts).map(([key, { de }]) => [key, de]))

beforeAll(() => void Object.assign(dictionary, german))
afterAll(() => Object.keys(german).forEach((key) => delete dictionary[key]))

it.each([['form', DataEntryFormTypes], ['module', solutions], ['report', reportType]])('a number stands for one %s alone', (_, list) => {
  const numbers = Object.values<number>(list)
  // Keeps each number that already stood earlier in the list: 5, 7, 5 gives [5], so a failure
  // names the doubles.
  expect(numbers.filter((number, place) => numbers.indexOf(number) < place)).toEqual([])
})

describe('answers', () => {
  it('an English text reads like the value that is stored for it', () => {
    // Only spaces are ignored; capitals, digits and hyphens have to match.
    const letters = (text: string) => text.replaceAll(' ', '')
    for (const { value, keyValue } of [calvingCodes, cowHealthOptions, calfHealthOptions, dermatitisGroups, dermatitisLocations].flat()) {
      // An empty value is the entry for no answer, whose text is a prompt and can't read like it.
      if (value) expect(letters(texts[keyValue as keyof typeof texts].en)).toBe(letters(value))
    }
  })

  it('are shown in the language on screen, unknown ones as stored', () => {
    expect(optionText(calvingCodes, '3 - Calving Aid Heavy Assistance')).toBe('3 - Mechanischer Geburtshelfer, starker Zug')
    // No answer has an entry of its own, so it isn't shown as an empty text.
    expect(optionText(calvingCodes, '')).toBe('Kalbeverlauf - keine Angabe')
    expect(optionText(calvingCodes, '6 - Embryotomy')).toBe('6 - Embryotomy')
  })
})

describe('claw zones', () => {
  it('are named by their ID in any case, unknown ones by their own name', () => {
    expect(footAreaText('6df728b9-a04b-4294-801e-2d08f374d0f1', 'Sole (4)')).toBe('Innenklaue: Sohle')
    expect(footAreaText('7AA51DB2-CF4D-43F2-BC70-9F40EA843277', '')).toBe('Unbekannte Klaue')
    expect(footAreaText('00000000-0000-4000-8000-000000000000', 'Dewclaw')).toBe('Dewclaw')
  })

  it('are the same on both claws', () => {
    // Cuts the claw off the key, so 'InnerClawSole' and 'OuterClawSole' both become 'ClawSole'.
    // Keys of neither claw drop out, and sorting makes the order in the map irrelevant.
    const zones = (claw: string) => Object.values(footAreaResMap).flatMap((key) => (key?.startsWith(claw) ? key.slice(claw.length) : [])).sort()
    // Eight names, three of them drawn in two parts. Without this count, two empty lists would
    // pass as equal.
    expect(zones('Inner')).toHaveLength(11)
    expect(zones('Inner')).toEqual(zones('Outer'))
  })
})
