import { sameId, upper } from '@/core/ids'
import { country } from '@/static/countries'
import type { Application, StoredLine } from '../treatments/treating'
import { groupsOf, type ConsentResponse, type Header, type Note } from './note'
import { isFinalised } from './prescriptions'

// What the client agrees to and signs.

/** The user has changed it: from then on it is no longer the note that was worked out. */
export const withHeader = (note: Note, fields: Partial<Header>): Note => ({ ...note, header: { ...note.header, ...fields, Auto: false } })

const isOpen = (needed: readonly string[], given: readonly string[]): boolean => needed.some((id) => !given.some((known) => sameId(id, known)))

/** The header as far as the client has still to be asked: what stands on a final prescription needs no consent any more. */
export function toBeAsked({ header, Prescriptions }: Pick<Note, 'header' | 'Prescriptions'>): Header {
  const final = new Set(Prescriptions.filter(isFinalised).flatMap(({ DataEntries }) => DataEntries.map(upper)))
  if (!final.size) return header
  const { ServiceConsentDataEntries, ServiceConsentDataEntriesConfirmed, CascadeWithdrawalDataEntries, CascadeWithdrawalDataEntriesConfirmed } = header
  const left = (needed: readonly string[], given: readonly string[]): string[] =>
    needed.filter((id) => !final.has(upper(id)) || given.some((known) => sameId(id, known)))
  return {
    ...header,
    ServiceConsentDataEntries: left(ServiceConsentDataEntries, ServiceConsentDataEntriesConfirmed),
    CascadeWithdrawalDataEntries: left(CascadeWithdrawalDataEntries, CascadeWithdrawalDataEntriesConfirmed),
  }
}

/** To an operation or an anaesthetic. */
export const isServiceConsentRequired = ({ ServiceConsentDataEntries: needed, ServiceConsentDataEntriesConfirmed: given }: Header): boolean =>
  isOpen(needed, given)

/** To a medicine used otherwise than its label says. */
export const isWithdrawalConsentRequired = ({ CascadeWithdrawalDataEntries: needed, CascadeWithdrawalDataEntriesConfirmed: given }: Header): boolean =>
  isOpen(needed, given)

/** Whether the client has still to agree to something, unless the vet has decided to go without. */
export const isConsentRequired = (header: Header): boolean => !header.NeverConsent && (isServiceConsentRequired(header) || isWithdrawalConsentRequired(header))

export const isSignatureRequired = ({ NeverConsent, ServiceConsentDataEntries, CascadeWithdrawalDataEntries, ClientSignatureImage }: Header): boolean =>
  country().clientsSign && !NeverConsent && !ClientSignatureImage && ServiceConsentDataEntries.length + CascadeWithdrawalDataEntries.length > 0

/** Nobody under age can agree to anything. */
const hasValidServiceConsent = ({ HasServiceConsent, IsOver18 }: ConsentResponse): boolean => HasServiceConsent && IsOver18

const hasValidCascadeConsent = ({ HasCascadeWithdrawalConsent, IsOver18 }: ConsentResponse): boolean => HasCascadeWithdrawalConsent && IsOver18

/** The earlier answers. What has to be agreed to now is not among them, or nobody would read it. */
export const openingAnswers = (header: Header): ConsentResponse => ({
  ...header.ConsentResponse,
  HasServiceConsent: header.ConsentResponse.HasServiceConsent && !isServiceConsentRequired(header),
  HasCascadeWithdrawalConsent: header.ConsentResponse.HasCascadeWithdrawalConsent && !isWithdrawalConsentRequired(header),
})

/** Whether the client has agreed to all that is asked. */
export const isAnswered = (header: Header, answers: ConsentResponse): boolean =>
  (!isServiceConsentRequired(header) || hasValidServiceConsent(answers)) && (!isWithdrawalConsentRequired(header) || hasValidCascadeConsent(answers))

export type Signatures = Pick<Header, 'ClientSignature' | 'ClientSignatureImage' | 'VetSignature' | 'VetSignatureImage'>

/** Answers count with the signature below them: an earlier one stands only for what was agreed to then. French clients tick, and sign nothing. */
export const signed = (note: Note, signatures: Partial<Signatures>, answers: ConsentResponse | null = null): Note =>
  withoutOldDocuments(
    note,
    withHeader(note, {
      ...signatures,
      ...(isNewSignature(note, signatures) && { IsChangedSinceSigned: false }),
      ...(answers && agreed(toBeAsked(note), answers)),
    }),
  )

const isNewSignature = ({ header }: Note, { ClientSignatureImage }: Partial<Signatures>): boolean =>
  ClientSignatureImage !== undefined && ClientSignatureImage !== header.ClientSignatureImage

const agreed = ({ ServiceConsentDataEntries, CascadeWithdrawalDataEntries }: Header, answers: ConsentResponse): Partial<Header> => ({
  ConsentResponse: { ...answers },
  ...(hasValidServiceConsent(answers) && { ServiceConsentDataEntriesConfirmed: ServiceConsentDataEntries }),
  ...(hasValidCascadeConsent(answers) && { CascadeWithdrawalDataEntriesConfirmed: CascadeWithdrawalDataEntries }),
})

/** Whether the client has agreed to the operations in a record. */
export const hasAgreed = ({ ConsentResponse, ServiceConsentDataEntriesConfirmed }: Header, entry: string): boolean =>
  hasValidServiceConsent(ConsentResponse) && ServiceConsentDataEntriesConfirmed.some((id) => sameId(id, entry))

/** Whether there is a form with the client's signature. */
export const hasSignedForm = ({ ConsentResponse, ServiceConsentDataEntriesConfirmed, ClientSignatureImage }: Header): boolean =>
  hasValidServiceConsent(ConsentResponse) && ServiceConsentDataEntriesConfirmed.length > 0 && !!ClientSignatureImage

// ---------------------------------------------------------------- documents

/** What documents tell of a record besides the note: who was treated, with what, why, and how long nobody may drink the milk. */
export interface Told {
  animal: readonly string[]
  applications: readonly Application[]
  lines: readonly StoredLine[]
  /** Why, and how heavy she was. */
  about: readonly (string | number)[]
}

const given = (records: readonly Told[], kind: Application['kind']): unknown[] =>
  records.map(({ animal, applications, lines }) => [animal, applications.filter((one) => one.kind === kind), kind === 'product' && lines]).filter((
    [, applications],
  ) => (applications as []).length)

interface Document {
  told: (note: Note, records: readonly Told[]) => unknown
  /** What the note says as long as nobody has it. */
  none: Partial<Header>
}

/** What the client has signed for: how much of what. In which order it stands says nothing. */
const signature: Document = {
  told: (note) => [
    groupsOf(note).map(({ name, batch, total, delivered }) => [name, batch, total, delivered]).sort(),
    note.Services.filter(({ IsHidden }) => !IsHidden).map(({ Service, Quantity }) => [Service?.value, Number(Quantity)]).sort(),
  ],
  none: { IsChangedSinceSigned: true },
}

const documents: readonly Document[] = [
  { told: ({ header }) => [header.ServiceConsentDataEntriesConfirmed, header.ClientSignatureImage], none: { IsConsentFormSent: false } },
  {
    told: ({ Products, Services, ClinicalNotes }, records) => [Products, Services, ClinicalNotes, given(records, 'procedure')],
    none: { IsDeliveryNoteReportSent: false, DeliveryNoteReportPdf: '' },
  },
  { told: ({ Products }, records) => [Products, given(records, 'product')], none: { IsMedicineBookSent: false, MedicineBookPdf: '' } },
  {
    told: ({ Products }, records) => [Products, given(records, 'product'), records.flatMap(({ about }) => about)],
    none: { IsPrescriptionSent: false, PrescriptionPdf: '' },
  },
]

/** The records that change together with a note. */
export interface ToldChanges {
  before: () => readonly Told[]
  after: () => readonly Told[]
}

const unchanged: ToldChanges = { before: () => [], after: () => [] }

/** A document that says something else than note and records no longer counts as sent. `before` is the note of which it told. */
export function withoutOldDocuments(before: Note | null, after: Note, records = unchanged): Note {
  if (!before) return after
  const isSigned = !!before.header.ClientSignatureImage && before.header.ClientSignatureImage === after.header.ClientSignatureImage
    && !after.header.IsChangedSinceSigned
  const kept = [...documents.filter(({ none }) => Object.keys(none).some((field) => after.header[field as keyof Header])), ...(isSigned ? [signature] : [])]
  if (!kept.length) return after
  const [were, are] = [records.before(), records.after()]
  const old = kept.filter(({ told }) => JSON.stringify(told(before, were)) !== JSON.stringify(told(after, are)))
  return old.length ? { ...after, header: Object.assign({}, after.header, ...old.map(({ none }) => none)) as Header } : after
}
