/*
 * Walks through the forms that offer treatment protocols, in the vet's and the farmer's edition,
 * and checks that a chosen protocol is stored with the animal. The forms are described as data:
 * how to reach the fields, what to tap after an animal is chosen, and how to go on to the next
 * one. One loop plays these descriptions, with a separate visit for each. The helpers above the
 * lists build the descriptions that share a pattern.
 */
import type { Page } from 'playwright'
import { test } from 'vitest'
import { demoLogins } from '../practice/settings'
import { nextCow, tap, tapInMenu } from './entries'
import { logIn, openDevice, openPractice, openVisit, screens } from './harness'

/**
 * Describes one way to a protocol. The order is fixed: `begin`, then the choice of an animal, then
 * `taps`, then the protocol itself, then `next`, which is "Next" when left out.
 */
interface Offer {
  form: string
  /** To the form's fields, before an animal is chosen. */
  begin?(app: Page): Promise<void>
  /** From there to the protocols. */
  taps: readonly string[]
  /** To the next animal. */
  next?: string
}

const scans = ['Scanning & PD', 'Fresh Cow', 'Repeat Breeder / Not Seen Bulling']
async function select(app: Page): Promise<void> {
  const kinds = app.getByRole('group', { name: 'Data Selection' })
  // If the first kind is already pressed, the selection is taken as made and none is tapped. A
  // second tap could release what was chosen.
  if (!(await kinds.getByRole('button', { name: scans[0]!, pressed: true }).isVisible())) {
    for (const kind of scans) await kinds.getByRole('button', { name: kind, exact: true }).click()
  }
  await app.getByRole('tab', { name: 'Record' }).click()
}
/**
 * Here the kind is tapped after the animal is chosen, as the first of the taps:
 * `inVisit(scans[0]!, 'Not pregnant')` gives "Scanning & PD" and then "Not pregnant".
 */
const inVisit = (kind: string, ...taps: readonly string[]): Offer => ({ form: 'Herd Visit', begin: select, taps: [kind, ...taps] })
/**
 * Unlike in a herd visit, the kind is tapped before the animal is chosen, so it belongs in
 * `begin`.
 */
const ofUdder = (kind: string, ...taps: readonly string[]): Offer => ({ form: 'Udder Health Management', begin: (app) => tap(app, kind), taps })

/** A new form that offers protocols joins with a line. */
const ofVets: readonly Offer[] = [
  { form: 'Scanning & PD', taps: ['Not pregnant'] },
  inVisit(scans[0]!, 'Not pregnant'),
  inVisit(scans[1]!),
  inVisit(scans[2]!),
  { form: 'Beef Fertility', begin: (app) => app.getByRole('tab', { name: 'Record' }).click(), taps: ['Scanning & PD', 'Not pregnant'] },
  ofUdder('Treatment', 'Protocol'),
  ofUdder('Dry Off', 'Today'),
  { form: 'Diagnosis and Treatments', taps: ['Protocols'] },
  { form: 'Body Condition Scoring', taps: ['3.00', 'Add Treatment', 'Protocols'], next: 'Next animal' },
]

const ofFarmers: readonly Offer[] = [{ form: 'Udder Health Management', taps: ['Treatment'] }]

test.each(
  [
    ['vet', demoLogins.vet, ofVets],
    ['farm', demoLogins.farmer, ofFarmers],
  ] as const,
)('a protocol can be chosen wherever one is offered in the %s edition, and is stored with the animal', async (edition, login, offers) => {
  const practice = await openPractice()
  // One visit per offer, created side by side and awaited in the loop by position. As no two
  // offers share a visit, "1 recorded" at the end of a round can only mean the animal just
  // entered.
  const visits = offers.map(() => practice.tasks.create(login.username, practice.held('client')[0]!.ID))
  const { page: app } = await openDevice(`${practice.url}/${edition}/`, { screen: screens.tablet })
  await logIn(app, login)
  // Whether a cow that was served is treated all the same.
  await app.addLocatorHandler(app.getByRole('alertdialog'), (question) => question.getByRole('button', { name: 'OK' }).click())
  for (const [place, { form, begin, taps, next = 'Next' }] of offers.entries()) {
    await openVisit(app, (await visits[place]!).ID)
    await tapInMenu(app, 'Enter Data')
    await tapInMenu(app, form)
    await begin?.(app)
    await nextCow(app)()
    // A name may belong to a button or to the heading of a section that folds out. Where several
    // match, the last in the document is tapped.
    for (const name of taps) await app.getByRole('button', { name, exact: true }).or(app.locator('summary').filter({ hasText: name })).last().click()
    const field = app.getByRole('combobox', { name: 'Protocols' }).last()
    await field.click()
    // The name is read before the click, while the option is still on the screen, and is then
    // looked for as a heading.
    const chosen = await app.getByRole('option').first().innerText()
    await app.getByRole('option').first().click()
    await app.getByRole('heading', { name: chosen }).waitFor()
    await app.keyboard.press('Escape')
    await tap(app, next)
    await app.getByLabel('1 recorded').waitFor()
  }
})
