/*
 * Follows a failure from its text and its stored record to the outlets, and checks what it does to
 * the progress on screen. The outlets and the progress are shared by the whole module. So the
 * mocks are set anew before each test, and the progress tests release all that they hold.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Error as ErrorRecord, BrisvoErrorHandler, ErrorToString, outlets, PlatformError, RecordError } from './errors'
import { fullScreenProgress, myProcess, progress } from './progress'

const told = { breadcrumb: vi.fn(), feedback: vi.fn(async () => {}), showError: vi.fn() }
// No breadcrumb outlet means that no user is loaded; tests that need one set it. `stopProgress` is
// not replaced, as the progress test below relies on it.
beforeEach(() => Object.assign(outlets, { ...told, breadcrumb: null }))
// Also takes away the implementation that one test gives `breadcrumb`, which would call
// `RecordError` from within in later tests.
afterEach(() => vi.resetAllMocks())

test('a stored record has exactly these fields, with its stack cleaned, and reads back the same', () => {
  const record = new ErrorRecord({ ID: 'id', Name: 'TypeError', Message: 'no cow', Stack: 'at a.ts:1 (b/c)', EventDate: '2027-01-01T09:00:00.0000000' })
  // Dot, colon, brackets and slash each become an underscore. Cleaning a clean stack changes
  // nothing, so the record survives being read back.
  expect(record._JSONify()).toBe('{"ID":"id","Name":"TypeError","Message":"no cow","Stack":"at a_ts_1 _b_c_","EventDate":"2027-01-01T09:00:00.0000000"}')
  expect(new ErrorRecord(JSON.parse(record._JSONify()))._JSONify()).toBe(record._JSONify())
  // `Object.assign` copies neither the name nor the message of a platform error, so the
  // constructor has to read them one by one.
  expect(new ErrorRecord(new RangeError('too many'))).toMatchObject({
    Name: 'RangeError',
    Message: 'too many',
    Stack: expect.stringContaining('RangeError_ too many'),
  })
  expect(new ErrorRecord('text')).toMatchObject({ Name: '', Message: 'text', Stack: expect.stringContaining('at ') })
})

const circular: Record<string, unknown> = {}
// `JSON.stringify` throws on a circle, which leads to the fixed text in the last row.
circular.self = circular
test.each([
  ['text', 'text'],
  [new PlatformError('no cow'), 'Error: no cow'],
  [{ status: 500 }, '{"status":500}'],
  [null, 'null'],
  [undefined, ''],
  [circular, 'we had an error but there was an error reporting the error in ErrorToString'],
])('the text of %s', (failure, text) => expect(ErrorToString(failure)).toBe(text))

test('before the log-in a failure is reported at once, afterwards it is a breadcrumb', () => {
  RecordError('first')
  expect(told.feedback).toHaveBeenCalledOnce()
  outlets.breadcrumb = told.breadcrumb
  RecordError('second')
  expect(told.breadcrumb).toHaveBeenCalledExactlyOnceWith('Error', 'second')
  expect(told.feedback).toHaveBeenCalledOnce()
})

test('a failure while recording one is not recorded again', () => {
  // The inner call finds `recording` set and returns before it reaches the outlet; otherwise the
  // two would call each other without end.
  outlets.breadcrumb = told.breadcrumb.mockImplementation(() => RecordError('again'))
  RecordError('first')
  expect(told.breadcrumb).toHaveBeenCalledOnce()
})

test('a failure frees the screen, but for what a caller still holds', () => {
  myProcess('Saving', true)
  fullScreenProgress(true, 'held')
  BrisvoErrorHandler('no')
  // The named process is gone, but the full screen stays until "held" is released under its own
  // name.
  expect([progress.text.value, progress.full.value]).toEqual([null, true])
  fullScreenProgress(false, 'held')
  expect(progress.blocked.value).toBe(false)
})

test('one named process shows at a time and only its own name ends it', () => {
  myProcess('Deleting', true)
  myProcess('Saving', true)
  // "Saving" never took the place of "Deleting", so ending it changes nothing.
  myProcess('Saving', false)
  expect(progress.text.value).toBe('Deleting')
  myProcess('Deleting', false)
  fullScreenProgress(true, 'a')
  fullScreenProgress(true, 'b')
  fullScreenProgress(false, 'a')
  // A call without a name does not release what "b" holds.
  fullScreenProgress(false)
  expect(progress.full.value).toBe(true)
  fullScreenProgress(false, 'b')
  expect(progress.full.value).toBe(false)
})
