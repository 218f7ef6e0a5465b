import { DataEntryFormTypes } from '@/static/forms'
import {
  DataEntries,
  DeliveryNote,
  DeliveryNote_Advice,
  DeliveryNote_Products,
  ExamTreat,
  LabCase_Data,
  NewDeliveryNote,
  SyndromicCases,
  Udder_Data,
  VetTechs_DataEntries,
  type Table,
} from './tables'

// All that belongs to a visit, in one list: screens count by it, devices send and bring back, and the practice unites what several of
// them have recorded. `worker/recorded.ts` adds how a kind travels that is more than a list of its rows.

/** One kind of what belongs to a visit. */
export interface RecordedRows {
  /** By which name screens count its rows. A delivery note counts by its lines. */
  counted?: `_${string}`
  /** The same for lines of what is charged: they are no work. */
  charged?: '_DeliveryNotes'
  table: Table
  /** Tables of records that go along with these and don't count. */
  beside?: readonly Table[]
  /** What tells its records apart in uploads. Without it they stay on the device. */
  line?: string
  /** The field in which uploads say when a row was written, where its `Data` doesn't. */
  dated?: string
  /** The `Type` of its rows. */
  types?: Readonly<Record<string, number>>
  /** Types that only belong to others: they don't count. */
  within?: readonly string[]
  /** Types of entries that tell of several things, by the list in which these stand: each counts. */
  several?: Readonly<Record<number, string>>
  /** Types of entries that are no data by themselves, though they go to the practice like all others. */
  silent?: readonly number[]
}

/** By their names in uploads. New ones come last: in another order, every copy that a device has sent would look changed. */
export const recorded = {
  DataEntries: {
    counted: '_DataEntries',
    table: DataEntries,
    line: 'ID',
    silent: [DataEntryFormTypes.UdderFarm_Task],
    several: { [DataEntryFormTypes.TreatmentTracker]: 'UpdatedTreatments' },
  },
  Udder: {
    counted: '_Udder',
    table: Udder_Data,
    line: 'DataID',
    dated: 'UdderDateModified',
    types: { Examination: 0, ICSCC: 1, CMT: 2, Treatment: 3, DryOff: 4, Lab: 5, Lab_Result: 6, Protocol: 7, Protocol_Step: 8 },
    within: ['Lab', 'Protocol_Step'],
  },
  LabTest: {
    counted: '_LabTest',
    table: LabCase_Data,
    line: 'DataID',
    dated: 'LabCaseDataDateModified',
    types: { Lab: 0, Lab_Result: 1 },
    within: ['Lab'],
  },
  VetTech: { counted: '_VetTech', table: VetTechs_DataEntries, line: 'ID', dated: 'VetTechDateModified' },
  SyndromicCases: { counted: '_SyndromicCases', table: SyndromicCases, line: 'ID' },
  DeliveryNotes: { table: NewDeliveryNote, line: 'ID' },
  ExDxTxPx: { counted: '_ExamTreat', table: ExamTreat, line: 'ID' },
  Billing: { charged: '_DeliveryNotes', table: DeliveryNote_Products, line: 'ID', beside: [DeliveryNote, DeliveryNote_Advice] },
} as const satisfies Readonly<Record<string, RecordedRows>>

type Counted = Extract<(typeof recorded)[keyof typeof recorded], { counted: string }>['counted']

/** How much a task holds, with the lines of the older billing form and of the delivery note. */
export type RecordCounts = Record<Counted | '_DeliveryNotes' | '_NewDeliveryNotes', number>

/** Those that count as work; what is charged for it doesn't. */
export type CountedRows = RecordedRows & { counted: Counted }

/** Whose rows lie in a table. */
export const recordedIn = (held: Table): RecordedRows | undefined =>
  Object.values<RecordedRows>(recorded).find(({ table, beside = [] }) => [table, ...beside].includes(held))

export const countedRows = (): CountedRows[] => Object.values<RecordedRows>(recorded).filter((rows): rows is CountedRows => !!rows.counted)

export const noRecords = (): RecordCounts => ({
  ...(Object.fromEntries(countedRows().map(({ counted }) => [counted, 0])) as Record<Counted, number>),
  _DeliveryNotes: 0,
  _NewDeliveryNotes: 0,
})

/** The `Type` of what only belongs to others. */
export const uncountedTypes = ({ types = {}, within = [] }: RecordedRows): number[] => within.map((name) => types[name]!)

/** When each was recorded, of records in their order: a correction brings a later time, and no other place. */
export function recordingTimes(written: readonly string[]): string[] {
  let next = written.at(-1) ?? ''
  return written.toReversed().map((time) => (next = time && time < next ? time : next)).toReversed()
}
