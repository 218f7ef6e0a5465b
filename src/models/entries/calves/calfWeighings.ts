/*
 * Keeps a calf's weight at birth, the weighings that the practice knows and those entered now.
 * When the animal changes, the known ones are copied into editable rows, each with the practice's
 * version beside it, and the birth weight is worked out from them. Weighings joins both lists
 * without struck-out rows, and the chart and the growth are read from it. The recording day
 * decides which known weighings are taken in, so it has to be set before the animal.
 */
import { calendarDays, dayStart, isLater, sameDay, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid } from '@/core/ids'
import { numberProblem } from '@/core/limits'
import { derived, load, Model } from '@/core/model'
import { format, missing, res } from '@/core/texts'
import { isEntered, type Typed } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import type { Animal } from '@/models/clients/animals'
import { birthWeightOf, isNewborn, stageID, stageName, weighed, weightIn, type Growth, type Weighing } from '@/models/clients/growth'
import type { AnimalForm } from '../AnimalForm'
import { Part } from '../parts'
import { isBornOtherwise } from './weight'

type KnownWeighing = AnimalRecord['HeightWeights'][number]

/** A weighing of now, or one that the practice knows, which can be corrected for this record. */
export class CH_Weight extends Model {
  /** Tells them apart while they are edited. */
  Row = newGuid()
  WeighDate: WallTime = ''
  Weight: Typed = ''
  Stage = ''
  StageId: string | null = null
  Notes = ''
  IsEdit = true
  IsDeleted = false
  readonly _IsEdit = derived(() => this.IsEdit)
  /** As the practice knows it. */
  HistoricData: KnownWeighing | null = null

  constructor(stored: object = {}) {
    super()
    load(this, stored)
    this.Stage = stageName(this.StageId, this.Stage)
  }

  /**
   * Turns this row into an unedited copy of a known weighing. Without an argument it goes back to
   * HistoricData, which must be set by then, as null can't be destructured.
   */
  restore(known = this.HistoricData!): this {
    const { WeighDate, Weight, Stage, Note } = known
    return Object.assign(this, {
      HistoricData: known,
      WeighDate,
      Weight: String(Weight),
      Stage: Stage ?? '',
      StageId: stageID(Stage ?? ''),
      Notes: Note ?? '',
      IsEdit: false,
      IsDeleted: false,
    })
  }

  strikeOut(): void {
    // Restoring first drops a half-made correction, so the struck-out row carries the practice's
    // own values.
    this.restore().IsDeleted = true
  }

  isBlank(): boolean {
    // A known weighing counts once it is being edited or struck out, a new one once it has a
    // weight or notes. A date alone doesn't count, since tell fills it in.
    return this.HistoricData ? !this.IsEdit && !this.IsDeleted : !isEntered(this.Weight) && !this.Notes
  }

  problems(born: WallTime): Problems {
    if (this.isBlank() || this.IsDeleted) return {}
    // The earliest day allowed is the one after birth: on the day of birth the difference is 0,
    // which is below 1. If it can't be told it counts as 1, so an unknown day of birth holds
    // nothing up here.
    const isEarly = isEntered(this.Weight) && (calendarDays(born, this.WeighDate) ?? 1) < 1
    const date = !this.WeighDate ? missing(res.Date) : isEarly ? format(res.FORMATO0FORMATCMustBeGreaterThanFORMATO1FORMATC, res.Date, res.Dob) : null
    const weight = isEntered(this.Weight) ? numberProblem(this.Weight, { min: 0 }) : missing(res.Weight)
    // The row's ID in the keys keeps the problems of several rows apart when CH_HW merges them
    // into one object.
    return { ...(date && { [`${this.Row} date`]: date }), ...(weight && { [`${this.Row} weight`]: weight }) }
  }
}

/**
 * Compares dates as text, which needs a format whose text order is the order in time. The later
 * date gives -1 and comes first.
 */
const latestFirst = (one: CH_Weight, other: CH_Weight): number => Number(one.WeighDate < other.WeighDate) - Number(one.WeighDate > other.WeighDate)

/** What a calf weighs now, what it has weighed before, and at birth. */
export class CH_HW extends Part {
  readonly EventDate = derived(() => this.Recorded)
  BirthWeight: Typed = ''
  /** About the weight at birth. */
  Notes = ''
  DOB: WallTime = ''
  HistoricWeighings: CH_Weight[] = []
  NewWeighings: CH_Weight[] = [new CH_Weight()]
  EditBW = true
  /** The birth weight says the same as a weighing of that day. */
  readonly _HistoricWeighingsToDisplay = derived(() => this.HistoricWeighings.filter((weighing) => !this.isOfBirth(weighing)).sort(latestFirst))
  /**
   * toSorted leaves NewWeighings in the order of entry.
   */
  readonly _NewWeighingsToDisplay = derived(() => this.NewWeighings.toSorted(latestFirst))

  constructor(stored: Partial<CH_HW> & { Weight?: Typed } = {}) {
    super()
    const { HistoricWeighings = [], NewWeighings = [], Weight, ...fields } = stored
    load(this, fields)
    // Stored rows are plain objects; they need to be CH_Weight again for their methods.
    this.HistoricWeighings = HistoricWeighings.map((weighing) => new CH_Weight(weighing))
    this.NewWeighings = NewWeighings.map((weighing) => new CH_Weight(weighing))
    // Comes after the fields are loaded, because the notes move into the new row, and after
    // NewWeighings is set, which would otherwise overwrite that row.
    if (weightIn(Weight)) this.takeOlderShape(String(Weight), stored.EventDate)
    if (!this.NewWeighings.length) this.addWeighing()
  }

  /** One weight, which the notes are about. */
  private takeOlderShape(Weight: string, WeighDate: WallTime = ''): void {
    this.NewWeighings.push(new CH_Weight({ Weight, WeighDate, Notes: this.Notes }))
    this.Notes = ''
  }

  override tell(record: Pick<AnimalForm, 'EventDate' | 'UID'>): this {
    super.tell(record)
    const [only, another] = this.NewWeighings
    // Only a lone blank row follows the recording day. With a second row, or anything entered, the
    // dates stay.
    if (only?.isBlank() && !another) only.WeighDate = dayStart(record.EventDate) ?? ''
    return this
  }

  override changeAnimal(now: Animal | null, before: Animal | null): void {
    // Has to be asked before the day of birth and the known weighings change. Afterwards an
    // untouched 47 from the previous calf would be compared with the next calf's weight and pass
    // for a typed one.
    const isTyped = this.hasOwnBirthWeight()
    // Without a new day of birth, one that came from the previous animal is cleared and one that
    // was typed stays.
    this.DOB = now?.DOB || (this.DOB === before?.DOB ? '' : this.DOB)
    // A correction has nothing to do with what was weighed since.
    this.HistoricWeighings = weighed(now?.HeightWeights).filter(({ WeighDate }) => !isLater(WeighDate, this.Recorded)).map((weighing) =>
      new CH_Weight().restore(weighing)
    )
    if (!isTyped) this.BirthWeight = this.listedBirthWeight()
  }

  private listedBirthWeight(): string {
    // Uses the practice's figures and not the edited rows, so a correction doesn't change what
    // counts as listed.
    return String(birthWeightOf({ DOB: this.DOB, HeightWeights: this.HistoricWeighings.flatMap(({ HistoricData }) => HistoricData ?? []) }) ?? '')
  }

  private hasOwnBirthWeight(): boolean {
    // Typing the very figure that the list gives makes no difference: 47 over a listed 47 still
    // counts as not typed.
    return isEntered(this.BirthWeight) && this.BirthWeight !== this.listedBirthWeight()
  }

  addWeighing(): void {
    this.NewWeighings.push(new CH_Weight())
  }

  /** The last one leaves a blank one behind. */
  removeWeighing({ Row }: CH_Weight): void {
    this.NewWeighings = this.NewWeighings.filter((weighing) => weighing.Row !== Row)
    if (!this.NewWeighings.length) this.NewWeighings = [new CH_Weight({ WeighDate: dayStart(this.Recorded) ?? '' })]
  }

  /** Weighings that were added or removed stay so. */
  override keepOf({ NewWeighings }: CH_HW): void {
    // The given list decides which rows there are: those also found here keep their values, and
    // the others start with just their ID and date.
    this.NewWeighings = NewWeighings.map(({ Row, WeighDate }) =>
      this.NewWeighings.find((weighing) => weighing.Row === Row) ?? new CH_Weight({ Row, WeighDate })
    )
  }

  isOfBirth({ WeighDate }: CH_Weight): boolean {
    return sameDay(WeighDate, this.DOB)
  }

  /** All that count, the oldest first. */
  get Weighings(): CH_Weight[] {
    // A row from the day of birth is left out because BirthWeight stands for it; the curve would
    // show that day twice.
    return weighed([...this.HistoricWeighings, ...this.NewWeighings].filter((weighing) => !weighing.IsDeleted && !this.isOfBirth(weighing)))
  }

  private get Birth(): Weighing | null {
    return weightIn(this.BirthWeight) ? { WeighDate: this.DOB, Weight: this.BirthWeight } : null
  }

  /** What a chart shows. */
  get Curve(): readonly Weighing[] {
    return [...(this.Birth ? [this.Birth] : []), ...this.Weighings]
  }

  /** From birth, or the first two weeks, to the last weighing between the 8th and the 12th week, or the newest one of now. */
  get Growth(): Growth {
    // An unknown age becomes Infinity, so such a weighing is never within the limit.
    const isUntil = (days: number) => ({ WeighDate }: CH_Weight): boolean => (calendarDays(this.DOB, WeighDate) ?? Infinity) <= days
    const young = this.Weighings.filter(isUntil(84))
    return {
      first: this.Birth ?? young.find(({ WeighDate }) => isNewborn(this.DOB, WeighDate)),
      last: young.findLast(({ WeighDate }) => (calendarDays(this.DOB, WeighDate) ?? 0) >= 56) ?? weighed(this.NewWeighings).findLast(isUntil(84)),
    }
  }

  override isBlank(): boolean {
    return !this.hasOwnBirthWeight() && !this.Notes && !isBornOtherwise(this)
      && [...this.HistoricWeighings.filter((weighing) => !this.isOfBirth(weighing)), ...this.NewWeighings].every((weighing) => weighing.isBlank())
  }

  override problems(): Problems {
    // The notes are about the birth weight, so notes without one ask for it.
    const birthWeight = isEntered(this.BirthWeight) ? numberProblem(this.BirthWeight, { min: 0 }) : this.Notes && missing(res.BirthWeight)
    return {
      ...Object.assign({}, ...[...this.HistoricWeighings, ...this.NewWeighings].map((weighing) => weighing.problems(this.DOB))),
      ...(birthWeight && { BirthWeight: birthWeight }),
      ...(isEntered(this.BirthWeight) && !this.DOB && { DOB: missing(res.Dob) }),
    }
  }

  toJSON(): object {
    // IsDOB is worked out while writing, so it fits the day of birth as it is then.
    const marked = (weighings: readonly CH_Weight[]) => weighings.map((weighing) => ({ ...weighing, IsDOB: this.isOfBirth(weighing) }))
    return {
      ...this,
      HistoricWeighings: marked(this.HistoricWeighings),
      NewWeighings: marked(this.NewWeighings),
      _HistoricWeighingsToDisplay: marked(this._HistoricWeighingsToDisplay),
      _NewWeighingsToDisplay: marked(this._NewWeighingsToDisplay),
    }
  }
}
