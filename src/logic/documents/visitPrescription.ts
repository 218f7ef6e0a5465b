/*
 * Turns the doses recorded at one visit into a landscape prescription: one table, then what the
 * client has agreed to and the signatures. sectionsOf first groups the note's products, because
 * givenOn needs the groups to tell how much of a dose the client got. From there the doses run
 * through acrossDates, which joins an animal's repeated doses, then acrossAnimals, which joins
 * animals with equal series, and linesOf prints each resulting set. This order matters, since
 * animals are compared by all their dates at once. Both joins rely on sameDose, so a value that
 * must not be mixed within a row belongs in its list. The task must have a note.
 */
import { dayStart, hourSpan, localText, onTheWall, readDate, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { format, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { isOfLine } from '@/data/noteKeys'
import { _getAnimal } from '@/models/clients/animals'
import { weightIn } from '@/models/clients/growth'
import { inGroups, getGroupKey, isDelivered, productName, quantityOf, sum, type DN_Product } from '@/models/notes/note'
import { dosesOn, type NotedDose } from '@/models/notes/prescriptions'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { courseIn, getTreatmentDays, repeatedWords } from '@/models/treatments/course'
import { amount, dosage, getRouteName, getUnitName, intlNo, keyify } from '@/models/treatments/names'
import { applicationName, applicationsOf, daysFromFirst, type Treating } from '@/models/treatments/treating'
import { viewModel } from '@/models/user/TaskManager'
import { reportType } from '@/static/reports'
import { counted } from '@/static/units'
import { whole } from '@/ui/tableRows'
import { animalKey, isSomebody } from '../entries/animalSelector'
import { findings, latestOfEach } from '../entries/findings'
import { doseKey, dosesWithoutBatch } from '../notes/batches'
import type { PaperCell, PaperLine, Section } from './content'
import { holdingsOf, numbersOf, speciesIn } from './holdings'
import type { DocumentKind, Inputs } from './kinds'
import { prescribedRecords } from './prescription'
import { picture } from './produce'

// Outside France, all that a visit has given stands on one prescription, with a line for all animals treated alike.

/** One dose, or doses that repeat each other. */
interface Given {
  /** Whose it is, one for each animal, however many records she has. */
  animal: string
  id: string
  /**
   * In kilograms; 0 when nobody has told it, and animalCell then prints no total.
   */
  weight: number
  diagnoses: string
  dose: NotedDose
  /** Of the line on the note that charges it, or of what was recorded. */
  key: string
  name: string
  batch: string
  begin: WallTime
  /** Counted from the animal's first dose, which is on day 1. */
  day: number
  showsTime: boolean
  /**
   * The repetition in words. Empty for a dose without a course, which lets acrossDates join it
   * with others of its animal.
   */
  course: string
  /**
   * 1 for a dose without a course; acrossDates replaces it when it joins several.
   */
  days: number
  /** Its part of what the client got. */
  delivered: number
  isDelayUnknown: boolean
  /** The client has agreed to its off-licence use. */
  isAgreed: boolean
}

/**
 * Empty when the time cannot be read, so callers can filter it out.
 */
const dayText = (date: WallTime): string => readDate(date)?.format('DD.MM.YYYY') ?? ''
/** Of one dose, for all who get it on that day. */
function beginText(same: readonly Given[], texts: Texts): string {
  // The first can speak for all, as acrossAnimals has put them on the same date, or the same day
  // number. Their hours may still differ, so hourSpan gets all begins.
  const [{ begin, showsTime, isDelayUnknown, day }] = same as [Given]
  // With an unknown delay the counted day is printed in place of a date.
  if (isDelayUnknown) return format(texts.DayFORMATO0FORMATC, day)
  return [dayText(begin), showsTime && hourSpan(same.map((one) => one.begin))].filter(Boolean).join(' ')
}

/**
 * The date of the treatment stands above the names, and without a diagnosis the whole text is
 * empty, date included. As sameDose compares this text, animals with the same diagnosis from
 * different dates get separate rows.
 */
const diagnosesOf = ({ Diagnoses, EventDate }: Treating, texts: Texts): string => {
  const names = Diagnoses.map(({ data, value }) => getNameFromId('DxTx_Diagnoses', data, texts) ?? value).filter(Boolean).join(', ')
  return names && `${dayText(EventDate)}\n${names}`
}

/** As the visit has found it, on whichever form; else as the herd's list has it. */
function weights(task: Task): (record: Treating) => number {
  // Entries without a weight have to go before latestOfEach chooses, or a later blank one could
  // hide an earlier weight.
  const told = [...findings(task, 'weighings'), ...findings(task, 'otherWeighings')].filter(({ Weight }) => weightIn(Weight))
  const known = new Map(latestOfEach(told).map((one) => [animalKey(one), weightIn(one.Weight)]))
  // The first weight that is not 0 wins: found at this visit, written in the record, last known in
  // the herd. A record that names nobody skips the first, because its key says nothing about whose
  // weight it is.
  return (record) => (isSomebody(record) && known.get(animalKey(record))) || weightIn(record.Weight ?? '') || _getAnimal(record.UID)?.LastWeight || 0
}

function batchOf({ application, line }: NotedDose, isWithout: boolean): string {
  // Batch and expiry are taken from the same source, never mixed. Batch A12 expiring on 31 May
  // 2026 becomes "A12 31/05/26".
  const { BatchNo, Expiration } = line && !isWithout ? line : application
  return [BatchNo, readDate(Expiration)?.format('DD/MM/YY')].filter(Boolean).join(' ')
}

/**
 * The note's products by getGroupKey. givenOn relies on finding a group for the line of any dose.
 */
type Groups = ReadonlyMap<string, readonly DN_Product[]>

/** The lines whose doses make up what the client got; all, as long as nothing has left. */
const countedIn = (group: readonly DN_Product[]): readonly DN_Product[] => (group.some(isDelivered) ? group.filter(isDelivered) : group)

/**
 * Makes one Given for each dose of each prescribed record; nothing is joined yet.
 */
function givenOn(task: Task, groups: Groups, texts: Texts): Given[] {
  const [weightOf, dosesOf, withoutBatch] = [weights(task), dosesOn(task.Note!), dosesWithoutBatch(task)]
  const { ConsentResponse, CascadeWithdrawalDataEntriesConfirmed } = task.Note!.header
  // IDs are compared in upper case on both sides. Without the client's consent the set stays
  // empty, so no dose counts as agreed, whatever entries were confirmed.
  const agreed = new Set(ConsentResponse.HasCascadeWithdrawalConsent ? CascadeWithdrawalDataEntriesConfirmed.map(upper) : [])
  return prescribedRecords(task).flatMap((record) => {
    const doses = dosesOf(record)
    const dayOf = daysFromFirst(doses.map(({ application }) => application))
    return doses.map((dose): Given => {
      const { application, line, course } = dose
      const name = line ? productName(line, texts) : applicationName(application, texts)
      // The empty object stands in for a missing course; what comes of it is not used then, as
      // course and days check for one themselves.
      const span = courseIn(course ?? {})
      const batch = batchOf(dose, withoutBatch.has(doseKey(application)))
      // A record that names nobody counts as an animal of its own, under its entry ID. A dose
      // without a line gets its key from name, unit and batch, so equal ones can still meet in one
      // row. Once something of a group has left, doses on its other lines deliver 0: of a
      // delivered line with 20 and an open one with 30, only the 20 count.
      return {
        animal: isSomebody(record) ? animalKey(record) : record.DataEntryID,
        // A calf may have no official number yet.
        id: record.ID || record.ManagementID || _getAnimal(record.UID)?.ManagementID || '',
        weight: weightOf(record),
        diagnoses: diagnosesOf(record, texts),
        dose,
        key: line?.ID ?? keyify('NoDnProd', name, getUnitName(application.Units), batch),
        name,
        batch,
        begin: application.time,
        day: dayOf(application.day),
        showsTime: application.showTime && !isOfLine(application),
        course: course ? repeatedWords(span, texts) : '',
        days: course ? getTreatmentDays(span) : 1,
        delivered: line && countedIn(groups.get(getGroupKey(line))!).includes(line) ? application.totalQuantity : 0,
        isDelayUnknown: record.UnknownDelay,
        isAgreed: application.isCascade && agreed.has(upper(record.DataEntryID)),
      }
    })
  })
}

const deliveredWith = (given: readonly Given[]): number => sum(given.map(({ delivered }) => delivered))

/**
 * All that doses must have in common to share a row, since linesOf prints these from the first
 * one. The name needs no place here, as the key settles it. Dates are left out because acrossDates
 * joins across them; acrossAnimals adds them itself.
 */
const sameDose = ({ key, batch, diagnoses, course, isDelayUnknown, isAgreed, dose: { application } }: Given): unknown[] => [
  key,
  batch,
  application.quantity,
  diagnoses,
  course,
  application.WithdrawalMilk,
  application.WithdrawalMeat,
  getRouteName(application.Route),
  application.isCascade,
  isDelayUnknown,
  isAgreed,
]

/** What one animal gets, with each of its doses. */
interface Series extends Given {
  /**
   * Never empty, and in order of time. The other fields are those of the first.
   */
  doses: readonly Given[]
}

/** What one animal gets on several days is one course. */
function acrossDates(given: readonly Given[]): Series[] {
  const series = groupBy(given, (one) => keyify(one.animal, ...sameDose(one)))
  return [...series.values()].flatMap((same) => {
    // toSorted leaves the group as it was. A group has at least one member, which the cast tells
    // the compiler.
    const doses = same.toSorted((one, other) => onTheWall(one.begin) - onTheWall(other.begin)) as [Given, ...Given[]]
    const [first] = doses
    // Words of a course already describe the repetition, so such doses stay apart instead of being
    // counted again.
    if (doses.length === 1 || first.course) return same.map((one) => ({ ...one, doses: [one] }))
    // Days run from first to last, with the untreated ones between: doses on days 1, 2 and 4 make
    // 4 - 1 + 1 = 4 days. What was delivered is added up.
    return [{ ...first, doses, days: doses.at(-1)!.day - first.day + 1, delivered: deliveredWith(same) }]
  })
}

/** Those that are treated alike, whoever came first. */
const acrossAnimals = (given: readonly Series[]): Series[][] => [
  ...groupBy(
    given,
    (one) => keyify(...one.doses.map(({ isDelayUnknown, day, begin }) => (isDelayUnknown ? day : dayStart(begin))), ...sameDose(one)),
  ).values(),
]

function courseText({ course, isDelayUnknown }: Given, begins: readonly string[], texts: Texts): string {
  // Nothing to count here: either the course has its own words, or there is a single begin and the
  // text stays empty.
  if (course || begins.length === 1) return course
  const many = isDelayUnknown
    ? `${format(texts.FORMATO0FORMATCTreatments, begins.length)}:`
    : format(texts.FORMATO0FORMATCTreatmentsAcrossDates, begins.length)
  return `${many} ${begins.join(', ')}`
}

interface Page {
  groups: Groups
  texts: Texts
  /**
   * May be empty; animalCell then counts plain animals.
   */
  species: string
}

/** More numbers than that stand side by side below their row: one below the other, a herd's would fill pages. */
const mostInCell = 8
/** In a row of their own, so that each page names the product. */
const mostInRow = 150

/**
 * An animal can have several series in one set, for instance two equal doses with words of a
 * course on one day. Taking her once keeps her number and weight from counting twice.
 */
const animalsIn = (same: readonly Given[]): Given[] => [...groupBy(same, ({ animal }) => animal).values()].map(([one]) => one!)

function animalCell(animals: readonly Given[], { species, texts }: Page): string {
  // One unknown weight drops the total, as 600 kg for two cows of which one was never weighed
  // would mislead.
  const weight = animals.every((one) => one.weight) ? `${intlNo(animals.reduce((all, one) => all + one.weight, 0), 1)} kg` : ''
  const ids = animals.length > mostInCell ? [] : animals.map(({ id }) => id)
  const many = species ? `${animals.length}, ${species}` : counted(animals.length, 'Animals', texts)
  return [`${many}${ids.length || weight ? ',' : ''}`, ...ids, weight].filter(Boolean).join('\n')
}

/** None where the numbers stand in their cell. */
function animalRows(animals: readonly Given[], { name }: Given): PaperLine[] {
  // The same limit as in animalCell, so numbers stand in one place or the other: 8 in the cell, 9
  // in rows below. Animals without a number are left out here but still counted there.
  const ids = animals.length > mostInCell ? animals.map(({ id }) => whole(id)).filter(Boolean) : []
  // 320 numbers make three rows of 150, 150 and 20; an empty list makes none.
  const rows = Array.from({ length: Math.ceil(ids.length / mostInRow) }, (_, row) => ids.slice(row * mostInRow, (row + 1) * mostInRow))
  return rows.map((some) => ({ cells: [{ text: `${name}: ${some.join(', ')}`, span: 11 }], isRemark: true }))
}

/**
 * Null is unknown; 0 is a period like others and gets printed.
 */
const periodText = (period: number | null, text: string, texts: Texts): string => (period === null ? texts.Unknown : format(text, intlNo(period)))

/** Of what is charged, each row has the part of its animals. Others may have got some that the practice had planned, and prescribed then. */
function deliveredWords(same: readonly Given[], { groups, texts }: Page): string {
  // All in a set share the key, and with it the line, so the first one's will do.
  const { line } = same[0]!.dose
  const group = line && groups.get(getGroupKey(line))
  // Stays empty without a line, or when nothing has left and no quantity was noted for the group.
  if (!group?.some(isDelivered) && !group?.[0]?.GroupDeliveredQuantity) return ''
  const all = sum(countedIn(group).map(quantityOf))
  // If the group's counted lines make 40 and these animals got 10 of it, their part is 10 / 40; of
  // 50 delivered they are shown 12.5. A total of 0 cannot be divided by, so the set then gets the
  // whole quantity.
  const part = all ? deliveredWith(same) / all : 1
  return part ? amount((group[0]!.GroupDeliveredQuantity ?? 0) * part, getUnitName(group[0]!.Units, '', texts), texts) : ''
}

function linesOf(same: readonly Series[], page: Page): PaperLine[] {
  const { texts } = page
  const [one] = same as [Series]
  // One text for each place in the series. All series here have equally many doses, because
  // acrossAnimals compares the full list of dates.
  const begins = one.doses.map((_, place) => beginText(same.map(({ doses }) => doses[place]!), texts))
  const course = courseText(one, begins, texts)
  const animals = animalsIn(same)
  const { application, line } = one.dose
  const quantity = dosage(application.quantity, (line ?? application).Units, texts)
  const treatment = [one.isDelayUnknown ? '' : begins[0]!, getRouteName(application.Route, texts), quantity, course]
  // In the order of the eleven columns in tableOf; the two lists have to change together.
  const cells = [
    one.name,
    animalCell(animals, page),
    one.isDelayUnknown ? begins[0]! : dayText(one.begin),
    quantity,
    deliveredWords(same, page),
    one.diagnoses,
    one.batch,
    treatment.filter(Boolean).join('\n'),
    course && `${quantity} ${course}`,
    periodText(application.WithdrawalMilk, texts.FORMATO0FORMATCHours, texts),
    periodText(application.WithdrawalMeat, texts.FORMATO0FORMATCDays, texts),
  ]
  // The spans add up to the eleven columns: 4 + 3 + 2 + 2.
  const remarks: PaperCell[] = [
    { text: `${texts.Notice}: ${line?.Advice ?? ''}`, span: 4 },
    { text: `${texts.DurationOfEffectiveness}:`, span: 3 },
    { text: `${texts.TotalTreatmentDays}: ${one.days}`, span: 2 },
    { text: one.isAgreed ? texts.CascadeUseConsented : '', span: 2 },
  ]
  return [{ cells: cells.map((text) => ({ text })) }, ...animalRows(animals, one), { cells: remarks, isRemark: true }]
}

/**
 * Four columns share the heading with the holding, five the one for dispensed products, and the
 * two withdrawal periods have none. Another column also changes the cells and spans in linesOf and
 * animalRows.
 */
function tableOf(given: readonly Given[], page: Page, holdings: string): Section {
  const { texts } = page
  const [holding, dispensed] = [`${texts.HoldingNo} ${holdings}`, texts.AdditionalInformationIfDispensed]
  return {
    kind: 'table',
    columns: [
      { label: texts.ProductInformation, under: holding, align: 'left' },
      { label: texts.QuantitySpeciesIdentityWeightOfAnimals, under: holding, align: 'left' },
      { label: texts.ApplicationDispenseDate, under: holding, align: 'center' },
      { label: texts.ApplicationQuantity, under: holding, align: 'center' },
      { label: texts.DispensedQuantity, under: dispensed, align: 'center' },
      { label: texts.DiagnosesDate, under: dispensed, align: 'left' },
      { label: texts.BatchExpDate, under: dispensed, align: 'center' },
      { label: texts.TreatmentBeginDoseRouteCourse, under: dispensed, align: 'left' },
      { label: texts.DosagePerAnimalAndDay, under: dispensed, align: 'center' },
      { label: texts.WithholdMilk, align: 'center' },
      { label: texts.WithholdMeat, align: 'center' },
    ],
    lines: acrossAnimals(acrossDates(given)).flatMap((same) => linesOf(same, page)),
  }
}

/** What the client has agreed to, with both signatures. */
function signed(task: Task, isAgreed: boolean, texts: Texts): Section[] {
  const { ConsentResponse, VetSignatureImage, ClientSignatureImage } = task.Note!.header
  const statements = isAgreed
    ? [
      texts
        .IGiveConsentForTheOffLicenceUseOfAnAuthorisedVeterinaryMedicineAgainstTheDataSheetUnderTheCascadeIHaveBeenInformedAndSignedConsentToThePossibleRisks,
      ConsentResponse.IsOver18 && texts.IConfirmIAm18YearsOfAgeOrOlder,
      ConsentResponse.HasOwnersConsent && texts.IConfirmIHaveTheAuthorityToActOnBehalfOfTheOwnerOfTheAnimalDescribedAbove,
    ]
    : []
  // A statement whose condition is not met is false in the list and drops out here. The vet's
  // signature is always asked for, the client's only with consent.
  return [
    ...statements.flatMap((text): Section[] => (text ? [{ kind: 'text', text }] : [])),
    {
      kind: 'signatures',
      signatures: [
        { name: viewModel.FullName, title: texts.StampAndSignature, image: VetSignatureImage && picture(VetSignatureImage) },
        ...(isAgreed ? [{ name: task.ClientName, title: texts.ClientSignature, image: ClientSignatureImage && picture(ClientSignatureImage) }] : []),
      ],
    },
  ]
}

function sectionsOf({ about: { client, task }, texts }: Pick<Inputs, 'about' | 'texts'>): Section[] {
  const groups = inGroups(task!.Note!.Products)
  const given = givenOn(task!, groups, texts)
  const holdings = holdingsOf(client, prescribedRecords(task!))
  const page: Page = { groups, texts, species: speciesIn(holdings, texts) }
  // A single agreed dose is enough to bring the statements and the client's signature.
  return [tableOf(given, page, numbersOf(holdings, texts)), ...signed(task!, given.some(({ isAgreed }) => isAgreed), texts)]
}

/** Whether a visit has given anything that belongs on it. */
export const isPrescribing = (task: Task): boolean => prescribedRecords(task).some((record) => applicationsOf(record).some(({ kind }) => kind === 'product'))

/**
 * It has no title of its own, so the paper shows none, while nameOf adds the date to the subject.
 * Being unsigned keeps paperOf from adding the user's report signature to those from signed.
 */
export const visitPrescription: DocumentKind = {
  type: reportType.NewPrescription,
  name: 'NewPrescription',
  subject: (texts) => texts.Prescription,
  orientation: 'l',
  undated: true,
  unsigned: true,
  // Replaces the usual head entirely, so the logo is gone. A visit without a date takes the
  // current one.
  head: ({ branch, branchAddress, clientAddress }, { about: { task }, texts }) => ({
    branch,
    branchAddress: [
      ...branchAddress,
      `${texts.TreatingVet}: ${viewModel.FullName}`,
      `${texts.PrescriptionDate}: ${dayText(visitDate(task!) || localText())}`,
    ],
    clientAddress,
    isSided: true,
    number: { label: texts.PrescriptionNo, value: task!.Note?.header.PrescriptionNo || texts.NotSpecified },
  }),
  sections: sectionsOf,
  // When nothing was sent the flag is absent rather than false, so this result does not say that
  // it was not sent.
  onNote: (PrescriptionPdf, isSent) => ({ PrescriptionPdf, ...(isSent && { IsPrescriptionSent: true }) }),
}
