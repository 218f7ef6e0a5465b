import { long } from '@/core/dates'
import { format, res, type TextKey, type Texts } from '@/core/texts'
import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import type { Lesion, TrimmedFoot, Trimming } from '@/models/entries/findings'
import { getlameColor } from '@/static/claws'
import { footAreaResMap } from '@/static/hoof'
import { limbs } from '@/static/limbs'
import { filledColumns, type Column, type Mark } from '@/ui/tableRows'
import { animalColumns, byAnimal, tableOf, tally, type Parts, type ReportPart } from './report'

/** What the forms that record feet have of their own in this report. */
export interface TrimmingKind {
  figures: (cows: readonly Trimming[], texts: Texts) => readonly { label: string; value: string }[]
  /** Those with a column each. The others stand among the comments. */
  lesions: (texts: Texts) => readonly Named[]
  treatments: (texts: Texts) => readonly Named[]
  /** What a stored lesion or treatment is called. */
  nameOf: (one: Named, texts: Texts) => string
  /** What the table of treatments counts of a cow. */
  counted: (cow: Trimming, texts: Texts) => readonly string[]
}

export const trimTexts = { Preventative: 'PreventativeTrim', Therapeutic: 'TherapeuticTrim', Routine: 'RoutineTrim', Lame: 'LameTrim' } as const satisfies Record<NonNullable<TrimmedFoot['trim']>, TextKey>

export const treatmentsOn = ({ areas }: TrimmedFoot): readonly Named[] => areas.flatMap(({ treatments }) => treatments)
const lesionsOn = ({ areas }: TrimmedFoot): readonly Lesion[] => areas.flatMap(({ lesions }) => lesions)
export const isRecorded = (foot: TrimmedFoot): boolean => !!foot.trim || lesionsOn(foot).length > 0 || treatmentsOn(foot).length > 0

type NameOf = (one: Named) => string

// ---------------------------------------------------------------- overview

interface Counted {
  name: string
  scores: ReadonlyMap<number, number>
  total: number
}

function countLesions(cows: readonly Trimming[], nameOf: NameOf): Counted[] {
  const lesions = cows.flatMap(({ feet }) => feet.flatMap(lesionsOn))
  return [...tally(lesions.map(nameOf))].map(([name, total]) => ({ name, total, scores: tally(lesions.filter((one) => nameOf(one) === name).map(({ Score }) => Number(Score))) }))
}

function overview(cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart {
  const treatments = [...tally(cows.flatMap((cow) => kind.counted(cow, texts)))].map(([name, total]) => ({ name, total }))
  const table = { search: false, orders: [{ key: 'total', descending: true }] }
  const total = { key: 'total', label: texts.Total, kind: 'number', main: true } as const
  return {
    title: 'Overview',
    above: [{ kind: 'facts', facts: kind.figures(cows, texts) }],
    tables: [
      tableOf<(typeof treatments)[number]>({ ...table, title: texts.Treatments, rows: treatments, columns: [{ key: 'name', label: texts.Treatment }, total] }),
      tableOf<Counted>({
        ...table,
        title: texts.Diagnoses,
        rows: countLesions(cows, (one) => kind.nameOf(one, texts)),
        columns: [
          { key: 'name', label: texts.Diagnosis },
          ...([1, 2, 3, 4] as const).map((score): Column<Counted> => ({ key: `Score${score}`, label: texts[`Score${score}`], kind: 'number', value: ({ scores }) => scores.get(score) })),
          total,
        ],
      }),
    ],
  }
}

// ---------------------------------------------------------------- feet

const isSame = (one: Named, column: Named, nameOf: NameOf): boolean => sameId(one.ID, column.ID) || nameOf(one) === column.Name

/** Of a lesion on several zones the worst counts. */
function scoreOn(foot: TrimmedFoot, column: Named, nameOf: NameOf): Mark | null {
  const worst = Math.max(0, ...lesionsOn(foot).filter((one) => isSame(one, column, nameOf)).map(({ Score }) => Number(Score)))
  return worst ? { text: String(worst), colour: getlameColor(worst) } : null
}

/** What has no column, and what was noted. */
function notesOn({ feet }: Trimming, kind: TrimmingKind, texts: Texts): string {
  const nameOf: NameOf = (one) => kind.nameOf(one, texts)
  const hasColumn = (one: Named, columns: readonly Named[]): boolean => columns.some((column) => isSame(one, column, nameOf))
  return feet.flatMap((foot, place) => [
    ...lesionsOn(foot).filter((one) => !hasColumn(one, kind.lesions(texts))).map((one) => `${nameOf(one)} (${one.Score})`),
    ...treatmentsOn(foot).filter((one) => !hasColumn(one, kind.treatments(texts))).map(nameOf),
    ...foot.comments,
  ].map((note) => `${texts[limbs[place]!]} - ${note}`)).join('\n')
}

const recheckText = ({ recheckWeeks, recheckDate }: Trimming): string => long(recheckDate) ?? (recheckWeeks ? String(recheckWeeks) : '')

function footMaps(cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart {
  const nameOf: NameOf = (one) => kind.nameOf(one, texts)
  const map = (key: string, label: string, mark: (foot: TrimmedFoot) => Mark | null): Column<Trimming> => ({ key, label, slanted: true, feet: ({ feet }) => feet.map(mark) })
  const maps = [
    ...kind.lesions(texts).map((one) => map(one.ID, one.Name, (foot) => scoreOn(foot, one, nameOf))),
    ...kind.treatments(texts).map((one) => map(one.ID, one.Name, (foot) => (treatmentsOn(foot).some((given) => isSame(given, one, nameOf)) ? { text: 'X' } : null))),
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
          { key: 'comment', label: texts.CowComments },
        ]),
        // Always there: the long headings before it lean over it.
        { key: 'recheckDate', label: texts.Recheck, kind: 'date', text: recheckText },
      ],
    })],
  }
}

// ---------------------------------------------------------------- zones

interface Zone {
  cow: Trimming
  limb: string
  area: string
  diagnosis: string
  treatments: string
  comment: string
}

/** "1204 (UK 1 701204)" */
const animalText = ({ ManagementID, ID }: Trimming): string => (ManagementID ? [ManagementID, ID && `(${ID})`].filter(Boolean).join(' ') : ID)

function zonesOf(cow: Trimming, kind: TrimmingKind, texts: Texts): Zone[] {
  return cow.feet.flatMap(({ areas, trim, comments }, place) => {
    const limb = texts[limbs[place]!]
    const comment = comments.join(', ')
    const rows = areas.map(({ ID, Name, lesions, treatments }) => {
      const key = footAreaResMap[ID.toUpperCase()]
      const isTrim = !lesions.length && !treatments.length
      return {
        cow, limb, comment,
        area: key ? texts[key] : trim === 'Preventative' ? texts.UnknownClaw : Name,
        diagnosis: lesions.map((one) => `${kind.nameOf(one, texts)} (${one.Score})`).join('\n'),
        treatments: isTrim && trim ? texts[trimTexts[trim]] : treatments.map((one) => kind.nameOf(one, texts)).join('\n'),
      }
    })
    return rows.length || !comment ? rows.map((row, index) => (index ? { ...row, comment: '' } : row)) : [{ cow, limb, area: '', diagnosis: '', treatments: '', comment }]
  })
}

const details = (cows: readonly Trimming[], kind: TrimmingKind, texts: Texts): ReportPart => ({
  title: 'Details',
  orientation: 'p',
  tables: [tableOf<Zone>({
    rows: cows.flatMap((cow) => zonesOf(cow, kind, texts)),
    groupBy: 'animal',
    columns: [
      { key: 'animal', label: texts.Animal, value: ({ cow }) => animalText(cow), text: ({ cow }) => [animalText(cow), long(cow.recheckDate), cow.comment].filter(Boolean).join(' · ') },
      { key: 'limb', label: texts.Limb },
      { key: 'area', label: texts.Area },
      { key: 'diagnosis', label: texts.Diagnosis },
      { key: 'treatments', label: texts.Treatments },
      { key: 'comment', label: texts.LimbComment },
    ],
  })],
})

// ---------------------------------------------------------------- what to do next

const bandage = '0DBC7017-A662-4160-9A25-905804229989'

/** In the language in which comments are chosen and written: a document may be in another. */
const says = ({ comment }: Trimming, key: TextKey): boolean => comment.toLowerCase().includes(res[key].toLowerCase())

const inWeeks = (weeks: number) => ({
  title: (texts: Texts) => format(texts.CowsToReExamineInFORMATO0FORMATCWeeks, weeks),
  isDue: ({ recheckWeeks }: Trimming): boolean => recheckWeeks === weeks,
})

/** In their order. */
const actions: readonly { title: (texts: Texts) => string; isDue: (cow: Trimming) => boolean }[] = [
  { title: (texts) => texts.CowsToHaveBandagesRemovedWithin48Hours, isDue: ({ feet }) => feet.some((foot) => treatmentsOn(foot).some(({ ID }) => sameId(ID, bandage))) },
  { title: (texts) => texts.CowsToReferToVet, isDue: (cow) => says(cow, 'ReferToVet') },
  { title: (texts) => texts.CowsToDiscussAntibioticTreatmentWithVet, isDue: (cow) => says(cow, 'Antibiotic') },
  { title: (texts) => texts.CowsToReExamineOnAParticularDate, isDue: ({ recheckWeeks, recheckDate }) => !recheckWeeks && !!recheckDate },
  inWeeks(2), inWeeks(4), inWeeks(6),
]

interface Due extends Trimming {
  action: number
}

const actionList = (cows: readonly Trimming[], texts: Texts): ReportPart => ({
  title: 'ActionList',
  orientation: 'p',
  tables: [tableOf<Due>({
    rows: actions.flatMap(({ isDue }, action) => cows.filter(isDue).map((cow) => ({ ...cow, action }))),
    groupBy: 'action',
    orders: byAnimal,
    columns: [
      { key: 'action', label: texts.ActionList, kind: 'number', text: ({ action }) => actions[action]!.title(texts), counted: true },
      ...animalColumns(texts),
      { key: 'recheckDate', label: texts.Recheck, kind: 'date' },
      { key: 'comment', label: texts.CowComments, wide: true },
    ],
  })],
})

/** A map of every foot, and what to do next. */
export const partsOn = (kind: TrimmingKind): Parts<Trimming> => (cows, texts) => [overview(cows, kind, texts), footMaps(cows, kind, texts), details(cows, kind, texts), actionList(cows, texts)]
