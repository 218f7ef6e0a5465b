/*
 * Describes how one prescription of a visit is drawn, checked and made final. `sections` works out
 * through `say` what is to be printed, keeps it in `drawn` and lays it out with `pageOf`. `holds`
 * works it out again and compares, and `queued` puts the final prescription into a batch with the
 * lines that were drawn. `sections` therefore has to run before the other two. They share the note
 * of the visit, the ticks and `drawn`.
 */
import { reactive } from 'vue'
import { localText, long } from '@/core/dates'
import { PlatformError, RecordError } from '@/core/errors'
import { format, withinSentence, type Texts } from '@/core/texts'
import { branch } from '@/data/branch'
import { signature } from '@/data/user/signature'
import { addressLines } from '@/models/clients/Address'
import { getAnimalIDString } from '@/models/clients/names'
import { withHeader } from '@/models/notes/consent'
import type { Note } from '@/models/notes/note'
import { isFinalised, type DN_Prescription } from '@/models/notes/prescriptions'
import { printed, type Printed, type Release } from '@/models/notes/printed'
import { isCounted } from '@/models/tasks/homes'
import { goOnAlone, markReported } from '@/models/tasks/store'
import { isOpenForChanges } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { hoursAndDays } from '@/models/treatments/withdrawalBook'
import { getDayPeriod } from '@/models/treatments/names'
import { viewModel } from '@/models/user/TaskManager'
import { reportType } from '@/static/reports'
import { counted } from '@/static/units'
import { whole } from '@/ui/tableRows'
import { treatingOf } from '../entries/findings'
import { changeNote, editNote } from '../notes/follow'
import type { BoxLine, Section } from './content'
import { holdingsOf, numbersOf, speciesIn } from './holdings'
import type { DocumentKind, Inputs, Tick } from './kinds'
import { picture } from './produce'

/** Until the visit is complete, also while another one is final and holds the records. */
export const mayFinalise = (task: Task): boolean => !task.Complete && isOpenForChanges(task)

type Said = Pick<Inputs, 'about' | 'texts' | 'locale'>

/** What a visit has given to animals. What the practice had planned was prescribed then. */
export const prescribedRecords = ({ DataEntries }: Task) => DataEntries.filter(isCounted).flatMap(treatingOf)

const vetIn = (texts: Texts): string => `${viewModel.FullName || texts.NotSpecified} (${viewModel.OfficialVetID || texts.NotSpecified})`

/**
 * Without a prescription of this ID the same note comes back, so one that was removed in the
 * meantime is not brought back. Otherwise the note is copied and `fields` are laid over that one
 * prescription; nothing is changed in place.
 */
const withPrescription = (note: Note, id: string, fields: Partial<DN_Prescription>): Note => {
  if (!note.Prescriptions.some(({ ID }) => ID === id)) return note
  return { ...withHeader(note, {}), Prescriptions: note.Prescriptions.map((one) => (one.ID === id ? { ...one, ...fields } : one)) }
}

// ---------------------------------------------------------------- the page

/** "Monday, 28 June 2027": the day on which milk or meat may be sold again. */
function releaseWords({ period, date }: Release, unit: 'Hours' | 'Days', isDelayUnknown: boolean, { texts, locale }: Said): string {
  // The order matters: a forbidden product has no release at all, and with an unknown delay no day
  // can be named, only the length of the period.
  if (period === null) return texts.Forbidden
  if (isDelayUnknown) return counted(period, unit, texts)
  // The first 23 characters of an ISO text end with the milliseconds. Without the offset behind
  // them the time is read as local, so 2027-06-28T14:00:00.000+02:00 stays 14:00 on the 28th in
  // whatever zone the device is.
  const day = new Intl.DateTimeFormat(locale, { weekday: 'long', day: '2-digit', month: 'long', year: 'numeric' }).format(new Date(date.slice(0, 23)))
  // A period in hours can end within a day, so the part of the day and the hours are added to the
  // date.
  return unit === 'Days' ? day : `${day}, ${withinSentence(getDayPeriod(date, texts), texts)} (${counted(period, 'Hours', texts)})`
}

function periodWords(period: number | null, unit: 'Hours' | 'Days', texts: Texts): string {
  // Null and 0 must be told apart: null means that the product may not be sold, 0 that there is
  // nothing to wait for.
  if (period === null) return texts.Forbidden
  if (!period) return '0'
  return unit === 'Days' ? counted(period, 'Days', texts) : hoursAndDays(period, texts)
}

function clientLines({ about: { client }, texts }: Said, holdings: string): BoxLine[] {
  // The first line is the name and is set as a label. Without a client it is empty, and the line
  // with the holdings still follows.
  const [name = '', ...address] = client ? addressLines(client.FullName, client.Address, texts) : []
  return [{ label: name.toUpperCase(), text: '' }, ...address.map((line) => ({ text: line.toUpperCase() })), { label: 'EDE:', text: holdings }]
}

function pageOf(one: DN_Prescription, says: Printed, said: Said, holdings: string): Section[] {
  const { about, texts } = said
  const [milk, meat] = [releaseWords(says.milk, 'Hours', says.isDelayUnknown, said), releaseWords(says.meat, 'Days', says.isDelayUnknown, said)]
  // Empty names have to go: `replaceAll` with an empty search text would put its replacement
  // between all the characters.
  const names = Object.values(one.AnimalInfoMap).map(({ ID, ManagementID }) => getAnimalIDString(ID, ManagementID)).filter(Boolean)
  const animals = names.reduce((text, name) => text.replaceAll(name, whole(name)), says.animals)
  const order: BoxLine[] = [
    { label: `${texts.Date}:`, text: long(localText()) ?? '' },
    { label: `${texts.ClientCode}:`, text: about.client?.PMSClientID || texts.NotSpecified },
    { text: '' },
    { label: `${texts.ReleasedDate}:`, text: '' },
    { text: `${texts.Milk}: ${milk}` },
    { text: `${texts.Meat}: ${meat}` },
  ]
  // A forbidden product has no day of first sale and gets no line. If both are forbidden the text
  // is empty, and the page leaves it out.
  const sales = [
    ...(says.milk.period === null ? [] : [[texts.Milk, milk]]),
    ...(says.meat.period === null ? [] : [[texts.Meat, meat]]),
  ].map(([what, when]) => `${format(texts.DateOfDeliveryOfFORMATO0FORMATCSalesAtTheEndOfTreatment, withinSentence(what!, texts))}: ${when}`)
  // The title over the animals names a medicine once, even if several lines are about it. The
  // small box below the table repeats the number of its rows. Of the texts after it, those that
  // are empty or do not apply are dropped, so the consent is printed for a cascade alone.
  return [
    {
      kind: 'boxes',
      boxes: [{ title: texts.Prescription, lines: order }, { title: one.PrescriptionNo || texts.NotSpecified, lines: clientLines(said, holdings) }],
    },
    // A herd's numbers fill pages, and each of them says what they are about.
    {
      kind: 'boxes',
      boxes: [{ title: [...new Set(says.Lines.map(({ ProductName }) => ProductName))].join(' · '), lines: animals.split('\n').map((text) => ({ text })) }],
    },
    {
      kind: 'table',
      columns: [
        { label: '#', align: 'left' },
        { label: texts.Medicine, align: 'left' },
        { label: texts.Quantity, align: 'center' },
        { label: texts.Milk, under: texts.WithdrawalPeriods, align: 'center' },
        { label: texts.Meat, under: texts.WithdrawalPeriods, align: 'center' },
      ],
      lines: says.rows.map(({ text, delivered, milk: hours, meat: days }, place) => ({
        cells: [`${place + 1}/`, text, delivered, periodWords(hours, 'Hours', texts), periodWords(days, 'Days', texts)].map((words) => ({ text: words })),
      })),
    },
    { kind: 'boxes', width: 40, boxes: [{ lines: [{ label: String(says.rows.length), text: '' }] }] },
    ...[sales.join('\n'), says.batches, says.isCascade && texts[cascadeConsent]].flatMap((text): Section[] => (text ? [{ kind: 'text', text }] : [])),
    {
      kind: 'signatures',
      signatures: [{ name: vetIn(texts), title: texts.StampAndSignature, image: signature.SignatureImage && picture(signature.SignatureImage) }],
    },
  ]
}

const cascadeConsent =
  'ClientGivesConsentForTheAboveoffLicenceUseOfAuthorisedVeterinaryMedicineAgainstTheDataSheetUnderThecascadeClientHasBeenInformedAndSignedConsentToThePossibleRisks'

// ---------------------------------------------------------------- the document

/** What its e-mail makes of a prescription: signed by the vet, or sent to be signed. Somebody may also just look at it. */
export type Signing = 'self' | 'digital' | null

/**
 * The document of one French prescription. Sending makes it final: the document, what it says and the e-mail are stored together
 * or not at all. Treatments that change while it is drawn leave it open.
 */
export function prescriptionDocument(task: Task, id: string, signing: Signing): DocumentKind {
  // Looked up anew at each call: a change puts a new object into the note, and one kept from
  // earlier would still have the old fields.
  const known = (): DN_Prescription | undefined => task.Note?.Prescriptions.find(({ ID }) => ID === id)
  // Starts from what is stored; from then on the tick counts, and `say` lays it over the stored
  // value.
  const renewal = reactive<Tick>({ label: 'RenewalProhibited', isTicked: !!known()?.RenewalProhibited })
  const urgent = reactive<Tick>({ label: 'Urgent', isTicked: false })
  /** As it was drawn last. */
  let drawn: { says: Printed; again: () => Printed | null } | undefined

  // Null if the prescription is gone or already final. It reads the visit as it is at the time of
  // the call, so a second call with the same `now` shows whether something has changed since the
  // first.
  function say({ about, texts }: Said, now = localText()): Printed | null {
    const one = known()
    const records = prescribedRecords(task)
    const species = speciesIn(holdingsOf(about.client, Object.values(one?.AnimalInfoMap ?? {})), texts)
    return one && !isFinalised(one)
      ? printed(task.Note!, records, { ...one, RenewalProhibited: renewal.isTicked }, now, texts, { species, vet: vetIn(texts) })
      : null
  }

  return {
    type: reportType.NewPrescription,
    name: 'NewPrescription',
    id,
    // Trimmed because a prescription may not have its number yet.
    subject: (texts) => `${texts.Prescription} ${known()?.PrescriptionNo ?? ''}`.trim(),
    orientation: 'p',
    undated: true,
    unsigned: true,
    needsNoAddress: true,
    notice: (texts) => texts.TheLawImposesTheClassificationOfPrescriptionsInTheBreedingRegisterAndTheirConservationForFiveYears,
    // The client's address stays empty here because `pageOf` puts the client into a box. The
    // second telephone number is used where the first is missing or empty, and a branch without
    // telephone or e-mail gets no line for it.
    head: ({ branchAddress, ...usual }, { texts }) => {
      const phone = branch.value?.Telephone || branch.value?.Telephone2
      const reached = [phone && `${texts.Phone}: ${phone}`, branch.value?.PracticeContactEmail].flatMap((line) => line || [])
      return { ...usual, isSided: true, branchAddress: [...branchAddress, ...reached], clientAddress: [] }
    },
    ticks: signing === 'digital' ? [renewal, urgent] : [renewal],
    final: {
      send: 'SendFinalise',
      question: ['YouWillNoLongerBeAbleAddOrEditTreatmentRelatedDataEntriesInThisTask', 'WarningAreYouSureYouWantToContinue'],
    },
    async sections(inputs) {
      // One moment for both calls of `say`: with a later one the two could differ though no
      // treatment has changed, and `holds` would refuse.
      const now = localText()
      const says = say(inputs, now)
      // Also reached when the prescription is gone or already final, as `say` answers null for
      // these too.
      if (!says) throw new PlatformError('The prescription has no animals any more')
      drawn = { says, again: () => say(inputs, now) }
      // From now on somebody may know its number. That of a completed visit is nobody else's any more.
      if (mayFinalise(task)) await editNote(task, (note) => withPrescription(note, id, { AnimalText: says.animals, RenewalProhibited: renewal.isTicked }))
      // `known` is asked again because `editNote` may have replaced the prescription while it was
      // awaited.
      return pageOf(known()!, says, inputs, numbersOf(holdingsOf(inputs.about.client, Object.values(known()!.AnimalInfoMap)), inputs.texts))
    },
    // Where another device has completed the visit, going on alone would begin one with nothing in it.
    holds: async () => mayFinalise(task) && !(await goOnAlone(task)) && !!drawn && JSON.stringify(drawn.again()) === JSON.stringify(drawn.says),
    // Both changes are added to the batch of the caller, who gets back what remains to be done for
    // them. Needs an earlier run of `sections`, as `drawn` is read without a check.
    queued(_about, batch, Pdf) {
      // The lines are those of the drawing, not worked out afresh, so what is stored agrees with
      // the PDF beside it. `SelfSigned` is false for 'digital' and for null alike.
      const final = { Pdf, SelfSigned: signing === 'self', Urgent: urgent.isTicked, Lines: drawn!.says.Lines }
      const finish = changeNote(task, withPrescription(task.Note!, id, final), batch)
      const report = markReported(task, batch)
      return () => {
        finish()
        // Not awaited: a report that fails is recorded and does not undo the prescription.
        void report().catch(RecordError)
      }
    },
  }
}
