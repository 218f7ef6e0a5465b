/*
 * Writes a letter and e-mails a report while the device is offline, then reads what the practice
 * receives, down to the text inside the PDF. The visit comes with three scores already recorded,
 * so that narrowing the report to one animal can be seen in the result. Nothing may arrive before
 * the network returns. After that, the e-mail, the reported mark and the note are awaited
 * together.
 */
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { expect, test } from 'vitest'
import type { WallTime } from '@/core/dates'
import { newGuid } from '@/core/ids'
import type { EmailRecord } from '@/data/contract/queues'
import { demoLogins } from '../practice/settings'
import { logIn, openDevice, openPractice, openVisit } from './harness'

/**
 * Takes the part after "base64," from the data URL, decodes it and collects the text of the pages
 * in order. A bar between the pieces keeps neighbouring texts from running together. Items without
 * text count as empty.
 */
async function textOf(attachment: EmailRecord['attachment']): Promise<string> {
  const reading = getDocument({ data: new Uint8Array(Buffer.from(String(attachment).split('base64,')[1]!, 'base64')) })
  const file = await reading.promise
  const pages = await Promise.all(Array.from({ length: file.numPages }, async (_, index) => (await file.getPage(index + 1)).getTextContent()))
  // Ends the PDF reader's work, which must wait until the text of the pages has been fetched.
  await reading.destroy()
  return pages.flatMap(({ items }) => items.map((item) => ('str' in item ? item.str : ''))).join('|')
}

const score = (ID: string) => ({
  ID: newGuid(),
  DataEntryType: 6,
  DateTimeStamp: '',
  Known: false,
  Name: ID,
  UID: '',
  Payload: JSON.stringify({ ID, Score: '2.50', Stage: 'Fresh Calved', EventDate: '2024-03-05T09:20:00.0000000' }),
})

test('a client gets a letter and a report from a yard without signal', async () => {
  const practice = await openPractice()
  // A client with an e-mail address is needed, because that address is expected among the
  // recipients at the end.
  const client = practice.held('client').find(({ Email }) => Email)!
  const { Brisvo, ID } = await practice.tasks.create(demoLogins.vet.username, client.ID, {
    ScheduledStartDate: '2024-03-05T09:00:00.0000000' as WallTime,
    DataEntries: ['UK 1', 'UK 7', 'UK 9'].map(score),
  })
  const { context, page: app } = await openDevice(`${practice.url}/vet/`)
  await logIn(app)
  await app.evaluate(() => navigator.serviceWorker.ready)
  await context.setOffline(true)

  const button = (name: string) => app.getByRole('button', { name, exact: true })
  await openVisit(app, ID)
  // The counts belong to the exact names: one report for the visit here, and three scored animals
  // further down.
  await button('Reports 1').click()
  await button('Written Report').click()
  await app.getByRole('textbox', { name: 'Notes' }).fill('Hello')
  await button('Preview').click()
  // There once the page is drawn.
  const viewer = app.getByRole('dialog').filter({ has: app.locator('canvas') })
  await viewer.waitFor()
  await viewer.getByRole('button', { name: 'Close' }).click()
  // This leaves the letter, yet the note typed there is expected at the practice at the end, so
  // Cancel must not discard it.
  await button('Cancel').click()

  await button('Body Condition Scoring 3').click()
  // Narrows the report to one animal out of three. The text of the sent PDF is later checked for
  // the same choice.
  await app.getByRole('searchbox').fill('UK 7')
  await app.getByText('1 / 3').waitFor()
  await button('Send').click()
  const dialog = app.getByRole('dialog', { name: 'Email/Publish to Client' })
  const send = dialog.getByRole('button', { name: 'Send' })
  // The field takes several addresses parted by semicolons. One bad part must hold back the whole
  // e-mail, although the first address is valid.
  await dialog.getByRole('textbox', { name: 'Copy to' }).fill('x@example.org;bad')
  await send.click()
  await dialog.getByText('Email is not valid').waitFor()
  await dialog.getByRole('textbox', { name: 'Copy to' }).fill('x@example.org')
  await send.click()
  await app.getByText('The email waits in the outbox.').waitFor()
  // The outbox is on the device, so the practice must have nothing yet.
  expect(practice.held('email')).toEqual([])

  await context.setOffline(false)
  const visit = () => practice.held('task').find((task) => task.Brisvo === Brisvo)!
  await expect.poll(() => [practice.held('email').length, visit().IsReported, visit().Notes]).toEqual([1, true, 'Hello'])
  const [email] = practice.held('email')
  // The typed copy comes first among the recipients, then the practice's address, then the
  // client's own.
  expect(email).toMatchObject({
    refID: Brisvo,
    emails: `x@example.org;office@practice.example;${client.Email}`,
    subject: 'Body Condition Scoring Report',
    reportType: 'BodyConditionScoring',
    sendToClient: true,
    clientID: client.ID,
  })
  const text = await textOf(email!.attachment)
  // The match lists each ear number found, so a single "UK 7" shows that UK 1 and UK 9 were left
  // out. The event date 2024-03-05 appears with the day first.
  expect([text.match(/UK \d/g), text.includes('(05/03/2024)')]).toEqual([['UK 7'], true])
})
