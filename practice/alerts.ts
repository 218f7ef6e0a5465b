import type { AlertRecord, AlertsPayload, AskedTreatment, ReceivedAlert } from '@/data/contract/alerts'
import type { TreatmentDecision } from '@/data/contract/queues'
import { utcText } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import type { User } from './accounts'
import type { Fields } from './http'
import { forbid, object, records, type Office } from './office'
import { alertShape, decisionShape } from './shapes'
import type { Change, Held } from './store'
import { edited, editsIn, isOwnOrNew } from './uploads'

/** What each user does with an item for themselves. Everything else is the item's. */
const ownFields = ['Read', 'IsArchive'] as const
export type AlertMark = Partial<Pick<AlertRecord, (typeof ownFields)[number]>>

/** All vets have the items of the practice, a farmer has their own. */
const isFor = (user: User, { owner }: Held<unknown>): boolean => owner === (user.clientID ? user.id : '')

const markKey = (user: User, alert: string): string => `${user.id} ${upper(alert)}`

export function alertsFor({ store }: Office, user: User, since: number): AlertsPayload {
  const markOf = (alert: ReceivedAlert): Held<AlertMark> | undefined => store.get('alertMark', markKey(user, alert.ID))
  const changed = [...store.all('alert')].filter((held) => Math.max(held.changed, markOf(held.value)?.changed ?? 0) > since)
  const isGone = (held: Held<ReceivedAlert>): boolean => !!held.deleted || !!held.value.IsDeleted
  return {
    Alerts: changed.filter((held) => isFor(user, held) && !isGone(held)).map(({ value }) => ({
      ...value,
      Read: false,
      IsArchive: false,
      ...markOf(value)?.value,
    })),
    RedundantAlerts: changed.filter((held) => (isFor(user, held) && isGone(held)) || held.left?.[user.id]).map(({ value }) => ({ ID: value.ID })),
  }
}

/** What a user has done with some items: the edits say what, of a device that names none everything counts. */
export async function syncAlerts(office: Office, user: User, fields: Fields): Promise<void> {
  const { store } = office
  const alerts = records<ReceivedAlert>(object(object(fields.alerts, 'alerts').Alerts, 'Alerts').Alerts, 'ID', alertShape)
  forbid(alerts.every(({ ID }) => !store.get('alert', ID) || isFor(user, store.get('alert', ID)!)))
  await store.save(() => alerts.flatMap((alert): Change[] => {
    const held = store.get('alert', alert.ID)
    // Nobody but the practice makes items.
    if (!held || held.deleted) return []
    const edits = editsIn(fields, alert.ID)
    const sent = Object.keys(edits).length ? alert : { ...held.value, ...alert }
    const value = { ...edited(held, sent, edits), Read: undefined, IsArchive: undefined, Dirty: undefined, DateModified: utcText() }
    const marks = ownFields.filter((field) => field in alert && (!Object.keys(edits).length || field in edits)).map((field) => [field, alert[field]])
    const id = markKey(user, alert.ID)
    return [
      { kind: 'alert', id: alert.ID, value: withNames(office, value), owner: held.owner, saves: Object.values(edits) },
      ...(marks.length
        ? [{ kind: 'alertMark', id, value: { ...store.get('alertMark', id)?.value, ...Object.fromEntries(marks) }, owner: user.id } as Change]
        : []),
    ]
  }))
}

/** Devices send IDs alone. */
function withNames({ store, accounts }: Office, alert: ReceivedAlert): ReceivedAlert {
  const client = alert.ClientID ? store.get('client', alert.ClientID)?.value : undefined
  const holding = client?.Holdings.find(({ ID }) => sameId(ID, alert.HoldingID))
  const vet = alert.UserID ? accounts.byID(upper(alert.UserID))?.vet : undefined
  return {
    ...alert,
    ClientName: client ? `${client.Forename} ${client.Surname}` : '',
    ClientPhone: client?.Phone ?? '',
    ClientEmail: client?.Email ?? '',
    HoldingName: holding?.Name ?? '',
    VetName: alert.VetID ? (vet?.FullName ?? alert.VetName ?? '') : '',
  }
}

/** Keeps each decision and shows it in the treatment list that it belongs to. */
export async function syncTreatments(office: Office, user: User, fields: Fields): Promise<void> {
  const decisions = records<TreatmentDecision>(object(fields.treatments, 'treatments').Treatments, 'TreatmentID', decisionShape)
  forbid(decisions.every(({ TreatmentID }) => isOwnOrNew(office.store, 'treatment', TreatmentID, user)))
  await office.store.save(() => decisions.flatMap((decision): Change[] => {
    const isMeant = (treatment: AskedTreatment): boolean => sameId(treatment.TreatmentID, decision.TreatmentID)
    const lists = [...office.store.all('alert')].filter((alert) => alert.owner === user.id && treatmentsOf(alert.value).some(isMeant))
    const decided = (alert: ReceivedAlert): ReceivedAlert => ({
      ...alert,
      Data: treatmentsOf(alert).map((treatment) => (isMeant(treatment) ? { ...treatment, ...decision } : treatment)),
    })
    return [
      { kind: 'treatment', id: decision.TreatmentID, value: decision, owner: user.id },
      ...lists.map(({ value, owner }): Change => ({ kind: 'alert', id: value.ID, value: decided(value), owner })),
    ]
  }))
}

const treatmentsOf = (alert: ReceivedAlert): AskedTreatment[] => (alert.IsTreatment && Array.isArray(alert.Data) ? (alert.Data as AskedTreatment[]) : [])
