/*
 * Times how soon a cow appears after her electronic tag is read, in the largest client's herd made
 * four times as large. The herd grows directly in the store while the app is unloaded, and the
 * server then refuses requests so that the added animals stay. Within the page, readTags types
 * each tag as key presses, waits for the cow's number and scores her. It runs once at full speed
 * and once at a phone's, with different cows.
 */
import { dayjs, localText } from '../src/core/dates'
import { demoLogins } from '../practice/settings'
import { inStore } from '../test/fixtures/storeServer'
import { logIn, median, phoneRate, withApp } from './app'
import type { Figure } from './print'

interface Worn {
  tag: string
  number: string
}

/** Gives the client four times as many animals, each with a tag of its own. Gives their count, and some of the cows. */
async function growHerd(client: string): Promise<{ count: number; cows: Worn[] }> {
  const { name, columns } = page.tables.Animals
  const data =
    "json_set(herd.Data, '$.ID', herd.ID || copy.value, '$.RFID', herd.Data ->> '$.RFID' || copy.value, '$.ManagementID', copy.value || '0000' || herd.rowid)"
  // Copies each row column by column, changing only ID and Data. For copy 2 of a cow with ID A in
  // row 15, the ID becomes A2 and the ManagementID 2000015, and the tag ends in an added 2. The
  // row's ID and the one within Data have to change alike.
  const copied = columns.map((column) => (column === 'ID' ? 'herd.ID || copy.value' : column === 'Data' ? data : `herd.${column}`))
  // Joining with the three values of the JSON list yields three new rows for each old one, which
  // with the originals makes four.
  await page.write([{
    sql: `INSERT INTO ${name} (${columns.join(', ')}) SELECT ${copied.join(', ')} FROM ${name} AS herd, json_each('[1,2,3]') AS copy WHERE herd.ClientID = ?`,
    params: [client],
  }], '')
  const all = await page.read<Worn>(
    `SELECT Data ->> '$.RFID' AS tag, Data ->> '$.ManagementID' AS number FROM ${name} WHERE ClientID = ? AND Historic = 0 ORDER BY ID`,
    [client],
  )
  // The count covers the whole current herd, but only cows with both a tag and a number can be
  // read and recognised, and at most 40 of them are given.
  return { count: all.length, cows: all.filter(({ tag, number }) => tag && number).slice(0, 40) }
}

/** Reads tag after tag, and scores each cow. Gives the milliseconds from each tag's end until its cow is on screen. */
async function readTags(cows: Worn[]): Promise<number[]> {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  const times: number[] = []
  for (const { tag, number } of cows) {
    ;[...tag].forEach(press)
    // The clock starts after the tag's last character and before Enter, so typing the tag isn't
    // counted.
    const start = performance.now()
    press('Enter')
    do await painted()
    while (document.querySelector<HTMLInputElement>('.big-number')!.value !== number)
    times.push(performance.now() - start)
    ;[...document.querySelectorAll('button')].find((one) => one.textContent.trim() === '3.00')!.click()
    // The score gets a frame to take effect before the next tag is typed.
    await painted()
  }
  return times
}

export const run = (): Promise<Figure[]> => withApp({ large: true }, async (page, practice, slowDown) => {
  // Takes the client with the most animals, so that four times the herd is as large as the demo
  // data allows.
  const client = practice.held('client').toSorted((one, other) => other.Animals - one.Animals)[0]!
  await practice.tasks.create(demoLogins.vet.username, client.ID, { Title: 'Whole herd', ScheduledStartDate: localText(dayjs().startOf('day')) })
  await logIn(page, practice)
  await page.goto('about:blank')
  const { count, cows } = await inStore(page.context(), practice, growHerd, client.ID)
  // It doesn't know the others, and would take them away.
  practice.faults.refuse = 503
  await page.goto(`${practice.url}/vet/`)
  await page.locator('.task', { hasText: 'Whole herd' }).click()
  await page.locator('.task-menu').getByRole('button', { name: 'Enter Data' }).click()
  await page.getByRole('button', { name: 'Body Condition Scoring', exact: true }).click()
  await page.locator('.tile').first().waitFor()
  // The first 20 cows are read here and the rest on the slowed processor, so the second run meets
  // none that was already scored.
  const times = await page.evaluate(readTags, cows.slice(0, 20))
  await slowDown(phoneRate)
  const onPhone = await page.evaluate(readTags, cows.slice(20))
  return [
    { name: `From a tag to its cow on screen, herd of ${count}`, figure: median(times), unit: 'ms', limit: 100, beside: 'aim' },
    { name: 'The same with the processor of a phone', figure: median(onPhone), unit: 'ms', limit: 100, beside: 'aim' },
  ]
})
