// What the stored record of a cow's feet says, without making a record of it: lists and reports read hundreds.
import { res, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { commentWords, getNameFromId } from '@/data/libraries/names'
import { getlameColor, isLamenessTrim } from '@/static/claws'
import { limbFields, limbs, type LimbField } from '@/static/limbs'
import { clawServices, type Service } from '@/static/subServices'
import type { SubService } from '@/models/notes/note'
import { foundIn, type Found, type Lesion, type TrimmedFoot, type Trimming } from '../findings'

export interface StoredFoot {
  Preventative?: boolean
  Area?: readonly { ID: string; Name: string; Diagnoses: readonly Lesion[]; Treatments: readonly Named[] }[]
  LimbComments?: readonly string[]
  LimbCommentNote?: string
  /** The whole comment of older records. */
  LimbComment?: string
}

export interface StoredTrimming extends Found, Partial<Record<LimbField, StoredFoot | null>> {
  RecheckDate?: string | null
  RecheckWeeks?: number | null
  CowComments?: readonly string[]
  CowCommentNote?: string
  /** The whole comment of older records. */
  CowComment?: string
}

/** A lesion or a treatment as the practice calls it now, else as it was stored. */
export const clawText = ({ ID, Name }: Named, texts: Texts = res): string =>
  getNameFromId(['Lameness_CommonDiagnosis', 'Lameness_OtherDiagnosis', 'Lameness_Treatments'], ID, texts) ?? Name

/** In the order of `limbs`. */
export const feetOf = (record: Readonly<Partial<Record<LimbField, StoredFoot | null>>>): StoredFoot[] => limbs.map((limb) => record[limbFields[limb]] ?? {})

export const hasData = ({ Area = [] }: StoredFoot): boolean => Area.some(({ Diagnoses, Treatments }) => Diagnoses.length || Treatments.length)

const isTrimmed = ({ Area = [] }: StoredFoot): boolean => Area.some(({ Treatments }) => Treatments.some(isLamenessTrim))

/** The highest score of its lesions; 0 without any. */
export const worstOn = ({ Area = [] }: StoredFoot): number => Math.max(0, ...Area.flatMap(({ Diagnoses }) => Diagnoses.map(({ Score }) => Number(Score))))

/** Why it was trimmed, in a letter, and how bad it is. */
export function marksOf(foot: StoredFoot): { text: string; colour?: `#${string}` }[] {
  const worst = worstOn(foot)
  const trim = isTrimmed(foot) && { text: (foot.Preventative ? res.Preventative : res.Therapeutic).charAt(0) }
  return [...(trim ? [trim] : []), ...(worst ? [{ text: String(worst), colour: getlameColor(worst) }] : [])]
}

function trimmedFoot(foot: StoredFoot): TrimmedFoot {
  const isFlagged = typeof foot.Preventative === 'boolean'
  return {
    trim: isFlagged && isTrimmed(foot) ? (foot.Preventative ? 'Preventative' : 'Therapeutic') : undefined,
    areas: (foot.Area ?? []).map(({ ID, Name, Diagnoses, Treatments }) => ({
      ID,
      Name,
      lesions: Diagnoses,
      treatments: Treatments.filter((one) => !isFlagged || !isLamenessTrim(one)),
    })),
    comments(texts) {
      const comment = commentWords(foot.LimbComments ?? [], foot.LimbCommentNote ?? foot.LimbComment ?? '', 'Lameness_LimbComments', texts)
      return comment ? [comment] : []
    },
  }
}

export const trimmingIn = (record: Readonly<StoredTrimming>): Trimming => ({
  ...foundIn(record),
  feet: feetOf(record).map(trimmedFoot),
  comment: (texts) => commentWords(record.CowComments ?? [], record.CowCommentNote ?? record.CowComment ?? '', 'Lameness_CowComments', texts),
  recheckWeeks: record.RecheckWeeks ?? null,
  recheckDate: record.RecheckDate ?? '',
})

/** What the practice charges for: feet by the kind of their trim, and every treatment. */
export function clawServicesIn(record: Readonly<StoredTrimming>): SubService[] {
  const feet = feetOf(record).filter(hasData)
  if (!feet.length) return []
  const { totalFeet, dataRecorded, treatments, preventative, therapeutic, preventativeTrim } = clawServices
  const named = ({ ID, text }: Service): Named => ({ ID, Name: text(res) })
  const part = (group: Service, ChildService: Named, Quantity = 1): SubService => ({ Service: named(group), ChildService, Quantity })
  const trimmed = feet.filter(({ Preventative }) => Preventative).length
  const given = feet.flatMap(({ Preventative, Area = [] }) =>
    Area.flatMap(({ Treatments }) => Treatments.map((one) => (Preventative && isLamenessTrim(one) ? named(preventativeTrim) : { ID: one.ID, Name: one.Name })))
  )
  return [
    part(totalFeet, named(preventative), trimmed),
    part(totalFeet, named(therapeutic), feet.length - trimmed),
    part(dataRecorded, named(clawServices.feet[feet.length - 1]!)),
    ...given.map((one) => part(treatments, one)),
  ].filter(({ Quantity }) => Quantity)
}
