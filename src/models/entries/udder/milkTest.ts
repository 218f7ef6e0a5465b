/*
 * Records one grade for each quarter of the udder, demands at least one of them, and writes them
 * in the order of limbs, both to the report line and to the payload.
 */
import type { Problems } from '@/core/editing'
import { res } from '@/core/texts'
import { limbs, type Limb } from '@/static/limbs'
import type { Grade } from '@/static/udder'
import { udderDataTypes } from '../../tasks/ownTables'
import type { Mapping } from '../AnimalForm'
import { storedFirst, storedLast, UdderForm } from './udderForm'

/** A California Mastitis Test: how the milk of each quarter thickens. */
export class Udder_CMT extends UdderForm implements Record<Limb, Grade | null> {
  readonly Row = udderDataTypes.CMT
  /** Null for a quarter that wasn't tested. */
  FL: Grade | null = null
  FR: Grade | null = null
  BL: Grade | null = null
  BR: Grade | null = null
  Notes = ''

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  private isTested(): boolean {
    // Compares with null and not by truthiness, so a falsy grade would still count as tested.
    return limbs.some((quarter) => this[quarter] !== null)
  }

  isBlank(): boolean {
    // Notes alone make the record worth keeping, though problems() goes on asking for a quarter.
    return !this.isTested() && !this.Notes
  }

  override problems(): Problems {
    // Each quarter carries the message until one is graded; then it goes from all four at once.
    return { ...super.problems(), ...(!this.isTested() && Object.fromEntries(limbs.map((quarter) => [quarter, res.AtLeastOneIsRequired]))) }
  }

  protected reportLine(): readonly unknown[] {
    return [...this.dayAndAnimal(), ...limbs.map((quarter) => this[quarter]), this.Notes]
  }

  toPayload(ID?: string): string {
    return this.write(Udder_CMTMapping, { DataID: ID })
  }
}

const Udder_CMTMapping: Mapping<Udder_CMT> = { keys: [...storedFirst, ...limbs, 'Notes', ...storedLast], dropped: [] }
