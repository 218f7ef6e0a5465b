// What a cow's records tell before they are stored, in as few words as name them.
import { short } from '@/core/dates'
import { res } from '@/core/texts'
import { counted } from '@/static/units'
import { chosenOn, type BreedingDate, type Scan } from '@/models/entries/findings'
import { breedingEventTypes } from '@/static/breeding'
import { optionText } from '@/static/options'

const reasons = { FreshCow: 'FreshCow', RepeatBreederNotSeenBulling: 'RepeatBreeder' } as const

/** "Pregnant", "60 days". */
export function scanWords(scan: Scan): string[] {
  const { Pregnant, Days, NotScannedType } = scan
  const result = Pregnant ? res.Pregnant : Pregnant === false ? res.NotPregnant : NotScannedType && res[reasons[NotScannedType]]
  const details = (['LeftOvary', 'RightOvary', 'UterusVagina', 'TreatmentProtocol', 'CowComment'] as const).map((what) => chosenOn(scan, what, res))
  return [result, Pregnant && Number(Days) && counted(Number(Days), 'Days'), ...details, scan.Comments].filter((words) =>
    typeof words === 'string' && words !== ''
  ) as string[]
}

/** "Calving 12/04/27". */
export const eventWords = (events: readonly BreedingDate[]): string[] =>
  events.map(({ Type, Date }) => `${optionText(breedingEventTypes, Type)} ${short(Date) ?? ''}`.trim())

/** The same of a record's lists of dates, which an older one may lack. */
export const dateWords = (dates: { readonly [Type in BreedingDate['Type']]?: readonly BreedingDate['Date'][] }): string[] =>
  eventWords(Object.entries(dates).flatMap(([Type, all]) => (all ?? []).map((Date) => ({ Type, Date }) as BreedingDate)))

/** "Score 3.25". */
export const scoreWords = (score: string | null | undefined): string[] => (score ? [`${res.Score} ${score}`] : [])
