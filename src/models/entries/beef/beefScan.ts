import { shallowRef } from 'vue'
import { localText, type WallTime } from '@/core/dates'
import { derived } from '@/core/model'
import { pick } from '@/core/values'
import type { Animal } from '@/models/clients/animals'
import type { AnimalForm } from '../AnimalForm'
import { known, type Known } from '../breeding/known'
import type { Part } from '../parts'
import { findingDetails, isChosen, pregnancyDetails, ScanForm, statusByDates } from '../breeding/ScanForm'

/** Why a cow isn't pregnant. Older records have it in English. */
export const scanStatuses = [
  { value: 'PD Negative', keyValue: 'PDNegative' },
  { value: 'Fresh Cow', keyValue: 'FreshCow' },
  { value: 'Not Seen Bulling', keyValue: 'NotSeenBulling' },
] as const

export const statusKey = (status: string): string => scanStatuses.find(({ value }) => value === status)?.keyValue ?? status

/** The words of a record that are stored as texts. */
export interface StoredWords {
  NA: string
  Tx: string
  LastService: string
  PriorService: string
  status: (key: string) => string
  days: (count: number | string) => string
}

/** What its record knows of the cow. */
interface Scanned extends Pick<AnimalForm, 'EventDate' | 'UID' | 'FormType'> {
  SERVICE: readonly { Date: WallTime }[]
  CalvedDate: WallTime
  LastCalved: number
  Services: number
  Known: Known
}

const keys = [
  'EventDate',
  'Comments',
  'Pregnant',
  'RecheckRequired',
  'Status',
  'Delay',
  'LeftOvaryIDs',
  'LeftOvaryNames',
  'RightOvaryIDs',
  'RightOvaryNames',
  'UterusVaginaIDs',
  'UterusVaginaNames',
  'TreatmentProtocolIDs',
  'TreatmentProtocolNames',
  'CowCommentIDs',
  'CowCommentNames',
  'Protocols',
  'Days',
  'Viability',
  'Multiple',
  'Sex',
  'PregnantDurationType',
  'PregnantDuration',
  'DateModified',
] as const satisfies readonly (keyof BF_SCAN)[]

/** The scan of a suckler cow, as a part of all that was noted on her. */
export class BF_SCAN extends ScanForm implements Part {
  RecheckRequired = false
  /** The key of its text; empty when the vet has taken it back. */
  Status = ''
  /** Of the last time when it was saved. */
  DateModified: string | null = null
  /** What her dates say. */
  #usualStatus = ''

  readonly Recorded = derived(() => this.EventDate)
  readonly Whose = derived(() => this.UID)
  /** What the record knows of a cow who isn't in the herd's list. */
  readonly #unlisted = shallowRef<Known>()
  readonly #calved = shallowRef<WallTime>()
  readonly Known = derived((): Known => (!this.Animal && this.#unlisted.value) || known(this.Animal ?? {}, this.EventDate, this.ToldElsewhere))
  readonly FertilityTag = derived(() => this.Known.FertilityTag)
  /** The service before the last one, or before the one from which she is pregnant. */
  override readonly PriorService = derived((): number => this.Served.find((days) => days > Math.max(this.Days, this.LastService)) ?? 0)
  /** Stops at the earliest. */
  override readonly NextService = derived((): number => this.Possible.find((days) => days > this.Days) ?? 0)

  constructor({ Multiple, Status = '', ...stored }: Partial<BF_SCAN> = {}) {
    super()
    this.restore(stored)
    this.Status = statusKey(Status)
    // "Not applicable" stands there in the language in which it was entered.
    if (Multiple !== undefined) this.Multiple = Number.isFinite(Number(Multiple)) ? Number(Multiple) : 'N/A'
  }

  tell({ EventDate, UID, FormType, ...cow }: Pick<AnimalForm, 'EventDate' | 'UID'> & Partial<Scanned>): this {
    this.FormType = FormType
    this.ServiceDates = (cow.SERVICE ?? []).map(({ Date }) => Date).filter(Boolean)
    if (EventDate !== this.EventDate) this.moveTo(EventDate)
    this.UID = UID
    this.#unlisted.value = cow.Known
    this.#calved.value = cow.CalvedDate
    this.#usualStatus = statusByDates({ CalvedDate: cow.CalvedDate ?? '', Calved: cow.LastCalved ?? 0, Services: cow.Services ?? 0 })
    return this
  }

  protected override lastCalving(): WallTime {
    return this.#calved.value ?? super.lastCalving()
  }

  changeAnimal(now: Animal | null): void {
    this.addAnimal(now)
  }

  keepOf(): void {}

  // ---------------------------------------------------------------- the result

  #left(result: boolean | null): readonly (keyof BF_SCAN)[] {
    if (this.Pregnant === null || result === this.Pregnant) return []
    return this.Pregnant ? pregnancyDetails : findingDetails
  }

  isLostWith(result: boolean | null): boolean {
    return this.isFilled(this.#left(result) as (keyof this)[])
  }

  setResult(result: boolean | null): void {
    this.startWith(result, this.#left(result) as (keyof this)[])
    this.Status = result === null ? '' : this.Status || this.#usualStatus
  }

  protected override untouched(): this {
    return new BF_SCAN() as this
  }

  /** What was typed and is no number can't be saved. */
  protected override isLengthNeeded(): boolean {
    return Number.isNaN(Number(this.PregnantDuration))
  }

  // ---------------------------------------------------------------- saving

  /** Findings and comments count without a result too. */
  isBlank(): boolean {
    const chosen = [this.LeftOvaryIDs, this.RightOvaryIDs, this.UterusVaginaIDs, this.TreatmentProtocolIDs, this.CowCommentIDs]
    return this.Pregnant === null && !this.Comments && !this.RecheckRequired && !chosen.some((ids) => ids.some(isChosen))
  }

  isEmptied(): boolean {
    return this.isBlank()
  }

  /** Whose it is, its record says. */
  override hasAnimal(): boolean {
    return true
  }

  saved(): void {
    this.DateModified = localText()
  }

  /** What was entered. */
  toJSON(): object {
    return { ...pick(this, keys), Days: this.Days || '' }
  }

  /** As the record stores it. Some of what is edited lies in it twice. */
  inWords({ NA, status, ...words }: StoredWords): object {
    const { FertilityTag, PriorService, CowCommentIDs, CowCommentNames, Protocols } = this
    const isLast = !this.Days || this.Days < this.LastService
    const [label, days] = isLast ? [words.LastService, this.LastService] : [words.PriorService, PriorService]
    return {
      ...this.toJSON(),
      FertilityTag,
      PriorService,
      LastService: this.LastService,
      Status: status(this.Status),
      Multiple: this.Multiple === 'N/A' ? NA : this.Multiple,
      ServiceDateLabel: days ? `${label} (${days})` : label,
      _FertilityTag: FertilityTag,
      _CowCommentIDs: CowCommentIDs,
      _CowCommentNames: CowCommentNames,
      _Protocols: Protocols,
    }
  }

  toPayload(): string {
    return JSON.stringify(this)
  }
}
