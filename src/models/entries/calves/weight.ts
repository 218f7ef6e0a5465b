import { isLater, sameDay, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { emptyGuid, sameId } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived, load } from '@/core/model'
import { isEntered, type Typed } from '@/core/values'
import { _getAnimal, type Animal } from '@/models/clients/animals'
import { firstWeightOf, weighed, type Weighing } from '@/models/clients/growth'
import { Part } from '../parts'

/** A day of birth that came from nobody's list. */
export function isBornOtherwise({ DOB, Whose }: Pick<Part, 'Whose'> & { DOB: WallTime }): boolean {
  const listed = _getAnimal(Whose)
  return !!DOB && (listed ? !sameDay(DOB, listed.DOB) : sameId(Whose, emptyGuid()))
}

/** What an animal weighs now, and has weighed at birth. */
export class BF_HW extends Part {
  readonly EventDate = derived(() => this.Recorded)
  BirthWeight: Typed = ''
  readonly _BirthWeight = derived(() => this.BirthWeight)
  Weight: Typed = ''
  /** By its name. */
  Stage = ''
  Notes = ''
  DOB: WallTime = ''
  /** The birth weight was typed; otherwise it is that of the herd's list. */
  EditBW = true
  readonly _EditBW = derived(() => this.EditBW)
  readonly showBW = derived(() => !this.EditBW)
  readonly _showBW = derived(() => this.showBW)

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override changeAnimal(now: Animal | null, before: Animal | null): void {
    this.DOB = now?.DOB || (this.DOB === before?.DOB ? '' : this.DOB)
    const known = now && firstWeightOf(now)
    if (known !== null || !this.EditBW) this.BirthWeight = String(known ?? '')
    this.EditBW = known === null
  }

  /** What the practice knows until its day, the oldest first. This weighing may have come back from there, and be corrected now. */
  get Known(): readonly Weighing[] {
    const isOwn = (date: WallTime): boolean => isEntered(this.Weight) && sameDay(date, this.Recorded)
    return weighed(_getAnimal(this.Whose)?.HeightWeights).filter(({ WeighDate }) => !isLater(WeighDate, this.Recorded) && !isOwn(WeighDate))
  }

  get Birth(): Weighing {
    return { WeighDate: this.DOB, Weight: this.BirthWeight }
  }

  get Now(): Weighing {
    return { WeighDate: this.Recorded, Weight: this.Weight }
  }

  /** What a chart shows. A birth weight from the herd's list lies among its weighings. */
  get Curve(): readonly Weighing[] {
    return [...(this.EditBW ? [this.Birth] : []), ...this.Known, this.Now]
  }

  override isBlank(): boolean {
    return (!this.EditBW || !isEntered(this.BirthWeight)) && !isEntered(this.Weight) && !this.Stage && !this.Notes && !isBornOtherwise(this)
  }

  override problems(): Problems {
    return numberProblems(this, { BirthWeight: { min: 0 }, Weight: { min: 0 } })
  }
}

/** Only the beef forms store what their screens once needed. */
export const screenNames = ['_BirthWeight', '_EditBW', 'showBW', '_showBW', '_Reason'] as const
