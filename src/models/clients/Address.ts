import { load, Model } from '@/core/model'
import { res } from '@/core/texts'
import type { AddressRecord } from '@/data/contract'
import { fullAddress } from '@/data/clientRow'

/** A postal address. A position fix writes numbers. */
export class Address extends Model implements AddressRecord {
  Line1 = ''
  Line2 = ''
  Line3 = ''
  Postcode = ''
  County = ''
  Country = ''
  Latitude: string | number = ''
  Longitude: string | number = ''

  constructor(stored?: Partial<AddressRecord> | null) {
    super()
    load(this, stored)
  }

  /** All of it in one line. */
  get Full(): string {
    return fullAddress(this)
  }
}

/** How the language on screen writes an address: name, three lines, postcode and county, each in its place. */
export const getAddressLayoutString = (): string => res.AddressLayout.replace(/ ?\\ ?n ?/g, '\n')
