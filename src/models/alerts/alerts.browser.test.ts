/*
 * Checks how the local store merges what the practice sends with what a user has done on the
 * device. Each test starts from one lab result of 2 January 2027 with a picture and one treatment,
 * then alternates received items with local changes and reads the merged result back. The order of
 * those steps is what is tested, since a later answer may not undo an earlier change. Session
 * fields are shared state, so a test that switches them sets them back.
 */
import { beforeEach, expect, test } from 'vitest'
import { session } from '@/core/session'
import { alertsBetween } from '@/data/alerts'
import type { AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import { read, work, write } from '@/data/store'
import { Alerts, Alerts_Data, Treatments } from '@/data/tables'
import { receiveAlerts } from '../../../test/fixtures/alerts'
import { openApp } from '../../../test/fixtures/app'
import { changeAlert, dataOf, findAlert, markRead, pictureOf } from './store'

/**
 * Stands for an answer of the practice. Fields left out here are absent from the answer, which is
 * not the same as sending them empty.
 */
const item = (fields: Partial<ReceivedAlert> = {}): ReceivedAlert => ({
  ID: 'lab',
  IsLabResult: true,
  Title: 'Milk',
  Date: '2027-01-02T07:00:00.000Z',
  ImageLocation: '1.png',
  ...fields,
})

/**
 * Rows of all users that still have to be sent, each as user and ID, such as "VET LAB". IDs are
 * stored in upper case, though they arrive as "lab".
 */
const waiting = () => read<{ ID: string }>("SELECT TaskManagerID || ' ' || ID AS ID FROM Alerts WHERE Dirty = 'true'")
const listed = async () => (await alertsBetween('2027-01-01', '2027-02-01')).map(({ Title, Read, IsComplete, ClientID }) => [Title, Read, IsComplete, ClientID])

beforeEach(async () => {
  await openApp()
  // Rows of an earlier test would otherwise show up in the lists and counts below.
  await write([Alerts, Alerts_Data, Treatments].map(({ name }) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await receiveAlerts([item({ Image: 'AAAA', Data: [{ TreatmentID: 't' }] })])
})

test('a read item is no news for the practice, and stays read whatever comes', async () => {
  await markRead((await findAlert('LAB'))!)
  expect(await waiting()).toEqual([])
  // The answer says nothing about Read, so the new title is taken over while the mark stays.
  await receiveAlerts([item({ Title: 'Milk samples' })])
  expect(await listed()).toEqual([['Milk samples', true, false, '']])
})

test('what a user has changed stays, beside what colleagues have changed, until the practice has it', async () => {
  await changeAlert((await findAlert('lab'))!, { CategoryOne: 'CATTLE' })
  // The empty category loses to the user's CATTLE, but ClientID, which nobody touched here, is
  // taken over: the merge goes field by field.
  await receiveAlerts([item({ ClientID: 'C', CategoryOne: '' })])
  expect(await findAlert('lab')).toMatchObject({ ClientID: 'C', CategoryOne: 'CATTLE', Dirty: true })
  expect(await waiting()).toEqual([{ ID: 'VET LAB' }])
})

test('what was changed from the list still waits for the practice once somebody has opened the item, whatever comes meanwhile', async () => {
  await changeAlert((await findAlert('lab'))!, { IsClientContacted: true })
  // Reading alone leaves nothing to send, as the first test shows, but it must not clear the Dirty
  // of the change before it either.
  await markRead((await findAlert('lab'))!)
  await receiveAlerts([item({ Title: 'Milk samples' })])
  expect(await findAlert('lab')).toMatchObject({ Title: 'Milk samples', IsClientContacted: true, Read: true, Dirty: true })
  expect(await waiting()).toEqual([{ ID: 'VET LAB' }])
})

test('a client without a holding doesn’t get the one of a colleague’s client', async () => {
  // The empty holding is part of the user's choice. If empty fields were filled from the answer,
  // Ann would end up with Ben's holding B1.
  await changeAlert((await findAlert('lab'))!, { ClientID: 'A', ClientName: 'Ann', HoldingID: '', HoldingName: '' })
  await receiveAlerts([item({ ClientID: 'B', ClientName: 'Ben', HoldingID: 'B1', HoldingName: 'Hill' })])
  expect(await findAlert('lab')).toMatchObject({ ClientID: 'A', HoldingID: '', HoldingName: '' })
})

test('a signature that was taken away elsewhere doesn’t count here any more', async () => {
  await receiveAlerts([item({ SignatureImage: 'data:,' })])
  // isSigned accepts strokes or an image, so both are put in place. The last step below can then
  // be false only if the strokes go along with the image.
  await write([{ sql: "UPDATE Alerts SET Data = json_set(Data, '$.Signature', 'strokes')", params: [] }], '')
  const isSigned = async (SignatureImage: string | undefined) => {
    await receiveAlerts([item({ SignatureImage })])
    return (await findAlert('lab'))!.isSigned
  }
  // The calls run one after the other on the same item. An answer without the field leaves the
  // signature alone; an empty one takes it away.
  expect([await isSigned('data:,'), await isSigned(undefined), await isSigned('data:,'), await isSigned('')]).toEqual([true, true, true, false])
})

test('an item lies on its day, however the practice writes the time', async () => {
  // Three spellings of one instant: 00:30 at +01:00 is 23:30 UTC on the day before, so the first
  // belongs to the 4th although its text says the 5th.
  for (const Date of ['2027-01-05T00:30:00+01:00', '2027-01-04T23:30Z', '2027-01-04T23:30:00.0000000Z']) {
    await receiveAlerts([item({ Date })])
    expect((await alertsBetween('2027-01-04T00:00:00.000Z', '2027-01-05T00:00:00.000Z')).map((line) => line.Date)).toEqual(['2027-01-04T23:30:00.000Z'])
  }
})

test('what is done or old makes room, but not before it is sent, nor a new report before it is read', async () => {
  // Completed with the same picture that item() gives, and modified a day before the sent time
  // used for cleaning, so it may go.
  const done = { IsComplete: true, CompletedImageLocation: '1.png', DateModified: '2027-01-02T08:00:00.000Z' }
  const list = { IsLabResult: false, IsTreatment: true, Data: [{ TreatmentID: 'given' }] }
  const old = '2025-01-02T07:00:00.000Z'
  await write([{
    sql: 'INSERT INTO Treatments (UserID, ID, Data) VALUES (?, ?, ?)',
    params: [session.currentUser, 'GIVEN', JSON.stringify({ Confirmed: true })],
  }], '')
  // Done items come to a device that has had them open.
  await receiveAlerts(['done', 'new report', 'old', 'old and changed', 'new'].map((ID) => item({ ID, ...(ID.startsWith('old') && { Date: old }) })))
  // "done" can be removed. "new report" has 2.png against a completed 1.png and stays. "list"
  // arrives without IsComplete; its one treatment is confirmed only in the Treatments table of
  // this device, so it stays too.
  await receiveAlerts([
    item({ ID: 'done', ...done }),
    item({ ID: 'new report', ...done, ImageLocation: '2.png' }),
    item({ ID: 'list', DateModified: done.DateModified, ...list }),
  ])
  // Just as old as "old", but with a change that waits to be sent.
  await changeAlert((await findAlert('old and changed'))!, { IsComplete: true })
  // A farmer's own rejection goes nowhere: the next answer of another phone would bring the list back.
  await receiveAlerts([item({ ID: 'rejected', DateModified: done.DateModified, ...list, Data: [{ TreatmentID: 'open' }] })])
  // Switched off for this one change and back on before cleaning.
  session.isBrisvo = false
  await changeAlert((await findAlert('rejected'))!, { IsArchive: true })
  session.isBrisvo = true
  // Lab results dated before 2026 are too old here, which takes "old" from January 2025. "DONE"
  // and "OLD" are the two missing from the list below.
  await work('cleanAlerts', session.currentUser, { sent: '2027-01-03T00:00:00.000Z', oldest: { IsLabResult: '2026-01-01T00:00:00.000Z' } })
  expect((await read<{ ID: string }>("SELECT ID FROM Alerts WHERE ID <> 'LAB' ORDER BY ID")).map(({ ID }) => ID)).toEqual([
    'LIST',
    'NEW',
    'NEW REPORT',
    'OLD AND CHANGED',
    'REJECTED',
  ])
})

test('a result that was completed here opens again when the laboratory has sent another report', async () => {
  const done = { IsComplete: true, CompletedDate: '2027-01-02T09:00:00.000Z', CompletedImageLocation: '1.png' }
  await changeAlert((await findAlert('lab'))!, done)
  // The same 1.png again is no new report, so the result stays complete; only 2.png opens it.
  await receiveAlerts([item()])
  expect(await findAlert('lab')).toMatchObject({ IsComplete: true, IsReopenedWithNewReport: false })
  await receiveAlerts([item({ ImageLocation: '2.png' })])
  expect(await findAlert('lab')).toMatchObject({ IsComplete: false, IsReopenedWithNewReport: true, Dirty: true })
})

test('one that the practice knows to be complete stays so with another report, which is unread, and can still be rejected elsewhere', async () => {
  await markRead((await findAlert('lab'))!)
  const done = { IsComplete: true, CompletedImageLocation: '1.png' }
  await receiveAlerts([item(done)])
  // Unlike in the test before, the completion came from the practice and no local change is
  // waiting. The new picture therefore resets Read and leaves IsComplete alone.
  await receiveAlerts([item({ ...done, ImageLocation: '2.png' })])
  expect(await findAlert('lab')).toMatchObject({ IsComplete: true, IsReopenedWithNewReport: false, Read: false })
  await receiveAlerts([item({ ...done, ImageLocation: '2.png', IsArchive: true })])
  expect((await findAlert('lab'))!.IsArchive).toBe(true)
})

test('a treatment list comes as the farmer has decided on it, though the practice doesn’t know yet', async () => {
  const list = (...names: string[]) =>
    item({ ID: 'list', IsLabResult: false, IsTreatment: true, Data: names.map((TreatmentID) => ({ TreatmentID, Dosage: '2 ml' })) })
  const stored = async () => {
    const alert = (await findAlert('list'))!
    return [(await dataOf<AskedTreatment[]>(alert))!.map(({ TreatmentID, Confirmed }) => [TreatmentID, !!Confirmed]), alert.IsComplete]
  }
  // The decision is stored as ONE while the list asks for "one": the two must match whatever the
  // case.
  await write([{
    sql: 'INSERT INTO Treatments (UserID, ID, Data) VALUES (?, ?, ?)',
    params: [session.currentUser, 'ONE', JSON.stringify({ Confirmed: true })],
  }], '')
  await receiveAlerts([list('one')])
  expect(await stored()).toEqual([[['one', true]], true])
  // A second, undecided treatment makes the list incomplete again, although the first keeps its
  // confirmation.
  await receiveAlerts([list('one', 'two')])
  expect(await stored()).toEqual([[['one', true], ['two', false]], false])
})

test('two users of a device have the same item, each with what they did, and its picture stays for the other', async () => {
  await changeAlert((await findAlert('lab'))!, { Signature: 'strokes', SignatureImage: 'data:,' })
  // findAlert looks for the item of the current user, so from here on it no longer sees the signed
  // one.
  session.currentUser = 'OTHER'
  await receiveAlerts([item()])
  expect(await findAlert('lab')).toMatchObject({ Signature: '', Dirty: false })
  // The second argument names items to take away, here from OTHER alone.
  await receiveAlerts([], ['lab'])
  expect(await findAlert('lab')).toBe(null)
  session.currentUser = 'VET'
  const alert = (await findAlert('lab'))!
  // Picture and data came only with the first answer, before OTHER had the item. Finding them now
  // shows that the removal spared what VET still needs.
  expect([alert.Signature, await waiting(), await pictureOf(alert), await dataOf(alert)]).toEqual(['strokes', [{ ID: 'VET LAB' }], 'AAAA', [{
    TreatmentID: 't',
  }]])
})
