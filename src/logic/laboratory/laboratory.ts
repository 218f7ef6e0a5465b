import { computed, shallowRef } from 'vue'
import { sameDay, type WallTime } from '@/core/dates'
import { recordingDate } from '@/core/entryState'
import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import { inTurn } from '@/data/outbox'
import type { Batch } from '@/data/store'
import { isBlankCase, newCase, noTreatment, readCase, type LabCase, type LabResult } from '@/models/laboratory/case'
import { resultLines } from '@/models/laboratory/plate'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { addEntryChanges, changeEntries, entriesOf } from '@/models/tasks/entries'
import { labCaseDataTypes, udderDataTypes } from '@/models/tasks/ownTables'
import { isOpenForChanges } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import type { TreatmentChoice } from '@/models/treatments/choice'
import { DataEntryFormTypes } from '@/static/forms'

/** Where a form's samples lie, and what it asks for. */
export interface LaboratorySetup {
  /** The form's type, and its rows for the case and for results. */
  type: number
  rows: { case: number; result: number }
  /** Laboratories get the samples, with comments and notes. */
  hasLabs: boolean
  /** Nobody is asked which of them gets what. */
  isUnassigned?: true
  /** How animals are treated by what was found. Without this, by any product or protocol. */
  treating?: {
    protocols: () => readonly Named[]
    /** Products can't be chosen. */
    onlyProtocols?: true
    /** Makes each treatment a record of its own. Elsewhere an animal has one, which lies with one of her results. */
    record?: (result: LabResult, choice: TreatmentChoice, start: WallTime) => DataEntry
  }
  /** For the practice: the result's line in the report. */
  reportLine?: (result: LabResult) => readonly string[]
}

const lineOf = ({ UID, ID, SampleID, Sample, Category, Test, Data }: LabResult): string[] => [
  UID,
  ID,
  SampleID,
  ...[Sample, Category, Test].map((one) => one?.Name ?? ''),
  resultLines(Data).join(','),
]

export const caseSetup: LaboratorySetup = {
  type: DataEntryFormTypes.LabCase,
  rows: { case: labCaseDataTypes.Lab, result: labCaseDataTypes.Lab_Result },
  hasLabs: true,
}
export const udderSetup: LaboratorySetup = {
  type: DataEntryFormTypes.Udder,
  rows: { case: udderDataTypes.Lab, result: udderDataTypes.Lab_Result },
  hasLabs: false,
  reportLine: lineOf,
}

/** The laboratory's work on a visit. It is stored with the first thing that is asked for. */
export class Laboratory {
  /** Also what is still on its way to the disk. */
  private readonly pending = shallowRef<LabCase | null>(null)
  readonly results = computed((): readonly LabResult[] => this.entries(this.setup.rows.result).map((entry) => payloadOf<LabResult>(entry)))

  constructor(
    readonly task: Task,
    readonly setup: LaboratorySetup,
  ) {}

  /** Once the practice has the visit, its samples can only be looked up. */
  get isOpen(): boolean {
    return isOpenForChanges(this.task)
  }

  private entries(row: number): DataEntry[] {
    return entriesOf(this.task, this.setup.type, row)
  }

  private blank = newCase(recordingDate(true))

  get labCase(): LabCase {
    const stored = this.entries(this.setup.rows.case).at(-1)
    return this.pending.value ?? (stored ? readCase(payloadOf<LabCase>(stored)) : this.blank)
  }

  /** Samples were taken when the first thing was said of them, unless the user says otherwise. */
  private get begun(): LabCase {
    const now = this.labCase
    return now === this.blank ? { ...now, EventDate: recordingDate(true) } : now
  }

  /** Each change starts from the one before, however fast they come. */
  change(fields: Partial<LabCase>): Promise<void> {
    return this.store({ ...this.begun, ...fields })
  }

  /** Everything was taken back, and no sample was taken. A day that somebody has chosen stays. */
  private isNothing(now: LabCase): boolean {
    return isBlankCase(now) && (!now.EventDate || sameDay(now.EventDate, recordingDate(true))) && !this.results.value.length
  }

  /** Adds and corrects results by their IDs, and deletes others, with the case that they belong to. */
  changeResults(now: readonly LabResult[], gone: readonly LabResult[] = [], fields: Partial<LabCase> = {}): Promise<void> {
    return this.store(
      { ...this.begun, ...fields },
      () => [...now.map((result) => this.changeOf(result)), ...gone.map((result) => ({ before: this.entryOf(result) }))],
    )
  }

  /** The same in a batch of somebody else's, within the task's turn. */
  changeIn(batch: Batch, fields: Partial<LabCase>): Promise<() => void> {
    return addEntryChanges(this.task, this.caseChanges({ ...this.labCase, ...fields }), batch)
  }

  private async store(now: LabCase, others: () => EntryChange[] = () => []): Promise<void> {
    this.pending.value = now
    try {
      await inTurn('laboratory', async () => {
        const [stored, more] = [this.entries(this.setup.rows.case).at(-1), others()]
        const isGone = !more.length && this.isNothing(now)
        // Whoever goes on finds the same fields.
        if (isGone) this.blank = now
        const changes = isGone ? (stored ? [{ before: stored }] : []) : [...this.caseChanges(now), ...more]
        if (changes.length) await changeEntries(this.task, changes)
      })
    } finally {
      if (this.pending.value === now) this.pending.value = null
    }
  }

  /** None when it says the same: another device may have corrected it meanwhile. */
  private caseChanges(now: LabCase): EntryChange[] {
    const { type, rows } = this.setup
    const before = this.entries(rows.case).at(-1)
    const after = dataEntry(type, { UID: '', ID: '', Row: rows.case, toPayload: () => JSON.stringify(now) }, now.DataID)
    return before?.Payload === after.Payload ? [] : [{ before, after }]
  }

  private changeOf(result: LabResult): EntryChange {
    const { type, rows, reportLine } = this.setup
    const stored = { ...result, ...(reportLine ? { ReportDT: reportLine(result) } : { Treatment: result.Treatment ?? noTreatment }) }
    return {
      before: this.entryOf(result),
      after: dataEntry(type, { UID: result.UID, ID: result.ID, Row: rows.result, toPayload: () => JSON.stringify(stored) }, result.DataID),
    }
  }

  private entryOf({ DataID }: LabResult): DataEntry | undefined {
    return this.entries(this.setup.rows.result).find(({ ID }) => sameId(ID, DataID))
  }
}

/** Samples of a visit for which nobody has entered what was found. */
export const countOpenSamples = (task: Task): number =>
  [caseSetup, udderSetup].flatMap((setup) => new Laboratory(task, setup).results.value).filter(({ Data }) => !resultLines(Data).length).length
