import { calendarDays, type WallTime } from '@/core/dates'
import { load, Model } from '@/core/model'
import { isEntered } from '@/core/values'
import { gainOf, isNewborn, type Growth, type Weighing } from '@/models/clients/growth'
import { DatedPart, Part } from '../parts'
import { BF_HW } from '../calves/weight'

/** What an animal carries on its ribs. */
export class BF_BCS extends Part {
  /** "0.25" to "5.00". */
  Score: string | null = null
  Comments = ''

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override isBlank(): boolean {
    return !this.Score && !this.Comments
  }
}

/** A day on which a cow was in heat. */
export class BF_HEAT extends DatedPart {
  constructor(stored?: object) {
    super()
    load(this, stored)
  }
}

/** A day on which a calf was weaned from its mother: she is dry from then on. */
export class BF_DRY extends BF_HEAT {}

export class BF_SERVICE extends DatedPart {
  Method = ''
  BullName = ''

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override isBlank(): boolean {
    return super.isBlank() && !this.Method && !this.BullName
  }
}

/** For how long a bull ran with a group of cows. */
export class BF_BULL extends Model {
  /** The group's ID in lower case. */
  Group: string | null = null
  DateIn: WallTime = ''
  DateOut: WallTime = ''

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  isBlank(): boolean {
    return !this.Group && !this.DateIn && !this.DateOut
  }
}

/** All periods of a bull, which are edited together. Blank ones aren't stored. */
export class BullPeriods extends Part {
  Periods: BF_BULL[]

  constructor(stored: readonly object[] = []) {
    super()
    this.Periods = (stored.length ? stored : [{}]).map((period) => new BF_BULL(period))
  }

  add(): void {
    this.Periods.push(new BF_BULL())
  }

  remove(period: BF_BULL): void {
    this.Periods = this.Periods.filter((one) => one !== period)
    if (!this.Periods.length) this.add()
  }

  override isBlank(): boolean {
    return this.Periods.every((period) => period.isBlank())
  }

  toJSON(): BF_BULL[] {
    return this.Periods.filter((period) => !period.isBlank())
  }
}

/** The weight of a beef animal, and how it has grown since its birth and since its last weighing. */
export class GrowingWeight extends BF_HW {
  /** On the day of recording it weighs what is entered now. */
  private get before(): readonly Weighing[] {
    return isEntered(this.Weight) ? this.Known.filter(({ WeighDate }) => (calendarDays(WeighDate, this.Recorded) ?? 0) > 0) : this.Known
  }

  get Growth(): Growth {
    return {
      first: this.before.find(({ WeighDate }) => isNewborn(this.DOB, WeighDate)) ?? this.Birth,
      last: isEntered(this.Weight) ? this.Now : this.before.at(-1),
    }
  }

  get DLWG(): string | null {
    return gainOf(this.Growth)
  }

  /** Since the last weighing. */
  get DLWGP(): string | null {
    return isEntered(this.Weight) ? gainOf({ first: this.before.at(-1), last: this.Now }) : null
  }
}
