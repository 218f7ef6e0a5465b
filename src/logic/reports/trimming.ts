/*
 * Turns trimming records into a report of four parts: counts, a map of the feet, the zones in
 * detail and a list of cows that need something done. partsOn binds a TrimmingKind, which brings
 * what differs between forms, and returns a function that builds the parts from the same cows and
 * texts without changing either. Lesions and treatments hang on the areas of a foot and are
 * flattened where a foot or a herd is looked at as a whole. A foot is known only by its place in
 * feet, which must match the order of limbs.
 */
import { long } from '@/core/dates'
import { format, res, type TextKey, type Texts } from '@/core/texts'
import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import { animalName } from '@/models/clients/names'
import type { Lesion, TrimmedFoot, Trimming } from '@/models/entries/findings'
import { adviceIn, advices } from '@/models/entries/feet/sessionRecords'
import { getlameColor } from '@/static/claws'
import { fd_bandage, footAreaResMap } from '@/static/hoof'
import { limbs } from '@/static/limbs'
import { filledColumns, type Colour, type Column, type Mark } from '@/ui/tableRows'
import { animalColumns, byAnimal, tableOf, tally, tallyByID, type Parts, type ReportPart, type Used } from './report'

/** What the forms that record feet have of their own in this report. */
export interface TrimmingKind {
  /**
   * Shown as facts above the tables of the overview. The values are finished text, so the kind
   * formats its own numbers.
   */
  figures: (cows: readonly Trimming[], texts: Texts) => readonly { label: string; value: string }[]
  /** Those with a column each, some under a heading of its own. The others stand among the comments. */
  lesions: () => readonly Headed[]
  treatments: () => readonly Headed[]
  /** What a stored lesion or treatment is called. */
  nameOf: (one: Named, texts: Texts) => string
  /** What the table of treatments counts of a cow. */
  counted: (cow: Trimming, texts: Texts) => readonly Named[]
}

interface Headed extends Named {
  /**
   * Replaces the name as the heading of the column only. Which lesions belong in the column is
   * still decided by ID and name.
   */
  title?: TextKey
}

/**
 * The satisfies clause demands a text for each possible trim, so a new one doesn't compile until
 * it is named here.
 */
export const trimTexts = {
  Preventative: 'PreventativeTrim',
  Therapeutic: 'TherapeuticTrim',
  Routine: 'RoutineTrim',
  Lame: 'LameTrim',
} as const satisfies Record<NonNullable<TrimmedFoot['trim']>, TextKey>

/**
 * Goes by area: a treatment given on two areas of a foot is in the list twice, and whoever counts
 * the list counts it twice.
 */
export const treatmentsOn = ({ areas }: TrimmedFoot): readonly Named[] => areas.flatMap(({ treatments }) => treatments)
const lesionsOn = ({ areas }: TrimmedFoot): readonly Lesion[] => areas.flatMap(({ lesions }) => lesions)
/**
 * An area without lesions or treatments isn't enough, and neither is a comment.
 */
export const isRecorded = (foot: TrimmedFoot): boolean => !!foot.trim || lesionsOn(foot).length > 0 || treatmentsOn(foot).length > 0

// ---------------------------------------------------------------- overview

interface Counted extends Used {
  /**
   * Keyed by the score as a number. A score that didn't occur has no entry, so its cell gets
   * undefined and not 0.
   */
  scores: ReadonlyMap<number, number>
}

function countLesions(cows: readonly Trimming[]): Counted[] {
  const lesions = cows.flatMap(({ feet }) => feet.flatMap(lesionsOn))
  // Each row of the tally looks up its own lesions again to split them by score. Those without an
  // ID are matched by their exact name, so two different ones don't share their scores. Number()
  // is needed because the columns look scores up by number: a "2" kept as text would not be found.
  return tallyByID(lesions).map((lesion) => ({
    ...lesion,
    scores: tally(lesions.filter(({ ID, Name }) => (ID ? sameId(ID, lesion.ID) : Name === lesion.Name)).map(({ Score }) => Number(Score))),
  }))
}

function overview(cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart {
  // Both tables of the overview start with what occurs most. The key is that of the total column
  // below, so the two must be changed together.
  const table = { search: false, orders: [{ key: 'count', descending: true }] }
  const total = { key: 'count', label: texts.Total, kind: 'number', main: true } as const
  return {
    title: 'Overview',
    above: [{ kind: 'facts', facts: kind.figures(cows, texts) }],
    tables: [
      tableOf<Used>({
        ...table,
        title: texts.Treatments,
        rows: tallyByID(cows.flatMap((cow) => kind.counted(cow, texts))),
        columns: [{ key: 'Name', label: texts.Treatment }, total],
      }),
      tableOf<Counted>({
        ...table,
        title: texts.Diagnoses,
        rows: countLesions(cows),
        columns: [
          { key: 'Name', label: texts.Diagnosis, value: (lesion) => kind.nameOf(lesion, texts) },
          ...([1, 2, 3, 4] as const).map((score): Column<Counted> => ({
            key: `Score${score}`,
            label: texts[`Score${score}`],
            kind: 'number',
            // Only 1 to 4 have a column. A lesion with another score appears in none of them.
            value: ({ scores }) => scores.get(score),
          })),
          total,
        ],
      }),
    ],
  }
}

// ---------------------------------------------------------------- feet

/** Names are compared as on the screen: in another language, others may be equal. */
const isSame = (one: Named, column: Named, { nameOf }: TrimmingKind): boolean => sameId(one.ID, column.ID) || nameOf(one, res) === nameOf(column, res)

/** Of a lesion on several zones the worst counts. */
function scoreOn(foot: TrimmedFoot, column: Named, kind: TrimmingKind): Mark | null {
  // The 0 stands in for a foot without this lesion, as Math.max of nothing would be -Infinity. It
  // then becomes null, an empty cell. Scores 1 and 3 on two areas give "3" in the colour of 3.
  const worst = Math.max(0, ...lesionsOn(foot).filter((one) => isSame(one, column, kind)).map(({ Score }) => Number(Score)))
  return worst ? { text: String(worst), colour: getlameColor(worst) } : null
}

/** What has no column, and what was noted. */
function notesOn({ feet }: Trimming, kind: TrimmingKind, texts: Texts): string {
  // The same comparison as in the foot maps, so that what is marked in a column there isn't
  // repeated in the notes.
  const hasColumn = (one: Named, columns: readonly Named[]): boolean => columns.some((column) => isSame(one, column, kind))
  // One line for each note, with the limb before it: two lesions and a comment on one foot make
  // three lines that begin alike.
  return feet.flatMap((foot, place) =>
    [
      ...lesionsOn(foot).filter((one) => !hasColumn(one, kind.lesions())).map((one) => `${kind.nameOf(one, texts)} (${one.Score})`),
      ...treatmentsOn(foot).filter((one) => !hasColumn(one, kind.treatments())).map((one) => kind.nameOf(one, texts)),
      ...foot.comments(texts),
    ].map((note) => `${texts[limbs[place]!]} - ${note}`)
  ).join('\n')
}

/**
 * The date goes before the weeks. Without a date, 4 weeks give "4", and 0 or no weeks give an
 * empty text.
 */
const recheckText = ({ recheckWeeks, recheckDate }: Trimming): string => long(recheckDate) ?? (recheckWeeks ? String(recheckWeeks) : '')

/**
 * One row for each record, with a column for each lesion and treatment that the kind lists and one
 * for the trim.
 */
function footMaps(cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart {
  const headingOf = ({ title, ...one }: Headed): string => (title ? texts[title] : kind.nameOf(one, texts))
  // The key has to be unique in the table, which is why lesions and treatments use their IDs.
  const map = (key: string, label: string, mark: (foot: TrimmedFoot) => Mark | null): Column<Trimming> => ({
    key,
    label,
    slanted: true,
    // A foot without a mark yields null and is not left out, or the marks of the feet after it
    // would move to the wrong limb.
    feet: ({ feet }) => feet.map(mark),
  })
  // A lesion shows its worst score, a treatment an X however many areas had it, and the trim the
  // first letter of its name in the reader's language.
  const maps = [
    ...kind.lesions().map((one) => map(one.ID, headingOf(one), (foot) => scoreOn(foot, one, kind))),
    ...kind.treatments().map((one) =>
      map(one.ID, headingOf(one), (foot) => (treatmentsOn(foot).some((given) => isSame(given, one, kind)) ? { text: 'X' } : null))
    ),
    map('Trim', texts.Trim, ({ trim }) => (trim ? { text: texts[trim].charAt(0) } : null)),
  ]
  return {
    title: 'HoofTrimming',
    orientation: 'l',
    tables: [tableOf<Trimming>({
      rows: cows,
      orders: byAnimal,
      columns: [
        ...animalColumns(texts),
        ...filledColumns(cows, maps),
        ...filledColumns(cows, [
          { key: 'LimbComments', label: texts.LimbComments, value: (cow) => notesOn(cow, kind, texts) },
          { key: 'comment', label: texts.CowComments, value: ({ comment }) => comment(texts) },
        ]),
        // Always there: the long headings before it lean over it.
        { key: 'recheckDate', label: texts.Recheck, kind: 'date', text: recheckText },
      ],
    })],
  }
}

// ---------------------------------------------------------------- zones

interface Zone {
  /**
   * The whole record, because the heading of the group is made from its animal, its recheck date
   * and its comment.
   */
  cow: Trimming
  limb: string
  area: string
  /**
   * One lesion to a line, in the same order as colours: the two are matched by position.
   */
  diagnosis: string
  /** Of each lesion, by its score. */
  colours: readonly Colour[]
  /**
   * For an area with neither lesions nor treatments this is the name of the trim, if the foot has
   * one.
   */
  treatments: string
  comment: string
}

const animalText = ({ ManagementID, ID }: Trimming): string => animalName({ ManagementID, AnimalID: ID })

/**
 * Makes a row of each area. A foot without areas gets a row only if it has a comment, and
 * otherwise leaves no trace.
 */
function zonesOf(cow: Trimming, kind: TrimmingKind, texts: Texts): Zone[] {
  return cow.feet.flatMap(({ areas, trim, comments }, place) => {
    const limb = texts[limbs[place]!]
    const comment = comments(texts).join(', ')
    // The ID is put in capitals to find the text of its area. If there is none, a preventative
    // trim shows the text for an unknown claw, and other feet the stored name.
    const rows = areas.map(({ ID, Name, lesions, treatments }) => {
      const key = footAreaResMap[ID.toUpperCase()]
      const isTrim = !lesions.length && !treatments.length
      return {
        cow,
        limb,
        comment,
        area: key ? texts[key] : trim === 'Preventative' ? texts.UnknownClaw : Name,
        diagnosis: lesions.map((one) => `${kind.nameOf(one, texts)} (${one.Score})`).join('\n'),
        colours: lesions.map(({ Score }) => getlameColor(Score)),
        treatments: isTrim && trim ? texts[trimTexts[trim]] : treatments.map((one) => kind.nameOf(one, texts)).join('\n'),
      }
    })
    // The comment belongs to the foot, so with three areas only the first row keeps it.
    return rows.length || !comment
      ? rows.map((row, index) => (index ? { ...row, comment: '' } : row))
      : [{ cow, limb, area: '', diagnosis: '', colours: [], treatments: '', comment }]
  })
}

const details = (cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart => ({
  title: 'Details',
  orientation: 'p',
  tables: [tableOf<Zone>({
    rows: cows.flatMap((cow) => zonesOf(cow, kind, texts)),
    groupBy: 'animal',
    columns: [
      {
        key: 'animal',
        label: texts.Animal,
        // The name alone is the value of the group; the date and the comment are added only to the
        // text that is shown.
        value: ({ cow }) => animalText(cow),
        // What is missing is dropped before joining, so no separator stands without a neighbour.
        text: ({ cow }) => [animalText(cow), long(cow.recheckDate), cow.comment(texts)].filter(Boolean).join(' · '),
      },
      { key: 'limb', label: texts.Limb },
      { key: 'area', label: texts.Area },
      { key: 'diagnosis', label: texts.Diagnosis, colours: ({ colours }) => colours },
      { key: 'treatments', label: texts.Treatments },
      { key: 'comment', label: texts.LimbComment },
    ],
  })],
})

// ---------------------------------------------------------------- what to do next

/** The practice's own comments have names in the reader's language. */
const says = ({ comment }: Trimming, keys: readonly Parameters<typeof adviceIn>[1][], texts: Texts): boolean =>
  [texts, res].some((words) => keys.some((key) => adviceIn(comment(words), key)))

/**
 * Only the exact number counts: with the entries for 2, 4 and 6, a cow to be seen in 3 weeks is in
 * none of them.
 */
const inWeeks = (weeks: number) => ({
  title: (texts: Texts) => format(texts.CowsToReExamineInFORMATO0FORMATCWeeks, weeks),
  isDue: ({ recheckWeeks }: Trimming): boolean => recheckWeeks === weeks,
})

/** In their order. */
const actions: readonly { title: (texts: Texts) => string; isDue: (cow: Trimming, texts: Texts) => boolean }[] = [
  {
    title: (texts) => texts.CowsToHaveBandagesRemovedWithin48Hours,
    // One bandage on any area of any foot is enough.
    isDue: ({ feet }) => feet.some((foot) => treatmentsOn(foot).some(({ ID }) => sameId(ID, fd_bandage.ID))),
  },
  { title: (texts) => texts.CowsToReferToVet, isDue: (cow, texts) => says(cow, advices, texts) },
  { title: (texts) => texts.CowsToDiscussAntibioticTreatmentWithVet, isDue: (cow, texts) => says(cow, ['Antibiotic'], texts) },
  { title: (texts) => texts.CowsToReExamineOnAParticularDate, isDue: ({ recheckWeeks, recheckDate }) => !recheckWeeks && !!recheckDate },
  inWeeks(2),
  inWeeks(4),
  inWeeks(6),
]

interface Due extends Trimming {
  /**
   * The index in actions. It groups the rows in the order of that list and finds the title again,
   * so moving an entry there moves its group.
   */
  action: number
}

/**
 * A cow is listed under each action that is due. With a bandage and a recheck in 2 weeks she has
 * two rows, with action 0 and action 4, hence a copy of the record for each.
 */
const actionList = (cows: readonly Trimming[], texts: Texts): ReportPart => ({
  title: 'ActionList',
  orientation: 'p',
  tables: [tableOf<Due>({
    rows: actions.flatMap(({ isDue }, action) => cows.filter((cow) => isDue(cow, texts)).map((cow) => ({ ...cow, action }))),
    groupBy: 'action',
    orders: byAnimal,
    columns: [
      { key: 'action', label: texts.ActionList, kind: 'number', text: ({ action }) => actions[action]!.title(texts), counted: true },
      ...animalColumns(texts),
      { key: 'recheckDate', label: texts.Recheck, kind: 'date' },
      { key: 'comment', label: texts.CowComments, wide: true, value: ({ comment }) => comment(texts) },
    ],
  })],
})

/** A map of every foot, and what to do next. */
export const partsOn = (kind: TrimmingKind): Parts<Trimming> => (cows, texts) => [
  overview(cows, kind, texts),
  footMaps(cows, kind, texts),
  details(cows, kind, texts),
  actionList(cows, texts),
]
