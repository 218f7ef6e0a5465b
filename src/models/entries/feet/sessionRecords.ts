// What the stored record of a cow in a trimming session says, without making a record of it: lists and reports read hundreds.
import { dayStart, minusDays } from '@/core/dates'
import { sameId } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { getlameColor } from '@/static/claws'
import { fd_lameTrim, fd_routineTrim, hoofText } from '@/static/hoof'
import { limbs, type Limb } from '@/static/limbs'
import adviceWords from '../../../../locale/advices.json'
import { foundIn, type Found, type Lesion, type TrimmedFoot, type Trimming } from '../findings'

export type SessionTrim = 'Routine' | 'Lame'

export const trims: Readonly<Record<SessionTrim, Named>> = { Routine: fd_routineTrim, Lame: fd_lameTrim }

export interface SessionFoot {
  Diagnoses: readonly Lesion[]
  /** The trim is one of them. */
  Treatments: readonly Named[]
  LimbComment: string
  /** Of digital dermatitis. */
  DDS: string | null
}

export interface SessionCow extends Found, Record<Limb, SessionFoot> {
  CowComment: string
  /** In weeks. */
  RecheckDate: number | null
}

export const feetOf = (cow: Readonly<Record<Limb, SessionFoot>>): SessionFoot[] => limbs.map((limb) => cow[limb])

/** Why it was trimmed. */
export const trimOn = ({ Treatments }: SessionFoot): SessionTrim | undefined =>
  (Object.keys(trims) as SessionTrim[]).find((trim) => Treatments.some(({ ID }) => sameId(ID, trims[trim].ID)))

/** Besides the trim. */
export const treatmentsOn = ({ Treatments }: SessionFoot): Named[] => Treatments.filter(({ ID }) => !Object.values(trims).some((trim) => sameId(trim.ID, ID)))

const scoredOn = ({ Diagnoses }: SessionFoot): Lesion[] => Diagnoses.filter(({ Score }) => Score)

export const worstOn = (foot: SessionFoot): number => Math.max(0, ...scoredOn(foot).map(({ Score }) => Number(Score)))

interface Mark {
  text: string
  colour?: `#${string}`
}

/** Why it was trimmed, how much else was done, and how bad it is, in a few letters. */
export function marksOf(foot: SessionFoot): Mark[] {
  const [trim, others, worst] = [trimOn(foot), treatmentsOn(foot).length, worstOn(foot)]
  return [
    ...(trim ? [{ text: res[trim].charAt(0) }] : []),
    ...(others ? [{ text: `+${others}` }] : []),
    ...(worst ? [{ text: String(worst), colour: getlameColor(worst) }] : []),
  ]
}

/** Its lesions with their scores, and what was done, in words. */
export const wordsOn = (foot: SessionFoot, treatments = foot.Treatments): string[] => [
  ...scoredOn(foot).map(({ Name, Score }) => `${hoofText(Name)} (${Score})`),
  ...treatments.map(({ Name }) => hoofText(Name)),
]

/** A double block counts as two. */
export const blocksOn = (treatments: readonly Named[]): number =>
  treatments.reduce((sum, { Name }) => sum + (Name === 'Double Block' ? 2 : Name === 'Block' ? 1 : 0), 0)
export const bandagesOn = (treatments: readonly Named[]): number => treatments.filter(({ Name }) => Name === 'Bandage').length

const trimmedFoot = (foot: SessionFoot): TrimmedFoot => ({
  trim: trimOn(foot),
  areas: scoredOn(foot).length || treatmentsOn(foot).length ? [{ ID: '', Name: '', lesions: scoredOn(foot), treatments: treatmentsOn(foot) }] : [],
  comments: (texts) =>
    [foot.LimbComment.split(', ').map((comment) => hoofText(comment, texts)).join(', '), foot.DDS ? `DDS: ${hoofText(foot.DDS, texts)}` : ''].filter(Boolean),
})

type Advice = keyof typeof adviceWords

/** What a lesion brings into the comment by itself, as it reads on the screen. */
export const advices = ['RequiresInjectionConsultVet', 'ReferToVet', 'SeekVetAdvice'] as const satisfies readonly Advice[]

/** An advice as a comment has it, in whatever language that was written. */
export function adviceIn(comment: string, key: Advice): string | undefined {
  const said = comment.toLowerCase()
  const place = [res[key], ...Object.values(adviceWords[key])].map((words) => [said.indexOf(words.toLowerCase()), words.length] as const).find(([at]) =>
    at >= 0
  )
  return place && comment.slice(place[0], place[0] + place[1])
}

const advised = (comment: string, texts: Texts): string =>
  advices.reduce((words, key) => words.replace(adviceIn(words, key) ?? texts[key], texts[key]), comment)

export const trimmingIn = (cow: Readonly<SessionCow>): Trimming => ({
  ...foundIn(cow),
  feet: feetOf(cow).map(trimmedFoot),
  comment: (texts) => advised(cow.CowComment ?? '', texts),
  recheckWeeks: cow.RecheckDate ?? null,
  recheckDate: (cow.RecheckDate && minusDays(dayStart(cow.EventDate), -7 * cow.RecheckDate)) || '',
})
