import { sameId } from '@/core/ids'
import { res, restated, storedWords, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { sectors, type Organism } from '@/static/plate'
import words from '../../../locale/organisms.json'
import type { FreeResult, LabResult, PlateResult } from './case'

// A plate with three sectors. Its results keep the names of organisms in the language in which somebody tapped them.

/** The test has had two entries in the practice's lists. */
const plateTests = ['37B8F2D0-4F7A-4469-8E42-87C24BA4396F', '6F1D2A7D-27D6-4AC5-8A71-58AC78A1A3A1']

/** What a test's result begins with. */
export const blankResult = (test: Named | undefined): Pick<LabResult, 'Data' | 'Template'> =>
  plateTests.some((id) => sameId(id, test?.ID))
    ? { Data: { Sector1: [], Sector2: [], Sector3: [] }, Template: 'trisect-test-template' }
    : { Data: { Text: '', Value: '' }, Template: 'lab-test-template' }

/** Of what is stored, the part that counts. */
export const entered = (data: Readonly<FreeResult | PlateResult>): FreeResult | PlateResult =>
  isPlate(data) ? { Sector1: data.Sector1 ?? [], Sector2: data.Sector2 ?? [], Sector3: data.Sector3 ?? [] } : { Text: data.Text ?? '', Value: data.Value ?? '' }

export const isPlate = (data: Readonly<FreeResult | PlateResult>): data is Readonly<PlateResult> => 'Sector1' in data

const organismOf = storedWords(words)

export const holds = (names: readonly string[], organism: Organism): boolean => names.some((name) => organismOf(name) === organism)

/** In the reader's language; what nobody here knows stays as it is. */
export const organismName = (name: string, texts: Texts = res): string => restated(name, organismOf, texts)

/** A tap on an organism. No Growth never stands beside another one. */
export function toggled(names: readonly string[], organism: Organism): string[] {
  if (holds(names, organism)) return names.filter((name) => organismOf(name) !== organism)
  return organism === 'NoGrowth' ? [res.NoGrowth] : [...names.filter((name) => organismOf(name) !== 'NoGrowth'), res[organism]]
}

export const nothingGrew = (): PlateResult => ({ Sector1: [res.NoGrowth], Sector2: [res.NoGrowth], Sector3: [res.NoGrowth] })

/** What was found, a line for each sector or field in which something stands. */
export function resultLines(data: Readonly<FreeResult | PlateResult>, texts: Texts = res): string[] {
  const parts: [string, string][] = isPlate(data)
    ? sectors.map(({ field }, index) => [`${texts.Sector} ${index + 1}`, (data[field] ?? []).map((name) => organismName(name, texts)).join(', ')])
    : [[texts.ResultInWords, data.Text], [texts.ResultValue, data.Value]]
  return parts.flatMap(([label, text]) => (text ? `${label}: ${text}` : []))
}
