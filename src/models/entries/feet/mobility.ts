import { res } from '@/core/texts'
import { pick } from '@/core/values'
import { limbFields, limbs, type LimbField } from '@/static/limbs'
import { AnimalForm, type Mapping } from '../AnimalForm'

/** In the order in which they are named. */
export const feet = limbs.map((limb) => limbFields[limb])
export type Foot = LimbField

/** What may be noted beside a score. */
export interface MobilityNotes extends Record<Foot, boolean> {
  CommentNote: string
  /** Of the practice's comments. */
  CommentIDs: readonly string[]
}

export const blankNotes: MobilityNotes = { LF: false, RF: false, LH: false, RH: false, CommentNote: '', CommentIDs: [] }

/** Those of a stored record. */
export const notesIn = (stored: Readonly<Partial<MobilityNotes> & { Comments?: string }>): MobilityNotes => ({
  ...blankNotes,
  ...pick(stored, (Object.keys(blankNotes) as (keyof MobilityNotes)[]).filter((name) => stored[name] != null)),
  CommentNote: stored.CommentNote ?? stored.Comments ?? '',
})

/** The feet that were noted, "LF,RH". */
export const getMobilityHoof = (noted: Readonly<Partial<Record<Foot, boolean>>>): string =>
  feet.filter((foot) => noted[foot]).map((foot) => res[foot]).join(',')

/** How well a cow walked past. */
export class Mobility_Form extends AnimalForm implements MobilityNotes {
  /** Where she stood: a pen, a batch. */
  Group = ''
  LH = false
  RH = false
  LF = false
  RF = false
  /** "0" to "3", on the international scale "1" to "5". */
  Score = ''
  CommentNote = ''
  CommentIDs: readonly string[] = []
  /** The management group from which she was chosen. The international scale alone stores it. */
  SelectorManagementGroupId: string | null = null

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  protected override restore({ Comments, ...payload }: { CommentNote?: string; Comments?: string }): void {
    // Older records have the comment under its other name.
    super.restore({ ...payload, CommentNote: payload.CommentNote ?? Comments })
  }

  isBlank(): boolean {
    return !this.Score
  }

  toPayload(): string {
    return this.write(Mobility_FormMapping)
  }
}

export class International_Mobility_Form extends Mobility_Form {
  override toPayload(): string {
    return this.write(International_Mobility_FormMapping)
  }
}

export const Mobility_FormMapping: Mapping<Mobility_Form> = {
  keys: ['Group', 'ID', 'UID', 'ManagementID', 'LH', 'RH', 'LF', 'RF', 'Score', 'CommentNote', 'CommentIDs', 'EventDate'],
  dropped: [],
}

export const International_Mobility_FormMapping: Mapping<International_Mobility_Form> = {
  keys: [...Mobility_FormMapping.keys, 'SelectorManagementGroupId'],
  dropped: [],
}
