/*
 * Turns one laboratory result into the fields of an animal's record that it changes: a row in
 * `Labs` and, if protocols were chosen, a clinical examination that lists them. Both halves read
 * the same untouched animal but write different fields, so their results can be merged without one
 * undoing the other.
 */
import type { WallTime } from '@/core/dates'
import type { AnimalRecord } from '@/data/contract/animals'
import type { LabResult } from '@/models/laboratory/case'
import { withUdderTreatment } from './udder'

type Sampled = Readonly<LabResult & { EventDate: WallTime }>

/** What was found in a sample, and how the animal was treated by it. */
export const withLabResult = (animal: AnimalRecord, result: Sampled): Partial<AnimalRecord> => ({
  ...withFinding(animal, result),
  ...withTreatment(animal, result),
})

/** Days after the sample. */
function withTreatment(animal: AnimalRecord, { EventDate, Treatment }: Sampled): Partial<AnimalRecord> {
  if (!Treatment?.IsProtocol) return {}
  const Protocols = (Treatment.Protocols ?? []).flatMap(({ ProtocolWithDetail }) => ProtocolWithDetail ?? [])
  return withUdderTreatment(animal, { EventDate, ...Treatment, Protocols })
}

/** Nothing before it is known. */
function withFinding({ Labs }: AnimalRecord, { EventDate, SampleID, Sample, Category, Test, Data }: Sampled): Partial<AnimalRecord> {
  // Findings come either as three sectors or as a text with a value. What grew in several sectors
  // is listed once: `A, B` and `B` give `A, B`.
  const grown = 'Sector1' in Data ? [...new Set([...Data.Sector1, ...Data.Sector2, ...Data.Sector3])].join(', ') : ''
  const { Text, Value } = 'Sector1' in Data ? { Text: '', Value: '' } : Data
  if (!grown && !Text && !Value) return {}
  // A value of `12.5` becomes `Result`; one that isn't a number joins `ResultText` after the text.
  const isNumber = !!Value && !Number.isNaN(Number(Value))
  return {
    Labs: [...Labs, {
      DateSubmitted: EventDate,
      SampleID,
      SampleType: Sample?.Name ?? '',
      TestCategory: Category?.Name ?? '',
      TestName: Test?.Name ?? '',
      CultureResult: grown,
      Result: isNumber ? Number(Value) : null,
      ResultText: [Text, isNumber ? '' : Value].filter(Boolean).join(', '),
      ExtremeLowRange: null,
      LowRange: null,
      HighRange: null,
      ExtremeHighRange: null,
    }],
  }
}
