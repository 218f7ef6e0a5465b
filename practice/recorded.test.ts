/*
 * Checks unite, which joins the copy that is held with one that a device sends, given the copy
 * from which both started. Small builders make copies by hand for entries, herd visits, case
 * books, billing forms and prescriptions, and tables state what must come out. Other tests build
 * notes with place, as records are added, changed and taken back, and compare what the united note
 * charges with what the united records say. The order of arguments matters: unite(held, sent,
 * base), where the sent copy stands for the later word and the base may be left out.
 */
import { expect, test } from 'vitest'
import { newGuid } from '@/core/ids'
import type { DeliveryNoteRecord, NoteLine } from '@/data/contract/tasks'
import { groupBy } from '@/core/values'
import { treatingOfHerdVisit } from '@/models/entries/herdVisit/herdFindings'
import { groupsOf, newNote, newProduct, sum, type Note, type TreatMap } from '@/models/notes/note'
import { place, type Brought } from '@/models/notes/place'
import { changes } from '@/models/notes/store'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { getProductName } from '@/models/treatments/names'
import { applicationsOf, type Application } from '@/models/treatments/treating'
import { DataEntryFormTypes } from '@/static/forms'
import { unite, type Copy } from './recorded'

/**
 * Turns { cow: '10 ml' } into one entry with the ID cow and that text as its Payload. textsOf goes
 * the other way, so that a case can be written and compared as a plain object.
 */
const entries = (texts: Record<string, string>): Copy => ({ DataEntries: Object.entries(texts).map(([ID, Payload]) => ({ ID, Payload })) })
const textsOf = ({ DataEntries }: Copy) => Object.fromEntries((DataEntries as { ID: string; Payload: string }[]).map(({ ID, Payload }) => [ID, Payload]))

const both = { cow: '10 ml', calf: 'lame' }
// The base tells a change from an old state. With cow at '10 ml' in the base, a sent '10 ml' is no
// news and the held '5 ml' stays, while a sent '7 ml' is a correction and wins. In the same way an
// entry missing from one copy was deleted if the base has it, and is merely unknown there if the
// base lacks it.
test.each([
  ['what only one device has stays', { held: { cow: '10 ml' }, base: {}, sent: { calf: 'lame' } }, both],
  ['an old copy undoes no correction', { held: { ...both, cow: '5 ml' }, base: both, sent: both }, { ...both, cow: '5 ml' }],
  ['an old copy brings nothing deleted back', { held: { calf: 'lame' }, base: both, sent: { ...both, bull: 'calm' } }, { calf: 'lame', bull: 'calm' }],
  [
    'what was deleted goes, and nothing unknown with it',
    { held: { ...both, bull: 'calm' }, base: both, sent: { calf: 'lame' } },
    { calf: 'lame', bull: 'calm' },
  ],
  ['of two corrections the later one counts', { held: { ...both, cow: '5 ml' }, base: both, sent: { ...both, cow: '7 ml' } }, { ...both, cow: '7 ml' }],
  ['a correction outlives an earlier deletion', { held: { calf: 'lame' }, base: both, sent: { ...both, cow: '7 ml' } }, { calf: 'lame', cow: '7 ml' }],
])('%s', (_, { held, base, sent }, result) => {
  // Comparing objects by key leaves the order of the entries unchecked; the next test is about
  // that.
  expect(textsOf(unite(entries(held), entries(sent), entries(base)))).toEqual(result)
})

test('what another device recorded earlier stands before what came first, and a correction keeps its place', () => {
  const at = (times: Record<string, string>): Copy => ({ DataEntries: Object.entries(times).map(([ID, DateTimeStamp]) => ({ ID, DateTimeStamp })) })
  // No base is given, so nothing counts as deleted. The entry a of 09:00 goes to the front, and c
  // of 10:30 goes between b of 10:00 and d of 11:00. Sorting by time would move corrected, stamped
  // 12:00, to the end; it must stay before b, where the held copy has it.
  const united = unite(at({ corrected: '12:00', b: '10:00', d: '11:00' }), at({ a: '09:00', c: '10:30' }))
  expect((united.DataEntries as { ID: string }[]).map(({ ID }) => ID)).toEqual(['a', 'corrected', 'b', 'c', 'd'])
})

test('of two answers about a planned treatment, the one that the practice hears of last stays the last', () => {
  const answer = (ID: string, hour: string): Copy => ({ DataEntries: [{ ID, DataEntryType: DataEntryFormTypes.TreatmentTracker, DateTimeStamp: hour }] })
  // By time the tablet's answer of 09:00 would come first. For this type of entry it is put behind
  // the phone's of 10:00, because it arrives later.
  expect(unite(answer('phone', '10:00'), answer('tablet', '09:00')).DataEntries).toMatchObject([{ ID: 'phone' }, { ID: 'tablet' }])
})

test('what two devices add to the list of the same laboratory goes there together', () => {
  const list = (...samples: string[]): Copy => ({
    DataEntries: [{
      ID: 'l',
      DataEntryType: DataEntryFormTypes.LabSamples,
      Payload: JSON.stringify({ Name: 'Hillside', Animals: samples.map((DataID) => ({ DataID })) }),
    }],
  })
  // Sample a is in the base and in the held list but not in the sent one, so it was taken off; b
  // and c are new on one side each. The Payload is compared as text, so the name and the order of
  // the samples must come out the same too.
  expect(unite(list('a', 'b'), list('c'), list('a')).DataEntries).toEqual(list('b', 'c').DataEntries)
})

/** A visit's record of the whole herd holds one of each cow, with lists of what was found on her. */
const herd = (ID: string, cows: Record<string, object>): Copy =>
  ({ VetTech: { ID, AllVetTechs: Object.entries(cows).map(([cow, found]) => ({ ID: cow, ...found })) } }) as Copy
/**
 * The DataID is the same by default, so that scores from two devices count as one finding that
 * both have changed, not as two findings.
 */
const scored = (Score: number, DataID = 'score') => ({ Mobility: [{ DataID, Score }] })

// Cows are joined by ID, then their lists, then the items in a list. An item is not mixed field by
// field where fields belong together: from 20 ml one device makes 2 bottles and the other 30 ml,
// and taking the changed unit from one and the later quantity from the other would give 30
// bottles. The chosen protocols of a scan go as a whole as well, so ['x', 'y'] and ['z'] give
// ['z'] and not all three.
test.each([
  ['two devices have begun the same visit', herd('phone', { a: scored(1) }), herd('tablet', { b: scored(2) }), undefined, { a: scored(1), b: scored(2) }],
  ['both have corrected the same score', herd('v', { a: scored(2) }), herd('v', { a: scored(3) }), herd('v', { a: scored(1) }), { a: scored(3) }],
  [
    'each has found something else on the same cow',
    herd('v', { a: scored(2) }),
    herd('v', { a: { Mobility: [], DryOff: [{ DataID: 'd' }] } }),
    herd('v', { a: { Mobility: [] } }),
    { a: { ...scored(2), DryOff: [{ DataID: 'd' }] } },
  ],
  [
    'both have chosen protocols for the same scan',
    herd('v', { a: { Scanning: [{ DataID: 's', IDs: ['x', 'y'] }] } }),
    herd('v', { a: { Scanning: [{ DataID: 's', IDs: ['z'] }] } }),
    herd('v', { a: { Scanning: [{ DataID: 's', IDs: [null] }] } }),
    { a: { Scanning: [{ DataID: 's', IDs: ['z'] }] } },
  ],
  [
    'both have corrected the same dose',
    herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 2, Unit: 'bottle' }] } }),
    herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 30, Unit: 'ml' }] } }),
    herd('v', { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 20, Unit: 'ml' }] } }),
    { a: { Treatments: [{ ID: 't', IsTreated: true, Quantity: 30, Unit: 'ml' }] } },
  ],
])('of a herd, %s', (_, held, sent, base, cows) => {
  // Only the cows are compared. In the first case the two visits have different IDs, and which of
  // them remains is not the matter here.
  expect((unite(held, sent, base).VetTech as { AllVetTechs: object[] }).AllVetTechs).toEqual((herd('', cows).VetTech as { AllVetTechs: object[] }).AllVetTechs)
})

test('what a herd visit offers changes as a whole, and it is about each calf that has no official number yet', () => {
  // The calves have an empty ID, so only the UID tells them apart; joined by ID, they would all be
  // one animal.
  const visit = (product: object, ...calves: string[]): Copy =>
    ({
      VetTech: {
        ID: 'v',
        TaskTemplate: { DataSelectionProducts: [{ ID: 'p', ...product }] },
        CustomGroups: [{ ID: 0, Animals: calves.map((UID) => ({ UID, ID: '' })) }],
      },
    }) as Copy
  const united = unite(
    visit({ Quantity: 2, Outer: 'bottle' }, 'a', 'b'),
    visit({ Quantity: 30, Outer: 'ml' }, 'a', 'c'),
    visit({ Quantity: 20, Outer: 'ml' }, 'a'),
  )
  // Quantity and unit come from the same copy, 30 ml and not 30 bottles. Calf a was in the base, b
  // and c were added on one side each, and all three stay in the group.
  expect(united.VetTech).toEqual(visit({ Quantity: 30, Outer: 'ml' }, 'a', 'b', 'c').VetTech)
})

/** A book with one case for each list of animals, by the day on which it was begun. */
const book = (cases: Record<string, object[]>): Copy => {
  // The day serves as ID and date alike. Keys that are whole numbers are listed in ascending
  // order, so the earliest day comes first however the cases are written.
  const AllCases = Object.entries(cases).map(([day, Animals]) => ({ ID: day, EventDate: day, Animals }))
  // The book bears the date of its first case, and a book without cases is null. As the expected
  // results are built here too, unite must keep both rules: when a case of day 4 joins one of day
  // 5, the date of the book becomes 4.
  return { ExDxTxPx: AllCases.length ? { EventDate: AllCases[0]!.EventDate, AllCases } : null }
}
/**
 * Without a Dosage the calf has no treatment; with 0 the product is chosen but not given. The
 * dosage is part of the treatment's ID, so 2 bottles and 30 ml on the same calf have different IDs
 * and agree only in product and route.
 */
const calf = (UID: string, Dosage?: number, UnitType = 'ml') => ({
  ...{ UID, ID: '', ManagementID: UID },
  Treatments: Dosage === undefined ? [] : [{ ID: `${UID} ${Dosage}`, ProductId: 'p', TxRoute: 'Oral', Dosage, UnitType }],
})

// A dosage of 0 has two meanings, which only the base can tell apart. If the base has no
// treatment, 0 is a product merely chosen, and the 30 ml from the other device stay. If the base
// has 20 ml, the device with 0 has taken back what was given, and 0 remains even against the other
// device's 30.
test.each([
  ['two devices have begun a case each', book({ 5: [calf('a')] }), book({ 4: [calf('b')] }), undefined, book({ 4: [calf('b')], 5: [calf('a')] })],
  [
    'two have added calves without an official number',
    book({ 4: [calf('a')] }),
    book({ 4: [calf('b')] }),
    book({ 4: [] }),
    book({ 4: [calf('a'), calf('b')] }),
  ],
  [
    'both have given the same calf the same product',
    book({ 4: [calf('a', 2, 'bottle')] }),
    book({ 4: [calf('a', 30)] }),
    book({ 4: [calf('a')] }),
    book({ 4: [calf('a', 30)] }),
  ],
  [
    'one has given what the other has only chosen',
    book({ 4: [calf('a', 30)] }),
    book({ 4: [calf('a', 0)] }),
    book({ 4: [calf('a')] }),
    book({ 4: [calf('a', 30)] }),
  ],
  [
    'one has taken off the list and chosen anew what it had given',
    book({ 4: [calf('a', 30)] }),
    book({ 4: [calf('a', 0)] }),
    book({ 4: [calf('a', 20)] }),
    book({ 4: [calf('a', 0)] }),
  ],
  ['one has deleted its only case, another begun one', book({ 4: [], 5: [calf('a')] }), book({}), book({ 4: [] }), book({ 5: [calf('a')] })],
  ['one has deleted its only case', book({ 4: [] }), book({}), book({ 4: [] }), book({})],
])('of a case book, %s', (_, held, sent, base, result) => {
  // The order of the cases is not under test, so they are sorted by day. A book that is null
  // passes through as null.
  const casesOf = ({ ExDxTxPx }: Copy) =>
    ExDxTxPx && { ...ExDxTxPx, AllCases: (ExDxTxPx as { AllCases: { ID: string }[] }).AllCases.toSorted((one, other) => Number(one.ID) - Number(other.ID)) }
  // Both sides stand in an array because either may be null when the last case is gone, and
  // toMatchObject needs an object to look into.
  expect([casesOf(unite(held, sent, base))]).toMatchObject([casesOf(result)])
})

test('a case says in words what several devices have made of it, and has once what each has chosen or measured', () => {
  // The ID is 1 for every diagnosis here, and the UID differs even between the two that are called
  // Cocci.
  const typed = (UID: string, Name: string) => ({ UID, ID: 1, Name, Symptoms: [] })
  // The two readings for calf 1 have different IDs, x and y, but the same name. They count as one
  // measurement, and the later 40.3 replaces 40.1.
  const fever = (ID: string, Value: string) => ({ ID, Name: 'Temp °C', Value })
  const wormer = (ID: string, Quantity: string, Outer: string) => ({ ID, ProductId: 'p', Description: 'Wormer', Quantity, Outer })
  // With the same ID on both devices and in the base, this is one case that both have filled in,
  // not two cases. NumAnimalsLight starts with a count of 1, so that a text left as it was would
  // show.
  const scour = (fields: object): Copy => ({ ExDxTxPx: { AllCases: [{ ID: 'S', Name: 'Scour', NumAnimalsLight: 'Scour (1 animals)', ...fields }] } })
  const phone = scour({
    Diagnoses: [typed('a', 'Cocci'), typed('b', 'Crypto')],
    Animals: [{ ...calf('1', 5), Parameters: [fever('x', '40.1')] }],
    Products: [wormer('m', '60', 'ml')],
  })
  const tablet = scour({
    Diagnoses: [typed('c', 'Rota'), typed('d', 'Cocci')],
    Animals: [{ ...calf('1'), Parameters: [fever('y', '40.3')] }, calf('2', 5)],
    Products: [wormer('n', '', 'bottle')],
  })
  // Cocci is named once although both devices chose it. Calf 1 is on both devices and calf 2 on
  // the tablet alone, which makes 2 animals, and each has one treatment with product p, which
  // makes 2 treatments. The tablet's wormer has no quantity, so the phone's 60 ml stays with its
  // unit, though the tablet's line comes later.
  expect((unite(phone, tablet, scour({})).ExDxTxPx as { AllCases: object[] }).AllCases).toMatchObject([{
    DxCSV: 'Cocci, Crypto, Rota',
    NumAnimalsLight: 'Scour (2 animals)',
    Animals: [{ ClinicalCSV: 'Temp °C: 40.3' }, {}],
    Products: [{ Quantity: '60', Outer: 'ml', NumTreatments: 2 }],
  }])
})

test('two devices write advice on the same line for two calves without an official number: the line names both', () => {
  // The ID of the animal is empty, as on a calf without a number. DNID points to the line with the
  // ID wormer.
  const advice = (UID: string) => ({ ID: `advice ${UID}`, DNID: 'wormer', Dosage: 15, Outer: 'ml', Animal: { UID, ID: '', ManagementID: UID, Name: UID } })
  const form = (ID: string, ...calves: string[]): Copy => {
    const Animals = calves.map((UID) => advice(UID).Animal)
    return { Billing: { ID, DeliveryNoteProducts: [{ ID: 'wormer', Quantity: 500, Animals }], BillingAdvice: calves.map(advice) } }
  }
  const united = unite(form('phone', '7'), form('phone', '8'), form('phone')).Billing
  // The 500 on the line is what was supplied and stays as it is; it is not added up over the
  // copies. AnimalsCSV is not in any of the three copies, so unite must write it from the joined
  // list of animals.
  expect(united).toMatchObject({ DeliveryNoteProducts: [{ Quantity: 500, AnimalsCSV: '7, 8' }], BillingAdvice: [{ Dosage: 15 }, { Dosage: 15 }] })
})

test('of two devices’ advice for the same cow on the same line the later counts, and two first lines get a number each', () => {
  const line = (ID: string, ScriptProductId: string) => ({ ID, ScriptProductId })
  const form = (lines: object[], ...doses: number[]): Copy => {
    // A new ID for each piece of advice means that the two devices' advice can be matched only by
    // line and animal.
    const BillingAdvice = doses.map((Dosage) => ({ ID: newGuid(), DNID: 'wormer', Dosage, Animal: { UID: 'cow', ID: 'UK 1', Name: '1' } }))
    return { Billing: { ID: 'form', DeliveryNoteProducts: lines, BillingAdvice } }
  }
  const wormer = line('wormer', '001')
  // Both devices count on from 001 and give 002 to a line of their own. After uniting one of these
  // must move on to 003, while the wormer, known to both, keeps 001. For the advice, 20 from the
  // sent copy replaces 15.
  const united = unite(form([wormer, line('phone’s', '002')], 15), form([wormer, line('tablet’s', '002')], 20), form([wormer]))
  const { DeliveryNoteProducts, BillingAdvice } = united.Billing as { DeliveryNoteProducts: { ScriptProductId: string }[]; BillingAdvice: { Dosage: number }[] }
  expect(DeliveryNoteProducts.map(({ ScriptProductId }) => ScriptProductId)).toEqual(['001', '002', '003'])
  expect(BillingAdvice.map(({ Dosage }) => Dosage)).toEqual([20])
  // The sent copy has deleted the wormer line, which the base has. The advice of the held copy is
  // new, yet it has to go with its line.
  expect(unite(form([wormer], 15), form([]), form([wormer])).Billing, 'nobody is told how to give what was taken back').toMatchObject({ BillingAdvice: [] })
})

/** One line for a product, which both devices have since one of them was reset. Each application lies under its record. */
const handMade = (applications: Record<string, number>, fields: Partial<DeliveryNoteRecord> = {}, others: NoteLine[] = []): Copy => {
  // As on a real note, each line of a group carries the total of the whole group. So { cow: 5,
  // calf: 2 } with another line of 3 puts 10 on both lines, and unite has to correct the total on
  // each of them.
  const all = [...Object.values(applications), ...others.map(({ quantity }) => Number(quantity))].reduce((one, other) => one + other, 0)
  const lines = [{ ID: 'line', AnimalTreatMap: applications }, ...others].map((line) => ({ ...line, GroupKey: 'Iodine', GroupDeliveredQuantity: all }))
  return { Complete: true, DeliveryNotes: { IsFinalised: true, Products: lines, Services: [], ClinicalNotes: [], ...fields } }
}
/**
 * The totals of all lines, and the applications of the first line alone, which is the one that
 * both devices share.
 */
const charged = ({ DeliveryNotes }: Copy) => [
  DeliveryNotes!.Products.map(({ GroupDeliveredQuantity }) => GroupDeliveredQuantity),
  DeliveryNotes!.Products[0]!.AnimalTreatMap,
]

test('each application is charged once, whichever devices know of it', () => {
  // The note that both start from is not finalised and has 10 for the cow.
  const base = { ...handMade({ cow: 10 }, { IsFinalised: false }), Complete: false }
  const phone = handMade({ cow: 5, calf: 2 })
  // The phone has corrected the cow from 10 to 5 and added 2 for the calf, and the tablet has
  // added 4 for the bull. That makes 5 + 2 + 4 = 11; adding the two totals of 7 and 14 would
  // charge the cow twice.
  expect(charged(unite(phone, handMade({ cow: 10, bull: 4 }), base))).toEqual([[11], { cow: 5, calf: 2, bull: 4 }])
  // The tablet's 3 are on a line of their own in the same group, so both lines must say 5 + 2 + 3
  // = 10.
  expect(charged(unite(phone, handMade({ cow: 10 }, {}, [{ ID: 'other batch', quantity: 3 }]), base))).toEqual([[10, 10], { cow: 5, calf: 2 }])
  // The sent note is not finalised, so its 4 for the bull are not charged and the phone's 7 stay.
  expect(charged(unite(phone, handMade({ cow: 10, bull: 4 }, { IsFinalised: false }), handMade({ cow: 10 })))).toEqual(charged(phone))
})

test('a phone and a tablet in two languages charge the same product together', () => {
  const copy = (cow: string, quantity: number, name: string, unit: string): Copy => {
    const AnimalTreatMap = { [cow]: { treatment: { treatment: { quantity } } } }
    // The GroupKey contains the names of product and unit in the language of the device, so the
    // two keys differ. What they have in common is the code CLOXA and the unit ID u1.
    const line = { ID: cow, Dispensed: 'Dispensed', Units: { ID: 'u1', Name: unit }, GroupKey: `false|CLOXA|${name}|||||||${unit}||`, AnimalTreatMap }
    return { ...handMade({}), DeliveryNotes: { IsFinalised: true, Products: [{ ...line, GroupDeliveredQuantity: quantity }], Services: [], ClinicalNotes: [] } }
  }
  const united = unite(copy('1', 8, 'Cloxacillin, tube', 'tube'), copy('2', 12, 'Cloxacillin, Injektor', 'Injektor'), handMade({}))
  // Each device keeps its own line, and both lines show the total of the group, 8 + 12 = 20.
  expect(charged(united)[0]).toEqual([20, 20])
})

// ---------------------------------------------------------------- notes as devices make them

interface Dose {
  name: string
  quantity: number
  BatchNo: string
  Dispensed: string
}
/**
 * The records of a visit and the note that charges them. The two must say the same at any time, so
 * they are changed together, by changeDose.
 */
interface Visit {
  doses: Readonly<Record<string, Dose>>
  note: Note
}

/**
 * What place is told about a record: one application and one form. Without a dose it is undefined,
 * which stands for a record that is not there, before it was made or after it was deleted.
 * Protocol p and step s are fixed, and charges looks for the quantity under just these names.
 */
const brought = (dose: Dose | undefined): Brought | undefined =>
  dose && {
    form: { type: 0, name: 'Notes' },
    applications: [
      {
        ...dose,
        kind: 'product',
        protocol: 'p',
        step: 's',
        totalQuantity: dose.quantity,
        Product: { data: dose.name, value: dose.name },
        PracticeProduct: null,
        Units: null,
        Expiration: '',
        ChildPrescription: '',
        PackSize: null,
      } as Partial<Application> as Application,
    ],
  }

function changeDose({ doses, note }: Visit, id: string, dose?: Dose): Visit {
  // The former dose is taken out first, because place needs it to withdraw what the record had
  // charged. With a dose the record is added or changed, without one it is deleted. A changed
  // record moves to the end of doses, so the order there means nothing.
  const { [id]: before, ...others } = doses
  return { doses: dose ? { ...others, [id]: dose } : others, note: place(note, id, brought(before), brought(dose), { isPractice: false }) }
}

function noteCopy(note: Note, Complete: boolean): Copy {
  // The lines are read back from the statements that would store the note, so the copy holds them
  // in the form in which they are written. The third parameter is the line as JSON. The space
  // behind the table's name keeps out tables whose names merely begin alike.
  const linesIn = (table: string) =>
    changes('T', null, note).filter(({ sql }) => sql.includes(table)).map(({ params }) => JSON.parse(String(params![2])) as NoteLine)
  return { Complete, DeliveryNotes: { IsFinalised: Complete, Products: linesIn('_Product '), Services: linesIn('_Service '), ClinicalNotes: [] } }
}

/**
 * The records go along as entries beside the note, so that unite can join both and charges can
 * compare them afterwards.
 */
const sentCopy = ({ doses, note }: Visit, Complete = true): Copy => ({
  ...noteCopy(note, Complete),
  DataEntries: Object.entries(doses).map(([ID, dose]) => ({ ID, Payload: JSON.stringify(dose) })),
})

/** What is charged, as the note says it and as the records say it. */
function charges({ DeliveryNotes, ...copy }: Copy) {
  // Note and records are brought into the same shape here, with sorted lists, as their order may
  // differ after uniting.
  const { Products, Services } = DeliveryNotes as unknown as Note
  const doses = Object.entries(textsOf(copy)).map(([id, text]) => ({ id, ...(JSON.parse(text) as Dose) }))
  // One text for each application on the note, such as "a,Iodine,4,B1,Dispensed". An application
  // that is missing, doubled, or on a line with the wrong batch shows as a difference.
  const applied = Products.flatMap(({ AnimalTreatMap, Product, BatchNo, Dispensed }) =>
    Object.entries(AnimalTreatMap).map(([id, { p }]) => [id, getProductName(Product), p!.s!.quantity, BatchNo, Dispensed].join())
  )
  // Groups of the same name and batch are added up, since what was dispensed and what was
  // administered need not be in one group.
  const ofGroup = (list: readonly { name: string; batch: string; quantity: number }[]) =>
    Object.fromEntries([...groupBy(list, ({ name, batch }) => `${name} ${batch}`)].map(([key, all]) => [key, sum(all.map(({ quantity }) => quantity))]).sort())
  // The note comes first, the records second. The 2 boots were put on the note by hand and no
  // record knows of them, so they are added on the side of the records: they must survive every
  // round. Each record brings its form once, hence as many services as records.
  return [
    {
      applied: applied.sort(),
      groups: ofGroup(groupsOf({ Products }).map(({ name, batch, delivered }) => ({ name, batch, quantity: delivered }))),
      services: sum(Services.map(({ Quantity }) => Quantity)),
    },
    {
      applied: doses.map(({ id, name, quantity, BatchNo, Dispensed }) => [id, name, quantity, BatchNo, Dispensed].join()).sort(),
      groups: ofGroup([...doses.map(({ name, quantity, BatchNo: batch }) => ({ name, batch, quantity })), { name: 'Boots', batch: '', quantity: 2 }]),
      services: doses.length,
    },
  ] as const
}

test('whatever two devices do to the same records, the note charges what the records say', () => {
  // A fixed start gives the same numbers on every run, so a round that fails can be repeated.
  // Another call of below, or a different order of calls, changes all that follows.
  let state = 7
  // A whole number from 0 up to count - 1. With a count of 0 it is 0 as well.
  const below = (count: number): number => Math.floor(((state = (state * 1103515245 + 12345) % 2147483648) / 2147483648) * count)
  const some = (): Dose => ({
    name: ['Iodine', 'Salt'][below(2)]!,
    quantity: 1 + below(9),
    BatchNo: ['B1', 'B2'][below(2)]!,
    Dispensed: ['Dispensed', 'Administered'][below(2)]!,
  })
  const work = (visit: Visit, device: string): Visit =>
    [1, 2].reduce((now, step) => {
      const known = Object.keys(now.doses)
      // Two times out of three a known record is picked. If there is none, known[0] is undefined
      // and a new one is made instead.
      const id = below(3) ? known[below(known.length)] : undefined
      // A new ID such as phone1 contains the device, so the two devices do not make the same one
      // by chance. A known record is deleted half of the time and otherwise gets a new dose; a new
      // record always gets one.
      return changeDose(now, id ?? `${device}${step}`, id && below(2) ? undefined : some())
    }, visit)
  const blank: Visit = { doses: {}, note: { ...newNote(), Products: [newProduct({ Manual: true, Product: 'Boots', GroupDeliveredQuantity: 2 })] } }
  for (let round = 0; round < 400; round++) {
    // Cutting 0 to 3 names off the front leaves 3 to 0 records in common, so rounds that start
    // without any record are tried too.
    const base = ['a', 'b', 'c'].slice(below(4)).reduce((visit, id) => changeDose(visit, id, some()), blank)
    const [phone, tablet] = [work(base, 'phone'), work(base, 'tablet')]
    // Both copies come from devices that have finished, while the base is still open.
    const [onNote, inRecords] = charges(unite(sentCopy(phone), sentCopy(tablet), sentCopy(base, false)))
    expect(onNote, `round ${round}`).toEqual(inRecords)
  }
})

/** "P1 -1 a b": a prescription, its number and the records on it, "!" behind it when it is final. Records are told by what they say: "a10". */
function prescribedCopy(records: string, lines: readonly string[], free: readonly string[] = []): Copy {
  // A record is known by its first letter, so a12 and a10 are the same record with different
  // contents. Empty pieces are dropped, since splitting '' gives one.
  const said = new Map(records.split(' ').filter(Boolean).map((one) => [one[0]!, one]))
  const Prescriptions = lines.map((line) => {
    const [ID, PrescriptionNo, ...on] = line.replace('!', '').split(' ') as [string, string, ...string[]]
    // The key set is what the first record says behind its letter. For "P1 -1 a b!" with a10 b10
    // that is 10, the number is -1, the records are a and b, and the mark at the end fills Pdf.
    return { ID, PrescriptionNo, DataEntries: on, KeySet: [said.get(on[0]!)?.slice(1)], Pdf: line.endsWith('!') ? `pdf ${line}` : '' }
  })
  const note = { IsFinalised: true, Products: [], Services: [], ClinicalNotes: [], Prescriptions, RedundantPrescriptionNos: free }
  return { Complete: true, DataEntries: [...said].map(([ID, Payload]) => ({ ID, Payload: JSON.stringify(Payload) })), DeliveryNotes: note }
}

const twoCows = prescribedCopy('a10 b10', ['P1 -1 a b'])

// In each row come the held copy, the sent one, the base and the prescriptions expected. A text
// like ' c' begins with a blank because that prescription has no number yet. This happens where
// the number is not to be had: c was added to a prescription that the other device made final, or
// was given -2 while the other device finalised b under it. A final prescription keeps its number
// and its records.
test.each<[string, Copy, Copy, Copy | undefined, string[]]>([
  [
    'both treat a cow alike, each without a signal',
    prescribedCopy('a10', ['P1 -1 a']),
    prescribedCopy('b10', ['P2 -1001 b']),
    undefined,
    ['-1 a', '-1001 b'],
  ],
  ['each corrects another cow', prescribedCopy('a12 b10', ['P1 -1 b', 'P2 -2 a']), prescribedCopy('a10 b20', ['P1 -1 a', 'P3 -1001 b']), twoCows, [
    '-2 a',
    '-1001 b',
  ]],
  ['one finalises, the other adds a cow', prescribedCopy('a10 b10', ['P1 -1 a b!']), prescribedCopy('a10 b10 c10', ['P1 -1 a b c']), twoCows, [
    '-1 a b!',
    ' c',
  ]],
  ['one opens it again', prescribedCopy('a10 b10', ['P1 -1 a b!']), twoCows, prescribedCopy('a10 b10', ['P1 -1 a b!']), ['-1 a b']],
  ['one deletes a cow', twoCows, prescribedCopy('b10', ['P1 -1 b']), twoCows, ['-1 b']],
  [
    'one frees the number with which the other goes on',
    prescribedCopy('a10 b12 c12', ['P1 -1 a', 'P2 -2 b c']),
    prescribedCopy('a10 b10', ['P1 -1 a b'], ['-2']),
    prescribedCopy('a10 b12', ['P1 -1 a', 'P2 -2 b']),
    ['-1 a b', '-2 c'],
  ],
  [
    'one gives a freed number to another cow, and the other finalises it',
    prescribedCopy('a10 b12', ['P1 -1 a', 'P2 -2 b!']),
    prescribedCopy('a10 c20', ['P1 -1 a', 'P3 -2 c']),
    prescribedCopy('a10 b12', ['P1 -1 a', 'P2 -2 b']),
    ['-1 a', '-2 b!', ' c'],
  ],
])('each record stands on one prescription when %s', (_, held, sent, before, expected) => {
  const { Prescriptions, RedundantPrescriptionNos } = unite(held, sent, before).DeliveryNotes!
  const said = Prescriptions!.map(({ PrescriptionNo, DataEntries, Pdf }) => [PrescriptionNo, ...(DataEntries as string[])].join(' ') + (Pdf ? '!' : ''))
  expect(said.sort()).toEqual(expected.toSorted())
  // In one case the sent copy lists -2 as free. Record c of the held copy still needs that number,
  // so it must not remain on the list.
  expect(RedundantPrescriptionNos).toEqual([])
})

/**
 * An animal whose name begins with c is a known one with a UID, while any other, such as 0815, has
 * nothing but its name. With feet, the service is also split into parts.
 */
interface Recorded {
  animal: string
  text: string
  feet?: number
}

/** What a device has after these were recorded on what it had before: each under an ID of its own, as forms make them. */
function recording(type: number, name: string, records: readonly Recorded[], before?: { copy: Copy; note: Note }) {
  // Since each record gets a new ID, two devices that record the same cow make two entries, which
  // can be recognised as one only by animal and type.
  const added = records.map((one) => ({ ...one, ID: newGuid() }))
  // The part for a given number of feet counts cows, so its Quantity is 1; the total beside it
  // counts feet.
  const partOf = (feet: number) => ({ Service: { ID: 'Feet', Name: 'Feet' }, ChildService: { ID: `${feet}`, Name: `${feet} Feet` }, Quantity: 1 })
  // There are no applications, so only the service of the form is charged, once per record. With
  // before, the new records go on that note and are charged on top of what it has.
  const note = added.reduce(
    (now, { ID, feet }) =>
      place(
        now,
        ID,
        undefined,
        {
          applications: [],
          form: {
            type: type as never,
            name,
            subServices: feet ? [{ Service: { ID: 'Total', Name: '' }, ChildService: null, Quantity: feet }, partOf(feet)] : [],
          },
        },
        { isPractice: false },
      ),
    before?.note ?? newNote(),
  )
  const DataEntries = [
    ...((before?.copy.DataEntries ?? []) as object[]),
    ...added.map(({ ID, animal, text }) => ({
      ID,
      DataEntryType: type,
      Known: animal.startsWith('c'),
      UID: animal.startsWith('c') ? animal : '',
      Name: animal,
      Payload: JSON.stringify({ ID, text }),
    })),
  ]
  const { DeliveryNotes } = noteCopy(note, true)
  // The stored form of each service line is matched by ID and given the SubServices of the note
  // itself, so that unite finds the parts as the note has them.
  const Services = note.Services.map((line) => ({ ...DeliveryNotes!.Services.find(({ ID }) => ID === line.ID)!, SubServices: line.SubServices as never }))
  return { copy: { Complete: true, DataEntries, DeliveryNotes: { ...DeliveryNotes!, Services } } as Copy, note }
}
const toldIn = ({ DataEntries }: Copy) =>
  (DataEntries as { Name: string; Payload: string }[]).map(({ Name, Payload }) => `${Name} ${(JSON.parse(Payload) as { text: string }).text}`).sort()
const servicesIn = ({ DeliveryNotes }: Copy) =>
  DeliveryNotes!.Services.map(({ Service, Quantity }) => `${(Service as { value: string }).value} ${String(Quantity)}`)

test('a cow that two devices have scored without a signal has one score, and is charged once', () => {
  const [phone, tablet] = [
    [{ animal: 'c12', text: '2.50' }, { animal: 'c15', text: '3.00' }, { animal: '0815', text: '4.00' }],
    [{ animal: 'c15', text: '3.50' }, { animal: 'c18', text: '2.00' }, { animal: '0815', text: '3.75' }],
  ].map((records) => recording(DataEntryFormTypes.BCS, 'BCS', records).copy) as [Copy, Copy]
  const [once, other] = [unite(phone, tablet), unite(tablet, phone)]
  // Six records concern four animals, so four scores are charged. Where both have scored, the sent
  // copy counts: 3.50 for c15, and 3.75 for 0815, which is matched although it has no UID.
  expect([toldIn(once), servicesIn(once)]).toEqual([['0815 3.75', 'c12 2.50', 'c15 3.50', 'c18 2.00'], ['BCS 4']])
  // With the arguments exchanged, the phone's scores win in the same two places and the charge
  // remains 4.
  expect([toldIn(other), servicesIn(other)]).toEqual([['0815 4.00', 'c12 2.50', 'c15 3.00', 'c18 2.00'], ['BCS 4']])
  // The tablet hasn't heard of it when it takes its score back.
  const without = { ...tablet, DataEntries: (tablet.DataEntries as { Name: string }[]).filter(({ Name }) => Name !== 'c15') } as Copy
  // The tablet's score for c15 had replaced the phone's. When the tablet deletes it, c15 goes
  // altogether, and the phone's 3.00 does not come back.
  expect(toldIn(unite(once, without, tablet))).toEqual(['0815 3.75', 'c12 2.50', 'c18 2.00'])
  const [lame, again] = ['phone', 'tablet'].map((text) => recording(DataEntryFormTypes.Treatments, 'Treatments', [{ animal: 'c15', text }]).copy) as [
    Copy,
    Copy,
  ]
  // A cow may be treated twice, so treatments of the same cow from two devices both stay, unlike
  // scores.
  expect(toldIn(unite(lame, again))).toEqual(['c15 phone', 'c15 tablet'])
})

test('of what a service consists is counted by the records of all devices', () => {
  const trimmed = (animal: string, feet: number, before?: ReturnType<typeof recording>) =>
    recording(DataEntryFormTypes.Lameness, 'Hoof Trimming', [{ animal, text: '', feet }], before)
  // The line for the total has no ChildService and is shown as Total.
  const partsIn = ({ DeliveryNotes }: Copy) =>
    DeliveryNotes!.Services.flatMap(({ SubServices }) =>
      (SubServices as { ChildService: { Name: string } | null; Quantity: number }[]).map(({ ChildService, Quantity }) =>
        `${ChildService?.Name ?? 'Total'} ${Quantity}`
      )
    )
  const base = trimmed('c1', 2)
  // The same three cows come about in two ways: from a visit that both devices know, where c1 must
  // not be counted twice, and from two devices without a common base.
  for (
    const [phone, tablet, before] of [
      [trimmed('c2', 2, base), trimmed('c3', 4, base), base.copy],
      [
        recording(DataEntryFormTypes.Lameness, 'Hoof Trimming', [{ animal: 'c1', text: '', feet: 2 }, { animal: 'c2', text: '', feet: 2 }]),
        trimmed('c3', 4),
        undefined,
      ],
    ] as const
  ) {
    const united = unite(phone.copy, tablet.copy, before)
    // Three cows make 3 services. Their feet are 2 + 2 + 4 = 8, with two cows under 2 Feet and one
    // under 4 Feet.
    expect([servicesIn(united), partsIn(united)]).toEqual([['Hoof Trimming 3'], ['Total 8', '2 Feet 2', '4 Feet 1']])
  }
})

// ---------------------------------------------------------------- cows of a herd visit

interface Cow {
  Treatments: readonly object[]
  Mobility: readonly object[]
  Scanning: readonly object[]
  FreshCow: readonly object[]
}
/**
 * The counterpart of Visit, where the record is a whole cow with several lists. As there, cows and
 * note must be changed together, through changeCow.
 */
interface HerdVisit {
  cows: Readonly<Record<string, Cow>>
  note: Note
}

/**
 * The applications are worked out from the cow's payload by the same functions of the models that
 * read such entries, and not written by hand. No form is passed on, so a cow is charged for her
 * applications alone.
 */
const givenTo = (ID: string, cow: Cow | undefined): Brought | undefined => {
  const payload = JSON.stringify({ ID, Animal: { UID: ID, ID }, EventDate: '2027-04-10T09:30:00.0000000', ...cow })
  return cow && { applications: treatingOfHerdVisit({ ID, DataEntryType: DataEntryFormTypes.VetTech, Payload: payload } as DataEntry).flatMap(applicationsOf) }
}

function changeCow({ cows, note }: HerdVisit, id: string, cow?: Cow): HerdVisit {
  // A change to any list replaces the whole cow, so place gets all her applications before and
  // after, and takes the difference from these.
  const { [id]: before, ...others } = cows
  return { cows: cow ? { ...others, [id]: cow } : others, note: place(note, id, givenTo(id, before), givenTo(id, cow), { isPractice: false }) }
}

const copyOfHerd = ({ cows, note }: HerdVisit, Complete = true): Copy => ({ ...herd('v', cows), ...noteCopy(note, Complete) })

/** Each application by its place in the record, and what is charged in all. */
function chargesOfHerd({ VetTech, DeliveryNotes }: Copy) {
  const { Products, Services } = DeliveryNotes as unknown as Note
  const cows = (VetTech as { AllVetTechs: (Cow & { ID: string })[] }).AllVetTechs
  // The cows are read after uniting, so this is what the joined records call for, whatever the
  // note has on it.
  const told = cows.flatMap((cow) => givenTo(cow.ID, cow)!.applications)
  // Flattens the map of a line into texts of entry, protocol, step, name and quantity. The
  // quantity directly under an entry stands beside the protocols, so it is set aside; otherwise it
  // would be walked through as if it were one of them.
  const held = (name: string, map: object) =>
    Object.entries(map).flatMap(([entry, { quantity: _, ...protocols }]) =>
      Object.entries(protocols as TreatMap[string]).flatMap(([protocol, steps]) =>
        Object.entries(steps).map(([step, { quantity }]) => [entry, protocol, step, name, quantity].join())
      )
    )
  const ofKind = (kind: string) => told.filter((one) => one.kind === kind)
  // The note first and the records second, in the same shape. Products are counted by the
  // delivered quantity of their groups, which shows a group total that was not brought up to date
  // even when the single applications are right.
  return [
    {
      applied: [
        ...Products.flatMap(({ Product, AnimalTreatMap }) => held(getProductName(Product), AnimalTreatMap)),
        ...Services.flatMap(({ Service, AnimalServiceMap }) => held(Service!.value, AnimalServiceMap)),
      ].sort(),
      products: sum(groupsOf({ Products }).map(({ delivered }) => delivered)),
      services: sum(Services.map(({ Quantity }) => Quantity)),
    },
    {
      applied: told.map(({ entry, protocol, step, name, quantity }) => [entry, protocol, step, name, quantity].join()).sort(),
      products: sum(ofKind('product').map(({ quantity }) => quantity)),
      services: sum(ofKind('procedure').map(({ quantity }) => quantity)),
    },
  ] as const
}

const blankCow: Cow = { Treatments: [], Mobility: [], Scanning: [], FreshCow: [] }
/**
 * The ID is the description unless another is given, so Iodine is the same treatment wherever it
 * appears, and Salt is a second one beside it.
 */
const given = (Description: string, ID = Description) => ({ ID, IsTreated: true, IsProduct: true, Description, ProductId: '', Quantity: '10' })
const iodine: Cow = { ...blankCow, Treatments: [given('Iodine')] }

// In each row come the cow before, as the phone leaves her, as the tablet leaves her, and the
// products charged. In the last row the phone deletes her while the tablet adds a score. The
// tablet's change brings her back with her iodine, so the iodine must be charged again although
// the phone's note no longer has it.
test.each<[string, Cow, Cow | undefined, Cow, string[]]>([
  ['the other device has scored her', blankCow, iodine, { ...blankCow, ...scored(2) }, ['Iodine 10']],
  ['the other device has given her something else', blankCow, iodine, { ...blankCow, Treatments: [given('Salt')] }, ['Iodine 10', 'Salt 10']],
  ['the other device has deleted her, and she comes back with a score', iodine, undefined, { ...iodine, ...scored(2) }, ['Iodine 10']],
])('what a cow was given is charged, though %s', (_, before, phone, tablet, result) => {
  const base = changeCow({ cows: {}, note: newNote() }, 'cow', before)
  // Both devices start from the same base, and each note is changed along with its cow.
  const { DeliveryNotes } = unite(copyOfHerd(changeCow(base, 'cow', phone)), copyOfHerd(changeCow(base, 'cow', tablet)), copyOfHerd(base, false))
  expect(groupsOf(DeliveryNotes as unknown as Note).map(({ name, delivered }) => `${name} ${delivered}`).sort()).toEqual(result)
})

test('whatever two devices give to the same cows of a herd visit, the note charges what their records say', () => {
  // The counter made runs on over both devices and all rounds, so a treatment or scan made new has
  // an ID that no other has.
  let [state, made] = [5, 0]
  const below = (count: number): number => Math.floor(((state = (state * 1103515245 + 12345) % 2147483648) / 2147483648) * count)
  // About two in three are products, the rest procedures. Passing an ID changes a treatment that
  // exists; only without one is a new ID drawn.
  const treatment = (ID = `t${++made}`) => ({
    ID,
    IsTreated: true,
    IsProduct: below(3) > 0,
    Description: ['Iodine', 'Salt'][below(2)],
    ProductId: '',
    Quantity: String(1 + below(9)),
  })
  // One protocol, p or q, with a single step whose Volume is from 1 to 9. A DataID passed in keeps
  // the finding the same while its protocol may change.
  const scan = (DataID = `d${++made}`) => ({
    DataID,
    Delay: 0,
    Protocols: [['p', 'q'][below(2)]!].map((ID) => ({
      ID,
      Steps: [{ ID: 's', Name: ID, Volume: 1 + below(9), StandardProductID: ID, Dispensed: 'Dispensed' }],
    })),
  })
  // What can happen to a cow: a treatment is added, the first one dropped, or all are changed
  // under their old IDs; she gets a new score; a scan is added or removed; her fresh cow check is
  // replaced under the same DataID; or she is deleted, which is what undefined means to changeCow.
  const steps: ((cow: Cow) => Cow | undefined)[] = [
    (cow) => ({ ...cow, Treatments: [...cow.Treatments, treatment()] }),
    (cow) => ({ ...cow, Treatments: cow.Treatments.slice(1) }),
    (cow) => ({ ...cow, Treatments: cow.Treatments.map(({ ID }: { ID?: string }) => treatment(ID)) }),
    (cow) => ({ ...cow, Mobility: [{ DataID: 'm', Score: ++made }] }),
    (cow) => ({ ...cow, Scanning: cow.Scanning.length ? [] : [scan()] }),
    (cow) => ({ ...cow, FreshCow: [scan((cow.FreshCow[0] as { DataID?: string } | undefined)?.DataID)] }),
    () => undefined,
  ]
  const work = (visit: HerdVisit, times: number): HerdVisit =>
    Array.from({ length: times }).reduce<HerdVisit>((now) => {
      // With only two cows to choose from, both devices often work on the same one.
      const id = ['a', 'b'][below(2)]!
      // A cow that is not there yet, or was deleted before, starts from blankCow.
      return changeCow(now, id, steps[below(steps.length)]!(now.cows[id] ?? blankCow))
    }, visit)
  for (let round = 0; round < 300; round++) {
    // The base has had 0 to 4 steps, so some rounds begin with an empty visit; after that each
    // device takes one or two steps.
    const base = work({ cows: {}, note: newNote() }, below(5))
    const [phone, tablet] = [work(base, 1 + below(2)), work(base, 1 + below(2))]
    const [onNote, inRecords] = chargesOfHerd(unite(copyOfHerd(phone), copyOfHerd(tablet), copyOfHerd(base, false)))
    expect(onNote, `round ${round}`).toEqual(inRecords)
  }
})
