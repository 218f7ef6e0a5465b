import { emptyGuid } from '@/core/ids'
import { derived, load } from '@/core/model'
import { calfHealthOptions, calvingCodes, cowHealthOptions } from '@/static/calving'
import { keyOf } from '@/static/options'
import { DatedPart } from '../parts'

/** A calving, and how cow and calf came through it. */
export class BF_CALVING extends DatedPart {
  CalvingCode = ''
  CowHealth = ''
  CalfHealth = ''
  /** The calf's record; the empty ID for one that is not in the herd's list. */
  CalfUID = emptyGuid()
  CalfID = ''
  readonly CalvingCodeKey = derived(() => keyOf(calvingCodes, this.CalvingCode))
  readonly CowHealthKey = derived(() => keyOf(cowHealthOptions, this.CowHealth))
  readonly CalfHealthKey = derived(() => keyOf(calfHealthOptions, this.CalfHealth))

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override isBlank(): boolean {
    return super.isBlank() && !this.CalvingCode && !this.CowHealth && !this.CalfHealth && !this.CalfID
  }
}

/** Only the newer forms store the keys of the answers. */
export const calvingKeys = ['CalvingCodeKey', 'CowHealthKey', 'CalfHealthKey'] as const
