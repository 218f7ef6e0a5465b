/** In which ketone bodies are measured, by the sample. */
export const ketoUnits: Readonly<Record<string, string>> = { Blood: 'mmol/l', Milk: 'µmol/l' }

/** Of a blood test, in mmol/l. */
export const ketoThresholds = ['1.0', '1.2', '1.4'] as const

/** What the strip for milk can show, with its colours. */
export const milkStrip: Readonly<Record<string, `#${string}`>> = {
  0: '#f8f1f6',
  50: '#eed6e8',
  100: '#deb3d5',
  200: '#c683ba',
  500: '#a2519a',
  1000: '#74296f',
}

/** Milk has no threshold to choose. */
const milkThreshold = 200

export interface KetoTest {
  SampleType: string | null
  /** Of a blood test. */
  Threshold: string
  /** What was measured, in the sample's unit. */
  Reading: string | number | null
}

/** Null for a cow that wasn't tested, and for a test that lacks its reading or its threshold. */
export function isKetotic({ SampleType, Threshold, Reading }: KetoTest): boolean | null {
  const threshold = SampleType === 'Milk' ? milkThreshold : SampleType === 'Blood' ? parseFloat(Threshold) : NaN
  const reading = parseFloat(String(Reading ?? ''))
  return Number.isNaN(threshold) || Number.isNaN(reading) ? null : reading >= threshold
}
