import type { AlertRecord, AnimalRecord, ClientRecord, Envelope, GroupRecord, HoldingRecord, SignatureRecord, TaskRecord, TreatmentDecision } from '@/data/contract'
import { localText } from '@/core/dates'
import { hashPassword, type User } from './accounts'
import type { Fields } from './http'
import { clientOfHolding, clientsOf, forbid, isAnothers, object, records, type Office } from './office'
import type { Change, Held, Store } from './store'

type Upload = (office: Office, user: User, fields: Fields) => Promise<void>

// ---------------------------------------------------------------- clients

export const syncClients: Upload = async (office, user, fields) => {
  const incoming = records<ClientRecord>(object(fields.clients, 'clients').Clients, 'ID')
  const passwords = (await Promise.all(incoming.map(passwordChanges))).flat()
  forbid(!user.clientID || incoming.every((client) => client.ID.toUpperCase() === user.clientID && !holdingsOf(client).some(({ ID }) => isAnothers(office, user, ID))))
  await office.store.save(() => [
    ...incoming.map((client): Change => ({ kind: 'client', id: client.ID, value: mergeClient(office, client) })),
    ...passwords,
  ])
}

/** An empty password means unchanged, since the practice never sends one down. */
async function passwordChanges(client: ClientRecord): Promise<Change[]> {
  const typed = [{ id: client.ID, password: client.Password }, ...holdingsOf(client).map((holding) => ({ id: holding.ID, password: holding.CTS_Password }))]
  return Promise.all(typed.filter(({ password }) => password).map(async ({ id, password }) => ({ kind: 'password' as const, id, value: { hash: await hashPassword(String(password)) } })))
}

function mergeClient(office: Office, incoming: ClientRecord): ClientRecord {
  const before = office.store.get('client', incoming.ID)?.value
  return withoutPasswords({
    ...before,
    ...incoming,
    // Who a farmer is and what the practice worked out is not for a device to say.
    ...(before && {
      UserID: before.UserID, PMSClientID: before.PMSClientID, Animals: before.Animals, AnimalReferences: before.AnimalReferences,
      Events: before.Events, Tasks: before.Tasks, Solutions: before.Solutions, DeliveryNotes: before.DeliveryNotes,
    }),
    Username: office.accounts.isFree(incoming.Username ?? '', incoming.ID) ? incoming.Username : (before?.Username ?? ''),
    Holdings: mergeHoldings(holdingsOf(incoming), before?.Holdings ?? []),
    ResetPassword: false,
    LastGetAnimals: undefined,
    Dirty: false,
    Data: undefined,
  })
}

/** Devices only add holdings. One that an upload lacks came from another device in the meantime. */
function mergeHoldings(incoming: HoldingRecord[], before: HoldingRecord[]): HoldingRecord[] {
  const same = (one: HoldingRecord) => (other: HoldingRecord) => one.ID.toUpperCase() === other.ID.toUpperCase()
  const kept = before.map((holding) => ({ ...holding, ...incoming.find(same(holding)), Animals: holding.Animals }))
  return [...kept, ...incoming.filter((holding) => !before.some(same(holding)))]
}

const holdingsOf = (client: ClientRecord): HoldingRecord[] => records<HoldingRecord>(client.Holdings, 'ID')

const secrets = new Set(['Password', 'ConfirmedPassword', 'CTS_Password', 'CTS_ConfirmedPassword'])

/** A copy whose passwords are empty at every depth: tasks carry their client's holdings. */
export const withoutPasswords = <T>(value: T): T =>
  JSON.parse(JSON.stringify(value, (key, field: unknown) => (secrets.has(key) ? '' : field))) as T

// ---------------------------------------------------------------- animals and groups

const correctable = ['ManagementID', 'AnimalID', 'Status', 'Sex', 'BreedCode', 'BreedGroup', 'ManagementGroup', 'DOB', 'ReasonDisposal', 'Colour', 'Groups'] as const satisfies (keyof AnimalRecord)[]

export const syncAnimal: Upload = async (office, user, fields) => {
  const [animal] = records<AnimalRecord>([fields.animal], 'ID')
  if (!animal) return
  // A vet's new holding may still be on its way; a farmer's animal must stand in a holding of theirs.
  const before = office.store.get('animal', animal.ID)?.value.HoldingID
  forbid(!user.clientID || (!!clientOfHolding(office, user, animal.HoldingID) && !(before && isAnothers(office, user, before))))
  const corrected = Object.fromEntries(correctable.filter((field) => field in animal).map((field) => [field, animal[field]]))
  await office.store.save(() => [{ kind: 'animal', id: animal.ID, value: { ...corrected, ID: animal.ID, HoldingID: animal.HoldingID } }])
}

export const syncGroups: Upload = async (office, user, fields) => {
  const groups = records<GroupRecord>(object(fields.groups, 'groups').Groups, 'id')
  forbid(!user.clientID || groups.every((group) => String(group.UserID).toUpperCase() === user.id && (office.store.get('group', group.id)?.owner ?? user.id) === user.id))
  await office.store.save(() => groups.map((group) => ({ kind: 'group', id: group.id, value: group, owner: String(group.UserID).toUpperCase() })))
}

// ---------------------------------------------------------------- tasks

export const syncOpenTasks: Upload = async (office, user, fields) => {
  const tasks = records<TaskRecord>(fields.tasks, 'ID')
  await office.store.save(() => tasks.flatMap((task, index) => saveTask(office.store, user, task, index, false)))
}

export const syncEnvelope: Upload = async (office, user, fields) => {
  const envelope = object(fields.taskList, 'taskList') as Envelope
  const tasks = records<TaskRecord>(envelope.Tasks, 'ID')
  const events = records<{ ID: string }>(envelope.FarmEvents, 'ID')
  await office.store.save(() => [
    ...tasks.flatMap((task, index) => saveTask(office.store, user, task, index, true)),
    ...(envelope.DeletedTasks ?? []).flatMap((id) => deleteTask(office.store, user, String(id))),
    ...events.map((event): Change => ({ kind: 'farmEvent', id: event.ID, value: event, owner: user.id })),
  ])
}

const firstOwnNumber = 1_000_000_000

/** Tasks made on devices are numbered far above the practice's own. */
const nextNumber = (store: Store): number => [...store.all('task')].reduce((highest, task) => Math.max(highest, Number(task.value.ID)), firstOwnNumber) + 1

function saveTask(store: Store, user: User, incoming: TaskRecord, index: number, withRecords: boolean): Change[] {
  const held = findTask(store, incoming.Brisvo || String(incoming.ID))
  forbid(!user.clientID || !held || held.owner === user.id)
  // The practice has the finished task: an older copy of another device must not open it again.
  if ((held?.value.SyncDate || held?.deleted) && !incoming.Complete) return []
  const value = withoutPasswords({
    ...held?.value,
    ...incoming,
    ID: held?.value.ID ?? nextNumber(store) + index,
    Brisvo: held?.value.Brisvo ?? (incoming.Brisvo || String(incoming.ID)),
    UserID: user.clientID ? user.id : incoming.UserID || user.id,
    SyncDate: held?.value.SyncDate ?? (withRecords && incoming.Complete ? localText() : null),
    IsServerCompletePending: false,
    IsResyncInProgress: false,
    Dirty: false,
  })
  return [{ kind: 'task', id: value.Brisvo, value, owner: value.UserID.toUpperCase() }]
}

function deleteTask(store: Store, user: User, id: string): Change[] {
  const held = findTask(store, id)
  if (!held || held.deleted || held.owner !== user.id) return []
  return [{ kind: 'task', id: held.value.Brisvo, value: held.value, owner: held.owner, deleted: true }]
}

/** By the device's own ID or by the practice's number. */
function findTask(store: Store, id: string): Held<TaskRecord> | undefined {
  if (!/^\d+$/.test(id)) return store.get('task', id)
  return [...store.all('task')].find((task) => String(task.value.ID) === id)
}

// ---------------------------------------------------------------- alerts

export const syncAlerts: Upload = async (office, user, fields) => {
  const alerts = records<Partial<AlertRecord> & { ID: string }>(object(object(fields.alerts, 'alerts').Alerts, 'Alerts').Alerts, 'ID')
  await office.store.save(() => alerts.map((alert) => {
    const held = office.store.get('alert', alert.ID)
    forbid(!user.clientID || held?.owner === user.id)
    const value = { ...held?.value, ...alert, Dirty: false, CurrentData: undefined } as unknown as AlertRecord
    return { kind: 'alert', id: alert.ID, value, owner: (value.UserID || user.id).toUpperCase() }
  }))
}

/** Keeps each decision and shows it in the treatment list that it belongs to. */
export const syncTreatments: Upload = async (office, user, fields) => {
  const decisions = records<TreatmentDecision>(object(fields.treatments, 'treatments').Treatments, 'TreatmentID')
  await office.store.save(() => decisions.flatMap((decision): Change[] => {
    const isMeant = (treatment: TreatmentDecision): boolean => treatment.TreatmentID === decision.TreatmentID
    const lists = [...office.store.all('alert')].filter((alert) => alert.owner === user.id && treatmentsOf(alert.value).some(isMeant))
    const decided = (alert: AlertRecord): AlertRecord => ({ ...alert, Data: treatmentsOf(alert).map((treatment) => (isMeant(treatment) ? { ...treatment, ...decision } : treatment)) })
    return [
      { kind: 'treatment', id: decision.TreatmentID, value: decision, owner: user.id },
      ...lists.map(({ value, owner }): Change => ({ kind: 'alert', id: value.ID, value: decided(value), owner })),
    ]
  }))
}

const treatmentsOf = (alert: AlertRecord): TreatmentDecision[] => (alert.IsTreatment && Array.isArray(alert.Data) ? (alert.Data as TreatmentDecision[]) : [])

// ---------------------------------------------------------------- the rest

/** An upload whose records are only kept, each once. */
export const keep = (kind: 'email' | 'error' | 'breadcrumb', field: string, listName: string): Upload => async ({ store }, user, fields) => {
  const kept = records<{ ID: string; Name: string }>(object(fields[field], field)[listName], 'ID')
  await store.save(() => kept.map((record) => ({ kind, id: record.ID, value: record, owner: user.id }) as Change))
}

export const sendSignature: Upload = async ({ store }, user, fields) => {
  const signature = object(fields.signature, 'signature') as unknown as SignatureRecord
  await store.save(() => [{ kind: 'signature', id: user.id, value: signature, owner: user.id }])
}

export const syncCulture: Upload = async ({ store }, user, fields) => {
  await store.save(() => [{ kind: 'user', id: user.id, value: { ...store.get('user', user.id)?.value, culture: String(fields.culture ?? '') } }])
}

/** Two devices of one user may both give out numbers: the higher one counts. */
export async function raisePrescriptionRev({ store }: Office, user: User, rev: number): Promise<number> {
  const held = (): number => store.get('user', user.id)?.value.prescriptionRev ?? 0
  await store.save(() => (rev > held() ? [{ kind: 'user', id: user.id, value: { ...store.get('user', user.id)?.value, prescriptionRev: rev } }] : []))
  return held()
}

export const mayUse = (office: Office, user: User, clientIDs: string[]): ClientRecord[] => {
  const wanted = new Set(clientIDs.map((id) => id.toUpperCase()))
  return clientsOf(office, user).filter((client) => wanted.has(client.ID.toUpperCase()))
}
