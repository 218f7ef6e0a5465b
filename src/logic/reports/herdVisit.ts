/*
 * Puts together the report of a herd visit from the visited animals and their task. Each kind of
 * finding brings its own title, words and columns, and the helpers here turn its rows into an
 * overview by animal, lists, and counts by lactation stage. Scans, protocols and the calendar come
 * from other reports and are placed among these parts. A kind of score that nobody recorded gives
 * a part with a title and no table.
 */
import { long, type WallTime } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { tryTranslateKey } from '@/models/clients/lactation'
import { animalName } from '@/models/clients/names'
import { cycleOf } from '@/models/entries/herdVisit/herdFindings'
import type { StoredAnimal, VisitList } from '@/models/entries/herdVisit/herdVisit'
import { dayOfHerdVisit, isOfHerdVisit, type StoredProduct } from '@/models/tasks/herdVisit'
import { intlNo } from '@/models/treatments/names'
import { filledColumns, type Column } from '@/ui/tableRows'
import { findings } from '../entries/findings'
import { kindsIn, productKind, toldRows, visitKinds, type VisitKind, type VisitRow } from '../entries/herdVisit/kinds'
import { calendarPart } from './calendar'
import { protocolsPart } from './protocols'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart, type ReportTable } from './report'
import { scanParts } from './scanning'
import { treatedIn } from './treated'

/**
 * The key must belong to one of visitKinds. A missing one would pass here as undefined and fail
 * where the kind is used.
 */
const kindOf = (key: VisitList): VisitKind => visitKinds.find((kind) => kind.key === key)!

const scores = (['VetTechBCS', 'Mobility', 'Cleanliness', 'HairLossAndLesions', 'RumenFillScore', 'ManureScoring'] as const).map(kindOf)
/**
 * The order of the list above decides: the first, VetTechBCS, is listed without counts by stage,
 * and the other five get both. The next line leaves out Mobility as well, so moving a key changes
 * which parts appear.
 */
const [condition, ...byStage] = scores
/** Without one of these, the columns of the whole herd would repeat what the other tables say. */
const [, ...surroundings] = byStage
/**
 * These kinds get a plain list each, in this order, at the end of the report.
 */
const others = (['HeightWeight', 'CalvingDate', 'EnterManagement', 'HeatService', 'DryOff', 'KetoBlood', 'KetoMilk', 'ExamNotes', 'VTDiagnosis'] as const).map(
  kindOf,
)

type Scored = VisitRow<{ Score?: string }>
type Animals = readonly StoredAnimal[]

/**
 * One line of the overview, already in words.
 */
interface Told {
  animal: string
  kind: string
  results: string
  comments: string
}

const nameOf = ({ Animal: { ID, ManagementID } }: StoredAnimal): string => animalName({ ManagementID, AnimalID: ID })

/** All that was recorded, animal by animal. */
function overview(animals: Animals, day: WallTime, texts: Texts): ReportPart {
  // Goes through the animals, then the kinds each one has, then the rows of that kind, so an
  // animal with two kinds of two rows gives four lines. Lines with neither results nor comments
  // are dropped below.
  const rows = animals.flatMap((animal) => kindsIn(animal).flatMap((kind) => toldRows(kind, animal).map((row): Told => {
    const [results, comments] = kind.words(row, texts)
    return { animal: nameOf(animal), kind: texts[kind.title], results, comments }
  })))
  return {
    title: 'Overview',
    above: [{ kind: 'text', text: `${texts.EventDate}: ${long(day) ?? ''}` }],
    tables: [tableOf<Told>({
      rows: rows.filter(({ results, comments }) => results || comments),
      groupBy: 'animal',
      columns: [
        { key: 'animal', label: texts.Animal },
        { key: 'kind', label: texts.DataTypes },
        { key: 'results', label: texts.Result, wide: true },
        { key: 'comments', label: texts.Comments, wide: true },
      ],
    })],
  }
}

/**
 * All rows of one kind, with the animal's columns in front. A kind without columns of its own
 * shows the animals alone.
 */
function detail(kind: VisitKind, animals: Animals, texts: Texts): ReportTable {
  const rows = animals.flatMap((animal) => toldRows(kind, animal))
  const columns = [...animalColumns(texts), ...(kind.columns?.(texts) ?? [])] as readonly Column<VisitRow>[]
  return tableOf<VisitRow>({ rows, isList: true, orders: byAnimal, columns: filledColumns(rows, columns) })
}

interface StageScore {
  stage: string
  score: string
  count: number
}

/** How many animals have which score, by their stages on the day of the visit. */
function stageScores(kind: VisitKind, animals: Animals, texts: Texts): ReportTable {
  // An animal without a known stage goes under Unknown, so its scores still count in the total.
  const scored = animals.flatMap((animal) =>
    toldRows(kind, animal).map((row) => ({ stage: cycleOf(animal).Stage ?? 'Unknown', score: String((row as Scored).one.Score) }))
  )
  // Rows with the same stage and score become one. The first of them lends both values, and the
  // length of the group is the count.
  const rows = [...groupBy(scored, ({ stage, score }) => `${stage} ${score}`).values()].map((alike): StageScore => ({ ...alike[0]!, count: alike.length }))
  // The percentage is of all scored rows of this kind, not of the stage: 3 rows out of 12 are 25%,
  // even if their stage has no others. The shares of one stage therefore need not add up to 100.
  return tableOf<StageScore>({
    rows,
    groupBy: 'stage',
    orders: [{ key: 'score' }],
    search: false,
    columns: [
      { key: 'stage', label: texts.LactationStage, text: ({ stage }) => tryTranslateKey(stage, texts) },
      { key: 'score', label: texts.Score, kind: 'number', align: 'left' },
      { key: 'count', label: texts.Animals, kind: 'number', text: ({ count }) => `${intlNo((100 * count) / scored.length, 2)}% (${count})` },
    ],
  })
}

/**
 * An empty list counts as not scored, just like a missing one.
 */
const isScored = (kind: VisitKind, animals: Animals): boolean => animals.some((animal) => animal[kind.key]?.length)

/** Every animal of the visit with all its scores. */
function wholeHerd(animals: Animals, texts: Texts): ReportPart {
  // With nothing but condition or mobility scores, this table would add nothing to their own
  // parts, so the part keeps its title alone.
  if (!surroundings.some((kind) => isScored(kind, animals))) return { title: 'HerdScoring' }
  // The animal's own fields are spread to the top for the columns that name it, and the whole
  // record goes along for the scores.
  const rows = animals.map((animal) => ({ ...animal.Animal, animal }))
  type Row = (typeof rows)[number]
  const scoreOf = (kind: VisitKind): Column<Row> => ({
    key: kind.key,
    label: texts[kind.title],
    kind: 'number',
    // Takes the first score of a kind; further ones show only in that kind's own list. Without a
    // score the cell is empty.
    value: ({ animal }) => (animal[kind.key] as readonly { Score?: string }[] | undefined)?.[0]?.Score ?? '',
  })
  return {
    title: 'HerdScoring',
    tables: [
      tableOf<Row>({ rows, orders: byAnimal, columns: filledColumns(rows, [...animalColumns(texts), ...scores.map(scoreOf)] as readonly Column<Row>[]) }),
    ],
  }
}

/** What was given, by product. */
function products(animals: Animals, texts: Texts): ReportPart {
  // Rows of all animals go into one list, so that the table can group them by the product's
  // description across the herd.
  const rows = animals.flatMap((animal) => toldRows(productKind, animal) as VisitRow<StoredProduct>[])
  const columns = [...animalColumns(texts), ...productKind.columns!(texts)] as readonly Column<VisitRow<StoredProduct>>[]
  return { title: productKind.title, tables: [tableOf({ rows, groupBy: 'Description', orders: byAnimal, columns: filledColumns(rows, columns) })] }
}

/**
 * The counts by stage come first, then the list they were counted from.
 */
const scored = (kind: VisitKind, animals: Animals, texts: Texts): ReportPart =>
  isScored(kind, animals) ? { title: kind.title, tables: [stageScores(kind, animals, texts), detail(kind, animals, texts)] } : { title: kind.title }

export const parts: Parts<StoredAnimal> = (animals, texts, task) => {
  const treated = treatedIn(task)
  // The task may hold scans made outside the herd visit, and these are left out.
  const scans = findings(task, 'scans').filter(({ entry }) => isOfHerdVisit(entry))
  // Unlike scored, this makes a table without asking whether anything was recorded.
  const listed = (kind: VisitKind): ReportPart => ({ title: kind.title, tables: [detail(kind, animals, texts)] })
  // The parts are given in this order. What was treated is looked up once, and both the protocols
  // and the calendar are made from it.
  return [
    overview(animals, dayOfHerdVisit(task), texts),
    products(animals, texts),
    listed(condition!),
    ...byStage.map((kind) => scored(kind, animals, texts)),
    wholeHerd(animals, texts),
    ...scanParts(scans, texts, task),
    protocolsPart(treated, dayOfHerdVisit(task), texts),
    calendarPart(treated, task, texts),
    ...others.map(listed),
  ]
}
