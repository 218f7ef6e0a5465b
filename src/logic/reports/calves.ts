// What the reports on calf health and calf watch have in common.
import type { WallTime } from '@/core/dates'
import { format, type TextKey, type Texts } from '@/core/texts'
import { gainBands } from '@/models/clients/growth'
import type { CalfForm } from '@/models/entries/calves/calfForm'
import { calfDiseases, calfHealthInterpretations } from '@/static/calfHealth'
import { emptyGuid, sameId } from '@/core/ids'
import { counted } from '@/static/units'
import type { Shares } from '@/ui/shares'
import type { Colour, Column } from '@/ui/tableRows'
import { doughnut, share } from './doughnuts'
import { animalColumns, type Above } from './report'

/** A record as it is stored. Older ones lack some of it. */
export type Calf =
  & Readonly<Pick<CalfForm, 'UID' | 'ID' | 'ManagementID' | 'EventDate' | 'DLWG' | 'First' | 'Last' | 'ZST' | 'PROTEIN' | 'DEATHS' | 'UNKNOWN' | 'CALVINGS'>>
  & {
    HW: { DOB: WallTime }
    TREATMENT: { Date: WallTime; Reason?: string }
  }

export const colours = { excellent: '#437743', good: '#5cb85c', medium: '#ec971f', poor: '#d9534f', none: '#5bc0de' } as const satisfies Record<string, Colour>
const judged = [colours.good, colours.medium, colours.poor]

interface Answer {
  text: TextKey
  colour: Colour
  holds: (calf: Calf) => boolean
}

const none = { text: 'NotCollected', colour: colours.none } as const

/** In kg a day. What a cow that calved has gained as a calf says nothing of the calves. */
const gainIn = ({ CALVINGS, DLWG }: Calf): number | null => (CALVINGS.length || DLWG == null ? null : Number(DLWG))

const bands: readonly Answer[] = [
  ...gainBands.map(({ text, holds }, place) => ({ text, colour: judged[place]!, holds: (calf: Calf) => holds(gainIn(calf) ?? NaN) })),
  { ...none, holds: (calf) => gainIn(calf) === null },
]

const supplies = (test: 'PROTEIN' | 'ZST'): Answer[] => [
  ...calfHealthInterpretations.map(({ value, keyValue }, place) => ({
    text: keyValue,
    colour: judged[place]!,
    holds: (calf: Calf) => calf[test].Interpretation === value,
  })),
  { ...none, holds: (calf) => !calf[test].Interpretation },
]

/** How a form writes a part of all its calves. */
export type Share = (count: number, all: number) => string

/** Every record counts, those of dams too. */
export function sharesOf<One>(
  title: string,
  all: readonly One[],
  answers: readonly { text: TextKey; colour: Colour; holds: (one: One) => boolean }[],
  texts: Texts,
  tell: Share,
): Shares {
  const parts = answers.map(({ text, colour, holds }) => ({ label: texts[text], colour, count: all.filter(holds).length }))
  return { kind: 'shares', title, parts: parts.map(({ count, ...part }) => ({ ...part, share: (100 * count) / all.length, text: tell(count, all.length) })) }
}

/** How they have grown, and how well they were supplied by their first milk. */
export function figures(calves: readonly Calf[], texts: Texts, tell: Share): Above[] {
  const gains = calves.flatMap((calf) => gainIn(calf) ?? [])
  const average = gains.reduce((sum, gain) => sum + gain, 0) / gains.length
  const title = gains.length ? format(texts.DailyLiveWeightGainAverageFORMATO0FORMATCKgDay, average.toFixed(2)) : texts.DailyLiveWeightGain
  return [
    {
      kind: 'charts',
      charts: [doughnut(title, bands.map(({ text, colour, holds }) => ({ label: texts[text], colour, count: calves.filter(holds).length })), share)],
    },
    sharesOf(texts.TotalProtein, calves, supplies('PROTEIN'), texts, tell),
    sharesOf(texts.ZincSulphateTurbidityZst, calves, supplies('ZST'), texts, tell),
  ]
}

type Disease = (typeof calfDiseases)[number]['value']

/** The disease that a record names in English, of death or of treatment, and the day. Of calves that left in another way, or live, an earlier answer may be left. */
export function diseaseOf({ TREATMENT, DEATHS }: Calf): { disease: Disease; date: WallTime } | null {
  const death = DEATHS.Method === 'Dead' ? DEATHS.Reason : ''
  const found = calfDiseases.find(({ value }) => value === TREATMENT.Reason || value === death)
  return found ? { disease: found.value, date: death === found.value ? DEATHS.DateOut : TREATMENT.Date } : null
}

/** A line about a calf. */
export interface CalfRow {
  ManagementID: string
  ID: string
  Dam: string
  DOB: WallTime
}

const isStillborn = ({ CalfHealth }: { CalfHealth: string }): boolean => CalfHealth === 'Born dead / still born'

/** A calving gives a line for a calf that was born dead, and none for its dam. */
export const stillbornOf = ({ ID: Dam, CALVINGS }: Calf): CalfRow[] =>
  CALVINGS.filter(isStillborn).map(({ CalfUID, CalfID, Date: DOB }) => ({
    ...(sameId(CalfUID, emptyGuid()) ? { ManagementID: CalfID, ID: '' } : { ManagementID: '', ID: CalfID }),
    Dam,
    DOB,
  }))

export const calfColumns = (texts: Texts) =>
  [
    ...animalColumns(texts),
    { key: 'Dam', label: texts.DamId },
    { key: 'DOB', label: texts.Dob, kind: 'date' },
  ] as const satisfies readonly Column<CalfRow>[]

export const inWeeks = (from: number, to: number, texts: Texts): string => `${from} - ${counted(to, 'Weeks', texts)}`
