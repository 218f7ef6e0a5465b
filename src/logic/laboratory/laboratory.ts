import { computed, shallowRef } from 'vue'
import { recordingDate } from '@/core/entryState'
import { sameId } from '@/core/ids'
import { inTurn } from '@/data/outbox'
import { newCase, type LabCase, type LabResult } from '@/models/laboratory/case'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { changeEntries, entriesOf } from '@/models/tasks/entries'
import { labCaseDataTypes, udderDataTypes } from '@/models/tasks/ownTables'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'

/** Where a form's samples lie, and what it asks for. */
export interface LaboratorySetup {
  /** The form's type, and its rows for the case and for results. */
  type: number
  rows: { case: number; result: number }
  /** Laboratories get the samples, with comments and notes. */
  hasLabs: boolean
}

export const caseSetup: LaboratorySetup = { type: DataEntryFormTypes.LabCase, rows: { case: labCaseDataTypes.Lab, result: labCaseDataTypes.Lab_Result }, hasLabs: true }
export const udderSetup: LaboratorySetup = { type: DataEntryFormTypes.Udder, rows: { case: udderDataTypes.Lab, result: udderDataTypes.Lab_Result }, hasLabs: false }

/** The laboratory's work on a visit. It is stored with the first thing that is asked for. */
export class Laboratory {
  /** Also what is still on its way to the disk. */
  private readonly pending = shallowRef<LabCase | null>(null)
  readonly results = computed((): readonly LabResult[] => this.entries(this.setup.rows.result).map((entry) => payloadOf<LabResult>(entry)))

  constructor(
    readonly task: Task,
    readonly setup: LaboratorySetup,
  ) {}

  private entries(row: number): DataEntry[] {
    return entriesOf(this.task, this.setup.type).filter(({ Row }) => Row === row)
  }

  private readonly blank = newCase()

  get labCase(): LabCase {
    const stored = this.entries(this.setup.rows.case).at(-1)
    return this.pending.value ?? (stored ? payloadOf<LabCase>(stored) : this.blank)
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

  /** Adds and corrects results by their IDs, and deletes others, with the case that they belong to. */
  changeResults(now: readonly LabResult[], gone: readonly LabResult[] = [], fields: Partial<LabCase> = {}): Promise<void> {
    return this.store({ ...this.begun, ...fields }, () => [...now.map((result) => this.changeOf(result)), ...gone.map((result) => ({ before: this.entryOf(result) }))])
  }

  private async store(now: LabCase, others: () => EntryChange[] = () => []): Promise<void> {
    this.pending.value = now
    const { type, rows } = this.setup
    const after = dataEntry(type, { UID: '', ID: '', Row: rows.case, toPayload: () => JSON.stringify(now) }, now.DataID)
    try {
      await inTurn('laboratory', () => changeEntries(this.task, [{ before: this.entries(rows.case).at(-1), after }, ...others()]))
    } finally {
      if (this.pending.value === now) this.pending.value = null
    }
  }

  private changeOf(result: LabResult): EntryChange {
    const { type, rows } = this.setup
    return { before: this.entryOf(result), after: dataEntry(type, { UID: result.UID, ID: result.ID, Row: rows.result, toPayload: () => JSON.stringify(result) }, result.DataID) }
  }

  private entryOf({ DataID }: LabResult): DataEntry | undefined {
    return this.entries(this.setup.rows.result).find(({ ID }) => sameId(ID, DataID))
  }
}
