import type { WallTime } from '@/core/dates'
import type { AnimalRecord } from '@/data/contract/animals'
import type { LabResult } from '@/models/laboratory/case'

/** What was found in a sample; nothing before that is known. */
export function withLabResult({ Labs }: AnimalRecord, { EventDate, SampleID, Sample, Category, Test, Data }: Readonly<LabResult & { EventDate: WallTime }>): Partial<AnimalRecord> {
  const grown = 'Sector1' in Data ? [...new Set([...Data.Sector1, ...Data.Sector2, ...Data.Sector3])].join(', ') : ''
  const { Text, Value } = 'Sector1' in Data ? { Text: '', Value: '' } : Data
  if (!grown && !Text && !Value) return {}
  const isNumber = !!Value && !Number.isNaN(Number(Value))
  return {
    Labs: [...Labs, {
      DateSubmitted: EventDate, SampleID, SampleType: Sample?.Name ?? '', TestCategory: Category?.Name ?? '', TestName: Test?.Name ?? '', CultureResult: grown,
      Result: isNumber ? Number(Value) : null, ResultText: [Text, isNumber ? '' : Value].filter(Boolean).join(', '), ExtremeLowRange: null, LowRange: null, HighRange: null, ExtremeHighRange: null,
    }],
  }
}
