/*
 * Grades a calf's blood results and its first milk from what was typed. For blood, the shared base
 * class reads the result, asks its subclass for two limits and derives the interpretation and its
 * key from them. First milk is graded against three limits that depend on the purpose of the feed.
 * The stored values are loaded over the defaults when a part is made, and the grades follow from
 * the fields.
 */
import { dayStart, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblem } from '@/core/limits'
import { derived, load } from '@/core/model'
import { format, missing, res } from '@/core/texts'
import { isEntered, TryParseFloat, type Typed } from '@/core/values'
import type { LookupPair } from '@/data/libraries/lookups'
import { calfHealthInterpretations } from '@/static/calfHealth'
import { keyOf } from '@/static/options'
import type { AnimalForm } from '../AnimalForm'
import { Part } from '../parts'

/** Blood that tells how much of its first milk a calf has taken up. */
export abstract class CH_Test extends Part {
  SampleDate: WallTime = ''
  SampleID = ''
  TestDate: WallTime = ''
  Result: Typed = ''
  readonly Interpretation = derived(() => this.interpret())
  readonly InterpretationKey = derived(() => keyOf(calfHealthInterpretations, this.Interpretation) ?? undefined)

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  /** From which results on the supply was moderate, and from which it was good. */
  protected abstract limits(): readonly [medium: number, high: number]

  private interpret(): string {
    const result = TryParseFloat(this.Result, 0)
    // Both limits belong to the band above them: with 10 and 20, a result of 19.99 is in the
    // middle band and 20 in the top one.
    const [medium, high] = this.limits()
    // Put as a negation so that NaN ends here too, along with zero and negative results.
    if (!(result > 0)) return ''
    return calfHealthInterpretations[result >= high ? 0 : result >= medium ? 1 : 2].value
  }

  override tell(record: Pick<AnimalForm, 'EventDate' | 'UID'>): this {
    super.tell(record)
    // While neither an ID nor a result is entered, both dates follow the record's day. After that
    // they stay as they are when the record moves.
    if (this.isBlank()) this.SampleDate = this.TestDate = dayStart(record.EventDate) ?? ''
    return this
  }

  override isBlank(): boolean {
    // The dates don't count, because tell fills them in by itself.
    return !this.SampleID && !isEntered(this.Result)
  }

  override problems(): Problems {
    const result = numberProblem(this.Result, {})
    return result ? { Result: result } : {}
  }
}

/** Zinc sulphate turbidity, in units. */
export class CH_ZST extends CH_Test {
  protected override limits() {
    return [10, 20] as const
  }
}

/** Total serum protein, in g/dl. */
export class CH_PROTEIN extends CH_Test {
  protected override limits() {
    return [5, 5.5] as const
  }
}

/**
 * In upper case, as bandsOf raises the purpose to upper case before comparing.
 */
const laterFeed = '3570BDFB-6DCA-4E1C-9054-2355F045C606'

/** In g/l: from which qualities on colostrum is medium, good and excellent. */
const bandsOf = (purpose: string): readonly number[] => (purpose.toUpperCase() === laterFeed ? [40, 65, 90] : [50, 80, 110])

/**
 * From worst to best: the number of limits reached is the index, so there must be one name more
 * than there are limits.
 */
export const colostrumQualities = ['Poor', 'Medium', 'Good', 'Excellent'] as const

/** What a calf was fed first. */
export class CH_COLOSTRUM extends Part {
  /** From which cow: a known one, or what was typed. */
  Cow: LookupPair | string = ''
  readonly _Cow = derived(() => this.Cow)
  PurposeID = ''
  /** In litres, within six hours. */
  Volume: Typed = ''
  readonly _Volume = derived(() => this.Volume)
  MethodID = ''
  /** In g/l. */
  Result: Typed = ''
  readonly InterpretationKey = derived(() => {
    const result = TryParseFloat(this.Result, null)
    // A result of 0 is a number and gives 'Poor'; only an unreadable one or a missing purpose
    // gives no grade. With limits of 50, 80 and 110, a result of 85 reaches two and gives 'Good'.
    return result === null || Number.isNaN(result) || !this.PurposeID
      ? ''
      : colostrumQualities[bandsOf(this.PurposeID).filter((limit) => result >= limit).length]!
  })

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override isBlank(): boolean {
    return this.Result === '' && !this.Cow && this.Volume === ''
  }

  override isEmptied(): boolean {
    return this.isBlank() && !this.PurposeID && !this.MethodID
  }

  override problems(): Problems {
    // Zero has its own branch because a minimum of 0 lets it through, as it does for the result
    // below.
    const volume = this.Volume === ''
      ? missing(res.VolumeFedIn6Hours)
      : TryParseFloat(this.Volume, 0) === 0
      ? format(res.FORMATO0FORMATCMustBeGreaterThanFORMATO1FORMATC, res.VolumeFedIn6Hours, 0)
      : numberProblem(this.Volume, { min: 0 })
    const result = this.Result === '' ? missing(res.Result) : numberProblem(this.Result, { min: 0 })
    return {
      ...(!this.PurposeID && { PurposeID: missing(res.Purpose) }),
      ...(volume && { Volume: volume }),
      ...(!this.MethodID && { MethodID: missing(res.MethodOfMeasurement) }),
      ...(result && { Result: result }),
    }
  }
}
