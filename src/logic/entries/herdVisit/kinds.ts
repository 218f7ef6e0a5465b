/*
 * Describes the things that a herd visit can record on an animal: in which list they are stored,
 * to whom they are offered, and how they read as words and as table columns. An animal's record is
 * turned into rows, one for each entry together with the animal and the day, and the kind that
 * belongs to the list puts each row into words. Reports pass their own texts to `words` and
 * `columns`, while the summary uses those of the app. The kinds are constant data; what depends on
 * the session or the scoring in use is asked through functions at the time of need.
 */
import { calendarDays, long, type WallTime } from '@/core/dates'
import { isAccessible } from '@/core/session'
import { format, res, type TextKey, type Texts } from '@/core/texts'
import { commentWords, getNameFromName } from '@/data/libraries/names'
import { chosenOn, type Found } from '@/models/entries/findings'
import type { StoredAnimal, VisitList } from '@/models/entries/herdVisit/herdVisit'
import { getProductName, getServiceName, getUnitName, inUnits } from '@/models/treatments/names'
import { withItsComma } from '@/static/figures'
import { allAreas, getCleanlinessScoringToUse, getHairLossAndLesionsScoringToUse } from '@/static/holdingScores'
import { solutions } from '@/static/modules'
import { counted } from '@/static/units'
import type { Cell, Column } from '@/ui/tableRows'

/**
 * One element of a list in the stored record. The lists are optional there, so the undefined has
 * to be taken off before the element can be reached.
 */
type Entry<List extends VisitList> = NonNullable<StoredAnimal[List]>[number]

/** One thing that was recorded, with the animal and the day. */
export type VisitRow<One = object> = Found & { readonly one: One }

/** One of the things that a herd visit can record on an animal. */
export interface VisitKind<One = object> {
  /** The list in an animal's record that holds it. */
  key: VisitList
  /** In selections. */
  name: string
  title: TextKey
  /** Without it, to everybody. */
  isOffered?: () => boolean
  /** An animal can have more than one: how the others are listed. */
  several?: (one: One) => string
  /** Whether reports tell of it. Without it, of all. */
  isTold?: (one: One) => boolean
  /** What was found, and what else was written. */
  words: (row: VisitRow<One>, texts: Texts) => readonly [results: string, comments: string]
  /** Behind those of the animal, in a table of this kind alone. Scans have those of every scan. */
  columns?: (texts: Texts) => readonly Column<VisitRow<One>>[]
}

/**
 * Each line is checked against the entries of its own list, then that type is dropped so that
 * different kinds fit in one array. From then on the compiler can't tell whether a row suits a
 * kind: give a kind rows from the list under its own key, as `allOf` does.
 */
const kind = <List extends VisitList>(line: VisitKind<Entry<List>> & { key: List }): VisitKind => line as unknown as VisitKind

/** Each once: in some languages, two answers read the same. */
const joined = (...parts: readonly (string | false | null | undefined)[]): string => [...new Set(parts)].filter(Boolean).join(', ')
/**
 * A zero is a result and is shown, as in "Score: 0". Null, undefined and an empty string give an
 * empty string, which `joined` leaves out together with the label.
 */
const said = (label: string, value: string | number | null | undefined): string => (value || value === 0 ? `${label}: ${value}` : '')
const measured = (label: string, value: string | number | null | undefined): string => withItsComma(said(label, value))
const day = (date: WallTime | undefined): string => long(date) ?? '-'

/** With the days from then to the recording. */
const dated = (
  date: WallTime | undefined,
  { EventDate }: Found,
  texts: Texts,
): string => (long(date) ? `${long(date)} (${counted(calendarDays(date, EventDate) ?? '', 'Days', texts)})` : '')

/** Columns over fields of the record. */
const column = <One>(key: keyof One & string, label: string, more: Partial<Column<VisitRow<One>>> = {}): Column<VisitRow<One>> =>
  ({ key, label, value: ({ one }) => one[key] as Cell, ...more }) as Column<VisitRow<One>>
/**
 * The cell's value stays the stored date, and just the text shown has the days added. A service on
 * 1 November that was recorded on the 4th is shown with 3 days.
 */
const dateColumn = <One>(key: keyof One & string, label: string, texts: Texts): Column<VisitRow<One>> =>
  column(key, label, { kind: 'date', text: (row) => dated(row.one[key] as WallTime, row, texts) })
const comments = (texts: Texts): { label: string; wide: true } => ({ label: texts.Comments, wide: true })

/**
 * Either of the two modules is enough. It is a function because the session is filled after this
 * module loads, so access has to be looked up when kinds are offered.
 */
const hasComfort = (): boolean => isAccessible(solutions.ComfortHygiene) || isAccessible(solutions.InternationalComfortHygiene)
const hasFeeding = (): boolean => isAccessible(solutions.RumenFillAndManure)

type Walked = Entry<'Mobility'>
/**
 * From the name of a foot in the texts to the field that marks it. The order here is the order of
 * the feet in the words and in the columns.
 */
const feet = { LF: 'vtLF', RF: 'vtRF', LH: 'vtLH', RH: 'vtRH' } as const satisfies Record<string, keyof Walked>
const remarks = ({ CommentIDs = [], Comments = '' }: Walked, texts: Texts): string => commentWords(CommentIDs, Comments, 'Mobility_Comments', texts)

type Held = Entry<'Cleanliness'>
/** The parts of the body for which a score was marked, by the scale on which it was given. */
const markedOn = ({ AreaIDs = [] }: Held): readonly TextKey[] => allAreas.filter(({ dataKey }) => AreaIDs.includes(dataKey)).map(({ res: name }) => name)
/**
 * Four lists have entries of the same shape, so they share the words and columns written for
 * Cleanliness. That key serves for the type while the kind is built; the real key is put back at
 * the end. Without that last step all four would read the Cleanliness list.
 */
const holding = (line: Pick<VisitKind, 'key' | 'name' | 'title' | 'isOffered'> & { areas: () => readonly { res: TextKey }[] }): VisitKind => ({
  ...kind<'Cleanliness'>({
    ...line,
    key: 'Cleanliness',
    words({ one }, texts) {
      const marked = markedOn(one).map((area) => texts[area]).join(', ')
      return [measured(texts.Score, one.Score) + (marked && ` (${marked})`), one.Comments ?? '']
    },
    // The areas come from a function, so the columns follow the scoring that is in use when the
    // table is built. Rumen fill and manure have no areas and get just the score and the comments.
    columns: (texts) => [
      column<Held>('Score', texts.Score, { kind: 'number' }),
      ...line.areas().map(({ res: area }): Column<VisitRow<Held>> => ({
        key: area,
        label: texts[area],
        // Areas are compared by their text key, as `markedOn` returns those and not the stored
        // IDs.
        value: ({ one }) => (markedOn(one).includes(area) ? texts.Yes : ''),
      })),
      column<Held>('Comments', texts.Comments, comments(texts)),
    ],
  }),
  key: line.key,
})

const diagnosisIn = ({ vtDiagnosis = '' }: Entry<'VTDiagnosis'>, texts: Texts): string => getNameFromName('Diagnoses_Diagnoses', vtDiagnosis, texts)

type Given = Entry<'Treatments'>
const givenIn = ({ ProductId = '', Description = '', IsProduct }: Given, texts: Texts): string => {
  const given = { data: ProductId, value: Description }
  // Just an explicit false makes it a service. An entry that doesn't say is looked up as a
  // product.
  return IsProduct === false ? getServiceName(given, texts) : getProductName(given, undefined, texts)
}
const unitIn = ({ UnitID, Outer }: Given, texts: Texts): string => getUnitName(UnitID, Outer, texts)

type Scanned = Entry<'Scanning'>
/** As far as the scan has told. */
const sexesOf = ({ Sex = [] }: Scanned): string => (Sex.some(({ ID }) => ID !== 'U') ? ` (${Sex.map(({ ID }) => ID).join('')})` : '')
/**
 * `Pregnant` has three states: true brings the days and the number of foetuses, false brings "not
 * pregnant" and the status, and null brings neither, so a scan can tell of ovaries or protocols
 * alone. A status without a text is shown as it was stored, and a delay is told just behind a
 * protocol. Fresh cows and repeat breeders are put into words here too.
 */
function scanWords({ one }: VisitRow<Scanned>, texts: Texts): readonly [string, string] {
  const { Pregnant = null, Days, Status, Multiple, SampleType, Threshold, TestResult, Delay, RecheckRequired } = one
  const protocols = said(texts.Protocols, chosenOn(one, 'TreatmentProtocol', texts))
  const results = joined(
    Pregnant && `${texts.Pregnant} (${counted(Days ?? '', 'Days', texts)})`,
    Pregnant && said(texts.Foetuses, Multiple) + sexesOf(one),
    Pregnant === false && texts.NotPregnant,
    Pregnant === false && Status && (texts[Status as TextKey] ?? Status),
    protocols && protocols + (Delay ? ` (${format(texts.DelayFORMATO0FORMATCDays, Delay)})` : ''),
    said(texts.LeftOvary, chosenOn(one, 'LeftOvary', texts)),
    said(texts.RightOvary, chosenOn(one, 'RightOvary', texts)),
    said(texts.UterusVaginalExam, chosenOn(one, 'UterusVagina', texts)),
    RecheckRequired && texts.RecheckRequired,
    SampleType && measured(texts[SampleType] + (Threshold && ` (${Threshold})`), TestResult),
  )
  const noted = joined(chosenOn(one, 'CowComment', texts), one.Comments)
  // That she needn't be looked at again may be all that was said.
  return [results || (!noted && RecheckRequired === false ? said(texts.RecheckRequired, texts.No) : ''), noted]
}

/** All kinds, in the order in which they stand everywhere. */
export const visitKinds: readonly VisitKind[] = [
  kind({
    key: 'VTDiagnosis',
    name: 'Diagnosis',
    title: 'Diagnosis',
    // That `several` is there at all matters as well: when records are joined, a second entry of
    // such a kind is added without a question. In a kind without it, the second is a rival of the
    // first.
    several: ({ vtDiagnosis }) => vtDiagnosis ?? '',
    words: ({ one }, texts) => [diagnosisIn(one, texts), one.Comments ?? ''],
    columns: (texts) => [
      column('vtDiagnosis', texts.Diagnosis, { value: ({ one }) => diagnosisIn(one, texts) }),
      column('Comments', texts.Comments, comments(texts)),
    ],
  }),
  kind({
    key: 'CalvingDate',
    name: 'Calving Date',
    title: 'CalvingDate',
    several: ({ CalveDate }) => day(CalveDate),
    words: (row, texts) => [dated(row.one.CalveDate, row, texts), ''],
    columns: (texts) => [dateColumn('CalveDate', texts.Calving, texts)],
  }),
  kind({
    key: 'HeatService',
    name: 'Heat/Services',
    title: 'HeatsServices',
    // This gets no texts passed in, so it uses the app's language. Both dates are always named, a
    // missing one as "-".
    several: ({ ServiceDate, HeatDate }) => `${res.Service}: ${day(ServiceDate)} ${res.Heat}: ${day(HeatDate)}`,
    words: (row, texts) => [joined(said(texts.Service, dated(row.one.ServiceDate, row, texts)), said(texts.Heat, dated(row.one.HeatDate, row, texts))), ''],
    columns: (texts) => [dateColumn('ServiceDate', texts.Service, texts), dateColumn('HeatDate', texts.Heat, texts)],
  }),
  kind({
    key: 'DryOff',
    name: 'Dry Off',
    title: 'DryOffDate',
    several: ({ DryOffDate }) => day(DryOffDate),
    words: (row, texts) => [dated(row.one.DryOffDate, row, texts), ''],
    columns: (texts) => [dateColumn('DryOffDate', texts.DryOff, texts)],
  }),
  kind({
    key: 'KetoBlood',
    name: 'Ketosis Blood',
    title: 'KetosisBlood',
    words: ({ one }, texts) => [joined(measured(texts.BHBA, one.BHBA), measured(texts.Threshold, one.Threshold)), one.Comments ?? ''],
    columns: (texts) => [
      column('Threshold', texts.Threshold, { kind: 'number' }),
      column('BHBA', texts.BHBA, { kind: 'number' }),
      column('Comments', texts.Comments, comments(texts)),
    ],
  }),
  kind({
    key: 'KetoMilk',
    name: 'Ketosis Milk',
    title: 'KetosisMilk',
    words: ({ one }, texts) => [measured(texts.Result, one.Result), one.Comments ?? ''],
    columns: (texts) => [column('Result', texts.Result, { kind: 'number' }), column('Comments', texts.Comments, comments(texts))],
  }),
  kind({
    key: 'Mobility',
    name: 'Mobility',
    title: 'Mobility',
    words({ one }, texts) {
      // Marked feet follow the score in brackets: a score of 2 with LF and RH marked reads like
      // "Score: 2 (LF, RH)", in the words of the texts. With no foot marked the brackets are left
      // out too.
      const marked = Object.entries(feet).filter(([, field]) => one[field]).map(([foot]) => texts[foot as TextKey]).join(', ')
      return [measured(texts.Score, one.Score) + (marked && ` (${marked})`), remarks(one, texts)]
    },
    columns: (texts) => [
      column('Score', texts.Score, { kind: 'number' }),
      ...Object.entries(feet).map(([foot, field]): Column<VisitRow<Walked>> => ({
        key: field,
        label: texts[foot as TextKey],
        value: ({ one }) => (one[field] ? texts.Yes : ''),
      })),
      column('Comments', texts.Comments, { ...comments(texts), value: ({ one }) => remarks(one, texts) }),
    ],
  }),
  kind({
    key: 'VetTechBCS',
    name: 'Body Condition',
    title: 'BodyConditionScoring',
    // The field is `Comment` here, without the s that the other kinds have, and the column's key
    // below has to match it.
    words: ({ one }, texts) => [measured(texts.Score, one.Score), one.Comment ?? ''],
    columns: (texts) => [column('Score', texts.Score, { kind: 'number' }), column('Comment', texts.Comments, comments(texts))],
  }),
  kind({
    key: 'EnterManagement',
    name: 'Enter Management ID',
    title: 'ManagementID',
    words: ({ one }, texts) => [said(texts.NewManagementId, one.ManagementID), ''],
    columns: (texts) => [column('ManagementID', texts.NewManagementId)],
  }),
  kind({
    key: 'HeightWeight',
    name: 'Height & Weight',
    title: 'HeightsWeights',
    words: (row, texts) => {
      const { Height, Weight, DOB, Comments = '' } = row.one
      // The checks come first because the unit is added outside `measured`: without them a missing
      // height would leave a bare "cm". A height or weight of 0 therefore counts as not entered,
      // unlike a score of 0.
      return [
        joined(!!Height && `${measured(texts.Height, Height)} cm`, !!Weight && `${measured(texts.Weight, Weight)} kg`, said(texts.Dob, dated(DOB, row, texts))),
        Comments,
      ]
    },
    columns: (texts) => [
      dateColumn('DOB', texts.Dob, texts),
      column('Height', texts.HeightCm, { kind: 'number' }),
      column('Weight', texts.WeightKg, { kind: 'number' }),
      column('Comments', texts.Comments, comments(texts)),
    ],
  }),
  kind({
    key: 'ExamNotes',
    name: 'Examination Notes',
    title: 'ExaminationNotes',
    words: ({ one }) => [one.ExaminationNotes ?? '', ''],
    columns: (texts) => [column('ExaminationNotes', texts.Notes, { wide: true })],
  }),
  holding({ key: 'Cleanliness', name: 'Cleanliness', title: 'Cleanliness', isOffered: hasComfort, areas: () => getCleanlinessScoringToUse().areas }),
  holding({
    key: 'HairLossAndLesions',
    name: 'HairLossAndLesions',
    title: 'HairlossLesions',
    isOffered: hasComfort,
    areas: () => getHairLossAndLesionsScoringToUse().areas,
  }),
  holding({ key: 'RumenFillScore', name: 'RumenFillScore', title: 'RumenFillScoring', isOffered: hasFeeding, areas: () => [] }),
  holding({ key: 'ManureScoring', name: 'ManureScoring', title: 'ManureScoring', isOffered: hasFeeding, areas: () => [] }),
  kind({ key: 'Scanning', name: 'Scanning', title: 'ScanningAndPD', words: scanWords }),
  kind({ key: 'FreshCow', name: 'FreshCow', title: 'FreshCow', words: scanWords }),
  kind({ key: 'RepeatBreederNotSeenBulling', name: 'RepeatBreederNotSeenBulling', title: 'RBNSB', words: scanWords }),
]

/** Products and services. In selections each stands by itself. */
export const productKind = kind({
  key: 'Treatments',
  name: '',
  title: 'Treatments',
  // For treatments `several` doesn't decide about rivals: when records are joined, two with the
  // same ID are rivals, and others stand side by side.
  several: ({ Description }) => Description ?? '',
  // `toldRows` leaves out what wasn't given, whereas `summaryOf` doesn't ask this and still lists
  // it, with the name followed by "No".
  isTold: ({ IsTreated }) => !!IsTreated,
  words: ({ one }, texts) => {
    const { IsTreated, ExpDate, BN, Quantity } = one
    const given = givenIn(one, texts)
    return [
      IsTreated
        ? joined(
          given,
          said(texts.Expiration, ExpDate),
          said(texts.BatchNo, BN),
          !!Quantity && said(texts.Quantity, inUnits(Quantity, unitIn(one, texts), undefined, texts)),
        )
        : `${given}: ${texts.No}`,
      '',
    ]
  },
  columns: (texts) => [
    column('Description', texts.Product, { value: ({ one }) => givenIn(one, texts) }),
    column('ExpDate', texts.Expiration),
    column('BN', texts.BatchNo),
    column('Quantity', texts.Quantity, { kind: 'number' }),
    column('Outer', texts.Unit, { value: ({ one }) => unitIn(one, texts) }),
  ],
})

/** What an animal's record holds of one kind, the newest first. */
function allOf({ key }: VisitKind, { Animal: { UID, ID, ManagementID }, EventDate = '', ...lists }: StoredAnimal): VisitRow[] {
  // New entries stand at the end of a list, so it is turned round. `toReversed` makes a new array,
  // which keeps the order in the record itself; a missing list gives no rows.
  return (lists[key] ?? []).toReversed().map((one) => ({ UID, ID, ManagementID, EventDate, one }))
}

/** Those of which reports tell. */
export const toldRows = (told: VisitKind, animal: StoredAnimal): VisitRow[] => allOf(told, animal).filter(({ one }) => told.isTold?.(one) ?? true)

/** The kinds that an animal's record holds. */
export const kindsIn = (animal: StoredAnimal): VisitKind[] => [productKind, ...visitKinds].filter(({ key }) => animal[key]?.length)

/** All that an animal's record holds, a line for each thing. */
export const summaryOf = (animal: StoredAnimal): string =>
  kindsIn(animal).flatMap((one) => allOf(one, animal).map((row) => [res[one.title], ...one.words(row, res)].filter(Boolean).join(' · '))).join('\n')

/**
 * The order decides: the first of these lists that yields a score is the one shown.
 */
const scored = ['VetTechBCS', 'Mobility', 'Cleanliness', 'HairLossAndLesions', 'RumenFillScore', 'ManureScoring'] as const

/** Her score in a few letters, else what the scan has found. */
export function shortResult(animal: StoredAnimal): string {
  // Just the latest entry of each list counts. A missing or empty score becomes an empty array,
  // which `flatMap` drops: if the last body condition has no score and the last mobility is 2, the
  // result is 2.
  const score = scored.flatMap((list) => animal[list]?.at(-1)?.Score || [])[0]
  if (score) return score
  // Looks back for the latest scan that said yes or no, passing over those that told of something
  // else. Pregnant for 45 days gives "+45", without known days just "+"; where no scan has
  // decided, a tick says that something was recorded.
  const scan = animal.Scanning?.findLast(({ Pregnant }) => typeof Pregnant === 'boolean')
  return scan ? (scan.Pregnant ? `+${scan.Days || ''}` : 'PD−') : '✓'
}

/**
 * A kind without `isOffered` is offered to everybody. `productKind` isn't in this list, so whoever
 * offers products has to add them separately.
 */
export const offeredKinds = (): VisitKind[] => visitKinds.filter(({ isOffered }) => isOffered?.() ?? true)
