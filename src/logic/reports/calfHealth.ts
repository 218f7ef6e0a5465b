/*
 * Turns calf health records into a report of one or two pages. Each record passes through rowsOf,
 * which gathers its weighings and diagnoses once, so that the columns of the overview only have to
 * pick from a finished row. A calving record takes another path: it gives rows for stillborn
 * calves that carry no record, which is why the columns read the record as optional. The figures
 * above the tables are counted over the records and not over the rows, so a record that gives no
 * row still counts in them.
 */
import { calendarDays, long, readDate, type WallTime } from '@/core/dates'
import { emptyGuid, sameId } from '@/core/ids'
import type { Texts } from '@/core/texts'
import { getNameFromId } from '@/data/libraries/names'
import { _getAnimal } from '@/models/clients/animals'
import { birthWeightOf, weighed, weightIn, type Weighing } from '@/models/clients/growth'
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import { colostrumQualities } from '@/models/entries/calves/bloodTests'
import { intlNo } from '@/models/treatments/names'
import { diseaseIDs } from '@/static/calfHealth'
import { calfColumns, colours, diseaseOf, figures, inWeeks, sharesOf, stillbornOf, type Calf, type CalfRow, type Share } from './calves'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart } from './report'

/** Older records know no colostrum, and one weight alone. */
type HealthCalf = Calf & Omit<Readonly<CalfHealth>, 'HW' | 'COLOSTRUM' | 'TREATMENT'> & {
  HW: Partial<Readonly<CalfHealth['HW']>> & { DOB: WallTime; Weight?: string }
  COLOSTRUM?: Readonly<CalfHealth['COLOSTRUM']>
  TREATMENT: Readonly<CalfHealth['TREATMENT']> & { Reason?: string }
}

const inShort: Share = (count, all) => `${intlNo((100 * count) / all, 1)}% (${count})`

/** All weights of a calf, in the order in which they count on the same day. */
function weighingsOf({ UID, EventDate, HW }: HealthCalf, born: WallTime): Weighing[] {
  const animal = _getAnimal(UID)
  // Weighings stored with the record win over those of the animal, even when the list is empty or
  // the filter leaves nothing; the animal is asked only if the record has no such list. One from
  // the day of birth is dropped here because the birth weight is added on its own below.
  const known = HW.HistoricWeighings?.filter(({ IsDeleted, WeighDate }) => !IsDeleted && calendarDays(born, WeighDate) !== 0) ?? animal?.HeightWeights ?? []
  // Nobody has weighed it here: then the record has no weight at birth.
  const birthWeight = weightIn(HW.BirthWeight) || (!HW.DOB && animal && birthWeightOf(animal)) || ''
  // The place in this list matters for weighings of one day, so keep the order: known ones, new
  // ones, birth, and last the single weight of the record, which belongs to the day of the event.
  return weighed<Weighing>([...known, ...(HW.NewWeighings ?? []), { WeighDate: born, Weight: birthWeight }, { WeighDate: EventDate, Weight: HW.Weight ?? '' }])
}

interface Row extends CalfRow {
  /**
   * Missing on the row of a stillborn calf, which leaves the columns that read it blank.
   */
  calf?: HealthCalf
  weighings: readonly Weighing[]
  diagnoses: string
}

/**
 * Collects at most two entries, the disease or "Other" from the record's reasons and the diagnosis
 * that was picked, and writes one line for each, earliest first.
 */
function diagnosesOf(calf: HealthCalf, texts: Texts): string {
  const { Date, Diagnosis, Reason } = calf.TREATMENT
  const named = diseaseOf(calf)
  // "Other" can come from both sources. Both then carry the ID from emptyGuid(), so the step below
  // sees them as one.
  const found = [
    ...(named
      ? [{ ID: diseaseIDs[named.disease]!, date: named.date, name: texts[named.disease] }]
      : Reason === 'Other'
      ? [{ ID: emptyGuid(), date: Date, name: texts.Other }]
      : []),
    ...(Diagnosis ? [{ ID: String(Diagnosis.ID), date: Date, name: sameId(Diagnosis.ID, emptyGuid()) ? texts.Other : Diagnosis.Name }] : []),
  ]
  // Of two entries with the same ID the first in the list stays, so a disease that was the cause
  // of death keeps its date of death over the date of treatment. Sorting first could let the other
  // date win.
  return found
    .filter(({ ID }, place) => found.findIndex((other) => sameId(other.ID, ID)) === place)
    .sort((one, other) => Number(readDate(one.date)) - Number(readDate(other.date)))
    .map(({ ID, date, name }) => [long(date), getNameFromId('Diagnoses_CalfHealth', ID, texts) ?? name].filter(Boolean).join(': '))
    .join('\n')
}

/** None for a calf of which nothing but its IDs was recorded. */
function rowsOf(calf: HealthCalf, texts: Texts): Row[] {
  // A calving without a stillborn calf ends here too, with no row at all.
  if (calf.CALVINGS.length) return stillbornOf(calf).map((row) => ({ ...row, weighings: [], diagnoses: texts.Stillborn }))
  const { ManagementID, ID, UID, HW, UNKNOWN, PROTEIN, ZST, COLOSTRUM } = calf
  const diagnoses = diagnosesOf(calf, texts)
  // Looks at the birth date in the record itself. One known only from the animal is filled in
  // afterwards and does not earn the calf a row.
  const isListed = [UNKNOWN.DAM_ID, HW.DOB, PROTEIN.Result, ZST.Result, COLOSTRUM?.Result, diagnoses].some(Boolean)
  const DOB = HW.DOB || _getAnimal(UID)?.DOB || ''
  // Ages are counted from the birth date, so without one there are no weighings to show.
  return isListed ? [{ ManagementID, ID, Dam: UNKNOWN.DAM_ID, DOB, calf, weighings: DOB ? weighingsOf(calf, DOB) : [], diagnoses }] : []
}

/**
 * Both ends belong to the range: with 0 to 14, a calf born on 1 March still counts when weighed on
 * 15 March, but not on 16 March. A weighing whose age can't be told is left out.
 */
const between = ({ weighings, DOB }: Row, from: number, to: number): Weighing[] =>
  weighings.filter(({ WeighDate }) => {
    const age = calendarDays(DOB, WeighDate)
    return age !== null && age >= from && age <= to
  })

/** Of two on the first day, the later one. */
function firstOf(weighings: readonly Weighing[]): Weighing | undefined {
  // Expects the weighings in order of date, as the first entry sets the day. The first ten
  // characters are the date without the time. An empty list gives undefined, since the callback
  // that reads the first entry never runs.
  return weighings.findLast(({ WeighDate }) => WeighDate.slice(0, 10) === weighings[0]!.WeighDate.slice(0, 10))
}

/** Each run of equal ones once. */
const allWeights = ({ weighings }: Row): string => {
  const weights = weighings.map(({ Weight }) => weightIn(Weight))
  // Only neighbours are compared: 42, 42, 45, 42 becomes 42, 45, 42, so a return to an earlier
  // weight stays visible.
  return weights.filter((weight, place) => weight !== weights[place - 1]).map((weight) => intlNo(weight)).join(', ')
}

const overview = (calves: readonly HealthCalf[], texts: Texts): ReportPart => ({
  title: 'Overview',
  above: figures(calves, texts, inShort),
  tables: [tableOf<Row>({
    rows: calves.flatMap((calf) => rowsOf(calf, texts)),
    orders: byAnimal,
    columns: [
      ...calfColumns(texts),
      { key: 'Age', label: texts.AgeDays, kind: 'number', value: ({ calf, DOB }) => calf && calendarDays(DOB, calf.EventDate) },
      { key: 'Early', label: inWeeks(0, 2, texts), under: texts.WeightKg, kind: 'number', value: (row) => firstOf(between(row, 0, 14))?.Weight },
      { key: 'Late', label: inWeeks(8, 10, texts), under: texts.WeightKg, kind: 'number', value: (row) => between(row, 56, 70).at(-1)?.Weight },
      { key: 'DLWG', label: inWeeks(0, 10, texts), under: texts.DlwgKgDay, kind: 'number', main: true, value: ({ calf, DOB }) => DOB && calf?.DLWG },
      { key: 'Weights', label: texts.AllWeights, value: allWeights },
      { key: 'Protein', label: texts.TotalProtein, kind: 'number', value: ({ calf }) => calf?.PROTEIN.Result },
      { key: 'ZST', label: texts.ZST, kind: 'number', value: ({ calf }) => calf?.ZST.Result },
      { key: 'Colostrum', label: texts.Colostrum, kind: 'number', value: ({ calf }) => calf?.COLOSTRUM?.Result },
      { key: 'Diagnoses', label: texts.Diagnoses, wide: true, value: ({ diagnoses }) => diagnoses },
    ],
  })],
})

/**
 * Matched by place with colostrumQualities, so both lists must keep the same order and length.
 */
const qualityColours = [colours.poor, colours.medium, colours.good, colours.excellent]

/**
 * The shares cover every record, while the table takes only those with a result. Its filter also
 * narrows the type, which lets the columns read COLOSTRUM without a check.
 */
function colostrum(calves: readonly HealthCalf[], texts: Texts): ReportPart {
  // Reversed only after each quality has its colour; doing it earlier would pair them the wrong
  // way round.
  const qualities = colostrumQualities.map((text, place) => ({
    text,
    colour: qualityColours[place]!,
    holds: ({ COLOSTRUM }: HealthCalf) => COLOSTRUM?.InterpretationKey === text,
  })).reverse()
  // Also catches records that have no COLOSTRUM at all, so they stay part of the whole.
  const answers = [...qualities, { text: 'NotCollected', colour: colours.none, holds: ({ COLOSTRUM }: HealthCalf) => !COLOSTRUM?.InterpretationKey } as const]
  return {
    title: 'Colostrum',
    orientation: 'p',
    above: [sharesOf(texts.Colostrum, calves, answers, texts, inShort)],
    tables: [tableOf<HealthCalf & { COLOSTRUM: CalfHealth['COLOSTRUM'] }>({
      rows: calves.filter((calf): calf is HealthCalf & { COLOSTRUM: CalfHealth['COLOSTRUM'] } => !!calf.COLOSTRUM?.Result),
      orders: byAnimal,
      columns: [
        ...animalColumns(texts),
        { key: 'Cow', label: texts.SourceCow, value: ({ COLOSTRUM: { Cow } }) => (typeof Cow === 'object' ? Cow?.value : Cow) },
        { key: 'Purpose', label: texts.Purpose, value: ({ COLOSTRUM }) => getNameFromId('CalfHealth_ColostrumPurpose', COLOSTRUM.PurposeID, texts) },
        { key: 'Volume', label: `${texts.VolumeFedIn6Hours} (${texts.LitreAbbreviation})`, kind: 'number', value: ({ COLOSTRUM }) => COLOSTRUM.Volume },
        { key: 'Method', label: texts.MethodOfMeasurement, value: ({ COLOSTRUM }) => getNameFromId('CalfHealth_ColostrumMethod', COLOSTRUM.MethodID, texts) },
        { key: 'Result', label: `${texts.Result} (${texts.GramPerLitreAbbreviation})`, kind: 'number', main: true, value: ({ COLOSTRUM }) => COLOSTRUM.Result },
        { key: 'Quality', label: texts.Interpretation, value: ({ COLOSTRUM: { InterpretationKey: key } }) => key && texts[key] },
      ],
    })],
  }
}

/**
 * Asks for the same result as the filter of the colostrum table, so that page never comes with an
 * empty table.
 */
export const parts: Parts<HealthCalf> = (calves, texts) => [
  overview(calves, texts),
  ...(calves.some(({ COLOSTRUM }) => COLOSTRUM?.Result) ? [colostrum(calves, texts)] : []),
]
