/*
 * Turns a stored or received alert record into the object the inbox works with: it starts from
 * defaults, loads the record over them, then brings the date and the lab categories into one form.
 * The getters work out kind, read-only state and header lines from the fields at each call, so
 * nothing has to be refreshed after a change. Title and description come from plain functions
 * outside the class, which need just a few fields and therefore also take records that are not a
 * model.
 */
import { readDate, utcText, type UtcTime } from '@/core/dates'
import { newGuid, upper } from '@/core/ids'
import { load, Model } from '@/core/model'
import { session } from '@/core/session'
import { hasText, res, translateXlationWithFallback, type Xlation } from '@/core/texts'
import type { AlertRecord } from '@/data/contract/alerts'
import { alertKinds, type AlertKind } from '@/static/alertKinds'

/** An item of the inbox, as its screen shows it. */
export class AlertModel extends Model implements AlertRecord {
  ID = newGuid()
  UserID = ''
  VetID = ''
  VetName = ''
  ClientID = ''
  ClientName = ''
  ClientPhone = ''
  ClientEmail = ''
  HoldingID = ''
  HoldingName = ''
  PracticeID = ''
  PracticeName = ''
  Title = ''
  ImageLocation = ''
  CompletedImageLocation = ''
  TitleKeyValue = ''
  Description = ''
  DescriptionXlation: Xlation | null = null
  Date: UtcTime = ''
  Link = ''
  HasImage = false
  AlertID = ''
  LabResultGroupID = ''
  DateModified: UtcTime = utcText()
  IsAlert = false
  IsLabResult = false
  IsOpportunity = false
  IsPrescription = false
  IsTreatment = false
  IsDocument = false
  IsArchive = false
  IsReported = false
  IsDeleted = false
  IsReopenedWithNewReport = false
  CompletedDate: UtcTime | '' | null = ''
  PrescriptionID = ''
  EmailPrescriptionAddresses = ''
  EmailPrescription = false
  PublishPrescription = true
  Signature = ''
  SignatureImage = ''
  PrescriptionSubject = ''
  PrescriptionBody = ''
  CategoryOne = ''
  CategoryTwo = ''
  CategoryThree = ''
  CategoryFour = ''
  CategoriesChanged = false
  IsComplete = false
  IsClientContacted = false
  Dirty = false
  Read = false

  constructor(stored?: Partial<AlertRecord> | null) {
    super()
    // Field defaults are set as soon as super() returns. Loading in the base constructor would let
    // them overwrite the record.
    load(this, stored)
    // A date that cannot be read stays as it came.
    const date = readDate(this.Date)
    if (date) this.Date = utcText(date)
    if (this.IsLabResult) { for (const category of categories) this[category] = upper(this[category]) }
  }

  get kind(): AlertKind | undefined {
    // With several flags set, the order of alertKinds decides.
    return alertKinds.find(({ flag }) => this[flag])
  }

  /** Done, and the practice knows it: nothing takes that back. */
  get IsReadOnly(): boolean {
    return this.IsComplete && !this.Dirty
  }

  /** What became of a finished item. */
  get SubHeader(): string {
    if (!this.IsReadOnly) return ''
    // Completed with 1.png while ImageLocation is now 2.png gives true; without a
    // CompletedImageLocation there is nothing to compare.
    const hasEarlierReport = this.IsLabResult && this.CompletedImageLocation && this.CompletedImageLocation !== this.ImageLocation
    const date = readDate(this.CompletedDate)
    const completed = date ? `${res.Completed}: ${date.format('DD/MM/YYYY')}${hasEarlierReport ? ` (${res.WithAPreviousReport})` : ''}` : res.Completed
    // Vets tell each other who has done what.
    if (!session.isBrisvo) return completed
    return `${completed}, ${res.Vet}: ${this.VetName || res.None}, ${res.Contacted}: ${this.IsClientContacted ? res.Yes : res.No}`
  }

  get isSigned(): boolean {
    return !!(this.Signature || this.SignatureImage)
  }

  get Header(): string {
    return this.HoldingName ? `${this.ClientName} (${this.HoldingName})` : this.ClientName
  }
}

const categories = ['CategoryOne', 'CategoryTwo', 'CategoryThree', 'CategoryFour'] as const

type Titled = Pick<AlertRecord, 'Title' | 'TitleKeyValue' | 'Description' | 'DescriptionXlation'>

/** In the language on screen. A document may bear the name of one of our texts. */
export function titleOf({ Title, TitleKeyValue, IsDocument }: Titled & Partial<Pick<AlertRecord, 'IsDocument'>>): string {
  // TitleKeyValue wins over a document's own title. A key without a text of ours falls back to the
  // plain Title.
  const key = TitleKeyValue || (IsDocument ? Title : '')
  return hasText(key) ? res[key] : Title
}

export const descriptionOf = ({ Description, DescriptionXlation }: Titled): string =>
  DescriptionXlation ? translateXlationWithFallback(DescriptionXlation, Description) : Description
