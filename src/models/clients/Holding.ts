import { upper } from '@/core/ids'
import { load, Model } from '@/core/model'
import { TryParseInt } from '@/core/values'
import type { HoldingRecord, TargetGrowthRate } from '@/data/contract/clients'
import { holdingTypeOf } from '@/static/clients'
import { counted } from '@/static/units'
import { Address } from './Address'

/** A farm unit of a client: a herd or flock at a place, with its official number. Stored and sent inside its client. */
export class Holding extends Model implements HoldingRecord {
  ID = ''
  Name = ''
  Animals = 0
  /** Days after calving before the first service. */
  VWP = 42
  TargetGrowthRate: TargetGrowthRate | null = null
  Bulls: string[] = []
  /** Takes part in a new task. */
  IsSelected = true
  Species = 'Cattle'
  Area = ''
  Number = ''
  CustomerID = ''
  BusinessID = ''
  /** A holding type's ID. */
  Type = ''
  Address = new Address()
  Sloc = ''
  /** The account at the national cattle-tracing service. */
  CTS_UserID = ''
  CTS_Password = ''
  CTS_ConfirmedPassword = ''

  constructor(stored?: Partial<HoldingRecord> | null) {
    super()
    const { Address: address, ...fields } = stored ?? {}
    load(this, fields)
    this.ID = upper(this.ID)
    this.Animals = TryParseInt(this.Animals, 0)
    this.VWP = TryParseInt(this.VWP, 42)
    this.Address = new Address(address)
    // Cattle is what a holding keeps when nobody said so: then nothing is known of its type either.
    if (!this.Type && this.Species !== 'Cattle') this.Type = holdingTypeOf(this.Species) ?? ''
  }

  get NameWithAnimals(): string {
    return `${this.Name} (${counted(this.Animals, 'Animals')})`
  }
}
