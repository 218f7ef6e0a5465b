import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { Client } from '@/models/clients/Client'
import { blankItem } from '@/models/notes/activity'
import { withHeader } from '@/models/notes/consent'
import { newNote, newProduct, newService, type Note } from '@/models/notes/note'
import { addTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { solutions } from '@/static/modules'
import { openApp } from '../../../test/fixtures/app'
import { isInOrder, type Occasion } from './checks'

const [practice, standard, cases] = [[solutions.AdvisorDeliveryNote], [solutions.NewDeliveryNotes], [solutions.SyndromicSurveillance]]
let asked: string[]
let answers: string[]

beforeAll(async () => {
  await openApp()
  // Without `SubAccountRequired` the check for a sub-account passes whatever the note holds, and
  // the rows that expect its question would fail.
  Object.assign(viewModel, { SubAccountRequired: true, MapUnchargedTreatments: true, SameProductAsBranch: true })
})

beforeEach(() => {
  asked = []
  speaker.ask = async (text, buttons) => {
    asked.push(text)
    // Once the answers have run out, '' is looked up and gives -1, as does a label that is not
    // among the buttons. `isInOrder` finds no answer at -1 and takes the last button, just as for
    // a dismissed question.
    return buttons.indexOf(answers.shift() ?? '')
  }
})

/** Nothing about it is in order. */
const bad: Note = {
  ...newNote({ ServiceConsentDataEntries: ['E'] }),
  Products: [newProduct({ Product: '<b>Iodine</b>', BatchNo: 'B7', Expiration: '2028-03-01T00:00:00.0000000', GroupDeliveredQuantity: 0 })],
  Services: [newService({ IsProcedure: true, Service: { data: 'LDA', value: 'LDA surgery' }, Quantity: 0 })],
  ActivityItems: [{ ...blankItem, ID: 'A', DataEntryID: 'E' }],
}
/**
 * With no activity items there is nothing left to map, so the consent question comes first.
 */
const mapped: Note = { ...bad, ActivityItems: [] }
/**
 * Gets past the consent and draft checks too, which leaves the quantities, the sub-account and the
 * default location.
 */
const finalised = withHeader(mapped, { IsFinalised: true, NeverConsent: true })

/**
 * Only the beginnings of the texts: they are compared with `startsWith`.
 */
const mapping = 'You must map all products'
const consent = 'Off-licence medicines'
const draft = 'You have a draft delivery note'
const zero = 'The following delivery note items have zero quantity'
const account = 'The delivery note requires a sub-account'
const location = 'The delivery note requires a default location'

// The columns are the title, occasion, modules, note, names of the client's sub-accounts, and what
// is expected. With 'done' and no answers, every question falls to its last button. For `bad` that
// one leads to the next check each time, so all six are asked and the result is still true.
test.each<[string, Occasion, number[], Note, string[], { answers: string[]; asked: string[]; goesOn: boolean; accounts?: string[] }]>([
  ['what is not mapped keeps a visit open', 'completion', practice, bad, [], { answers: ['Cancel'], asked: [mapping], goesOn: false }],
  ['a question that is dismissed means no', 'completion', practice, mapped, [], { answers: [], asked: [consent], goesOn: false }],
  ['a discarded note needs no more', 'completion', practice, mapped, [], {
    answers: ['Never', 'Discard Delivery Note'],
    asked: [consent, draft],
    goesOn: true,
  }],
  ['zero quantities come before the rest', 'completion', practice, finalised, [], { answers: ['Cancel'], asked: [zero], goesOn: false }],
  [
    'no visit without the account that the office has to open',
    'completion',
    practice,
    { ...finalised, Products: [newProduct({ GroupDeliveredQuantity: 1 })], Services: [] },
    [],
    { answers: ['OK'], asked: [account], goesOn: false },
  ],
  ['a standard note may say 0 and come from anywhere', 'completion', standard, finalised, [], { answers: [], asked: [], goesOn: true }],
  ['an untouched note is no draft', 'completion', practice, newNote(), [], { answers: [], asked: [], goesOn: true }],
  ['who leaves the note may put everything off', 'done', practice, bad, [], {
    answers: [],
    asked: [mapping, consent, draft, account, location, zero],
    goesOn: true,
  }],
  ['where only disease cases have deliverables, nothing else is asked about', 'completion', cases, bad, [], { answers: [], asked: [], goesOn: true }],
  ['what a disease case got has a quantity', 'completion', cases, { ...bad, Products: [newProduct({ CaseID: 'C', GroupDeliveredQuantity: 0 })] }, [], {
    answers: ['Cancel'],
    asked: [zero],
    goesOn: false,
  }],
  ['an account that is there has to be chosen', 'done', standard, finalised, ['Dairy', 'Beef'], { answers: ['OK'], asked: [account], goesOn: false }],
])('%s', async (_name, at, modules, note, accounts, expected) => {
  session.myAccessibleSolutions = modules
  const task = new Task()
  // The answer 'Never' saves the note through `editNote`, so the task is stored first.
  await addTask(task)
  task.Client = new Client({ AnimalReferences: accounts.map((Name) => ({ ID: Name, Name })) })
  task.Note = note
  answers = [...expected.answers]
  expect(await isInOrder(task, at)).toBe(expected.goesOn)
  // A text that begins as expected is replaced by that beginning; any other stays whole, so that a
  // failure shows what was really asked. The '-' is for a question beyond the expected ones.
  expect(asked.map((text, index) => (text.startsWith(expected.asked[index] ?? '-') ? expected.asked[index] : text))).toEqual(expected.asked)
})

test('the question names what is charged as nothing, as it was typed', async () => {
  session.myAccessibleSolutions = practice
  const task = new Task()
  task.Note = finalised
  answers = ['Cancel']
  await isInOrder(task, 'completion')
  // Products come before procedures. The batch and expiry follow the product's name, with
  // 2028-03-01 written as 01/03/2028, and the tags in the name are neither removed nor escaped.
  expect(asked).toEqual([
    `${res.TheFollowingDeliveryNoteItemsHaveZeroQuantityPleaseAdjustTheQuantityOrDeleteThem}\n\n- <b>Iodine</b> Batch: B7 Exp. 01/03/2028\n- LDA surgery`,
  ])
})
