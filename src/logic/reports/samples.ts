import type { LabResult } from '@/models/laboratory/case'
import { resultLines } from '@/models/laboratory/plate'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { animalColumn, labName } from '../laboratory/results'
import { tableOf, type Parts } from './report'

/** What the laboratory found, animal by animal. */
export const samples: Parts<DataEntry> = (entries, texts) => [{
  title: 'LabTest',
  tables: [tableOf<LabResult>({
    rows: entries.filter(({ Row }) => Row === udderDataTypes.Lab_Result).map((entry) => payloadOf<LabResult>(entry)),
    groupBy: 'animal',
    orders: [{ key: 'SampleID' }],
    columns: [
      animalColumn(texts),
      { key: 'SampleID', label: texts.SampleId },
      { key: 'Sample', label: texts.Sample, value: ({ Sample }) => labName(Sample, texts) },
      { key: 'Category', label: texts.Category, value: ({ Category }) => labName(Category, texts) },
      { key: 'Test', label: texts.Test, value: ({ Test }) => labName(Test, texts) },
      { key: 'Result', label: texts.Result, wide: true, value: ({ Data }) => resultLines(Data, texts).join('\n') },
    ],
  })],
}]
