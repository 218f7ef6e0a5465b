// How animals grow: their weighings by age, beside the line for which their farm aims.
import { calendarDays, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { compare, TryParseFloat } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import type { TargetGrowthRate } from '@/data/contract/clients'
import { hwStages } from '@/data/libraries/lookups'
import { getNameFromId } from '@/data/libraries/names'
import type { Client } from './Client'

/** Records keep a weight as it was typed. */
export interface Weighing {
  WeighDate: WallTime
  Weight: number | string | null
}

/** The age in days, and the weight in kg. */
interface Point {
  x: number
  y: number
}

type KnownWeighing = AnimalRecord['HeightWeights'][number]

/** 0 for a weight that nobody has taken. */
export const weightIn = (weight: unknown): number => TryParseFloat(weight, 0) || 0

// ---------------------------------------------------------------- the target

const usualTarget: TargetGrowthRate = { Birth: 40, Day180: 210, Day270: 280, Day450: 420, Day730: 630, Adult: 700 }

/** That of the first holding: a client has one herd of cattle, if any. */
export const targetOf = (client: Pick<Client, 'Holdings'> | null): TargetGrowthRate => client?.Holdings[0]?.TargetGrowthRate ?? usualTarget

/** By age in days. From 1100 days on an animal only keeps its weight. */
const milestones = ({ Birth, Day180, Day270, Day450, Day730, Adult }: TargetGrowthRate): Point[] =>
  [[0, Birth], [180, Day180], [270, Day270], [450, Day450], [730, Day730], [1100, Adult], [2000, Adult]].map(([x, y]) => ({ x: x!, y: y! }))

/** The line as far as a chart needs it for an animal of that age: up to the second milestone from there. */
export function targetLine(target: TargetGrowthRate, oldest = 2000): Point[] {
  const line = milestones(target)
  if (oldest > 2000) return [...line, { x: Math.ceil(oldest / 100) * 100, y: target.Adult }]
  const next = line.findIndex(({ x }) => x > oldest)
  return next < 0 ? line : line.slice(0, Math.max(next + 2, 3))
}

// ---------------------------------------------------------------- an animal

/** Its weighings by age in days, the youngest first; none while nobody knows when it was born. */
export const growthOf = (weighings: readonly Weighing[], born: WallTime): Point[] =>
  weighings
    .flatMap(({ WeighDate, Weight }): Point[] => {
      const [x, y] = [calendarDays(born, WeighDate), weightIn(Weight)]
      return x !== null && y > 0 ? [{ x, y }] : []
    })
    .sort((one, other) => one.x - other.x)

/** The age to which a chart of these points reaches; all ages for an animal that was never weighed. */
export const oldestOf = (points: readonly Point[]): number => points.at(-1)?.x ?? 2000

// ---------------------------------------------------------------- stages

const birthStage = '7443C830-B579-4CF8-A288-F445BAA57B01'

/** A stage by the name that it has in the language on screen; null for one that the practice doesn't know. */
export const stageID = (name: string): string | null => (name.trim() && hwStages.value.find(({ Name }) => Name.trim() === name.trim())?.ID) || null

/** What was stored, when the practice no longer has it. */
export const stageName = (id: string | null | undefined, stored = '', texts: Texts = res): string => getNameFromId('HW_Stages', id, texts) ?? stored

/** An animal's list has the names in the language in which it came. */
const isAtBirth = ({ Stage }: KnownWeighing): boolean => Stage === 'Birth' || sameId(stageID(Stage ?? ''), birthStage)

// ---------------------------------------------------------------- gains

const oldestFirst = (one: Weighing, other: Weighing): number => compare(one.WeighDate, other.WeighDate)

/** Those that have a weight, the oldest first. */
export const weighed = <Kind extends Weighing>(weighings: readonly Kind[] | undefined): Kind[] =>
  (weighings ?? []).filter(({ Weight }) => weightIn(Weight) > 0).sort(oldestFirst)

/** Within two weeks of birth. */
export const isNewborn = (born: WallTime, day: WallTime): boolean => (calendarDays(born, day) ?? Infinity) <= 14

type Known = Pick<AnimalRecord, 'DOB' | 'HeightWeights'>

/** What the herd's list says of the weight at birth. Of a calf that was only weighed in its first days, the newest of these counts. */
export function birthWeightOf({ DOB, HeightWeights }: Known): number | null {
  const known = weighed(HeightWeights)
  const newest = known.at(-1)
  return (newest && isNewborn(DOB, newest.WeighDate) ? newest : known.find(isAtBirth))?.Weight ?? null
}

/** The same, but for the first weighing of its first days. */
export const firstWeightOf = ({ DOB, HeightWeights }: Known): number | null =>
  weighed(HeightWeights).find((weighing) => isNewborn(DOB, weighing.WeighDate) || isAtBirth(weighing))?.Weight ?? null

/** The two weighings between which an animal has grown. */
export interface Growth {
  first: Weighing | undefined
  last: Weighing | undefined
}

/** In kg a day with two decimals, as records keep it; null where a weighing is missing, or both are of one day. */
export function gainOf({ first, last }: Growth): string | null {
  const days = calendarDays(first?.WeighDate, last?.WeighDate) ?? 0
  const [from, to] = [weightIn(first?.Weight), weightIn(last?.Weight)]
  return days > 0 && from > 0 && to > 0 ? ((to - from) / days).toFixed(2) : null
}

/** How well a calf has grown in its first weeks, the best first. */
export const gainBands = [
  { text: 'ExcellentLT08KgDay', colour: '--good', holds: (gain: number): boolean => gain > 0.8 },
  { text: 'Fair0608KgDay', colour: '--waiting', holds: (gain: number): boolean => gain >= 0.6 && gain <= 0.8 },
  { text: 'PoorGT06KgDay', colour: '--due', holds: (gain: number): boolean => gain < 0.6 },
] as const

export const bandOf = (gain: string): (typeof gainBands)[number] => gainBands.find(({ holds }) => holds(Number(gain)))!
