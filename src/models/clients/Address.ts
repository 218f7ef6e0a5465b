import { load, Model } from '@/core/model'
import { format, res, type Texts } from '@/core/texts'
import type { AddressRecord } from '@/data/contract/clients'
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

/** How a language writes an address: name, three lines, postcode and county, each in its place. */
export const getAddressLayoutString = (texts: Texts = res): string => texts.AddressLayout.replace(/ ?\\ ?n ?/g, '\n')

/** Name and address as they stand on an envelope. */
export function addressLines(
  name: string,
  address: Partial<Record<'Line1' | 'Line2' | 'Line3' | 'Postcode' | 'County', string | null>>,
  texts: Texts = res,
): string[] {
  const { Line1, Line2, Line3, Postcode, County } = address
  const filled = format(getAddressLayoutString(texts), ...[name, Line1, Line2, Line3, Postcode, County].map((part) => part ?? ''))
  return filled.split('\n').map((line) => line.trim()).filter(Boolean)
}
