/*
 * Builds two documents from a visit's laboratory work: the form that accompanies the samples to
 * one laboratory, and the results for the client. Each is a description whose `sections` are
 * worked out when called, from the case and results as they are then and in the texts handed in.
 * Both put their rows through `table` and share the table of animals. The submission form also
 * writes its finished file back into the case, as long as the visit is open.
 */
import { long } from '@/core/dates'
import { upper } from '@/core/ids'
import { format, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { ownerOf, type LabResult, type RequestedTest } from '@/models/laboratory/case'
import { resultLines } from '@/models/laboratory/plate'
import { samplesFor, submissionsOf, type Submission } from '@/models/laboratory/submissions'
import { isTreated, startOf, treatmentText, type Treated } from '@/models/laboratory/treatment'
import { reportType } from '@/static/reports'
import { arrange, whole, type Column } from '@/ui/tableRows'
import { paperTable, type Section } from '../documents/content'
import type { DocumentKind } from '../documents/kinds'
import type { Laboratory } from './laboratory'
import { animalColumn, animalName, labName } from './results'

/**
 * Rows are ordered by the first column, then by sample, so `columns` must not be empty. The column
 * grouped by is needed for arranging but isn't printed as a column of its own.
 */
const table = <Row>(title: string, rows: readonly Row[], columns: readonly Column<Row>[], group?: string): Section =>
  paperTable(columns.filter(({ key }) => key !== group), arrange(rows, columns, { groupBy: group, orders: [{ key: columns[0]!.key }, { key: 'SampleID' }] }), {
    title,
  })

/** An animal's numbers stay on one line. */
const nameIn = (result: LabResult, texts: Texts): string => (result.IsPooled ? animalName(result, texts) : whole(animalName(result, texts)))

/** Each animal with everything that was tested on her. */
function animalsTable(results: readonly LabResult[], texts: Texts): Section {
  // Results are gathered by owner, and a test that was asked for on several samples of one animal
  // is named once: A, A and B read "A, B". The note is taken from the owner's first result.
  const animals = [...groupBy(results, ownerOf).values()].map((own) => ({
    animal: nameIn(own[0]!, texts),
    tests: [...new Set(own.map(({ Test }) => labName(Test, texts)))].join(', '),
    note: own[0]!.Note,
  }))
  return table(texts.Animals, animals, [
    { key: 'animal', label: texts.Animal },
    { key: 'tests', label: texts.Tests, wide: true },
    { key: 'note', label: texts.Notes, wide: true },
  ])
}

/**
 * Expects results that are already narrowed down to this test; the name only goes into the title.
 */
function testTable(results: readonly LabResult[], test: string, texts: Texts): Section {
  return table<LabResult>(`${texts.RequestedTest}: ${test}`, results, [
    { key: 'SampleID', label: texts.SampleId },
    { key: 'Sample', label: texts.Sample, value: ({ Sample }) => labName(Sample, texts) },
    { key: 'animal', label: texts.Animal, value: (result) => nameIn(result, texts) },
    { key: 'Comment', label: texts.Comment, value: ({ Comment }) => Comment },
  ])
}

/** Goes to a laboratory together with the samples. */
export function submissionForm(laboratory: Laboratory, { lab }: Submission): DocumentKind {
  // Looked up anew at each call, since the case may have changed after the form was opened. If the
  // laboratory has no submission any more, the empty list of tests makes `withForm` leave all
  // tests as they are.
  const submission = (): Submission => submissionsOf(laboratory.labCase).find((one) => one.lab.ID === lab.ID) ?? { lab, tests: [] }
  /** The case keeps the form that it has sent. */
  const kept: Pick<DocumentKind, 'shown' | 'queued'> = {
    // Showing the form keeps the file but doesn't mark anything as submitted.
    shown: (file) => laboratory.change({ Tests: withForm(laboratory, submission(), { Submission: file }) }),
    // Goes into the caller's batch instead of being stored by itself, and marks every test of this
    // submission as submitted, not just the first one that holds the file.
    queued: (_about, batch, file) => laboratory.changeIn(batch, { Tests: withForm(laboratory, submission(), { Submission: file }, { Submitted: true }) }),
  }
  // Whether the file is kept is settled once, when this object is made. For a visit that is closed
  // there is no `shown`, and `queued` does nothing.
  return {
    type: reportType.LabSubmission,
    name: lab.Name,
    logged: 'LabSubmission',
    recipient: lab.Name,
    orientation: 'p',
    title: (texts) => format(texts.FORMATO0FORMATCSubmissionForm, lab.Name),
    undated: true,
    isAddressFirst: true,
    sections({ texts }) {
      const { CaseID, EventDate, Reason, History } = laboratory.labCase
      const samples = samplesFor(laboratory.results.value, laboratory.labCase, submission())
      // A test requested twice gets one table. IDs are brought to upper case here and again in the
      // filter below; both sides have to do the same, or samples would be missing from their
      // table.
      const tests = groupBy(submission().tests, ({ Test }) => upper(Test?.ID))
      // The history is left out when empty. The tables of the single tests follow the order in
      // which each test first appears in the submission.
      return [
        {
          kind: 'facts',
          facts: [
            { label: texts.LabCaseId, value: CaseID },
            { label: texts.SampleDate, value: long(EventDate) ?? '' },
            { label: texts.ReasonForSampling, value: getNameFromId('LabTest_SampleReasons', Reason, texts) ?? '' },
          ],
        },
        ...(History ? [{ kind: 'text' as const, text: `${texts.CaseHistory}: ${History}` }] : []),
        animalsTable(samples, texts),
        ...[...tests].map(([id, [test]]) => testTable(samples.filter(({ Test }) => upper(Test?.ID) === id), labName(test!.Test, texts), texts)),
      ]
    },
    ...(laboratory.isOpen ? kept : { queued: () => {} }),
  }
}

/** The form lies with the first test alone: it is large. */
const withForm = ({ labCase }: Laboratory, { tests }: Submission, first: object, all: object = {}): readonly RequestedTest[] =>
  labCase.Tests.map((test) => (tests.some(({ ID }) => ID === test.ID) ? { ...test, ...all, ...(test.ID === tests[0]!.ID && first) } : test))

/** Tells the client what was found, and how the animals are treated. */
export const resultsDocument = ({ results }: Laboratory): DocumentKind => ({
  type: reportType.LabResult,
  name: 'Lab Results',
  logged: 'LabResult',
  orientation: 'p',
  title: (texts) => texts.LabResults,
  sections({ texts }) {
    // Pooled samples are passed over, as they don't stand for one animal. The type guard lets the
    // columns below read `Treatment` without checking again.
    const treated = results.value.filter((result): result is Treated => !result.IsPooled && isTreated(result))
    // Results are grouped by animal, so her column serves the grouping and isn't repeated in the
    // rows. The table of treatments appears only if there is at least one.
    return [
      animalsTable(results.value, texts),
      table<LabResult>(texts.Results, results.value, [
        animalColumn(texts),
        { key: 'SampleID', label: texts.SampleId },
        { key: 'Sample', label: texts.SampleType, value: ({ Sample }) => labName(Sample, texts) },
        { key: 'Category', label: texts.Category, value: ({ Category }) => labName(Category, texts) },
        { key: 'Test', label: texts.Test, value: ({ Test }) => labName(Test, texts) },
        { key: 'Result', label: texts.Result, wide: true, value: ({ Data }) => resultLines(Data, texts).join('\n') },
        { key: 'Comment', label: texts.Comment, value: ({ Comment }) => Comment },
      ], 'animal'),
      ...(treated.length
        ? [table<Treated>(texts.Treatments, treated, [
          { key: 'animal', label: texts.Animal, value: (result) => nameIn(result, texts) },
          { key: 'date', label: texts.TreatedOn, value: ({ Treatment }) => long(startOf(Treatment)) },
          { key: 'treatment', label: texts.Treatment, wide: true, value: ({ Treatment }) => treatmentText(Treatment, texts) },
        ])]
        : []),
    ]
  },
})
