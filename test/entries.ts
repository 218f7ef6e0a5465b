import type { Page } from 'playwright'
import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import type { BCS_Form } from '@/models/entries/breeding/bodyCondition'
import { DataEntryFormTypes } from '@/static/forms'
import type { OneOf } from '@/static/options'
import type { Login } from '../practice/settings'

/** How a kind of record is entered and found again. */
export interface Form<Payload = object> {
  /** Its name in the menus. */
  name: string
  type: OneOf<typeof DataEntryFormTypes>
  /** Where it lies on a visit, if not among the entries: "Udder.CMTs". */
  list?: string
  /** Two animals get the first two; the third one corrects the first. View Data shows them as they stand here. */
  values: readonly [string, string, string]
  enter(app: Page, value: string): Promise<void>
  /** Answers what the form asks once on each visit. */
  begin?(app: Page): Promise<void>
  /** Who has the form; the first vet has most of them. */
  login?: Login
  /** The value again, from what the practice holds. */
  held(payload: Payload): unknown
  /** The value itself stores it and goes on to the next animal. */
  atOnce?: boolean
  /** Leads back to the menu, where Done alone doesn't. */
  end?(app: Page): Promise<void>
  /** The report that tells of it, unless that has the form's own name. */
  report?: string
  /** Where its report names the animals, unless it begins with them. */
  reportTab?: string
}

export type Entered = [form: string, animal: string, value: string]

export const tap = (app: Page, name: string): Promise<void> => app.getByRole('button', { name, exact: true }).click()

/** A tap each: for tests in which any record will do. */
export const bodyCondition = {
  name: 'Body Condition Scoring',
  type: DataEntryFormTypes.BCS,
  values: ['2.75', '3.25', '3.50'],
  enter: tap,
  held: ({ Score }) => Score,
} satisfies Form<BCS_Form>

/** The page under the visit's menu has some of the same buttons. Behind some names stands a count. */
export const tapInMenu = (app: Page, name: string): Promise<void> =>
  app.locator('.task-menu').getByRole('button', { name: new RegExp(`^${name}( \\d+)?$`) }).click()

export const nextCow = (app: Page) => () => app.locator('.tiles .tile:not(.recorded)').first().click()

/** Records a value for each animal that is chosen, from the visit's menu and back to it. Gives what the visit holds now. */
export async function record(app: Page, form: Form, values: readonly string[], choose?: (place: number) => Promise<void>): Promise<Entered[]> {
  await tapInMenu(app, 'Enter Data')
  await tapInMenu(app, form.name)
  return enterAll(app, form, values, choose)
}

/** The same on a form that is open already. */
export async function enterAll(
  app: Page,
  { name, enter, atOnce, begin, end }: Form,
  values: readonly string[],
  choose: (place: number) => Promise<void> = nextCow(app),
): Promise<Entered[]> {
  const entered: Entered[] = []
  await begin?.(app)
  for (const [place, value] of values.entries()) {
    await choose(place)
    const details = await app.locator('.animal > p').innerText()
    entered.push([name, details.includes(' · ') ? details.split(' · ')[0]! : await app.locator('.big-number').inputValue(), value])
    await enter(app, value)
    if (!atOnce) await tap(app, 'Next')
  }
  await tap(app, 'Done')
  await end?.(app)
  return entered
}

async function correct(app: Page, { name, enter, atOnce }: Form, entry: Entered, value: string): Promise<void> {
  await tapInMenu(app, 'View Data')
  await tapInMenu(app, name)
  const dialog = app.getByRole('dialog', { name })
  await dialog.getByRole('row').filter({ hasText: entry[1] }).getByRole('button', { name: 'Edit' }).click()
  await enter(app, value)
  if (!atOnce) await tap(app, 'Save')
  await dialog.getByText(value).first().waitFor()
  await dialog.getByRole('button', { name: 'Close' }).click()
  await tapInMenu(app, 'Back')
  entry[2] = value
}

/** Two animals, the first of them corrected. */
export async function recordAndCorrect(app: Page, form: Form, choose?: (place: number) => Promise<void>): Promise<Entered[]> {
  const entered = await record(app, form, form.values.slice(0, 2), choose)
  await correct(app, form, entered[0]!, form.values[2])
  return entered
}

export async function complete(app: Page): Promise<void> {
  await tapInMenu(app, 'Complete Task')
  const answer = (name: string) => app.getByRole('alertdialog').getByRole('button', { name })
  const [discard, done] = [answer('Discard Delivery Note'), answer('Complete')]
  await discard.or(done).waitFor()
  // Not every vet has begun a note.
  if (await discard.isVisible()) await discard.click()
  await done.click()
  await app.getByText('Syncing Task: ').first().waitFor()
}

/** A farmer's events complete themselves when they are sent. */
export async function sendEvents(app: Page): Promise<void> {
  await app.evaluate(() => void (location.hash = '#Home'))
  await tap(app, 'Send now')
  await app.getByText('Nothing to send').first().waitFor()
}

const listed = (task: TaskRecord, list: string): (object & { ID: string; Animal?: { ID: string } })[] =>
  (list.split('.').reduce<unknown>((found, name) => (found as Record<string, unknown> | null | undefined)?.[name], task) ?? []) as never

/** What the practice holds of a visit, as it was entered. What lies beside the entries comes first. */
export const enteredOn = (task: TaskRecord, forms: readonly Form[]): Entered[] => [
  ...forms.flatMap(({ name, list, held }) => (list ? listed(task, list).map((one): Entered => [name, (one.Animal ?? one).ID, String(held(one))]) : [])),
  ...(task.DataEntries as DataEntryRecord[]).map(({ DataEntryType, Name, Payload }): Entered => {
    const form = forms.find(({ type }) => type === DataEntryType)
    return form ? [form.name, Name, String(form.held(JSON.parse(Payload) as object))] : [`type ${DataEntryType}`, Name, Payload]
  }),
]
