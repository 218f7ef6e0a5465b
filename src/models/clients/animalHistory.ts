// The tables of an animal's history, each made from what the practice has sent.
import { calendarDays, long, startOfToday } from '@/core/dates'
import { format, hasText, res } from '@/core/texts'
import type { AnimalRecord, AreaScore, DatedScore, LamenessScore } from '@/data/contract/animals'
import { dermatitisScoreHelper } from '@/static/dermatitis'
import { DataEntryFormTypeNames } from '@/static/forms'
import { limbOf, type Limb } from '@/static/limbs'
import { counted } from '@/static/units'
import { HistoryTable, type Cell, type HistoryColumn, type HistoryRow } from './HistoryTable'

/**
 * These column objects are shared by many tables. A table that needs one changed has to spread it
 * into a new object, as trimmingTable does to place the date in the group.
 */
const date: HistoryColumn = { key: 'Date', kind: 'date' }
const days: HistoryColumn = { key: 'Days', kind: 'number' }
/**
 * The kind is only noted on the column; nothing here converts the cells, which may be texts, like
 * the scores with two decimals in scoringTable.
 */
const number = (key: HistoryColumn['key']): HistoryColumn => ({ key, kind: 'number' })
const text = (key: HistoryColumn['key']): HistoryColumn => ({ key })
const source = text('Source')

/** The text of a key that came with the data; what we have no text for is shown as it came. */
const named = (key: string | null | undefined): string => (key && hasText(key) ? res[key] : (key ?? ''))

/** Rows of entries that carry a date, with the days since. */
function dated<T>(list: readonly T[] | null | undefined, dateOf: (entry: T) => string, cells: (entry: T) => HistoryRow): HistoryRow[] {
  // Read once, so that all rows of a table count to the same day even when midnight passes
  // meanwhile.
  const today = startOfToday()
  // A missing list gives no rows. The cells are spread last, so a Date or Days among them would
  // replace the one worked out here.
  return (list ?? []).map((entry) => ({ Date: dateOf(entry), Days: calendarDays(dateOf(entry), today), ...cells(entry) }))
}

/**
 * The score goes through Number because it may come as a text: "2.5" and 2.5 both show as 2.50.
 * The undefined stands in the place of the sort order and leaves that to HistoryTable.
 */
export const scoringTable = (scores: readonly DatedScore[] | undefined): HistoryTable =>
  new HistoryTable(
    [date, days, number('Score'), number('Variance'), source],
    dated(scores, (entry) => entry.Date, ({ Score, Variance, Source }) => ({ Score: Number(Score).toFixed(2), Variance, Source })),
    undefined,
    { height: 'low' },
  )

export const welfareTable = (scores: readonly AreaScore[]): HistoryTable =>
  new HistoryTable(
    [date, days, text('Area'), text('Score'), source],
    dated(scores, (entry) => entry.Date, ({ Areas, Score, Source }) => ({ Area: Areas, Score, Source })),
    undefined,
    { height: 'low' },
  )

/**
 * The row keys have to be those of the columns, hence the renaming from Weight to WeightKg and
 * from Height to HeightCm.
 */
export const weightsTable = (weighings: AnimalRecord['HeightWeights']): HistoryTable =>
  new HistoryTable(
    [date, days, number('WeightKg'), number('HeightCm'), text('Stage'), text('Notes'), source],
    dated(
      weighings,
      (entry) => entry.WeighDate,
      ({ Weight, Height, Stage, Note, Source }) => ({ WeightKg: Weight, HeightCm: Height, Stage, Notes: Note, Source }),
    ),
    undefined,
    { height: 'half', wide: 'always' },
  )

/**
 * Without a Days column there is no need for dated. A foot without a text of ours is left blank
 * here, whereas named would show it as it came.
 */
export const dermatitisTable = (scores: AnimalRecord['DDS']): HistoryTable =>
  new HistoryTable(
    [date, text('Foot'), text('Score'), text('Details'), text('ActualSize'), text('Comments')],
    (scores ?? []).map(({ Date, Foot, Score, Details, ActualSize, Comments }) => ({
      Date,
      Foot: Foot && hasText(Foot) ? res[Foot] : '',
      Score: dermatitisScoreHelper.tryTranslateFromName(Score),
      Details,
      ActualSize,
      Comments,
    })),
    undefined,
    { wide: 'phone' },
  )

export const milkTable = (recordings: AnimalRecord['ICSCCStats']): HistoryTable =>
  new HistoryTable(
    [date, days, number('ICSCC'), number('LactationNo'), number('Yield'), number('Butterfat'), number('Protein'), number('Urea'), source],
    dated(
      recordings,
      (entry) => entry.DateAdded,
      ({ Result, LactationNo, Yield, Butterfat, Protein, Urea, Source }) => ({ ICSCC: Result, LactationNo, Yield, Butterfat, Protein, Urea, Source }),
    ),
    undefined,
    { height: 'half', wide: 'always' },
  )

/**
 * Limbs shows the feet as they were sent, such as "FL,BL", without translating them.
 */
export const mobilityTable = (scores: AnimalRecord['MobilityScores']): HistoryTable =>
  new HistoryTable(
    [date, days, text('Score'), text('Limbs'), source],
    dated(scores, (entry) => entry.ScoreDate, ({ Score, Feet, Source }) => ({ Score, Limbs: Feet, Source })),
  )

/**
 * Sorts a copy, because sort works in place and would reorder the list in the animal's record.
 * Events of one day are put in alphabetical order, and the order handed to the table has the
 * latest day first.
 */
export const fertilityTable = (stats: AnimalRecord['FertilityStats']): HistoryTable =>
  new HistoryTable(
    [date, days, text('Event'), text('BCS'), text('FurtherInformation'), source],
    dated(
      [...(stats?.FertilityEvents ?? [])].sort((one, other) => one.Date.localeCompare(other.Date) || one.Event.localeCompare(other.Event)),
      (entry) => entry.Date,
      ({ Event, BCS, Details, Source }) => ({ Event, BCS, FurtherInformation: Details, Source }),
    ),
    [['Date', 'desc'], ['Event', 'asc']],
  )

// ---------------------------------------------------------------- hoof trimming

type MobilityScore = AnimalRecord['MobilityScores'][number]

/**
 * A trimming of five days ago with the comment "Calm" ends in "(5 days): Calm". When the date
 * can't be worked out, its text is left empty and the days count as 0.
 */
const caption = (when: string, about: string): string => `${long(when) ?? ''} (${counted(calendarDays(when, startOfToday()) ?? 0, 'Days')}): ${about}`

/** A lesion with its score from 1, light, to 4. */
const lesion = ({ Name, Score }: { Name: string; Score: string }): string => (Score ? `${Name} (${Score})` : Name)

/**
 * Brings the different names of a limb together first, so LH and BL both read "Back Left"; a name
 * that limbOf doesn't know is passed on as it is.
 */
const limbText = (limb: string): string => named(limbOf(limb) ?? limb)

/** What was found and done at each trimming, with the mobility scored on the same day; none while the practice has sent no list. With limbs, what concerns these alone. */
export function trimmingTable(
  trimmings: readonly LamenessScore[] | null,
  mobilityScores: readonly MobilityScore[] | null,
  limbs: readonly Limb[] = [],
): HistoryTable | undefined {
  // Undefined tells the caller that there is no list, which differs from an empty one: that still
  // gives a table, with any mobility scores in it.
  if (!Array.isArray(trimmings)) return undefined
  // Without limbs to look for, everything concerns. Otherwise a name that limbOf can't place never
  // matches.
  const concerns = (limb: string): boolean => !limbs.length || limbs.includes(limbOf(limb)!)
  // One matching foot is enough to keep a score. One without feet concerns no limb in particular,
  // so it drops out as soon as limbs are given.
  const scores = mobilityScores?.filter(({ Feet }) => !limbs.length || (Feet ?? '').split(',').some(concerns))
  const byLimb = new Map<string, MobilityScore>()
  // A score of FL and BL is entered twice, once for each foot, and one without feet under "All".
  // If two scores share a day and a foot, the later in the list takes the entry; an earlier one
  // that is found under no other key gets a row of its own below.
  for (const score of scores ?? []) for (const limb of score.FeetList?.length ? score.FeetList : ['All']) byLimb.set(`${score.ScoreDate} ${limb}`, score)
  // Holds the score objects themselves, so that two scores with equal contents are still told
  // apart.
  const used = new Set<MobilityScore>()
  const mobility = (when: string, limb: string): Cell => {
    // A score of the limb itself goes before one of the whole animal on that day.
    const score = byLimb.get(`${when} ${limb}`) ?? byLimb.get(`${when} All`)
    if (score) used.add(score)
    return score?.Score
  }
  // Gives one row for each area of a limb. A limb without areas gives none and looks up no
  // mobility either, so a score of that day may remain for the rows below.
  const rows: HistoryRow[] = (trimmings as readonly LamenessScore[]).flatMap(({ ScoreDate, CowComment, Source, LamenessScoreLimbs }) =>
    LamenessScoreLimbs.filter(({ Limb }) => concerns(Limb)).flatMap(({ Limb, LamenessAreas }) =>
      LamenessAreas.map(({ Name, Diagnoses, Treatments }) => ({
        Date: ScoreDate,
        HoofTrimming: caption(ScoreDate, CowComment ?? ''),
        Limb: limbText(Limb),
        Mobility: mobility(ScoreDate, limbOf(Limb) ?? Limb),
        Area: Name,
        Diagnosis: Diagnoses.map(lesion).join(', '),
        Treatment: Treatments.join(','),
        Source,
      }))
    )
  )
  // Must come after the rows above, because building them is what fills the set of used scores.
  const others = (scores ?? []).filter((score) => !used.has(score)).map(({ ScoreDate, Feet, Score, Source }) => ({
    Date: ScoreDate,
    HoofTrimming: caption(ScoreDate, res.Mobility),
    Limb: Feet,
    Mobility: Score,
    Area: '',
    Diagnosis: '',
    Treatment: '',
    Source,
  }))
  // The dates compare as texts, latest first. Sorting keeps equal ones in place, so on the same
  // day the trimmings stand before the mobility scores that are left over. Each row needs a date,
  // or the comparison throws.
  return new HistoryTable(
    [
      { ...date, place: 'group' },
      { key: 'HoofTrimming', place: 'group' },
      text('Limb'),
      text('Mobility'),
      text('Area'),
      text('Diagnosis'),
      text('Treatment'),
      source,
    ],
    [...rows, ...others].sort((one, other) => other.Date!.toString().localeCompare(one.Date!.toString())),
  )
}

// ---------------------------------------------------------------- transition, examinations, treatments, laboratory, notes

type Transition = NonNullable<AnimalRecord['TCMStats']>

/** What happened on one day in one row. A second ketosis test of a day gets a row of its own. */
export function transitionTable(stats: Transition | null): HistoryTable | undefined {
  if (!stats) return undefined
  const { Preventions, Diagnoses, KetoTable } = stats
  const lists = [Preventions, Diagnoses, KetoTable].map((list) => list ?? []) as [Transition['Preventions'], Transition['Diagnoses'], Transition['KetoTable']]
  // Entries are brought together by their whole date text, so those of one day have to carry
  // exactly the same one to share a row.
  const dates = new Set(lists.flat().map((entry) => entry.Date))
  const today = startOfToday()
  const rows = [...dates].flatMap((when) => {
    const [prevented, diagnosed, tests] = lists.map((list) => (list as { Date: string }[]).filter((entry) => entry.Date === when)) as typeof lists
    // A day without tests still needs one row for its preventions and diagnoses; otherwise there
    // are as many rows as tests.
    return Array.from({ length: Math.max(1, tests.length) }, (_, index): HistoryRow => {
      // Only the first row, index 0, carries the preventions and diagnoses, so that a second test
      // doesn't repeat them. Without tests, the last of the three is undefined.
      const [preventions, diagnoses, test] = [index ? [] : prevented, index ? [] : diagnosed, tests[index]]
      // The order decides the days in milk: the first entry that has a number gives it, and 0
      // counts as one. The sources are joined in this order too, each once.
      const entries = [...preventions, ...diagnoses, ...(test ? [test] : [])]
      return {
        Diagnoses: diagnoses.map(({ Name }) => Name).join(', '),
        Prevention: preventions.map(({ Name }) => Name).join(', '),
        Date: when,
        Days: calendarDays(when, today),
        DIM: entries.find(({ DIM }) => DIM != null)?.DIM,
        SampleType: test?.SampleType,
        Result: test?.Result,
        Threshold: test?.Threshold,
        Source: [...new Set(entries.map((entry) => entry.Source).filter(Boolean))].join(','),
      }
    })
  })
  return new HistoryTable(
    [
      { key: 'Diagnoses', place: 'detail' },
      { key: 'Prevention', place: 'detail' },
      date,
      days,
      number('DIM'),
      text('SampleType'),
      number('Result'),
      number('Threshold'),
      source,
    ],
    rows,
  )
}

function temperature({ Temp, IsCelcius }: AnimalRecord['ClinicalExaminations'][number]): string {
  // Only a missing temperature is left blank; a 0 is shown.
  if (Temp == null) return ''
  // While the scale isn't known, the bare number is shown rather than a guessed unit.
  return typeof IsCelcius === 'boolean' ? `${Temp} ${IsCelcius ? res.DegC : res.DegF}` : String(Temp)
}

/**
 * Protocols and single treatments share one cell, protocols first, and a missing list adds nothing
 * to it.
 */
export const examinationsTable = (examinations: AnimalRecord['ClinicalExaminations']): HistoryTable =>
  new HistoryTable(
    [
      { key: 'Treatment', place: 'detail' },
      { key: 'Notes', place: 'detail' },
      date,
      text('Diagnosis'),
      text('Temperature'),
      number('RespiratoryRateBreathsPM'),
      number('HeartRateBeatsPM'),
    ],
    (examinations ?? []).map((examination) => ({
      Treatment: [...(examination.ProtocolList ?? []), ...(examination.TreatmentList ?? [])].join(', '),
      Notes: examination.Notes,
      Date: examination.EventDate,
      Diagnosis: (examination.DiagnosesList ?? []).join(', '),
      Temperature: temperature(examination),
      RespiratoryRateBreathsPM: examination.Resp,
      HeartRateBeatsPM: examination.Heart,
    })),
    undefined,
    { wide: 'always' },
  )

/**
 * The records serve as rows just as they are, without a copy. The cast hides them from the type
 * checker, so the column keys have to match the field names of a treatment by hand. There is no
 * Date column, so the sort order names StartDate.
 */
export const treatmentsTable = (treatments: AnimalRecord['Treatments']): HistoryTable =>
  new HistoryTable(
    [
      { key: 'StartDate', kind: 'date' },
      { key: 'EndDate', kind: 'date' },
      text('Treatment'),
      text('Volume'),
      text('Route'),
      number('Recurrances'),
      text('Interval'),
      text('TreatmentReason'),
      source,
    ],
    (treatments ?? []) as unknown as HistoryRow[],
    [['StartDate', 'desc']],
    { wide: 'always' },
  )

/**
 * Fields that are named like their columns, such as Result and the ranges, pass through in the
 * rest. A newly renamed column needs its field taken out of the rest and set under the new key.
 */
export const laboratoryTable = (results: AnimalRecord['Labs']): HistoryTable =>
  new HistoryTable(
    [
      date,
      text('SampleId'),
      text('Sample'),
      text('Category'),
      text('Test'),
      text('CultureResult'),
      number('Result'),
      text('ResultText'),
      number('ExtremeLowRange'),
      number('LowRange'),
      number('HighRange'),
      number('ExtremeHighRange'),
    ],
    (results ?? []).map(({ DateSubmitted, SampleID, SampleType, TestCategory, TestName, ...others }) => ({
      Date: DateSubmitted,
      SampleId: SampleID,
      Sample: SampleType,
      Category: TestCategory,
      Test: TestName,
      ...others,
    })),
    undefined,
    { wide: 'always' },
  )

/**
 * An empty source counts as missing and is replaced by the name of the form on which the note was
 * entered. The check is for null, not for falsehood, so that a form type of 0 is looked up as
 * well.
 */
export const notesTable = (notes: AnimalRecord['Notes']): HistoryTable =>
  new HistoryTable(
    [date, text('Notes'), source],
    (notes ?? []).map(({ Date, Notes, Source, DataEntryTypeID }) => ({
      Date,
      Notes,
      Source: Source || (DataEntryTypeID == null ? '' : DataEntryFormTypeNames[DataEntryTypeID]),
    })),
    undefined,
    { wide: 'never' },
  )

/** Milk yields of this lactation by days in milk, for the chart. */
export function milkCurve({ ICSCCStats, FertilityStats }: Pick<AnimalRecord, 'ICSCCStats' | 'FertilityStats'>): { x: number; y: number }[] {
  // The calving is day 0 of the curve; without it no recording can be placed.
  const calved = FertilityStats?.Calved
  if (!calved) return []
  // Null yields go first, because Number would turn them into 0 and draw a drop. Days 0 and 360
  // are both included, recordings from before the calving come out negative and are left out, and
  // a date that can't be counted becomes NaN, which fails both comparisons.
  return (ICSCCStats ?? [])
    .filter(({ Yield }) => Yield !== null)
    .map(({ DateAdded, Yield }) => ({ x: calendarDays(calved, DateAdded) ?? NaN, y: Number(Yield) }))
    .filter(({ x }) => x >= 0 && x <= 360)
    .sort((one, other) => one.x - other.x)
}

/** The top of the yield axis: the next multiple of five above the largest yield, 20 at least. */
export const yieldTop = (yields: readonly number[]): number => Math.max(20, (Math.floor(Math.ceil(Math.max(0, ...yields)) / 5) + 1) * 5)

/** Since when an animal is marked for another scan, with its tag then and now. */
export function recheckMessage(stats: AnimalRecord['FertilityStats']): string {
  // Needs both the mark and a last scan, as the message counts the days from that scan.
  if (!stats?.IsRecheckFertilityTag || !stats.LastScan) return ''
  // Brings its own leading blank, so that a missing tag adds nothing at all to the message.
  const tag = (title: string, key: string | null): string => (key ? ` ${title}: ${named(key)}` : '')
  // A scan that is dated ahead counts as 0 days ago instead of a negative number.
  return format(res.TaggedForRecheckFORMATO0FORMATCDaysAgo, Math.max(0, calendarDays(stats.LastScan, startOfToday()) ?? 0))
    + tag(res.TagAtRecheck, stats.RecheckFertilityTag) + tag(res.Current, stats.IgnoringRecheckFertilityTag)
}
