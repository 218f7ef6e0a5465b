/*
 * Holds one cell count for one cow, and takes it from a stored or empty payload through its checks
 * to the report line and back to JSON.
 */
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { res } from '@/core/texts'
import { isEntered, TryParseFloat, type Typed } from '@/core/values'
import { udderDataTypes } from '../../tasks/ownTables'
import type { Mapping } from '../AnimalForm'
import { storedFirst, storedLast, UdderForm } from './udderForm'

/** The somatic cells in the milk of one cow. */
export class Udder_ICSCC extends UdderForm {
  readonly Row = udderDataTypes.ICSCC
  /** In thousands per ml, as typed. */
  Result: Typed = ''

  constructor(payload: object = {}) {
    super()
    // Must run here and not in a base constructor: the field initialisers follow super(), and
    // would put '' over a restored Result.
    this.restore(payload)
  }

  isBlank(): boolean {
    // 0 is a result, too.
    return !isEntered(this.Result) && TryParseFloat(this.Result, null) === null
  }

  override problems(): Problems {
    // The later spread wins, so a message from numberProblems about Result replaces the one that
    // it is required.
    return { ...super.problems(), ...(this.isBlank() && { Result: res.ResultIsRequired }), ...numberProblems(this, { Result: { min: 0 } }) }
  }

  protected reportLine(): readonly unknown[] {
    return [...this.dayAndAnimal(), this.Result]
  }

  toPayload(ID?: string): string {
    return this.write(Udder_ICSCCMapping, { DataID: ID })
  }
}

const Udder_ICSCCMapping: Mapping<Udder_ICSCC> = { keys: [...storedFirst, 'Result', ...storedLast], dropped: [] }
