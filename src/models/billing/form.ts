/*
 * Reads a visit's billing form out of its data entries, edits it as plain data and works out what
 * has to be stored. billingOf joins the head, the product lines and the advice into one Billing,
 * and the edits return a changed copy. Such a copy still has to go through settled, together with
 * the form as it was, because signatures and the sent mark depend on what has changed.
 * billingChanges then compares the two and pairs stored entries with new ones.
 */
import { localText, readDate, type WallTime } from '@/core/dates'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { compare, TryParseFloat } from '@/core/values'
import { keyOfBilled, settledBilling } from '@/data/billing'
import type { Billing_Advice, Billing_Form, BillingRecord, DeliveryNote_Product } from '@/data/contract/billing'
import type { VetRecord } from '@/data/contract/libraries'
import { practiceVets } from '@/data/libraries/vets'
import { DeliveryNote, DeliveryNote_Advice, DeliveryNote_Products, type Table } from '@/data/tables'
import { DataEntryFormTypes as types } from '@/static/forms'
import { dataEntry, entriesOf, payloadOf, type DataEntry, type EntryChange } from '../tasks/DataEntry'
import { registerHome, type Home } from '../tasks/homes'
import type { Task } from '../tasks/Task'
import { usualOf, type Supplied } from '../treatments/supplies'

/** The older billing form of a visit: plain data that nobody changes in place. */
export type Billing = BillingRecord

// ---------------------------------------------------------------- a new one

/** The day and the millisecond in which it was begun. */
function scriptNumber(begun: WallTime): string {
  // Begun on 5 January 2027 at 08:30 sharp, it is 050127-30600000, as 8.5 hours are 30,600,000 ms.
  // A time that can't be read gives an empty text.
  const date = readDate(begun)
  return date ? `${date.format('DDMMYY')}-${date.diff(date.startOf('day'))}` : ''
}

/**
 * Null when the current user isn't among the practice's vets. A new form then starts without a
 * vet, and settled leaves ScriptAttached false.
 */
export const ownVet = (): VetRecord | null => practiceVets.value.find(({ UserID }) => sameId(UserID, session.currentUser)) ?? null

/**
 * Also gives the defaults under a stored form, in formIn. AssignedVet has to stay null here:
 * otherwise a stored form without a vet would seem to belong to whoever opens it.
 */
const blankForm = (ID: string, EventDate: WallTime): Billing_Form => ({
  ID,
  EventDate,
  IsComplete: false,
  IsNoteSent: false,
  AssignedVet: null,
  ScriptAttached: false,
  ScriptID: scriptNumber(EventDate),
  ScriptIDFull: '',
  AnimalReference: null,
  ClientSignature: '',
  ClientSignatureImage: '',
  VetSignature: '',
  VetSignatureImage: '',
  IsChangedSinceSigned: false,
  DelNotePractice: '',
  DNAEventDate: null,
  NoAdviceProducts: 0,
  SubAccount: null,
  DelNoteClient: '',
  ClientEmail: '',
  PracticeEmail: '',
  Prescription: null,
})

const newForm = (): Billing_Form => ({ ...blankForm(upper(newGuid()), localText()), AssignedVet: ownVet() })

// ---------------------------------------------------------------- as it is stored

const headEntry = (form: Billing_Form): DataEntry => dataEntry(types.Billing, { UID: '', ID: '', toPayload: () => JSON.stringify(form) }, form.ID)
/**
 * The line's own ID becomes the entry's, which lets billingChanges match a line with what is
 * stored.
 */
const lineEntry = (line: DeliveryNote_Product): DataEntry =>
  dataEntry(types.DN_Product, { UID: '', ID: line.Description, toPayload: () => JSON.stringify(line) }, line.ID)
const adviceEntry = (advice: Billing_Advice): DataEntry =>
  dataEntry(types.DN_Advice, { UID: advice.Animal.UID, ID: advice.AnimalID, toPayload: () => JSON.stringify(advice) }, advice.ID)

const home = (table: Table, animal: NonNullable<Home['animal']>): Home => ({ table, owner: (task) => task.getID(), animal })
const head = { type: types.Billing, make: () => headEntry(newForm()) }
registerHome(types.Billing, home(DeliveryNote, () => ({ UID: '', ID: '' })))
registerHome(types.DN_Product, { ...home(DeliveryNote_Products, (line) => ({ UID: '', ID: (line as DeliveryNote_Product).Description })), head })
registerHome(types.DN_Advice, {
  ...home(DeliveryNote_Advice, (advice) => ({ UID: (advice as Billing_Advice).Animal.UID, ID: (advice as Billing_Advice).AnimalID })),
  head,
  // DNID is the ID of the product line that the advice is on; adviceOn and withoutLine go by the
  // same field.
  about: (advice) => (advice as Billing_Advice).DNID,
})

/** Other devices and the practice may leave out what says nothing. */
const filled = <T extends object>(defaults: T, entry: DataEntry): T => ({
  ...defaults,
  ...Object.fromEntries(Object.entries(payloadOf<T>(entry)).filter(([, value]) => value !== null && value !== '')),
})

function formIn(entry: DataEntry): Billing_Form {
  // The entry's ID comes last and wins over one in the payload. A missing EventDate is taken from
  // the entry's time stamp, and so is a missing ScriptID. False and 0 count as said, since filled
  // drops just null and empty texts.
  return { ...filled(blankForm(entry.ID, entry.DateTimeStamp), entry), ID: entry.ID }
}

function lineIn(entry: DataEntry): DeliveryNote_Product {
  const line = payloadOf<DeliveryNote_Product>(entry)
  return { ...line, ID: entry.ID, Quantity: TryParseFloat(line.Quantity, 0), BN: line.BN ?? '', ExpDate: line.ExpDate ?? '' }
}

function adviceIn(entry: DataEntry): Billing_Advice {
  const advice = payloadOf<Billing_Advice>(entry)
  // These may be stored as texts. What can't be read becomes 0, and courseWords says nothing of a
  // course whose dose is 0.
  const numbers = { Dosage: advice.Dosage, Weight: advice.Weight, TxFrequency: advice.TxFrequency, TxDuration: advice.TxDuration }
  return { ...advice, ID: entry.ID, ...(Object.fromEntries(Object.entries(numbers).map(([name, value]) => [name, TryParseFloat(value, 0)])) as typeof numbers) }
}

const inOrder = <T extends { DateAdded: WallTime }>(all: readonly T[]): T[] => all.toSorted((one, other) => compare(one.DateAdded ?? '', other.DateAdded ?? ''))

type Holder = Pick<Task, 'DataEntries'>
const ownTypes: readonly number[] = [types.Billing, types.DN_Product, types.DN_Advice]

/**
 * A line or advice is enough, even without a head.
 */
export const holdsBilling = ({ DataEntries }: Holder): boolean => DataEntries.some(({ DataEntryType }) => ownTypes.includes(DataEntryType))

/** The one that a visit has, or a blank one. */
export function billingOf(task: Holder): Billing {
  // Where a visit has several heads, the last one counts.
  const entry = entriesOf(task, types.Billing).at(-1)
  // Without a head, newForm gives another ID and time on each call, so an edit has to start from
  // the form that was read, not from a second reading.
  return {
    ...(entry ? formIn(entry) : newForm()),
    DeliveryNoteProducts: inOrder(entriesOf(task, types.DN_Product).map(lineIn)),
    BillingAdvice: inOrder(entriesOf(task, types.DN_Advice).map(adviceIn)),
  }
}

/** Nobody has done anything with it: it would make a visit count as begun. */
const isBlank = (billing: Billing): boolean =>
  !billing.DeliveryNoteProducts.length && !billing.BillingAdvice.length && !billing.AnimalReference && !billing.DelNotePractice && !billing.IsComplete
  && !billing.ClientSignatureImage && !billing.VetSignatureImage

function entriesFrom(billing: Billing): DataEntry[] {
  // When a form becomes blank again, billingChanges therefore removes its stored entries, the head
  // included. A chosen vet alone doesn't keep it, since newForm sets one unasked.
  if (isBlank(billing)) return []
  const { DeliveryNoteProducts, BillingAdvice, ...form } = billing
  return [headEntry(form), ...DeliveryNoteProducts.map(lineEntry), ...BillingAdvice.map(adviceEntry)]
}

/** What has to be stored once it is another one. */
export function billingChanges(task: Holder, before: Billing, after: Billing): EntryChange[] {
  const [was, now] = [before, after].map(entriesFrom) as [DataEntry[], DataEntry[]]
  // The earlier form as it would be written now, not the stored payload. Defaults filled in while
  // reading are in both texts and so don't count as a change.
  const texts = new Map(was.map(({ ID, Payload }) => [ID, Payload]))
  const known = new Map(task.DataEntries.filter(({ DataEntryType }) => ownTypes.includes(DataEntryType)).map((entry) => [entry.ID, entry]))
  const left = new Set(now.map(({ ID }) => ID))
  // Say lines A and B were stored, A now has another quantity, B is gone and C is new: B comes
  // with before alone, A with both, C with an undefined before. An entry that the task holds but
  // the earlier form lacked isn't removed, so what arrived in the meantime stays.
  return [
    ...was.filter(({ ID }) => !left.has(ID) && known.has(ID)).map(({ ID }) => ({ before: known.get(ID)! })),
    ...now.filter(({ ID, Payload }) => !known.has(ID) || texts.get(ID) !== Payload).map((entry) => ({ before: known.get(entry.ID), after: entry })),
  ]
}

// ---------------------------------------------------------------- what follows from what

/** What the client reads on the note. */
const printed = ({ DeliveryNoteProducts, AnimalReference }: Billing): string =>
  JSON.stringify([
    AnimalReference?.ID,
    DeliveryNoteProducts.map(({ Description, Quantity, Outer, BN, ExpDate, AnimalsCSV }) => [Description, Quantity, Outer, BN, ExpDate, AnimalsCSV]),
  ])

export const isScriptSigned = ({ AssignedVet, VetSignatureImage }: Billing_Form): boolean => !!AssignedVet && !!VetSignatureImage

/** What the client signs for: how much of what. */
const delivered = ({ DeliveryNoteProducts: lines }: Billing): string =>
  JSON.stringify(lines.map(({ Description, Quantity, Outer, BN }) => [Description, Quantity, Outer, BN]))

/** What the vet signs for: who gets what of the products, and how. In which order it stands says nothing. */
const prescribed = ({ DeliveryNoteProducts: lines, BillingAdvice: advice }: Billing): string =>
  JSON.stringify([
    lines.filter(isProduct).map(({ ID, Description, Quantity, Outer, BN, ExpDate }) => [ID, Description, Quantity, Outer, BN, ExpDate]),
    advice.map(({ Animal, DNID, Dosage, Outer, Route, Withdrawal, TxFrequency, FrequencyType, TxDuration, DurationType }) =>
      [keyOfBilled(Animal), DNID, Dosage, Outer, Route, Withdrawal, TxFrequency, FrequencyType, TxDuration, DurationType].join()
    ).sort(),
  ])

/** A signature counts for what was signed. The vet can sign again at once; the client may have left, so theirs stays and says that it is older. */
function signatures(before: Billing, now: Billing): Partial<Billing_Form> {
  // An image that was replaced in this very step counts for what stands there now; one is older if
  // it stayed while the text changed.
  const isOlder = (image: 'ClientSignatureImage' | 'VetSignatureImage', told: (billing: Billing) => string): boolean =>
    !!now[image] && now[image] === before[image] && told(now) !== told(before)
  // Once set, the mark stays with this image through later edits that don't touch the products. A
  // new image takes it away.
  const isSameClient = !!now.ClientSignatureImage && now.ClientSignatureImage === before.ClientSignatureImage
  return {
    IsChangedSinceSigned: (isSameClient && before.IsChangedSinceSigned) || isOlder('ClientSignatureImage', delivered),
    ...(isOlder('VetSignatureImage', prescribed) && { VetSignature: '', VetSignatureImage: '' }),
  }
}

/** Brings up to date what each change of it touches. */
export function settled(before: Billing, changed: Billing): Billing {
  // Has to come first: the signatures, the sent mark and the count below are worked out from its
  // result.
  const now = settledBilling(changed)
  // Another ExpDate on a product takes back IsNoteSent and the vet's signature, but doesn't mark
  // the client's as older, since delivered leaves it out. An IsNoteSent that was set in this step
  // survives.
  return {
    ...now,
    ...signatures(before, now),
    IsNoteSent: now.IsNoteSent && (!before.IsNoteSent || printed(now) === printed(before)),
    ScriptAttached: !!now.AssignedVet,
    ScriptIDFull: `${res.PrescriptionNo}: ${now.ScriptID}`,
    NoAdviceProducts: now.DeliveryNoteProducts.filter(({ Advice }) => Advice).length,
  }
}

// ---------------------------------------------------------------- edits

/** Adds a line, or puts it in the place of the one that it corrects. */
export function withLine(billing: Billing, line: DeliveryNote_Product): Billing {
  const lines = billing.DeliveryNoteProducts
  // A corrected line keeps its place, and its advice still finds it, since the ID is the same.
  const isKnown = lines.some(({ ID }) => ID === line.ID)
  return {
    ...billing,
    DeliveryNoteProducts: isKnown ? lines.map((one) => (one.ID === line.ID ? line : one)) : [...lines, line],
  }
}

export const adviceOn = ({ BillingAdvice }: Billing, line: Pick<DeliveryNote_Product, 'ID'>): Billing_Advice[] =>
  BillingAdvice.filter(({ DNID }) => sameId(DNID, line.ID))

/** With the advice on it. */
export const withoutLine = (billing: Billing, line: Pick<DeliveryNote_Product, 'ID'>): Billing => ({
  ...billing,
  DeliveryNoteProducts: billing.DeliveryNoteProducts.filter(({ ID }) => ID !== line.ID),
  BillingAdvice: billing.BillingAdvice.filter(({ DNID }) => !sameId(DNID, line.ID)),
})

/** Whom there is advice for, oldest first, each with all of it. */
export function advised({ BillingAdvice }: Pick<Billing, 'BillingAdvice'>): Billing_Advice[][] {
  // A Map keeps the order of insertion: advice for A, B and A again gives A with two, then B with
  // one. Oldest first holds as long as BillingAdvice is in order, which billingOf and withAdvice
  // see to.
  const animals = new Map<string, Billing_Advice[]>()
  for (const one of BillingAdvice) {
    const key = keyOfBilled(one.Animal)
    const own = animals.get(key)
    if (own) own.push(one)
    else animals.set(key, [one])
  }
  return [...animals.values()]
}

export const adviceFor = ({ BillingAdvice }: Pick<Billing, 'BillingAdvice'>, animal: { UID: string; ID: string }): Billing_Advice[] =>
  BillingAdvice.filter(({ Animal }) => keyOfBilled(Animal) === keyOfBilled(animal))

/** In place of all that was written for the animal before. */
export const withAdvice = (billing: Billing, animal: { UID: string; ID: string }, advice: readonly Billing_Advice[]): Billing => ({
  ...billing,
  BillingAdvice: inOrder([...billing.BillingAdvice.filter(({ Animal }) => keyOfBilled(Animal) !== keyOfBilled(animal)), ...advice]),
})

/**
 * lineFor writes S for a product and P for a service. Because prescribed leaves out service lines,
 * another quantity of a service doesn't void the vet's signature.
 */
export const isProduct = ({ IsProduct }: Pick<DeliveryNote_Product, 'IsProduct'>): boolean => IsProduct === 'S'

/** With all that is known before anybody says it. Most often a service is done once. */
export function lineFor(chosen: Supplied): DeliveryNote_Product {
  const { id, isProduct: isStocked } = chosen.data
  const { unit, batch } = usualOf(chosen)
  // Without a usual unit, a service starts as 1 with res.Units, and a product with an ID as 0 with
  // an empty unit. A batch that expires on 1 October 2027 gives 10/2027, no batch a lone slash.
  return {
    ID: upper(newGuid()),
    Description: chosen.value,
    ProductId: id || emptyGuid(),
    IsUnknown: !id,
    IsProduct: isStocked ? 'S' : 'P',
    Quantity: isStocked ? 0 : 1,
    Outer: unit || (isStocked && id ? '' : res.Units),
    BN: batch?.BatchNo ?? '',
    ExpDate: readDate(batch?.Expiration)?.format('M/YYYY') ?? '/',
    ScriptProductId: '',
    DateAdded: localText(),
    Advice: false,
    Animals: [],
    AnimalsCSV: '',
    Dosage: '',
    UnitPackSize: '',
    Route: '',
    Withdrawal: '',
    Frequency: null,
    FrequencyType: '',
    Duration: null,
    DurationType: '',
    InStock: false,
    ShowCourse: false,
    ShowWithdrawal: false,
  }
}
