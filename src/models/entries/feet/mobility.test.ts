/*
 * Holds the stored JSON of both mobility forms to a sample file, and checks that a form rebuilt
 * from its own payload writes the same string again.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { International_Mobility_Form, Mobility_Form } from './mobility'

it('is stored as the practice knows it on either scale, and stays so after a correction', () => {
  const entered = {
    UID: 'C0',
    ID: 'UK 1 700452',
    ManagementID: '452',
    Group: 'Pen 3',
    Score: '2',
    LF: true,
    RH: true,
    CommentNote: 'hock',
    CommentIDs: ['K1'],
    EventDate: '2027-04-10T00:00:00.0000000',
    SelectorManagementGroupId: 'a1b2',
  }
  const stored = [new Mobility_Form(entered), new International_Mobility_Form(entered)].map((record) => record.toPayload())
  const [Mobility, InternationalMobility] = stored.map((payload) => JSON.parse(payload) as object)
  const sample = readFileSync(new URL('./mobility.sample.json', import.meta.url), 'utf8').trim()
  // Compared as text, so the order of the keys and the one-space indent count as much as the
  // values.
  expect(JSON.stringify({ Mobility, InternationalMobility }, null, 1)).toBe(sample)
  expect([new Mobility_Form(Mobility).toPayload(), new International_Mobility_Form(InternationalMobility).toPayload()]).toEqual(stored)
})

// Comments is read only where CommentNote is null or undefined; an empty CommentNote would win
// over it.
it('finds the comment of older records', () => {
  expect(new Mobility_Form({ Comments: 'slipped' }).CommentNote).toBe('slipped')
})
