import { pick } from '@/core/values'
import type { AlertRecord, AlertsPayload, AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import type { TreatmentDecision } from '@/data/contract/queues'
import { utcText } from '@/core/dates'
import type { Edits } from '@/core/edits'
import { newGuid, sameId, upper } from '@/core/ids'
import type { User } from './accounts'
import { dosesOfDecision, settledDoses } from './doses'
import { postPrescription } from './emails'
import type { Fields } from './http'
import { fail, forbid, hasItem, object, records, userNamed, type Office } from './office'
import { alertShape, decisionShape } from './shapes'
import type { Change, Held, Kinds, Store } from './store'
import { edited, editsIn, isOwnOrNew } from './uploads'

/** What each user does with an item for themselves. Everything else is the item's. */
const ownFields = ['Read', 'IsArchive'] as const
export type AlertMark = Partial<Pick<AlertRecord, (typeof ownFields)[number]>>

const markKey = (user: User, alert: string): string => `${user.id} ${upper(alert)}`

export function alertsFor({ store }: Office, user: User, since: number): AlertsPayload {
  const markOf = (alert: ReceivedAlert): Held<AlertMark> | undefined => store.get('alertMark', markKey(user, alert.ID))
  const changed = [...store.all('alert')].filter((held) => Math.max(held.changed, markOf(held.value)?.changed ?? 0) > since)
  const isGone = (held: Held<ReceivedAlert>): boolean => !!held.deleted || !!held.value.IsDeleted
  return {
    Alerts: changed.filter((held) => hasItem(user, held) && !isGone(held)).map(({ value }) => ({
      Read: false,
      IsArchive: false,
      ...value,
      ...markOf(value)?.value,
    })),
    RedundantAlerts: changed.filter((held) => (hasItem(user, held) && isGone(held)) || held.left?.[user.id]).map(({ value }) => ({ ID: value.ID })),
  }
}

/** What a user has done with some items: the edits say what, of a device that names none everything counts. */
export async function syncAlerts(office: Office, user: User, fields: Fields): Promise<void> {
  const { store } = office
  const alerts = records<ReceivedAlert>(object(object(fields.alerts, 'alerts').Alerts, 'Alerts').Alerts, 'ID', alertShape)
  forbid(alerts.every(({ ID }) => !store.get('alert', ID) || hasItem(user, store.get('alert', ID)!)))
  forbid(!user.clientID || alerts.every(({ ClientID }) => !ClientID || sameId(ClientID, user.clientID)))
  await store.save(() => alerts.flatMap((alert) => takeAlert(office, user, alert, editsIn(fields, alert.ID))))
}

function takeAlert(office: Office, user: User, alert: ReceivedAlert, named: Edits): Change[] {
  const { store } = office
  const held = store.get('alert', alert.ID)
  // Nobody but the practice makes items.
  if (!held || held.deleted) return []
  const isWhole = !Object.keys(named).length
  // Devices also edit what they don't send.
  const edits = Object.fromEntries(Object.entries(named).filter(([part]) => part.split('.')[0]! in alert))
  const changed = isWhole ? { ...held.value, ...alert } : Object.keys(edits).length ? edited(held, alert, edits) : held.value
  const { Read, IsArchive } = held.value
  const value = withNames(office, withReport({ ...changed, Read, IsArchive, DateModified: utcText() }, held.value))
  const posted = postPrescription(office, user, value, held.value)
  const marks: AlertMark = {
    ...pick(alert, ownFields.filter((field) => field in alert && (isWhole || field in edits))),
    ...(value.IsReopenedWithNewReport && !held.value.IsReopenedWithNewReport && { Read: false }),
  }
  const id = markKey(user, alert.ID)
  return [
    { kind: 'alert', id: alert.ID, value: posted.length ? { ...value, IsReported: true } : value, owner: held.owner, saves: Object.values(edits) },
    ...(Object.keys(marks).length
      ? [{ kind: 'alertMark', id, value: { ...store.get('alertMark', id)?.value, ...marks }, owner: user.id } satisfies Change]
      : []),
    ...posted,
  ]
}

/** A result is complete with the report that its vet has seen. Is there another one by now, it is open again, for everybody. */
function withReport(alert: ReceivedAlert, before: ReceivedAlert): ReceivedAlert {
  if (!alert.IsLabResult || before.IsComplete) return alert
  const CompletedImageLocation = alert.CompletedImageLocation || (alert.IsComplete ? alert.ImageLocation : '')
  if (!CompletedImageLocation || CompletedImageLocation === alert.ImageLocation) return { ...alert, CompletedImageLocation }
  return { ...alert, IsComplete: false, CompletedDate: null, IsReopenedWithNewReport: true }
}

/** Devices send IDs alone. */
function withNames({ store, demo }: Office, alert: ReceivedAlert): ReceivedAlert {
  const client = alert.ClientID ? store.get('client', alert.ClientID)?.value : undefined
  const holding = client?.Holdings.find(({ ID }) => sameId(ID, alert.HoldingID))
  const vet = demo.library('en').PracticeVets?.VetDetails.find(({ VetID }) => sameId(VetID, alert.VetID))
  return {
    ...alert,
    ClientName: client ? `${client.Forename} ${client.Surname}` : '',
    ClientPhone: client?.Phone ?? '',
    ClientEmail: client?.Email ?? '',
    HoldingName: holding?.Name ?? '',
    VetName: vet?.FullName ?? '',
  }
}

/** Keeps each decision and shows it in the treatment list that it belongs to. */
export async function syncTreatments(office: Office, user: User, fields: Fields): Promise<void> {
  const { store } = office
  const decisions = records<TreatmentDecision>(object(fields.treatments, 'treatments').Treatments, 'TreatmentID', decisionShape)
  forbid(decisions.every(({ TreatmentID }) => isOwnOrNew(store, 'treatment', TreatmentID, user)))
  const savesOf = ({ TreatmentID }: TreatmentDecision): string[] => Object.values(editsIn(fields, TreatmentID))
  await store.save(() => {
    const lists = [...store.all('alert')].filter(({ owner, deleted }) => owner === user.id && !deleted)
    const asked = new Map(lists.flatMap(({ value }) => treatmentsOf(value)).map((treatment) => [upper(treatment.TreatmentID), treatment]))
    const decided = new Map(decisions.map((decision) => {
      const [id, held] = [upper(decision.TreatmentID), store.get('treatment', decision.TreatmentID)]
      return [id, { ...asked.get(id), ...(!held || counts(decision, held, savesOf(decision)) ? decision : held.value) }]
    }))
    const isMeant = ({ TreatmentID }: AskedTreatment): boolean => decided.has(upper(TreatmentID))
    const changed = lists.filter(({ value }) => treatmentsOf(value).some(isMeant))
    const given = (known: Iterable<Partial<AskedTreatment> | undefined>) => new Map([...known].flatMap((decision) => [...dosesOfDecision(decision)]))
    return [
      ...settledDoses(office, user, given([...decided.keys()].map((id) => store.get('treatment', id)?.value)), given(decided.values())),
      ...[...decided].map(([id, value]): Change => ({ kind: 'treatment', id, value, owner: user.id, saves: savesOf(value) })),
      ...changed.map(({ value, owner }): Change => ({
        kind: 'alert',
        id: value.ID,
        value: withDecisions(value, (id) => decided.get(upper(id)) ?? store.get('treatment', id)?.value),
        owner,
      })),
    ]
  })
}

/** Not one that comes again after a lost answer, nor a plain answer from a phone that doesn't know what another one has given. */
function counts({ EditPayload, Edited }: TreatmentDecision, held: Held<Kinds['treatment']>, saves: readonly string[]): boolean {
  if (saves.length && saves.every((save) => held.saves?.includes(save))) return false
  return !held.value.EditPayload || !!EditPayload || !!Edited
}

const treatmentsOf = (alert: ReceivedAlert): AskedTreatment[] => (alert.IsTreatment && Array.isArray(alert.Data) ? (alert.Data as AskedTreatment[]) : [])

/** A treatment list as it stands: whatever the office changes, what the farmer has decided holds. Once all is decided, it is complete. */
function withDecisions(alert: ReceivedAlert, decisionOn: (treatment: string) => TreatmentDecision | undefined): ReceivedAlert {
  const Data = treatmentsOf(alert).map((treatment) => ({ ...treatment, ...decisionOn(treatment.TreatmentID) }))
  if (!Data.length) return alert
  const IsComplete = Data.every(({ Confirmed, Rejected }) => Confirmed || Rejected)
  return { ...alert, Data, IsComplete, CompletedDate: IsComplete ? alert.CompletedDate || utcText() : null, DateModified: utcText() }
}

// ---------------------------------------------------------------- the office

export type AlertDesk = ReturnType<typeof openAlertDesk>

/** What the office, and the laboratories behind it, do with the items of the inbox. */
export function openAlertDesk(office: Office) {
  const { store } = office
  const update = (id: string, fields: Partial<ReceivedAlert>, { deleted = false, isUnread = false } = {}): Promise<void> => store.save(() => {
    const held = store.get('alert', id)
    if (!held || held.deleted) return fail(`There is no item ${id}.`)
    const value = withDecisions({ ...held.value, ...fields, DateModified: utcText() }, (treatment) => store.get('treatment', treatment)?.value)
    return [{ kind: 'alert', id, value, owner: held.owner, deleted }, ...(isUnread ? unreadFor(store, id) : [])]
  })
  return {
    /** For a farmer, or for all vets: then the named one has it. */
    async create(username: string, fields: Partial<ReceivedAlert>): Promise<ReceivedAlert> {
      const user = userNamed(office, username)
      const time = utcText()
      const own = { ID: newGuid().toUpperCase(), UserID: user.id, VetID: user.vet?.VetID ?? '', ClientID: user.clientID ?? '', Date: time, DateModified: time }
      const value = withNames(office, { ...own, ...fields })
      await store.save(() => [{ kind: 'alert', id: value.ID, value, owner: user.clientID ? user.id : '' }])
      return value
    },
    change: (id: string, fields: Partial<ReceivedAlert>) => update(id, fields),
    /** Another picture of a laboratory's report, in base64: nobody has read it yet. */
    report: (id: string, Image: string) => update(id, { Image, HasImage: true, ImageLocation: `reports/${newGuid()}.png`, Read: false }, { isUnread: true }),
    delete: (id: string) => update(id, {}, { deleted: true }),
  }
}

const unreadFor = (store: Store, alert: string): Change[] =>
  [...store.entries('alertMark')]
    .filter(([key]) => key.endsWith(` ${upper(alert)}`))
    .map(([id, { value, owner }]) => ({ kind: 'alertMark', id, value: { ...value, Read: false }, owner }))
