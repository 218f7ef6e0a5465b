/*
 * Runs one table through the three functions that name an animal; its rows differ in which of the
 * two numbers is there.
 */
import { expect, test } from 'vitest'
import { animalName, getAnimalIDString, numberOf } from './names'

// Without spaces the official number is UK1701204: three characters, then the printed 701204.
test.each([
  ['with both numbers', '12', 'UK 1 701204', ['12', '12 (UK 1 701204)', 'UK 1 701204 (12)']],
  ['a calf without its ear tag', '197', '', ['197', '197', '197']],
  ['without a number of its farm', null, 'UK 1 701204', ['701204', 'UK 1 701204', 'UK 1 701204']],
  ['nobody knows it', '', null, ['', '', '']],
])(
  'an animal %s is called by what it has',
  (_, ManagementID, AnimalID, names) =>
    expect([numberOf({ ManagementID, AnimalID }), animalName({ ManagementID, AnimalID }), getAnimalIDString(AnimalID, ManagementID)]).toEqual(names),
)
