import { upper } from '@/core/ids'
import type { Named } from '@/core/values'

/** A sub-account of a client, to which a visit can be charged. */
export class AnimalReference implements Named {
  ID = ''
  Name = ''

  constructor(stored: Partial<Named>) {
    this.ID = upper(stored.ID)
    this.Name = stored.Name ?? ''
  }
}
