import { dayStart, minusDays, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import type { Named } from '@/core/values'
import { mergeLookupComments } from '@/data/libraries/names'
import { getDiagnosisColour, isLamenessTrim, LamenessConsts, UnknownClawConsts } from '@/static/claws'
import { limbFields, limbs, type Limb } from '@/static/limbs'
import { getMobilityScoringToUse } from '@/static/mobility'
import { AnimalForm, type Mapping } from '../AnimalForm'

/** A lesion with its score from "1", light, to "4". */
export class Lameness_Diagnosis extends Model {
  ID = ''
  Name = ''
  Score = ''
  readonly Colour = derived(() => getDiagnosisColour(this.Score))
  readonly FullName = derived(() => (this.Score ? `${this.Name} (${this.Score})` : this.Name))

  constructor(stored: Partial<Lameness_Diagnosis>) {
    super()
    load(this, stored)
    this.Score = String(this.Score)
  }
}

/** What was found and done on a zone of a foot. The trim lies in an area of its own. */
export class Lameness_Area extends Model {
  ID = ''
  /** As it was called in the language of whoever recorded it. */
  Name = ''
  Diagnoses: Lameness_Diagnosis[] = []
  Treatments: Named[] = []

  constructor({ Diagnoses = [], ...stored }: Partial<Lameness_Area>) {
    super()
    load(this, stored)
    this.Diagnoses = Diagnoses.map((one) => new Lameness_Diagnosis(one))
  }

  get isEmpty(): boolean {
    return !this.Diagnoses.length && !this.Treatments.length
  }
}

/** What was typed, and what was chosen of the practice's comments. */
interface Comment {
  CommentNote?: string
  CommentIDs?: readonly string[]
}

type StoredHoof = Partial<Lameness_Hoof> & { LimbComment?: string }

export class Lameness_Hoof extends Model {
  readonly Name: Limb
  LimbCommentNote = ''
  /** Of the practice's comments. */
  LimbComments: string[] = []
  Area: Lameness_Area[] = []
  /** Trimmed as a routine, without anything found. */
  Preventative = false
  readonly LimbCommentsCombined = derived(() => mergeLookupComments(this.LimbComments, this.LimbCommentNote, 'Lameness_LimbComments'))

  /** Keys of other versions, which go back into the payload. */
  readonly #others: object

  constructor(Name: Limb, { Area = [], ...stored }: StoredHoof = {}) {
    super()
    this.Name = Name
    // Older records have the comment under its other name.
    load(this, { ...stored, Name, LimbCommentNote: stored.LimbCommentNote ?? stored.LimbComment })
    this.Area = Area.map((area) => new Lameness_Area(area))
    this.#others = Object.fromEntries(Object.entries(stored).filter(([key]) => !(key in this)))
  }

  get isBlank(): boolean {
    return !this.Area.length && !this.hasComments
  }

  get hasComments(): boolean {
    return !!this.LimbCommentNote || this.LimbComments.length > 0
  }

  /** Nothing was recorded by hand. */
  get isOnlyTrimmed(): boolean {
    return !this.hasComments && this.Area.every(({ Diagnoses, Treatments }) => !Diagnoses.length && Treatments.every(isLamenessTrim))
  }

  findArea(id: string): Lameness_Area | undefined {
    return this.Area.find(({ ID }) => sameId(ID, id))
  }

  insertTrim(isPreventative: boolean): this {
    this.Preventative = isPreventative
    this.Area.push(new Lameness_Area({
      ID: UnknownClawConsts[this.Name],
      Name: res[`${this.Name}Hoof`],
      Treatments: [{ ID: LamenessConsts.Trim, Name: isPreventative ? res.PreventativeTrim : res.TherapeuticTrim }],
    }))
    return this
  }

  /** Changes what is recorded on an area, which is there only as long as that is something. */
  private change(id: string, name: string, changes: (area: Lameness_Area) => void): void {
    if (!this.findArea(id)) this.Area.push(new Lameness_Area({ ID: id, Name: name }))
    changes(this.findArea(id)!)
    this.Area = this.Area.filter((area) => !area.isEmpty)
  }

  setDiagnosis(area: Named, { ID, Name }: Named, Score: string): void {
    this.change(area.ID, area.Name, ({ Diagnoses }) => {
      const known = Diagnoses.find((one) => sameId(one.ID, ID))
      if (known) known.Score = Score
      else Diagnoses.push(new Lameness_Diagnosis({ ID, Name, Score }))
    })
  }

  removeDiagnosis(area: Named, { ID }: Named): void {
    this.change(area.ID, area.Name, (changed) => void (changed.Diagnoses = changed.Diagnoses.filter((one) => !sameId(one.ID, ID))))
  }

  updateTreatment(area: Named, { ID, Name }: Named): void {
    this.change(area.ID, area.Name, (changed) => {
      const others = changed.Treatments.filter((one) => !sameId(one.ID, ID))
      changed.Treatments = others.length < changed.Treatments.length ? others : [...others, { ID, Name }]
    })
  }

  comment({ CommentNote = this.LimbCommentNote, CommentIDs = this.LimbComments }: Comment): void {
    this.LimbCommentNote = CommentNote
    this.LimbComments = [...CommentIDs]
  }

  removeArea(id: string): void {
    this.Area = this.Area.filter(({ ID }) => !sameId(ID, id))
  }

  toJSON(): object {
    return { ...this, ...this.#others }
  }
}

type Stored = Partial<Lameness_Form> & { CowComment?: string }

/** What was found and done on the feet of one cow. */
export class Lameness_Form extends AnimalForm {
  /** Left from when a correction was stored as a new entry. */
  DataEntryID: string | null = null
  LF = new Lameness_Hoof('FL')
  RF = new Lameness_Hoof('FR')
  LH = new Lameness_Hoof('BL')
  RH = new Lameness_Hoof('BR')
  /** When she is to be looked at again; empty when she isn't. */
  RecheckDate: WallTime = ''
  RecheckWeeks: number | null = null
  CowCommentNote = ''
  /** Of the practice's comments. */
  CowComments: string[] = []
  /** How well she walked. */
  Score: string | null = null
  MobilityOutOf = getMobilityScoringToUse().outOf
  /** In the order in which they were chosen. */
  PreventativeHoof: Limb[] = []
  /** Every cow gets a preventative trim on all feet, unless something else is recorded. */
  DefaultPreventative = false
  /** Left from when the note on screen was kept beside that of its foot. */
  CurrentLimbCommentNote = ''

  constructor(payload: Stored = {}) {
    super()
    const { LF, RF, LH, RH, CowComment, ...fields } = payload
    this.restore({ ...fields, DataEntryID: null, CowCommentNote: fields.CowCommentNote ?? CowComment })
    const feet = { LF, RF, LH, RH }
    for (const limb of limbs) this[limbFields[limb]] = new Lameness_Hoof(limb, feet[limbFields[limb]] ?? {})
    if (this.DefaultPreventative && !LF) this.trimAll()
  }

  get feet(): readonly Lameness_Hoof[] {
    return limbs.map((limb) => this.foot(limb))
  }

  foot(limb: Limb): Lameness_Hoof {
    return this[limbFields[limb]]
  }

  /** Where choosing a cow says that she was trimmed, that of another form doesn't: nobody has chosen her here. */
  override takeOver(uid: string, id: string | null): this {
    return this.DefaultPreventative ? this : super.takeOver(uid, id)
  }

  private trimAll(): void {
    for (const limb of limbs.toReversed()) this.addPreventiveHoof(limb)
  }

  /** The foot then holds its trim alone. */
  addPreventiveHoof(limb: Limb): void {
    this.deletePreventativeHoof(limb)
    this.foot(limb).insertTrim(true)
    this.PreventativeHoof.push(limb)
  }

  /** Empties the foot. */
  deletePreventativeHoof(limb: Limb): void {
    this[limbFields[limb]] = new Lameness_Hoof(limb)
    this.PreventativeHoof = this.PreventativeHoof.filter((one) => one !== limb)
  }

  /** Something was found on it, or is about to be. */
  addTherapeuticHoof(limb: Limb): void {
    if (this.foot(limb).Preventative) this.deletePreventativeHoof(limb)
    const foot = this.foot(limb)
    if (!foot.Area.some(({ Treatments }) => Treatments.some(isLamenessTrim))) foot.insertTrim(false)
  }

  /** So many weeks from the day of the record. It stays that day when the record's is corrected: somebody may have noted it. */
  setRecheckWeeks(weeks: number | null): void {
    this.RecheckWeeks = weeks
    this.RecheckDate = (weeks && minusDays(dayStart(this.EventDate), -7 * weeks)) || ''
  }

  /** A day of its own is no longer so many weeks away. */
  addRecheckDate(day: WallTime | null): void {
    this.RecheckWeeks = null
    this.RecheckDate = dayStart(day) ?? ''
  }

  /** On the practice's scale; the same again takes it back. */
  setScore(score: string): void {
    this.Score = score === this.Score ? null : score
    this.MobilityOutOf = getMobilityScoringToUse().outOf
  }

  comment({ CommentNote = this.CowCommentNote, CommentIDs = this.CowComments }: Comment): void {
    this.CowCommentNote = CommentNote
    this.CowComments = [...CommentIDs]
  }

  /** What was recorded besides the feet. */
  private get hasNotes(): boolean {
    return !!(this.RecheckDate || this.CowCommentNote || this.CowComments.length || this.Score)
  }

  isBlank(): boolean {
    return !this.hasNotes && this.feet.every((foot) => foot.isBlank)
  }

  private get isTrimmedByDefault(): boolean {
    return this.DefaultPreventative && !this.hasNotes && !this.ChildDataEntries.length && this.feet.every((foot) => foot.Preventative && foot.isOnlyTrimmed)
  }

  override get isToldByChoice(): boolean {
    return this.hasAnimal() && this.isTrimmedByDefault
  }

  override isDefault(): boolean {
    return (this.isBlank() && !this.ChildDataEntries.length) || (!this.hasAnimal() && this.isTrimmedByDefault)
  }

  override carriedOver(): object {
    return { DefaultPreventative: this.DefaultPreventative }
  }

  toPayload(): string {
    return this.write(Lameness_FormMapping)
  }
}

export const Lameness_FormMapping: Mapping<Lameness_Form> = {
  keys: [
    'DataEntryID',
    'UID',
    'ManagementID',
    'ID',
    'LF',
    'RF',
    'LH',
    'RH',
    'EventDate',
    'RecheckDate',
    'RecheckWeeks',
    'CowCommentNote',
    'CowComments',
    'Score',
    'PreventativeHoof',
    'DefaultPreventative',
    'ChildDataEntries',
    'MobilityOutOf',
    'CurrentLimbCommentNote',
  ],
  dropped: [],
}
