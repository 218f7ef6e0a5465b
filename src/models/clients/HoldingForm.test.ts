/*
 * Checks how HoldingForm fills in a type and a name by itself, and which problem it reports first.
 * The forms share one client, which works because edits stay in each form's draft and nothing here
 * saves.
 */
import { expect, test } from 'vitest'
import { holdingTypeJSON } from '@/static/clients'
import { Client } from './Client'
import { Holding } from './Holding'
import { HoldingForm } from './HoldingForm'

const client = new Client({ Holdings: [new Holding({ ID: 'A', Name: 'Home', Number: 'UK120034' }), new Holding({ ID: 'B', Name: 'Hill', Number: 'uk7' })] })
const typeOf = (form: HoldingForm) => holdingTypeJSON.find((type) => type.ID === form.pending.Type)?.Name ?? ''

test('a species brings its usual type, but only when it is chosen anew', () => {
  const form = new HoldingForm(client)
  const types = ['Cattle', 'Sheep', 'Goats', 'Camelids', 'Horses', 'Pigs', 'Poultry'].map((species) => {
    // One form goes through all the species. Cattle is what it starts with, so that first choice
    // returns early and the type stays empty.
    form.chooseSpecies(species)
    return typeOf(form)
  })
  expect(types).toEqual(['', 'SheepFlock', 'SheepFlock', 'SheepFlock', 'DairyHerd', 'PigHerd', 'PoultryUnit'])
  const other = holdingTypeJSON.find((type) => type.Name === 'Other')!.ID
  // A stored type stays: the constructor fills in only an empty one, and chooseSpecies isn't
  // called.
  expect(typeOf(new HoldingForm(client, new Holding({ ID: 'C', Species: 'Pigs', Type: other })))).toBe('Other')
})

test('a number left behind becomes the missing name, and nothing else', () => {
  const form = new HoldingForm(client)
  form.pending.Number = 'UK1'
  form.leaveNumber()
  form.pending.Number = 'UK12'
  // The name is already UK1 by now, so the second number no longer replaces it.
  form.leaveNumber()
  expect(form.pending.Name).toBe('UK1')
})

test.each([
  ['a known holding as it is', 'A', {}, undefined],
  ['a number of another one', 'B', { Number: 'UK120034' }, 'HoldingNoShouldBeUnique'],
  ['the same in other letters', 'B', { Number: 'uk120034' }, undefined],
  ['a new one without a number', '', { Name: 'New' }, 'HoldingNoIsRequired'],
  ['one that lost its name', 'A', { Name: '' }, 'NameIsRequired'],
  ['a password typed once', 'A', { CTS_Password: 'x' }, 'PasswordsMustMatch'],
])('judges %s', (_, id, typed, problem) => {
  // The empty ID finds no holding, so that case judges a new one.
  const form = new HoldingForm(client, client.findHolding(id) ?? new Holding())
  Object.assign(form.pending, typed)
  expect(form.problem()?.text).toBe(problem)
})
