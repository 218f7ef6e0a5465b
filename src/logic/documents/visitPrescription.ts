import { dayStart, localText, onTheWall, readDate, wholeDays, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { format, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { _getAnimal } from '@/models/clients/animals'
import { weightIn } from '@/models/clients/growth'
import { inGroups, getGroupKey, isDelivered, productName, sum, type Note } from '@/models/notes/note'
import { dosesOn, type NotedDose } from '@/models/notes/prescriptions'
import { visitDate } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { courseIn, getCourseStringFromDxTx, getTreatmentDays } from '@/models/treatments/course'
import { amount, getRouteName, getUnitName, intlNo, keyify } from '@/models/treatments/names'
import { applicationName, applicationsOf, type Treating } from '@/models/treatments/treating'
import { viewModel } from '@/models/user/TaskManager'
import { reportType } from '@/static/reports'
import { animalKey, isSomebody } from '../entries/animalSelector'
import { findings, latestOfEach } from '../entries/findings'
import { isOfLine } from '../reports/treated'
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
  weight: number
  diagnoses: string
  dose: NotedDose
  /** Of the line on the note that charges it, or of what was recorded. */
  key: string
  name: string
  batch: string
  begin: WallTime
  showsTime: boolean
  course: string
  days: number
  /** How much has left the practice with it. */
  delivered: number
  isDelayUnknown: boolean
  /** The client has agreed to its off-licence use. */
  isAgreed: boolean
}

const dayText = (date: WallTime): string => readDate(date)?.format('DD.MM.YYYY') ?? ''
const beginText = ({ begin, showsTime }: Pick<Given, 'begin' | 'showsTime'>): string =>
  showsTime ? (readDate(begin)?.format('DD.MM.YYYY HH:mm') ?? '') : dayText(begin)

const diagnosesOf = ({ Diagnoses, EventDate }: Treating, texts: Texts): string => {
  const names = Diagnoses.map(({ data, value }) => getNameFromId('DxTx_Diagnoses', data, texts) ?? value).filter(Boolean).join(', ')
  return names && `${dayText(EventDate)}\n${names}`
}

/** As the visit has found it, on whichever form; else as the herd's list has it. */
function weights(task: Task): (record: Treating) => number {
  const told = [...findings(task, 'weighings'), ...findings(task, 'otherWeighings')].filter(({ Weight }) => weightIn(Weight))
  const known = new Map(latestOfEach(told).map((one) => [animalKey(one), weightIn(one.Weight)]))
  return (record) => (isSomebody(record) && known.get(animalKey(record))) || weightIn(record.Weight ?? '') || _getAnimal(record.UID)?.LastWeight || 0
}

function batchOf({ application, line }: NotedDose, isWithout: boolean): string {
  const { BatchNo, Expiration } = line && !isWithout ? line : application
  return [BatchNo, readDate(Expiration)?.format('DD/MM/YY')].filter(Boolean).join(' ')
}

function givenOn(task: Task, texts: Texts): Given[] {
  const [weightOf, dosesOf, withoutBatch] = [weights(task), dosesOn(task.Note!), dosesWithoutBatch(task)]
  const { ConsentResponse, CascadeWithdrawalDataEntriesConfirmed } = task.Note!.header
  const agreed = new Set(ConsentResponse.HasCascadeWithdrawalConsent ? CascadeWithdrawalDataEntriesConfirmed.map(upper) : [])
  return prescribedRecords(task).flatMap((record) =>
    dosesOf(record).map((dose): Given => {
      const { application, line, course } = dose
      const name = line ? productName(line, texts) : applicationName(application, texts)
      const span = courseIn(course ?? {})
      const batch = batchOf(dose, withoutBatch.has(doseKey(application)))
      return {
        animal: isSomebody(record) ? animalKey(record) : record.DataEntryID,
        id: record.ID,
        weight: weightOf(record),
        diagnoses: diagnosesOf(record, texts),
        dose,
        key: line?.ID ?? keyify('NoDnProd', name, getUnitName(application.Units), batch),
        name,
        batch,
        begin: application.time,
        showsTime: application.showTime && !isOfLine(application),
        course: course ? getCourseStringFromDxTx({ Course: true, ...span }, texts) : '',
        days: course ? getTreatmentDays(application.time, span) : 1,
        delivered: line && isDelivered(line) ? application.totalQuantity : 0,
        isDelayUnknown: record.UnknownDelay,
        isAgreed: application.isCascade && agreed.has(upper(record.DataEntryID)),
      }
    })
  )
}

const deliveredWith = (given: readonly Given[]): number => sum(given.map(({ delivered }) => delivered))

const sameDose = ({ key, diagnoses, course, isAgreed, dose: { application } }: Given): unknown[] => [
  key,
  application.quantity,
  diagnoses,
  course,
  application.WithdrawalMilk,
  application.WithdrawalMeat,
  getRouteName(application.Route),
  application.isCascade,
  isAgreed,
]

/** What one animal gets on several days is one course. */
function acrossDates(given: readonly Given[], texts: Texts): Given[] {
  const series = groupBy(given, (one) => keyify(one.animal, ...sameDose(one)))
  return [...series.values()].flatMap((same) => {
    const [first, ...others] = same.toSorted((one, other) => onTheWall(one.begin) - onTheWall(other.begin)) as [Given, ...Given[]]
    if (!others.length || first.course) return same
    const course = `${format(texts.FORMATO0FORMATCTreatmentsAcrossDates, same.length)} ${[first, ...others].map(beginText).join(', ')}`
    const days = (wholeDays(dayStart(first.begin), dayStart(others.at(-1)!.begin)) ?? 0) + 1
    return [{ ...first, course, days, delivered: deliveredWith(same) }]
  })
}

/** Those that are treated alike. */
const acrossAnimals = (given: readonly Given[]): Given[][] => [
  ...groupBy(given, (one) => keyify(one.showsTime ? one.begin : dayStart(one.begin), ...sameDose(one))).values(),
]

interface Page {
  note: Note
  texts: Texts
  species: string
  /** The earliest dose, from which days count where nobody knows the date. */
  first: WallTime
  /** How much of each product has left with its doses. */
  delivered: ReadonlyMap<string, number>
}

function animalCell(same: readonly Given[], { species, texts }: Page): string {
  const animals = [...groupBy(same, ({ animal }) => animal).values()].map(([one]) => one!)
  const weight = animals.every((one) => one.weight) ? `${intlNo(animals.reduce((all, one) => all + one.weight, 0), 1)} kg` : ''
  return [`${animals.length}, ${species || texts.Animals},`, ...animals.map(({ id }) => id), weight].filter(Boolean).join('\n')
}

const periodText = (period: number | null, unit: string, texts: Texts): string => (period === null ? texts.Unknown : `${intlNo(period)} ${unit}`)

/** Of what is charged, each row has its part: added up, they are what the client got. */
function deliveredWords(same: readonly Given[], { note: { Products }, delivered: all, texts }: Page): string {
  const { line } = same[0]!.dose
  const group = line && inGroups(Products).get(getGroupKey(line))
  if (!group?.some(isDelivered) && !group?.[0]?.GroupDeliveredQuantity) return ''
  const [own, whole] = [deliveredWith(same), all.get(getGroupKey(line!)) ?? 0]
  const part = whole ? own / whole : 1
  return part ? amount((group[0]!.GroupDeliveredQuantity ?? 0) * part, getUnitName(group[0]!.Units, '', texts), texts) : ''
}

function linesOf(same: readonly Given[], page: Page): PaperLine[] {
  const { texts, first } = page
  const [one] = same as [Given]
  const { application, line } = one.dose
  const quantity = amount(application.quantity, getUnitName((line ?? application).Units, '', texts), texts)
  const date = one.isDelayUnknown ? `${texts.Day} ${(wholeDays(dayStart(first), dayStart(one.begin)) ?? 0) + 1}` : dayText(one.begin)
  const treatment = [one.isDelayUnknown ? '' : beginText(one), getRouteName(application.Route, texts), quantity, one.course]
  const cells = [
    one.name,
    animalCell(same, page),
    date,
    quantity,
    deliveredWords(same, page),
    one.diagnoses,
    one.batch,
    treatment.filter(Boolean).join('\n'),
    one.course && `${quantity} ${one.course}`,
    periodText(application.WithdrawalMilk, texts.Hours, texts),
    periodText(application.WithdrawalMeat, texts.Days, texts),
  ]
  const remarks: PaperCell[] = [
    { text: `${texts.Notice}: ${line?.Advice ?? ''}`, span: 4 },
    { text: `${texts.DurationOfEffectiveness}:`, span: 3 },
    { text: `${texts.TotalTreatmentDays}: ${one.days}`, span: 2 },
    { text: one.isAgreed ? texts.CascadeUseConsented : '', span: 2 },
  ]
  return [{ cells: cells.map((text) => ({ text })) }, { cells: remarks, isRemark: true }]
}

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
    lines: acrossAnimals(acrossDates(given, texts)).flatMap((same) => linesOf(same, page)),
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
  const note = task!.Note!
  const given = givenOn(task!, texts)
  const holdings = holdingsOf(client, prescribedRecords(task!))
  const begins = given.map(({ begin }) => begin).toSorted((one, other) => onTheWall(one) - onTheWall(other))
  const delivered = new Map([...groupBy(given, ({ dose: { line } }) => (line ? getGroupKey(line) : ''))].map(([key, same]) => [key, deliveredWith(same)]))
  const page: Page = { note, texts, species: speciesIn(holdings, texts), first: begins[0] ?? localText(), delivered }
  return [tableOf(given, page, numbersOf(holdings, texts)), ...signed(task!, given.some(({ isAgreed }) => isAgreed), texts)]
}

/** Whether a visit has given anything that belongs on it. */
export const isPrescribing = (task: Task): boolean => prescribedRecords(task).some((record) => applicationsOf(record).some(({ kind }) => kind === 'product'))

export const visitPrescription: DocumentKind = {
  type: reportType.NewPrescription,
  name: 'NewPrescription',
  subject: (texts) => texts.Prescription,
  orientation: 'l',
  undated: true,
  unsigned: true,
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
  onNote: (PrescriptionPdf, isSent) => ({ PrescriptionPdf, ...(isSent && { IsPrescriptionSent: true }) }),
}
