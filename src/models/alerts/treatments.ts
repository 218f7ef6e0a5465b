import { localText, utcText } from '@/core/dates'
import { tryAddBreadcrumb } from '@/core/errors'
import { upper } from '@/core/ids'
import { load } from '@/core/model'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { alertsChanged } from '@/data/alerts'
import type { AskedTreatment } from '@/data/contract/alerts'
import { drain, inTurn } from '@/data/outbox'
import { inBatch, type Batch } from '@/data/store'
import { Alerts_Data, Treatments } from '@/data/tables'
import type { FarmTreatments } from '../entries/farmTreatments'
import { treatmentQueue } from '../queues'
import type { AlertModel } from './AlertModel'
import { addAlertChanges, dataOf } from './store'

// The treatments that a practice asks a farmer for. Each decision is a record of its own, which goes up by itself.

const blank: AskedTreatment = {
  TreatmentID: '',
  AnimalUID: '',
  AnimalID: '',
  ManagementID: '',
  Date: '',
  Name: '',
  Dosage: '',
  Route: '',
  Admin: '',
  Reason: '',
  Withdrawal: '',
  Comment: '',
  Confirmed: false,
  Rejected: false,
  RejectedReason: '',
  Edited: false,
  WithdrawalMilk: null,
  WithdrawalMeat: null,
  IsPreventative: null,
  Quantity: null,
  ReasonID: null,
  RouteID: null,
  UnitID: null,
  UnitName: null,
  StandardProductID: null,
  EditPayload: null,
  BatchNo: null,
  Expiration: null,
}

/** As they stand on this device. Older lists lack some fields. */
export const treatmentsOf = async (alert: AlertModel): Promise<AskedTreatment[]> =>
  ((await dataOf<Partial<AskedTreatment>[]>(alert)) ?? []).map((treatment) => ({ ...treatment, ...load({ ...blank }, treatment) }))

export const isUndecided = ({ Confirmed, Rejected }: AskedTreatment): boolean => !Confirmed && !Rejected

/** What was given instead, as the farm's treatments form has stored it. */
export const recordOf = ({ EditPayload }: AskedTreatment): FarmTreatments | null =>
  (typeof EditPayload === 'string' ? JSON.parse(EditPayload) : EditPayload) as FarmTreatments | null

type Decision = Partial<Pick<AskedTreatment, 'Confirmed' | 'Rejected' | 'RejectedReason' | 'Edited' | 'EditPayload'>>

export const confirmed = { Confirmed: true, Rejected: false, RejectedReason: '', Edited: false } satisfies Decision
export const undone = { ...confirmed, Confirmed: false } satisfies Decision
/** What was given instead counts no more. */
export const rejected = (RejectedReason = '') => ({ Confirmed: false, Rejected: true, RejectedReason, Edited: false, EditPayload: null }) satisfies Decision
/** The record of what was given is empty now. That counts, which no answer does that another phone gives without knowing of the record. */
export const emptied = { ...rejected(), Edited: true } satisfies Decision
/** Given in another way than it was asked for, as this record says. */
export const givenOtherwise = (EditPayload: string) => ({ ...confirmed, Edited: true, EditPayload }) satisfies Decision

/**
 * Stores what the farmer has decided on some treatments; the last decision completes their list. `along` adds what has to be true with
 * it, such as a dose that leaves the cupboard, and gives what follows. One at a time, or two quick taps would each find something left.
 */
export const decide = (
  alert: AlertModel,
  treatments: readonly AskedTreatment[],
  decision: Decision,
  along?: (batch: Batch) => () => void,
): Promise<void> =>
  inTurn('decisions', async () => {
    const decided = Object.fromEntries(treatments.map((treatment) => [upper(treatment.TreatmentID), { ...treatment, ...decision }]))
    const all = (await treatmentsOf(alert)).map((treatment) => decided[upper(treatment.TreatmentID)] ?? treatment)
    const IsComplete = !all.some(isUndecided)
    const done: ((() => void) | undefined)[] = []
    await inBatch(res.Saving, (batch) => {
      for (const [ID, record] of Object.entries(decided)) Treatments.put([session.currentUser, ID, JSON.stringify(record), localText()], batch)
      batch.add(listChange(alert, decided))
      if (IsComplete !== alert.IsComplete) done.push(addAlertChanges(alert, { IsComplete, CompletedDate: IsComplete ? utcText() : null }, batch))
      done.push(along?.(batch))
    })
    for (const finish of done) finish?.()
    tryAddBreadcrumb('SyncTreatment', Object.keys(decided).join())
    alertsChanged.value++
    void drain(treatmentQueue)
  })

/** Changes these alone: the practice may have sent another list by now. */
const listChange = ({ ID }: AlertModel, decided: Readonly<Record<string, AskedTreatment>>) => ({
  sql: `UPDATE ${Alerts_Data.name} SET Data = (
    SELECT json_group_array(json(coalesce(? -> UPPER(value ->> 'TreatmentID'), value))) FROM json_each(${Alerts_Data.name}.Data)) WHERE UPPER(ID) = ?`,
  params: [JSON.stringify(decided), upper(ID)],
})
