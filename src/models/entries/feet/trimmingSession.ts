import type { Problems } from '@/core/editing'
import { sameId } from '@/core/ids'
import { load, Model } from '@/core/model'
import { format, res } from '@/core/texts'
import type { Named } from '@/core/values'
import { fd_LimbComments, hoofText } from '@/static/hoof'
import { limbs, type Limb } from '@/static/limbs'
import { AnimalForm, type Mapping } from '../AnimalForm'
import { adviceIn, advices, trimOn, trims, type SessionFoot, type SessionTrim } from './sessionRecords'

const lesionIDs = {
  dermatitis: '2202E61F-D949-4C23-A52C-D0F37A71ECAA',
  foul: '8EDE2850-C325-45EC-8701-58D1CAA5845A',
  jointSepsis: '757DEE2F-8FDA-45C8-BDBA-4D1982A47545',
}

export interface FarmDynamic_Diagnosis extends Named {
  /** From 1, light, to 4; empty until somebody has said it. */
  Score: number | ''
}

const isDermatitis = ({ ID }: Named): boolean => sameId(ID, lesionIDs.dermatitis)
const fixedComments = fd_LimbComments.map(({ Name }) => Name)

/** What was found and done on one foot. */
export class FarmDynamic_Hoof extends Model implements SessionFoot {
  Name = ''
  LimbComment = ''
  /** The practice knows it of a foot that nobody touched, too: whether one was trimmed, its treatments say. */
  IsRoutine: boolean | null = true
  Diagnoses: FarmDynamic_Diagnosis[] = []
  Treatments: Named[] = []
  /** The stage of digital dermatitis. */
  DDS: string | null = null

  constructor(stored: object) {
    super()
    load(this, stored)
    if ((stored as Partial<FarmDynamic_Hoof>).IsRoutine === null) this.IsRoutine = null
  }

  isBlank(): boolean {
    return !this.LimbComment && !this.Diagnoses.length && !this.Treatments.length
  }

  isOnlyTrimmed(): boolean {
    return !this.LimbComment && !this.Diagnoses.length && this.Treatments.length === 1 && !!trimOn(this)
  }

  /** At most one stands on a foot. */
  setTrim(trim: SessionTrim | undefined): void {
    const others = this.Treatments.filter(({ ID }) => !Object.values(trims).some((one) => sameId(one.ID, ID)))
    this.Treatments = trim ? [...others, { ...trims[trim] }] : others
    this.IsRoutine = trim ? trim === 'Routine' : null
  }

  toggleTreatment({ ID, Name }: Named): void {
    const others = this.Treatments.filter((one) => !sameId(one.ID, ID))
    this.Treatments = others.length < this.Treatments.length ? others : [...others, { ID, Name }]
  }

  getDiagnosis(id: string): FarmDynamic_Diagnosis | undefined {
    return this.Diagnoses.find(({ ID }) => sameId(ID, id))
  }

  /** The lesion that still needs its score. */
  get pending(): FarmDynamic_Diagnosis | undefined {
    return this.Diagnoses.find(({ Score }) => !Score)
  }

  /** What was typed here stays one comment, though it may begin like one that is offered. */
  #typed = ''

  /** Of the comments that are offered, and in somebody's own words. */
  get comments(): { CommentIDs: string[]; CommentNote: string } {
    const typed = this.#typed
    if (typed && this.LimbComment.endsWith(typed))
      return { CommentIDs: this.LimbComment.slice(0, -typed.length).split(', ').filter(Boolean), CommentNote: typed }
    const all = this.LimbComment.split(', ')
    return { CommentIDs: all.filter((one) => fixedComments.includes(one)), CommentNote: all.filter((one) => !fixedComments.includes(one)).join(', ') }
  }

  comment({ CommentIDs = this.comments.CommentIDs, CommentNote = this.comments.CommentNote }: { CommentIDs?: readonly string[]; CommentNote?: string }): void {
    this.#typed = CommentNote
    this.LimbComment = [...CommentIDs, CommentNote].filter(Boolean).join(', ')
  }
}

/** What was found and done on one cow of a trimming session. */
export class FarmDynamic extends AnimalForm {
  /** Left from when a correction was stored as a new entry. */
  DataEntryID: string | null = null
  /** In weeks. */
  RecheckDate: number | null = null
  CowComment = ''
  FL = new FarmDynamic_Hoof({ Name: 'FL' })
  FR = new FarmDynamic_Hoof({ Name: 'FR' })
  BL = new FarmDynamic_Hoof({ Name: 'BL' })
  BR = new FarmDynamic_Hoof({ Name: 'BR' })

  constructor(payload: Partial<FarmDynamic> = {}) {
    super()
    this.restore({ ...payload, DataEntryID: null })
    for (const Name of limbs) this[Name] = new FarmDynamic_Hoof({ ...payload[Name], Name })
  }

  isBlank(): boolean {
    return !this.RecheckDate && !this.CowComment && limbs.every((limb) => this[limb].isBlank())
  }

  override isDefault(): boolean {
    return this.isBlank()
  }

  /** A lesion without its score would say too little. */
  override problems(): Problems {
    const pending = limbs.flatMap((limb) => {
      const lesion = this[limb].pending
      return lesion ? [[limb, format(res.ScoreFORMATO0FORMATCFrom1To4, hoofText(lesion.Name))]] : []
    })
    return { ...super.problems(), ...(Object.fromEntries(pending) as Problems) }
  }

  /** Names a lesion, which then needs a score; takes the score back; takes the lesion back. */
  tapLesion(limb: Limb, { ID, Name }: Named): void {
    const foot = this[limb]
    const known = foot.getDiagnosis(ID)
    const others = foot.Diagnoses.filter((one) => one !== known && one.Score)
    foot.Diagnoses = known && !known.Score ? others : [...others, { ID, Name, Score: '' }]
    if (!known) return
    this.withdrawAdvice(known)
    if (isDermatitis(known)) foot.DDS = null
  }

  /** Scores the lesion that was named last. Gives whether its stage is to be told, too. */
  score(limb: Limb, score: number): boolean {
    const lesion = this[limb].pending
    if (!lesion) return false
    lesion.Score = score
    this.advise(adviceOn(lesion, score))
    return isDermatitis(lesion)
  }

  private advise(key: Advice | null): void {
    const said = this.CowComment.trim()
    if (!key || adviceIn(said, key)) return
    const advice = key === 'ReferToVet' ? `${res[key]}.` : res[key]
    this.CowComment = `${said}${said && !/[!;,.:?]$/.test(said) ? '.' : ''} ${advice}`.trim()
  }

  /** As long as another foot has the lesion, the advice holds. */
  private withdrawAdvice({ ID }: Named): void {
    const isElsewhere = limbs.some((limb) => this[limb].getDiagnosis(ID)?.Score)
    const key = adviceOn({ ID }, 0)
    const advice = key && adviceIn(this.CowComment, key)
    if (!advice || isElsewhere) return
    const withStop = this.CowComment.includes(`${advice}.`) ? `${advice}.` : advice
    this.CowComment = this.CowComment.replace(withStop, '').replace('  ', ' ').trim()
  }

  toPayload(): string {
    return this.write(FarmDynamic_FormMapping)
  }
}

type Advice = (typeof advices)[number]

/** It is written in the language of who trims: the farmer reads it. */
function adviceOn({ ID }: Pick<Named, 'ID'>, score: number): Advice | null {
  if (sameId(ID, lesionIDs.foul)) return 'RequiresInjectionConsultVet'
  if (sameId(ID, lesionIDs.jointSepsis)) return 'ReferToVet'
  return score === 4 ? 'SeekVetAdvice' : null
}

export const FarmDynamic_FormMapping: Mapping<FarmDynamic> = {
  keys: ['DataEntryID', 'UID', 'ManagementID', 'ID', 'EventDate', 'RecheckDate', 'CowComment', 'FL', 'FR', 'BL', 'BR'],
  dropped: [],
}
