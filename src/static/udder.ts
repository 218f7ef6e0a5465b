import { res, type TextKey, type Texts } from '@/core/texts'
import { limbs, type Limb } from './limbs'
import type { Option } from './options'

/** The areas of udder health, in the colours by which people know them. */
export const udderSections = {
  consult: { title: 'Consult', colour: '#b483ca' },
  diagnose: { title: 'Diagnose', colour: '#fed8a3' },
  treat: { title: 'Treat', colour: '#f0217c' },
  prevent: { title: 'Prevent', colour: '#f19598' },
} as const satisfies Readonly<Record<string, { title: TextKey; colour: `#${string}` }>>

export type UdderSection = keyof typeof udderSections

/** How a cow's last two cell counts stand to her farm's limit, as the practice writes it. */
export const cellCountCategories: Readonly<Record<string, { title: TextKey; colour: `#${string}` }>> = {
  Chronic: { title: 'Chronic', colour: '#d9534f' },
  NewInfection: { title: 'NewInfection', colour: '#ec971f' },
  Cured: { title: 'Cured', colour: '#5cb85c' },
  Clear: { title: 'FreeOfInfection', colour: '#5bc0de' },
}

/** The four quarters go by the codes of the feet above which they lie. These are the keys of their short names. */
export const quarterTexts = { FL: 'QuarterFL', FR: 'QuarterFR', BL: 'QuarterBL', BR: 'QuarterBR' } as const satisfies Record<Limb, TextKey>

/** "FL, BR" */
export const quartersIn = (record: Readonly<Record<Limb, unknown>>, texts: Texts = res, between = ', '): string =>
  limbs.filter((quarter) => record[quarter]).map((quarter) => texts[quarterTexts[quarter]]).join(between)

export const mastitisTypes: readonly Option[] = [
  { value: 'Mastitis', keyValue: 'Mastitis' },
  { value: 'Ecoli', keyValue: 'Ecoli' },
  { value: 'Gangrene', keyValue: 'Gangrene' },
  { value: 'Subclinical', keyValue: 'Subclinical' },
  { value: 'SummerMastitis', keyValue: 'SummerMastitis' },
]

export const mastitisScores: readonly Option[] = [
  { value: '1', keyValue: 'MilkOnlyAffected' },
  { value: '2', keyValue: 'MilkAndUdderAffected' },
  { value: '3', keyValue: 'MilkUdderAndCowAffected' },
]

/** "0" and nothing both say none. */
export const scoreOf = ({ MastitisScore }: { MastitisScore: string }): string => (MastitisScore === '0' ? '' : MastitisScore)

/** Some records still have the number of a sample that was taken back; older ones don't say whether there was one. */
export const sampleOf = ({ Sample, SampleID }: { Sample?: boolean; SampleID: string }): string => (Sample === false ? '' : SampleID)

export const milkSigns: readonly Option[] = [
  { value: 'MildClots', keyValue: 'MildClots' },
  { value: 'ModerateClots', keyValue: 'ModerateClots' },
  { value: 'SevereClots', keyValue: 'SevereClots' },
  { value: 'Watery', keyValue: 'Watery' },
  { value: 'Other', keyValue: 'Other' },
]

/** Of a cow that lives, in °C. */
export const bodyTemperature = { min: 35, max: 44 } as const

/** Of a milk test: negative, a trace, and thicker and thicker. */
export const grades = ['-', 'T', 1, 2, 3] as const
export type Grade = (typeof grades)[number]
export const gradeColours: Readonly<Record<string, `#${string}`>> = { '-': '#5b9bd5', 'T': '#8fb8de', '1': '#f2c063', '2': '#ec8a4f', '3': '#d9534f' }

/** "FL: T, BL: 2" */
export const gradesIn = (record: Readonly<Record<Limb, Grade | null>>): string =>
  limbs.filter((quarter) => record[quarter] !== null).map((quarter) => `${res[quarterTexts[quarter]]}: ${record[quarter]}`).join(', ')

/** None for a category that we don't know. */
export const getSCCCategoryColor = (category: string | null | undefined): `#${string}` | null => cellCountCategories[category ?? '']?.colour ?? null
