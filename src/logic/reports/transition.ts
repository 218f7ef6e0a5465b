/*
 * Builds the parts of a report on cows around calving: doughnuts, an animal overview, ketone
 * tests, diagnoses and body condition graphs. The overview and the diagnoses show a cow once for
 * each entry, so `parts` first thins the tests out with `onceEach`. The ketone tables and the
 * ketosis doughnut get the full list of tests, as a cow may have several. The graphs don't use the
 * tests: they read the condition scores of the task.
 */
import { calendarDays, long, readDate } from '@/core/dates'
import { session } from '@/core/session'
import { type Texts } from '@/core/texts'
import { tryTranslateKey } from '@/models/clients/lactation'
import type { TestedCow } from '@/models/entries/findings'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { isOfHerdVisit } from '@/models/tasks/herdVisit'
import { DataEntryFormTypes } from '@/static/forms'
import { isKetotic } from '@/static/ketosis'
import { diseaseGroups } from '@/static/transition'
import { counted } from '@/static/units'
import type { Column } from '@/ui/tableRows'
import { findings, findingsIn, latestOfEach, latestTold } from '../entries/findings'
import { conditionDoughnut, doughnut, exactShare } from './doughnuts'
import { animalColumns, byAnimal, tableOf, type Parts, type ReportPart } from './report'
import { aroundCalving, scoredHerd, scoreGraph } from './scoreGraph'

/**
 * `onceEach` compares `entry` by identity, so a cow that stands in two entries keeps two rows, one
 * for each event date.
 */
type Cow = TestedCow & { entry?: DataEntry }

/** A cow with several tests is one animal. */
const onceEach = (cows: readonly Cow[]): Cow[] =>
  cows.filter(({ entry, UID, ID }, index) => cows.findIndex((other) => other.entry === entry && other.UID === UID && other.ID === ID) === index)

/**
 * Dry means dried off with no calving on or after that day. Dried off on 1 March and calved on 30
 * April gives 60, so not dry. A calving from the year before gives a negative number, and a
 * missing one falls back to -1: both leave the cow dry. Calving on the very day of drying off
 * gives 0 and counts as calved.
 */
const isDry = ({ DryDate, CalvedDate }: Cow): boolean => !!readDate(DryDate) && !((calendarDays(DryDate, CalvedDate) ?? -1) >= 0)
/**
 * Counted up to the event, not up to today, so the figure stays the same whenever the report is
 * made.
 */
const daysCalved = ({ CalvedDate, EventDate }: Cow): number | null => calendarDays(CalvedDate, EventDate)

function ketosisDoughnut(tests: readonly Cow[], texts: Texts) {
  // A negative test is a result too, hence the comparison with null: a plain truth check would
  // treat `false` as if nothing had been told.
  const results = latestTold(tests, (test) => isKetotic(test) !== null).map(isKetotic)
  // Strict equality keeps `null` (not tested) apart from `false` (negative).
  const count = (result: boolean | null): number => results.filter((one) => one === result).length
  return doughnut(texts.KetosisResultsFORMATO0FORMATCAnimals, [
    { label: texts.NotTested, colour: '#5bc0de', count: count(null) },
    { label: texts.Positive, colour: '#d9534f', count: count(true) },
    { label: texts.Negative, colour: '#5cb85c', count: count(false) },
  ], exactShare)
}

const eventDate = (texts: Texts): Column<Cow> => ({ key: 'EventDate', label: texts.EventDate, kind: 'date' })

/**
 * Sorted on the stored dates, before `long` turns them into words that wouldn't sort by time.
 * `toSorted` makes a copy, so the record keeps its own order. Where the date or the name is empty,
 * the dash goes with it.
 */
const preventionsOf = ({ Preventions = [] }: Cow): string =>
  Preventions.toSorted((one, other) => (one.Date < other.Date ? -1 : 1)).map(({ Date, Name }) => [long(Date), Name].filter(Boolean).join(' - ')).join(', ')

/**
 * A dry cow shows her days dry and leaves the days calved and the dry period empty, because a
 * calving date she may have belongs to the time before. For others it's the reverse: dried off on
 * 1 March, calved on 30 April and seen on 10 May gives no days dry, 10 days calved and a dry
 * period of 60.
 */
const animalOverview = (cows: readonly Cow[], texts: Texts): ReportPart => ({
  title: 'AnimalOverview',
  tables: [tableOf<Cow>({
    rows: cows,
    orders: byAnimal,
    columns: [
      eventDate(texts),
      ...animalColumns(texts),
      { key: 'Stage', label: texts.Status, value: ({ Stage }) => tryTranslateKey(Stage ?? '', texts) },
      { key: 'Lactation', label: texts.Lactation, kind: 'number' },
      { key: 'DryDate', label: texts.DryOff, kind: 'date' },
      { key: 'CalvedDate', label: texts.Calved, kind: 'date' },
      { key: 'DaysDry', label: texts.DaysDry, kind: 'number', value: (cow) => (isDry(cow) ? calendarDays(cow.DryDate, cow.EventDate) : null) },
      { key: 'DaysCalved', label: texts.DaysCalved, kind: 'number', value: (cow) => (isDry(cow) ? null : daysCalved(cow)) },
      { key: 'DryPeriod', label: texts.DryPeriodLength, kind: 'number', value: (cow) => (isDry(cow) ? null : calendarDays(cow.DryDate, cow.CalvedDate)) },
      { key: 'BCS', label: texts.BCS, kind: 'number', main: true },
      { key: 'Preventions', label: texts.KetosisPreventionTreatments, wide: true, value: preventionsOf },
    ],
  })],
})

/**
 * The template string turns the three possible answers into keys, so an untested cow gets an empty
 * cell and not a minus.
 */
const sign = (cow: Cow): string => ({ true: '+', false: '-', null: '' })[`${isKetotic(cow)}`]

/**
 * The title also chooses the sample. A test whose `SampleType` is neither of the two words stands
 * in neither table.
 */
function testResults(title: 'BloodKetoneResults' | 'MilkKetoTestResults', tests: readonly Cow[], texts: Texts): ReportPart {
  const sample = title === 'BloodKetoneResults' ? 'Blood' : 'Milk'
  const measured: Column<Cow>[] = sample === 'Blood'
    ? [{ key: 'Threshold', label: texts.ThresholdUsed, kind: 'number' }, { key: 'Reading', label: texts.BloodBhbaMmolL, kind: 'number' }]
    : [{ key: 'Reading', label: texts.TestResult, kind: 'number' }]
  return {
    title,
    tables: [tableOf<Cow>({
      rows: tests.filter(({ SampleType }) => SampleType === sample),
      orders: byAnimal,
      columns: [
        eventDate(texts),
        ...animalColumns(texts),
        { key: 'DaysCalved', label: texts.DaysCalved, kind: 'number', value: daysCalved },
        { key: 'BCS', label: texts.BCS, kind: 'number' },
        ...measured,
        { key: 'Sign', label: texts.Result, align: 'center', main: true, value: sign, colour: (cow) => (isKetotic(cow) ? '--due' : null) },
        { key: 'Comments', label: texts.Comments, wide: true },
      ],
    })],
  }
}

/**
 * The first animal column carries the total of animals, which goes through `latestOfEach`. The
 * totals below the diseases count rows instead, so a cow with the same disease in two entries adds
 * two there.
 */
const diagnoses = (cows: readonly Cow[], texts: Texts): ReportPart => ({
  title: 'DiagnosesOverview',
  tables: [tableOf<Cow>({
    rows: cows,
    orders: byAnimal,
    columns: [
      eventDate(texts),
      ...animalColumns(texts).map((
        column,
        index,
      ): Column<Cow> => (index ? column : { ...column, total: (shown) => `${texts.Total}: ${counted(latestOfEach(shown).length, 'Animals', texts)}` })),
      { key: 'DaysCalved', label: texts.DaysCalved, kind: 'number', value: daysCalved },
      { key: 'BCS', label: texts.BCS, kind: 'number' },
      ...diseaseGroups.flatMap(({ title, colour, diseases }) => diseases.map(({ name, text }): Column<Cow> => ({
        key: name,
        label: texts[text],
        under: texts[title],
        align: 'center',
        value: (cow) => (cow[name] ? texts.Yes : ''),
        colour: (cow) => (cow[name] ? colour : null),
        // Zero becomes an empty text: three marked rows give "3", none gives a blank.
        total: (shown) => String(shown.filter((cow) => cow[name]).length || ''),
      }))),
    ],
  })],
})

/** Of a herd visit, the cows of which it notes a calving. */
const isMonitored = (entry: DataEntry): boolean =>
  entry.DataEntryType === DataEntryFormTypes.TCM
  || (isOfHerdVisit(entry) && findingsIn(entry, 'breedingEvents').some(({ Type }) => Type === 'Calving'))

export const parts: Parts<Cow> = (tests, texts, task) => {
  const cows = onceEach(tests)
  // Taken from the whole task, so the graphs can include animals that have no row in the tables.
  const scores = findings(task, 'conditionScores')
  // This graph is drawn around calving, so a score without a readable calving date has no place on
  // it. The historic graph gets the scores without this filter, through `scoredHerd`.
  const monitored = scores.filter(({ entry, CalvedDate }) => isMonitored(entry) && readDate(CalvedDate))
  const ofVisit = session.isBrisvo
    ? texts.TransitionCowBodyConditionScoresForAnimalsScoredInThisTask
    : texts.TransitionCowBodyConditionScoresForAnimalsScoredInThisEvent
  const ofHerd = texts.TransitionCowBodyConditionScoresHistoricBcsForAnyAnimalsScoredInMostRecentTransitionPeriod
  return [
    {
      title: 'Overview',
      above: [{
        kind: 'charts',
        charts: [
          conditionDoughnut(texts.BodyConditionScoresFORMATO0FORMATCAnimals, latestTold(cows, ({ BCS }) => !!BCS), texts.NotScored, exactShare),
          ketosisDoughnut(tests, texts),
        ],
      }],
    },
    animalOverview(cows, texts),
    testResults('BloodKetoneResults', tests, texts),
    testResults('MilkKetoTestResults', tests, texts),
    diagnoses(cows, texts),
    { title: 'BodyConditionScores', above: [{ kind: 'charts', charts: [scoreGraph(aroundCalving(ofVisit, texts), texts, monitored)] }] },
    { title: 'HistoricBodyConditionScores', above: [{ kind: 'charts', charts: [scoreGraph(aroundCalving(ofHerd, texts), texts, scoredHerd(scores))] }] },
  ]
}
