/*
 * Follows one record through `useEditing`: a failed attempt to save, a correction, a save and a
 * cancel.
 */
import { expect, test } from 'vitest'
import { useEditing } from './editing'
import { Model } from './model'

class Note extends Model {
  text = ''
}

test('what is wrong shows from the first attempt to save on, follows what is typed, and is forgotten with the next record', () => {
  const { record, problems, isValid, isChanged, startOver, cancel } = useEditing(() => new Note(), ({ text }) => (text ? {} : { text: 'Text is required' }))
  expect(problems.value).toEqual({})
  expect(isValid()).toBe(false)
  expect(problems.value).toEqual({ text: 'Text is required' })

  record.value.text = 'Lame'
  expect(problems.value).toEqual({})
  expect(isChanged()).toBe(true)
  expect(isValid()).toBe(true)

  // It was saved: from now on, it holds nothing that would be lost.
  startOver(record.value)
  // `startOver` took the present content as the new baseline and set the attempts back to 0, so
  // the emptied text below counts as a change but names no problem yet.
  expect(isChanged()).toBe(false)
  record.value.text = ''
  expect(problems.value).toEqual({})
  expect(isChanged()).toBe(true)

  cancel()
  expect(isChanged()).toBe(false)
})
