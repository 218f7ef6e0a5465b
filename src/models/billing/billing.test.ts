/*
 * Puts the billing form through whole visits: supplying products, advising on animals, signing and
 * sending the note. Each step goes through `Visit.edit`, which stores only the differences as
 * entries, and the next look at the form is built from those entries again. So a test sees what
 * was really stored, not what was left in memory. The libraries have to be mapped before the first
 * test, since supplies and services are looked up there. Only Date is faked, and it stands still
 * until `advise` moves it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { _setRes } from '@/core/texts'
import { libraries, libraryNames, staticData } from '@/data/libraries/list'
import { mapLibrary, practiceProductsLookup, practiceServicesLookup } from '@/data/libraries/lookups'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { makeLibrary } from '../../../practice/demo/library'
import type { DataEntry } from '../tasks/DataEntry'
import { applied } from '../tasks/entries'
import { AdviceSheet, adviceOf, firstSheet, sheetFor } from './adviceSheet'
import { adviceFor, billingChanges, billingOf, lineFor, settled, withAdvice, withLine, withoutLine, type Billing } from './form'

// Nobody writes advice for two animals in the same millisecond.
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterAll(() => void vi.useRealTimers())

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  // A fixed date, so that the library doesn't depend on the day of the run.
  const library = makeLibrary('en', [], false, new Date('2027-01-05'))
  for (const name of libraryNames) mapLibrary(staticData[name], libraries[name].from(library) ?? [])
})

/** A visit that is written to and read again with each step. */
class Visit {
  DataEntries: readonly DataEntry[] = []

  /**
   * Built anew at each access: a form kept in a variable shows the state before later edits.
   */
  get billing(): Billing {
    return billingOf(this)
  }

  /**
   * Gives the number of stored changes, 0 if the new form says the same as the old one. The form
   * is read once, so that `settled` and `billingChanges` compare with the same state.
   */
  edit(change: (now: Billing) => Billing): number {
    const before = this.billing
    const changes = billingChanges(this, before, settled(before, change(before)))
    this.DataEntries = applied(this.DataEntries, changes)
    return changes.length
  }

  supply(name: string, Quantity: number): void {
    // The name only has to begin the product's text. One that the library lacks makes the test
    // fail here.
    const { value, data: id } = practiceProductsLookup.value.find((one) => one.value.startsWith(name))!
    this.edit((now) => withLine(now, { ...lineFor({ value, data: { id, isProduct: true } }), Quantity, Outer: 'ml' }))
  }

  advise(UID: string, sheet: AdviceSheet): void {
    // A second later each time, so that no two pieces of advice are written at the same moment.
    vi.setSystemTime(Date.now() + 1000)
    // This changes the sheet that was passed in, which then belongs to this animal. The empty ID
    // makes her a calf that only UID and ManagementID tell apart.
    Object.assign(sheet, { UID, ID: '', ManagementID: UID })
    this.edit((now) => withAdvice(now, sheet, adviceOf(sheet, now)))
  }

  /** Which animals each line names. */
  get animals(): string[] {
    // The first word of the product with its animals, such as "Meloxicam: 7, 8".
    return this.billing.DeliveryNoteProducts.map(({ Description, AnimalsCSV }) => `${Description.split(' ')[0]}: ${AnimalsCSV}`)
  }
}

function supplied(): { visit: Visit; sheet: AdviceSheet } {
  const visit = new Visit()
  visit.supply('Fenbendazole', 500)
  visit.supply('Meloxicam', 100)
  // Both lines start out ticked, so whoever is advised with this sheet gets both products. The
  // dose is text, as typed, and `adviceOf` makes the number 15 of it.
  const sheet = new AdviceSheet(firstSheet(visit.billing, ''))
  for (const one of sheet.Products)
    Object.assign(one, { Dosage: '15', Course_Every: 8, Course_Every_Duration: 'Hours', Course_For: 2, Course_For_Duration: 'Days' })
  return { visit, sheet }
}

test('a form that nobody has touched leaves nothing behind, and keeps its number from then on', () => {
  const visit = new Visit()
  // A copy is a new object with equal values, so this shows that contents are compared.
  expect(visit.edit((now) => ({ ...now }))).toBe(0)
  visit.supply('Fenbendazole', 500)
  const { ScriptID, DeliveryNoteProducts: [line] } = visit.billing
  expect(ScriptID).toMatch(/^\d{6}-\d+$/)
  expect(line).toMatchObject({ ScriptProductId: '001', BN: expect.stringMatching(/./) as string, ExpDate: expect.stringMatching(/^\d+\/\d{4}$/) as string })
  visit.supply('Meloxicam', 100)
  expect([visit.billing.ScriptID, visit.billing.DeliveryNoteProducts[1]!.ScriptProductId]).toEqual([ScriptID, '002'])
  // The loop runs over the lines as they were before the first removal, while each edit works on
  // the current form. With the last line, the number of the form goes, too.
  for (const one of visit.billing.DeliveryNoteProducts) visit.edit((now) => withoutLine(now, one))
  expect(visit.DataEntries).toEqual([])
})

test('advice goes with its own animal and its own product, also for calves without an official number', () => {
  const { visit, sheet } = supplied()
  for (const calf of ['7', '8']) visit.advise(calf, sheet)
  expect(visit.billing.BillingAdvice.map(({ CourseText }) => CourseText)).toEqual(
    ['7', '8'].flatMap(() => ['15 ml by oral, every 8 hours for 2 days', '15 ml by subcutaneous, every 8 hours for 2 days']),
  )
  // The first one doesn't get the wormer after all.
  const hers = new AdviceSheet(sheetFor(adviceFor(visit.billing, { UID: '7', ID: '' }), sheet))
  // `hers` is a copy, so taking the tick away here leaves the shared sheet alone.
  hers.Products[0]!.isTicked = false
  visit.edit((now) => withAdvice(now, hers, adviceOf(hers, now)))
  expect(visit.animals).toEqual(['Fenbendazole: 8', 'Meloxicam: 7, 8'])
  expect((firstSheet(visit.billing, '') as AdviceSheet).Products, 'the next one begins with what the last one got').toMatchObject([
    { Dosage: 15 },
    { Dosage: 15 },
  ])
  // Who is looked at after her has what is ticked for all.
  expect(sheet.Products.map(({ isTicked }) => isTicked)).toEqual([true, true])
  // Two calves with two products made four pieces of advice. One went with the tick, and calf 8's
  // goes with the line, which leaves two.
  visit.edit((now) => withoutLine(now, now.DeliveryNoteProducts[0]!))
  expect([visit.animals, visit.billing.BillingAdvice.length]).toEqual([['Meloxicam: 7, 8'], 2])
})

test('a correction leaves what an earlier form said about a service, and lines of two devices leave no number to come twice', () => {
  const { visit, sheet } = supplied()
  const [{ value, data: id }] = practiceServicesLookup.value as [{ value: string; data: string }]
  visit.edit((now) => withLine(now, lineFor({ value, data: { id, isProduct: false } })))
  visit.advise('7', sheet)
  const service = visit.billing.DeliveryNoteProducts[2]!
  // The sheet can't write advice on a service, so it is put in by hand, as a copy of calf 7's
  // under the service's line.
  visit.edit((now) => ({ ...now, BillingAdvice: [...now.BillingAdvice, { ...now.BillingAdvice[0]!, ID: 'OLD', DNID: service.ID }] }))
  visit.advise('7', sheet)
  expect(visit.animals).toEqual(['Fenbendazole: 7', 'Meloxicam: 7', `${value.split(' ')[0]}: 7`])
  // Now two lines carry 001, as if each device had begun to count by itself. After the next supply
  // all four numbers differ.
  visit.edit((now) => withLine(now, { ...service, ScriptProductId: '001' }))
  visit.supply('Fenbendazole', 500)
  expect(visit.billing.DeliveryNoteProducts.map(({ ScriptProductId }) => ScriptProductId)).toEqual(['001', '002', '003', '004'])
})

test('the client has the note until it says something else', () => {
  const { visit } = supplied()
  visit.edit((now) => ({ ...now, IsNoteSent: true }))
  // A remark for the practice leaves the note as sent, but a quantity of 250 instead of 500
  // doesn't.
  visit.edit((now) => ({ ...now, DelNotePractice: 'Call back' }))
  expect(visit.billing.IsNoteSent).toBe(true)
  visit.edit((now) => withLine(now, { ...now.DeliveryNoteProducts[0]!, Quantity: 250 }))
  expect(visit.billing.IsNoteSent).toBe(false)
})

test('a signature counts for what was signed: the vet signs a changed prescription again, and the client’s is marked as older', () => {
  const { visit, sheet } = supplied()
  visit.advise('7', sheet)
  const sign = (strokes: string): unknown =>
    visit.edit((now) => ({ ...now, VetSignature: strokes, VetSignatureImage: strokes, ClientSignature: strokes, ClientSignatureImage: strokes }))
  // Changes the sheet itself and gives it back, with doses of 10 instead of 15.
  const lessFor = (one: AdviceSheet) => Object.assign(one, { Products: one.Products.map((product) => ({ ...product, Dosage: 10 })) })
  // The order matters, as each change builds on those before it: "another dose" corrects the
  // advice that calf 8 got one step earlier. Saving the same advice again must not count as a
  // change, although the clock has moved and `adviceOf` gives the animal a new BAID.
  const changes: [string, () => unknown, { vet: boolean; client: boolean }][] = [
    ['nothing', () => {}, { vet: true, client: true }],
    ['her advice is saved as it was', () => visit.advise('7', sheet), { vet: true, client: true }],
    ['a note for the practice', () => visit.edit((now) => ({ ...now, DelNotePractice: 'Call back' })), { vet: true, client: true }],
    ['advice for another calf', () => visit.advise('8', sheet), { vet: false, client: true }],
    ['another dose', () => visit.advise('8', lessFor(sheet)), { vet: false, client: true }],
    ['another quantity', () => visit.edit((now) => withLine(now, { ...now.DeliveryNoteProducts[0]!, Quantity: 250 })), { vet: false, client: false }],
  ]
  for (const [what, change, counts] of changes) {
    // Signed afresh before each change, with strokes of its own, so that no result comes from the
    // step before.
    sign(`before ${what}`)
    change()
    const { VetSignature, VetSignatureImage, ClientSignatureImage, IsChangedSinceSigned } = visit.billing
    // The vet's signature counts only with its image. The client's image has to stay in every
    // case, even when it is marked as older.
    expect([what, { vet: !!VetSignature && !!VetSignatureImage, client: !IsChangedSinceSigned }, !!ClientSignatureImage]).toEqual([what, counts, true])
  }
})

test('the next animal gets what the last one got, and has a weight of her own', () => {
  const { sheet } = supplied()
  Object.assign(sheet, { UID: '7', Weight: 550, Comment: 'With food' })
  // The weight isn't carried over and falls back to the empty default. The doses are still text,
  // since this sheet never went through `adviceOf`.
  expect(new AdviceSheet(sheet.carriedOver())).toMatchObject({ Weight: '', Comment: 'With food', Products: [{ Dosage: '15' }, { Dosage: '15' }] })
  sheet.Weight = NaN
  // The UID set above is why no missing animal is reported beside the weight.
  expect(Object.keys(sheet.problems())).toEqual(['Weight'])
})

test('nothing is given without a dose, and a service is done once', () => {
  const { sheet } = supplied()
  sheet.Products[0]!.Dosage = ''
  sheet.Products[1]!.Course_For = ''
  // No animal has been chosen, hence ID. The other names begin with the line's DNID, or the same
  // field on two products would collide. An interval of 8 hours without a length is half a course,
  // and only the missing half is reported.
  expect(Object.keys(sheet.problems())).toEqual(['ID', `${sheet.Products[0]!.DNID}.Dosage`, `${sheet.Products[1]!.DNID}.Course_For`])
  const { value, data: id } = practiceServicesLookup.value[0]!
  expect(lineFor({ value, data: { id, isProduct: false } })).toMatchObject({ Quantity: 1, Outer: 'units', IsProduct: 'P', IsUnknown: false })
})
