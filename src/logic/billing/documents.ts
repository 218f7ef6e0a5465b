/*
 * Describes the two documents made from a visit's billing form, the delivery note and the
 * prescription, as DocumentKind objects. Their sections read the form through billingOf when they
 * are built and lay its lines out with the shared helpers column, row and animalsBelow. Besides
 * the paper, the form itself travels as JSON from sentForm. When a document is queued, marks puts
 * the changed form and the visit's reported mark into the batch it is handed, and leaves the rest
 * to the function it returns.
 */
import { long, readDate } from '@/core/dates'
import { RecordError } from '@/core/errors'
import { dropNames } from '@/core/model'
import { format, type Texts } from '@/core/texts'
import type { Billing_Advice, Billing_Form, DeliveryNote_Product } from '@/data/contract/billing'
import { addressLines } from '@/models/clients/Address'
import { billingChanges, billingOf, isProduct, isScriptSigned, type Billing } from '@/models/billing/form'
import { courseWords, suppliedName, unitIn } from '@/models/billing/words'
import { addEntryChanges } from '@/models/tasks/entries'
import { visitDate } from '@/models/tasks/state'
import { markReported } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import { amount } from '@/models/treatments/names'
import { withdrawalIn } from '@/models/treatments/supplies'
import { viewModel } from '@/models/user/TaskManager'
import { reportType } from '@/static/reports'
import { counted } from '@/static/units'
import { whole } from '@/ui/tableRows'
import type { About } from '../documents/about'
import type { PaperLine, PaperTable, Section } from '../documents/content'
import type { DocumentKind } from '../documents/kinds'

/** The number of the prescription travels with the words before it, and of signatures the pictures alone. */
const unsent = dropNames([
  'IsNoteSent',
  'IsChangedSinceSigned',
  'ScriptID',
  'ClientSignature',
  'VetSignature',
  'NoAdviceProducts',
  'Prescription',
  'ScriptProductId',
  'Duration',
  'AnimalWeightText',
  'BAID',
])

/** With its first document it is complete. */
const sentForm = (form: Billing): string => JSON.stringify({ ...form, IsComplete: true }, unsent)

/** With its e-mail, the visit counts as reported, and the form knows which document has gone out. */
const marks = (fields: Partial<Billing_Form>): DocumentKind['queued'] => async ({ task }, batch) => {
  // Needs a document about a visit: without a task, billingOf would be handed nothing.
  const before = billingOf(task!)
  // IsComplete comes last in the spread, so neither the old form nor `fields` can override it.
  const finish = await addEntryChanges(task!, billingChanges(task!, before, { ...before, ...fields, IsComplete: true }), batch)
  const report = markReported(task!, batch)
  // What remains is put off until the caller runs this function. It does not wait for the report,
  // and a failure there goes to RecordError instead of the caller.
  return () => {
    finish()
    void report().catch(RecordError)
  }
}

const column = (label: string): PaperTable['columns'][number] => ({ label, align: 'left' })
/**
 * One cell for each text, so the number of texts has to match the columns of the table: four on
 * the delivery note and in the instructions, three in the table of what was supplied.
 */
const row = (...texts: string[]): PaperLine => ({ cells: texts.map((text) => ({ text })) })

/** Nobody has said when it expires. */
const expiry = ({ ExpDate }: DeliveryNote_Product): string => (ExpDate === '/' ? '' : ExpDate)

/** Who got something of a line, below it. */
const animalsBelow = ({ AnimalsCSV }: DeliveryNote_Product, columns: number, texts: Texts): PaperLine[] =>
  AnimalsCSV ? [{ isRemark: true, cells: [{ text: `${texts.Animals}: ${AnimalsCSV.split(', ').map(whole).join(', ')}`, span: columns }] }] : []

/**
 * Empty without a client or holdings; both documents then leave the holdings out.
 */
const holdings = ({ client }: About): string => client?.AllHoldingsNoAnimals ?? ''

// ---------------------------------------------------------------- the delivery note

function workedOn(task: Task, texts: Texts): string {
  const { ActualStartDate, ActualFinishDate } = task
  const [arrived, left] = [readDate(ActualStartDate), readDate(ActualFinishDate)]
  // Only both times together give a duration: 09:10 to 10:45 makes 95 minutes, and a missing start
  // or finish makes 0.
  const minutes = arrived && left ? left.diff(arrived, 'minute') : 0
  // The arrival with its time comes first, then the date of the visit, and an empty text if there
  // is neither.
  const day = arrived?.format('DD/MM/YYYY HH:mm') ?? long(visitDate(task)) ?? ''
  return format(texts.DeliveryNoteForWorkCarriedOutOnFORMATO0FORMATCFORMATO1FORMATC, day, counted(minutes, 'Minutes', texts))
}

function noteSections(about: About, texts: Texts): Section[] {
  const task = about.task!
  // The lines are taken as they are, whereas the prescription keeps only those that pass
  // isProduct.
  const { DeliveryNoteProducts: lines, AnimalReference, ClientSignatureImage, EventDate } = billingOf(task)
  // The holdings are left out when empty, but the sub-account has its row in any case, with
  // NotSpecified as a fallback. The 4 passed to animalsBelow is the number of columns, so that the
  // remark spans the table.
  return [
    { kind: 'heading', text: workedOn(task, texts) },
    {
      kind: 'facts',
      facts: [
        ...(holdings(about) ? [{ label: texts.Holdings, value: holdings(about) }] : []),
        { label: texts.SubAccount, value: AnimalReference?.Name || texts.NotSpecified },
      ],
    },
    {
      kind: 'table',
      columns: [texts.QuantityUnits, texts.ProductService, texts.BatchNo, texts.Expiration].map(column),
      lines: lines.flatMap((line) => [
        row(amount(line.Quantity, unitIn(line.Outer, texts), texts), suppliedName(line, texts), line.BN, expiry(line)),
        ...animalsBelow(line, 4, texts),
      ]),
    },
    {
      kind: 'signatures',
      signatures: [
        { name: task.ClientName, title: texts.ReceivedBy, image: ClientSignatureImage || null },
        { name: `${viewModel.FullName} (${long(EventDate)})`, title: texts.IssuedBy, image: null },
      ],
    },
  ]
}

/** What was supplied on a visit. */
export const billingNote: DocumentKind = {
  type: reportType.DeliveryNote,
  name: 'DeliveryNote',
  subject: (texts) => texts.DeliveryNote,
  orientation: 'p',
  undated: true,
  unsigned: true,
  sections: ({ about, texts }) => noteSections(about, texts),
  // The payload calls the form complete by itself and does not depend on whether marks has stored
  // that yet. The two flags are the reverse of those in scriptOf and tell which document is meant.
  carries: ({ task }) => ({ payloadData: sentForm(billingOf(task!)), sendDeliveryNote: true, sendAdviceScript: false }),
  queued: marks({ IsNoteSent: true }),
}

// ---------------------------------------------------------------- the prescription

function suppliedTable(lines: readonly DeliveryNote_Product[], texts: Texts): Section {
  // A line becomes a heading, a row of three cells and, if it names animals, a remark across the
  // three columns. A change to the columns has to be made in the row and in the span too.
  return {
    kind: 'table',
    columns: [texts.BatchNo, texts.Expiration, texts.Qty].map(column),
    lines: lines.flatMap((line) => [
      { heading: [suppliedName(line, texts), line.ScriptProductId, texts.Dispensed].join(' · ') },
      row(line.BN, expiry(line), amount(line.Quantity, unitIn(line.Outer, texts), texts)),
      ...animalsBelow(line, 3, texts),
    ]),
  }
}

/**
 * One row for each piece of advice, so an animal with advice for two products appears twice.
 * suppliedName reads Description, which advice holds as ProductDescription, hence the copy.
 */
const instructions = (advice: readonly Billing_Advice[], texts: Texts): Section => ({
  kind: 'table',
  columns: [texts.AnimalID, texts.Product, texts.DoseInstructions, texts.WithdrawalInstructions].map(column),
  lines: advice.map((one) =>
    row(
      one.Animal.Name,
      suppliedName({ ...one, Description: one.ProductDescription }, texts),
      courseWords(one, texts),
      withdrawalIn(one.Withdrawal, one.ProductId, texts),
    )
  ),
})

function scriptSections(about: About, texts: Texts): Section[] {
  const { DeliveryNoteProducts, BillingAdvice, AssignedVet, VetSignatureImage, EventDate } = billingOf(about.task!)
  const { client } = about
  // Blank parts are filtered out before joining, so a missing holding leaves no stray comma.
  // Without a client the keeper is empty.
  const keeper = [...(client ? addressLines(client.FullName, client.Address, texts) : []), holdings(about)].filter(Boolean).join(', ')
  // Supplies come first and instructions second, with a page section between them. A form without
  // an assigned vet gets an empty name above Signed.
  return [
    { kind: 'text', text: `${texts.AnimalKeeper}: ${keeper}` },
    suppliedTable(DeliveryNoteProducts.filter(isProduct), texts),
    { kind: 'page' },
    instructions(BillingAdvice, texts),
    {
      kind: 'signatures',
      signatures: [
        { name: AssignedVet?.FullName ?? '', title: texts.Signed, image: VetSignatureImage || null },
        { name: long(EventDate) ?? '', title: texts.DateIssued, image: null },
      ],
    },
  ]
}

/** How each animal is to be given what was supplied. Only a signed one says that it is. */
export function scriptOf(task: Task): DocumentKind {
  // Number and notice are settled here, at the call, while sections and payload read the form
  // again later. After a new number or signature, scriptOf has to be called anew.
  const { ScriptID, ...form } = billingOf(task)
  return {
    type: reportType.DeliveryNoteScript,
    name: 'DeliveryNote',
    logged: 'DeliveryNoteScript',
    subject: (texts) => `${texts.PrescriptionNo}: ${ScriptID}`,
    orientation: 'l',
    title: (texts) => texts.OnFarmVeterinaryPrescriptionGrantedInRespectOfAnimalsUnderMyCare,
    // The overrides follow the usual head and win over it. The address is emptied here; the
    // keeper's name and address stand in the first text of scriptSections.
    head: (usual, { texts }) => ({ ...usual, clientAddress: [], number: { label: texts.PrescriptionNo, value: ScriptID } }),
    notice: isScriptSigned({ ...form, ScriptID })
      ? (texts) => texts.ThisOnFarmPrescriptionHasBeenAuthenticatedByDigitalSignatureCreatedAndMaintainedUnderTheSoleControlOfTheSignatory
      : undefined,
    unsigned: true,
    // The sections go by the task in `about`, the number and the payload by the one given to
    // scriptOf, so both have to be the same visit.
    sections: ({ about, texts }) => scriptSections(about, texts),
    carries: () => ({ payloadData: sentForm(billingOf(task)), sendDeliveryNote: false, sendAdviceScript: true }),
    queued: marks({ ScriptAttached: true }),
  }
}
