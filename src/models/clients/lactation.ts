import { localText, onTheWall, type DateText } from '@/core/dates'
import { res, storedWords, type TextKey, type Texts } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import words from '../../../locale/stages.json'

interface StageEntry {
  /** The place on a chart's axis. */
  num: number
  /** What most records store. */
  key: string
  /** The key of the text; some records store this one. */
  res: TextKey
}

/** A cow's way from one calving to the next. */
export const stages = [
  { num: 1, key: 'Unknown', res: 'Unknown' },
  { num: 2, key: 'Far off Dry', res: 'FarOffDry' },
  { num: 3, key: 'Close up Dry', res: 'CloseUpDry' },
  { num: 4, key: 'Fresh Calved', res: 'FreshCalved' },
  { num: 5, key: 'Peak Lactation', res: 'PeakLactation' },
  { num: 6, key: 'Mid Lactation', res: 'MidLactation' },
  { num: 7, key: 'Stale Cow', res: 'StaleCow' },
] as const satisfies readonly StageEntry[]

export type Stage = (typeof stages)[number]

const find = (fits: (stage: Stage) => boolean): Stage | null => stages.find(fits) ?? null

/** A stored stage in words, in the language on screen unless a document has another one; any other text as it is. */
export function tryTranslateKey(key: string, texts: Texts = res): string {
  const stage = find((one) => one.key === key)
  return stage ? texts[stage.res] : key
}

export const getKeyForRes = (text: string): Stage['key'] | null => find((stage) => stage.res === text)?.key ?? null

export const getNumForKey = (key: string): number | null => find((stage) => stage.key === key)?.num ?? null

export const getResForNum = (num: number | string): Stage['res'] | null => find((stage) => stage.num === Number(num))?.res ?? null

const keyOfWords = storedWords(words, { FarOffDry: ['Secado temprano'] })

/** Some records keep a stage in the language in which they were made. */
export const stageInWords = (text: string): Stage | null => find((stage) => stage.res === keyOfWords(text))

export const getNumForTranslatedKey = (text: string): number | null => stageInWords(text)?.num ?? null

/** The place of a stored stage, by its key or its words. */
export const getStageNumber = (text: string): number => getNumForKey(text) ?? getNumForTranslatedKey(text) ?? 1

type Maybe = DateText | null | undefined

/** Days that a dry period takes when nobody has predicted the calving. */
const dryPeriod = 60

function stageInMilk(days: number): Stage['res'] {
  if (!(days >= 0)) return 'Unknown'
  if (days < 60) return 'FreshCalved'
  if (days < 120) return 'PeakLactation'
  return days < 180 ? 'MidLactation' : 'StaleCow'
}

/** The dates of a cow's year as days on the wall; not a number where one is missing. */
interface Year {
  calved: number
  driedOff: number
  predictedCalving: number
  dryOffDue: number
}

function stageOn(today: number, { calved, driedOff, predictedCalving, dryOffDue }: Year): Stage['res'] {
  const dry = Number.isNaN(driedOff) && dryOffDue <= today ? dryOffDue : driedOff
  if (Number.isNaN(dry) || dry <= calved) return stageInMilk(Math.trunc(today - calved))
  const nextCalving = Number.isNaN(predictedCalving) ? driedOff + dryPeriod : predictedCalving
  const sinceCalving = Math.trunc(today - nextCalving)
  if (Number.isNaN(sinceCalving)) return 'Unknown'
  return sinceCalving < -30 ? 'FarOffDry' : 'CloseUpDry'
}

const days = (date: Maybe): number => onTheWall(date) / 86_400_000

/** The stage on a day. Without a date of drying off, the day on which the animal is due for it tells whether she is dry. */
export const calculateLactationStage = (
  date: Maybe,
  calvingDate: Maybe,
  dryOffDate: Maybe,
  predictedCalving: Maybe,
  animal?: Pick<AnimalRecord, 'DryOffDue'> | null,
): Stage['res'] =>
  stageOn(Math.floor(days(date)), {
    calved: days(calvingDate),
    driedOff: days(dryOffDate),
    predictedCalving: days(predictedCalving),
    dryOffDue: days(animal?.DryOffDue),
  })

/** The stage as the calendar counts, like all else that stands beside it: the hour of a calving makes no difference. */
export const stageByDay = (
  date: Maybe,
  calvingDate: Maybe,
  dryOffDate: Maybe,
  predictedCalving: Maybe,
  animal?: Pick<AnimalRecord, 'DryOffDue'> | null,
): Stage['res'] =>
  stageOn(Math.floor(days(date)), {
    calved: Math.floor(days(calvingDate)),
    driedOff: Math.floor(days(dryOffDate)),
    predictedCalving: Math.floor(days(predictedCalving)),
    dryOffDue: days(animal?.DryOffDue),
  })

/** The stage of an animal of the lookup. */
export function getLactationStage(animal: Pick<AnimalRecord, 'BCSStats' | 'FertilityStats' | 'DryOffDue'>, on = localText()): Stage['res'] {
  const condition = animal.BCSStats
  return stageByDay(on, condition && animal.FertilityStats?.Calved, condition?.DryOff, condition?.PredictedCalving, animal)
}
