/*
 * Supplies the claw side of a trimming report: partsOn builds the pages, and the object passed to
 * it says what to count, which lesions and treatments exist and how they are named. Only feet that
 * pass isRecorded enter the counts.
 */
import { format, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { lamenessCommonDiagnosisJson } from '@/data/libraries/lookups'
import type { Trimming } from '@/models/entries/findings'
import { clawText } from '@/models/entries/feet/clawRecords'
import { latestOfEach } from '../entries/findings'
import { isRecorded, partsOn, treatmentsOn, trimTexts } from './trimming'

const treatments = [
  { ID: '0DBC7017-A662-4160-9A25-905804229989', Name: '', title: 'BandageFoot' },
  { ID: '6251EEB7-8649-418A-891B-22A90FDAA6EC', Name: '', title: 'BlockContralateral' },
  { ID: 'AB22F551-72B9-45F5-BA34-7EE57C9D6029', Name: '', title: 'RemoveBlock' },
  { ID: '508A5CF5-EAB3-4B3C-861E-06C149E22856', Name: '', title: 'UnableToBlock' },
] as const

/** Every treatment and every trim, and on how many feet something was recorded. */
function counted({ feet }: Trimming, texts: Texts): Named[] {
  // One entry for each trim and treatment, plus a single one for the cow. With three recorded feet
  // its ID is "3 feet", so cows with equally many feet share it.
  const recorded = feet.filter(isRecorded)
  return [
    ...recorded.flatMap((
      { trim, ...foot },
    ) => [...(trim ? [{ ID: trim, Name: texts[trimTexts[trim]] }] : []), ...treatmentsOn(foot).map((one) => ({ ID: one.ID, Name: clawText(one, texts) }))]),
    ...(recorded.length ? [{ ID: `${recorded.length} feet`, Name: format(texts.DataRecordedAgainstFORMATO0FORMATCFeet, recorded.length) }] : []),
  ]
}

export const parts = partsOn({
  // Feet are counted over all records, animals through latestOfEach. Therapeutic is the remainder:
  // of 10 feet with 4 preventative, 6 are left, whatever their trim says.
  figures(cows, texts) {
    const feet = cows.flatMap((cow) => cow.feet.filter(isRecorded))
    const preventative = feet.filter(({ trim }) => trim === 'Preventative').length
    return [
      { label: texts.Animals, value: String(latestOfEach(cows).length) },
      { label: texts.FeetRecorded, value: String(feet.length) },
      { label: texts.Preventative, value: String(preventative) },
      { label: texts.Therapeutic, value: String(feet.length - preventative) },
    ]
  },
  // A function, so the list is read when the report asks and not while the module loads.
  lesions: () => lamenessCommonDiagnosisJson.value,
  treatments: () => treatments,
  nameOf: clawText,
  counted,
})
