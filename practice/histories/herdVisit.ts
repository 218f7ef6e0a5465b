/*
 * Applies the whole record of a herd visit to one animal. Condition scores, breeding events,
 * scans, weighings and ketosis tests are applied in turn, each to the animal that the step before
 * returned. Mobility, holding scores, the management number and the examination are then laid over
 * that result. The helpers append to the lists that the animal has, so applying the same record
 * twice would add its holding scores and examinations twice.
 */
import type { AnimalRecord } from '@/data/contract/animals'
import { herdFindings } from '@/models/entries/herdVisit/herdFindings'
import type { StoredAnimal, VisitList } from '@/models/entries/herdVisit/herdVisit'
import { withEvents, withScan } from './breeding'
import type { Words } from './histories'
import { withCondition, withMobility } from './scores'
import { withKetoTests } from './transition'
import { unexamined } from './treatments'
import { withWeighings } from './weighings'

/** Where the practice keeps what an animal tells of how she is kept and fed. */
const holdingScores = {
  Cleanliness: 'Cleanliness',
  HairLossAndLesions: 'HairLossAndLesion',
  RumenFillScore: 'RumenFill',
  ManureScoring: 'Manure',
} as const satisfies Partial<Record<VisitList, keyof AnimalRecord>>

/**
 * Each list is appended to the one under which the animal keeps it; a list that the visit doesn't
 * have adds nothing.
 */
function withHoldingScores(animal: AnimalRecord, record: StoredAnimal, { say, source }: Words): Partial<AnimalRecord> {
  return Object.fromEntries(
    Object.entries(holdingScores).map(([list, kept]) => {
      // AreaOptions are all the areas on offer, AreaIDs those that were chosen. With 'a' chosen
      // among a: Hleg and b: Fleg, only 'Hind leg' is said. A code that has no line in areas is
      // said as it stands.
      const scored = (record[list as keyof typeof holdingScores] ?? []).map(({ Score = '', AreaIDs = [], AreaOptions = [] }: Holding) => ({
        Date: record.EventDate!,
        Score,
        Areas: AreaOptions.filter(({ dataKey }) => AreaIDs.includes(dataKey)).map(({ res }) => say(areas[res] ?? res)).join(', '),
        Source: source,
      }))
      return [kept, [...animal[kept], ...scored]]
    }),
  )
}

interface Holding {
  Score?: string
  AreaIDs?: readonly string[]
  AreaOptions?: readonly { dataKey: string; res: string }[]
}

const areas: Readonly<Record<string, string>> = { HN: 'Head & neck', Fleg: 'Front leg', Hleg: 'Hind leg', Rest: 'Rest of the body' }

/** A vet may find and write down several things. */
function examinationIn({ VTDiagnosis = [], ExamNotes = [], EventDate = '' }: StoredAnimal): AnimalRecord['ClinicalExaminations'] {
  // Without a diagnosis or a note there was no examination, and an empty one would only clutter
  // the history.
  if (!VTDiagnosis.length && !ExamNotes.length) return []
  // Notes on the examination come before comments on diagnoses, one to a line, and empty ones
  // leave no blank line.
  const Notes = [...ExamNotes.map(({ ExaminationNotes }) => ExaminationNotes), ...VTDiagnosis.map(({ Comments }) => Comments)].filter(Boolean).join('\n')
  // The blank examination has to be spread first, so that the date, diagnoses and notes replace
  // its own.
  return [{ ...unexamined, EventDate, DiagnosesList: VTDiagnosis.map(({ vtDiagnosis = '' }) => vtDiagnosis), Notes }]
}

/** All that a herd visit has recorded on an animal. */
export function withHerdVisit(animal: AnimalRecord, stored: StoredAnimal, words: Words): AnimalRecord {
  // The day of the last change stands in for a missing date. The steps below must read this record
  // and not the stored one, or they would miss that day.
  const record = { ...stored, EventDate: stored.EventDate || stored.VetTechDateModified || '' }
  // If the number was entered more than once, the last one counts. An absent or empty one leaves
  // the animal's number alone.
  const number = record.EnterManagement?.at(-1)?.ManagementID
  const scored = herdFindings.conditionScores(record).reduce((known, { EventDate, Score }) => withCondition(known, EventDate, Score, words), animal)
  const bred = withEvents(scored, herdFindings.breedingEvents(record), words)
  const scanned = herdFindings.scans(record).reduce((known, scan) => withScan(known, scan, words), bred)
  // withWeighings wants the day under the name WeighDate, so it is copied there from EventDate.
  const tested = withKetoTests(
    withWeighings(scanned, herdFindings.weighings(record).map((weighing) => ({ ...weighing, WeighDate: weighing.EventDate })), words),
    herdFindings.ketosisTests(record),
    words,
  )
  // Each mobility score is merged before the next is applied, so several add up. Holding scores
  // and examinations are appended to the lists of the animal as it came in: if an earlier step
  // came to change those lists, its change would be lost here.
  return {
    ...tested,
    ...herdFindings.mobilityScores(record).reduce((known, score) => ({ ...known, ...withMobility(known, score, words) }), tested),
    ...withHoldingScores(animal, record, words),
    ...(number && { ManagementID: number }),
    ClinicalExaminations: [...animal.ClinicalExaminations, ...examinationIn(record)],
  }
}
