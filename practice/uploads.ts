import type { AlertRecord, AnimalRecord, ClientRecord, EmailRecord, Envelope, GroupRecord, HoldingRecord, SignatureRecord, TaskRecord, TreatmentDecision } from '@/data/contract'
import { localText } from '@/core/dates'
import { mergeRecord, type Edits } from '@/core/edits'
import { newGuid, sameId, upper } from '@/core/ids'
import { taskKey } from '@/data/taskRow'
import { hashPassword, passwordFits, type User } from './accounts'
import { Refused, type Fields } from './http'
import { checked, clientOfHolding, clientsOf, findTask, forbid, isAnothers, list, nextNumber, object, records, type Office } from './office'
import { alertShape, animalShape, clientShape, decisionShape, emailShape, groupShape, holdingShape, noteShape, signatureShape, taskShape } from './shapes'
import type { Change, Held, Kind, Store } from './store'

type Upload = (office: Office, user: User, fields: Fields) => Promise<void>

/** Whether nobody else holds a record under this ID. */
const isOwnOrNew = (store: Store, kind: Kind, id: string, user: User): boolean => (store.get(kind, id)?.owner ?? user.id) === user.id

// ---------------------------------------------------------------- edits

function editsIn(fields: Fields, id: string): Edits {
  const edits = object(object(fields.edits ?? {}, 'edits')[id] ?? {}, 'edits')
  if (Object.values(edits).every((save) => typeof save === 'string')) return edits as Edits
  throw new Refused('request', 'Edits name the saves that made them.')
}

/**
 * The practice's record with what a device has edited. Edits that came before change nothing, nor do those of a record that is
 * gone; saving it again lets the next download settle it on the device. A device that names no edits sends a whole record.
 */
function edited<T extends object>(held: Held<T> | undefined, sent: T, edits: Edits): T {
  if (held?.deleted) return held.value
  if (!held || !Object.keys(edits).length) return sent
  return mergeRecord(sent, held.value, Object.fromEntries(Object.entries(edits).filter(([, save]) => !held.saves?.includes(save))))
}

// ---------------------------------------------------------------- clients

export const syncClients: Upload = async (office, user, fields) => {
  const incoming = records<ClientRecord>(object(fields.clients, 'clients').Clients, 'ID', clientShape)
  forbid(!user.clientID || incoming.every((client) => sameId(client.ID, user.clientID)))
  const now = (client: ClientRecord): ClientRecord => edited(office.store.get('client', client.ID), client, editsIn(fields, client.ID))
  const passwords = (await Promise.all(incoming.map((client) => passwordChanges(office, now(client))))).flat()
  await office.store.save(() => [
    ...incoming.map((client): Change => ({
      kind: 'client', id: client.ID, value: mergeClient(office, now(client)), deleted: office.store.get('client', client.ID)?.deleted, saves: Object.values(editsIn(fields, client.ID)),
    })),
    ...passwords,
    ...passwords.filter(({ kind }) => kind === 'password').flatMap(({ id }) => office.accounts.othersOf(office.store.get('client', id)?.value.UserID ?? '', user)),
  ])
}

/** An empty password means unchanged, since the practice never sends one down. One that is sent again changes nothing either. */
async function passwordChanges(office: Office, client: ClientRecord): Promise<Change[]> {
  const typed = [
    { kind: 'password' as const, id: client.ID, password: client.Password },
    ...holdingsOf(office, client).map((holding) => ({ kind: 'holdingPassword' as const, id: holding.ID, password: holding.CTS_Password })),
  ]
  const changes = await Promise.all(typed.map(async ({ kind, id, password }): Promise<Change[]> => {
    const before = office.store.get(kind, id)?.value.hash
    if (!password || (before && (await passwordFits(password, before)))) return []
    return [{ kind, id, value: { hash: await hashPassword(password) } }]
  }))
  return changes.flat()
}

function mergeClient(office: Office, incoming: ClientRecord): ClientRecord {
  const before = office.store.get('client', incoming.ID)?.value
  return withoutPasswords({
    ...before,
    ...incoming,
    // Who a farmer is and what the practice worked out is not for a device to say.
    UserID: before?.UserID ?? newGuid().toUpperCase(),
    ...(before && {
      PMSClientID: before.PMSClientID, Animals: before.Animals, AnimalReferences: before.AnimalReferences,
      Events: before.Events, Tasks: before.Tasks, Solutions: before.Solutions, DeliveryNotes: before.DeliveryNotes,
    }),
    Username: office.accounts.isFree(incoming.Username ?? '', incoming.ID) ? incoming.Username : (before?.Username ?? ''),
    Holdings: mergeHoldings(holdingsOf(office, incoming), before?.Holdings ?? []),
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

/** Without those that the office has given to another client: the device doesn't know it yet. */
const holdingsOf = (office: Office, client: ClientRecord): HoldingRecord[] =>
  records<HoldingRecord>(client.Holdings, 'ID', holdingShape).filter((holding) => !isAnothers(office, client.ID, holding.ID))

const secrets = new Set(['Password', 'ConfirmedPassword', 'CTS_Password', 'CTS_ConfirmedPassword'])

/** A copy whose passwords are empty at every depth: tasks carry their client's holdings. */
export const withoutPasswords = <T>(value: T): T =>
  JSON.parse(JSON.stringify(value, (key, field: unknown) => (secrets.has(key) ? '' : field))) as T

// ---------------------------------------------------------------- animals and groups

const correctable = ['ManagementID', 'AnimalID', 'Status', 'Sex', 'BreedCode', 'BreedGroup', 'ManagementGroup', 'DOB', 'ReasonDisposal', 'Colour', 'Groups'] as const satisfies (keyof AnimalRecord)[]

export const syncAnimal: Upload = async (office, user, fields) => {
  const [animal] = records<AnimalRecord>([fields.animal], 'ID', animalShape)
  if (!animal) return
  // A vet's new holding may still be on its way; a farmer corrects the animals of their own herd.
  const client = clientOfHolding(office, user, animal.HoldingID)
  forbid(!user.clientID || (!!client && office.demo.herd(client, 'en').some(({ ID }) => sameId(ID, animal.ID))))
  const corrected = Object.fromEntries(correctable.filter((field) => field in animal).map((field) => [field, animal[field]]))
  const edits = editsIn(fields, animal.ID)
  await office.store.save(() => {
    const value = edited(office.store.get('animal', animal.ID), corrected, edits)
    return [{ kind: 'animal', id: animal.ID, value: { ...value, ID: animal.ID, HoldingID: animal.HoldingID }, saves: Object.values(edits) }]
  })
}

export const syncGroups: Upload = async (office, user, fields) => {
  const groups = records<GroupRecord>(object(fields.groups, 'groups').Groups, 'id', groupShape)
  forbid(groups.every((group) => sameId(group.UserID, office.store.get('group', group.id)?.owner ?? group.UserID) && (!user.clientID || sameId(group.UserID, user.id))))
  await office.store.save(() => groups.map((group) => {
    const edits = editsIn(fields, group.id)
    return { kind: 'group', id: group.id, value: edited(office.store.get('group', group.id), group, edits), owner: upper(group.UserID), saves: Object.values(edits) }
  }))
}

// ---------------------------------------------------------------- tasks

export const syncOpenTasks: Upload = async (office, user, fields) => {
  const tasks = records<TaskRecord>(fields.tasks, 'ID', taskShape)
  await office.store.save(() => tasks.flatMap((task, index) => takeTask(office.store, user, task, index, editsIn(fields, taskKey(task)))))
}

export const syncEnvelope: Upload = async (office, user, fields) => {
  const envelope = object(fields.taskList, 'taskList') as Envelope
  const tasks = records<TaskRecord>(envelope.Tasks, 'ID', taskShape)
  const events = records<{ ID: string }>(envelope.FarmEvents, 'ID', { ID: 'text' })
  const deleted = list(envelope.DeletedTasks ?? [], 'DeletedTasks')
  forbid(events.every((event) => isOwnOrNew(office.store, 'farmEvent', event.ID, user)))
  const offered = object(fields.offered ?? {}, 'offered')
  const offeredBefore = (task: TaskRecord): unknown[] => list(offered[taskKey(task)] ?? [], 'offered')
  await office.store.save(() => [
    ...tasks.flatMap((task, index) => takeTask(office.store, user, task, index, editsIn(fields, taskKey(task)), offeredBefore(task))),
    ...deleted.flatMap((id) => deleteTask(office.store, user, id)),
    ...events.map((event): Change => ({ kind: 'farmEvent', id: event.ID, value: event, owner: user.id })),
  ])
}

/** What a device knows of a task. A completed one comes with all that was recorded, and with the completions that it `offered` before. */
function takeTask(store: Store, user: User, incoming: TaskRecord, index: number, edits: Edits, offered?: readonly unknown[]): Change[] {
  const held = findTask(store, incoming.Brisvo) ?? findTask(store, incoming.ID)
  const before = held?.value
  const isOwn = !held || held.owner === user.id
  forbid(isOwn || hadTask(user, held))
  // An older copy opens no finished or deleted task again, takes none back from the colleague who has it now, and undoes nothing when it comes twice.
  const saves = [...Object.values(edits), ...(incoming.DateModified ? [incoming.DateModified] : [])]
  const isKnown = !!saves.length && saves.every((save) => held?.saves?.includes(save))
  // Who planned it for a colleague may still correct it: the rest of it stays as the colleague has it.
  const correctsColleagues = !isOwn && !incoming.Complete && isPlanner(user, held) && Object.keys(edits).length > 0
  if (!incoming.Complete && ((!isOwn && !correctsColleagues) || before?.SyncDate || held?.deleted || (isKnown && !offered))) return []
  // Work done before the device heard of the colleague counts, unless they were faster: then it comes again as a task of its own.
  if (!isOwn && before?.SyncDate) return []
  // So does work done before it heard that the task was deleted. What is recorded on an open task doesn't change the task itself.
  const task = held?.deleted ? incoming : before && isKnown && !incoming.Complete ? before : edited(held, incoming, edits)
  const value = withoutPasswords({
    ...before,
    ...task,
    ID: before?.ID ?? nextNumber(store) + index,
    Brisvo: before?.Brisvo ?? (incoming.Brisvo || String(incoming.ID)),
    UserID: correctsColleagues ? held.value.UserID : isOwn && !user.clientID ? task.UserID || user.id : user.id,
    CreatedByUserID: before?.CreatedByUserID ?? user.id,
    SyncDate: before?.SyncDate ?? (offered && incoming.Complete ? localText() : null),
    ...(offered && recordsOf(before, incoming, offered)),
    IsServerCompletePending: false,
    IsResyncInProgress: false,
    Dirty: false,
  })
  return [{ kind: 'task', id: value.Brisvo, value, owner: upper(value.UserID), saves }]
}

/** Whether the task was the user's, or planned by them for a colleague. */
const hadTask = (user: User, held: Held<TaskRecord>): boolean => held.left?.[user.id] !== undefined || isPlanner(user, held)

const isPlanner = (user: User, { value }: Held<TaskRecord>): boolean => sameId(String(value.CreatedByUserID), user.id)

/** What lies beside a task's own fields, and comes only with a completed one. */
export const taskRecords = ['DataEntries', 'Billing', 'ExDxTxPx', 'VetTech', 'Udder', 'LabTest', 'DeliveryNotes'] as const

/**
 * A task that was opened again and completed anew replaces what it had. Two devices of one user may also finish the same task,
 * each with what was recorded on it: copies that share no entry are both kept, unless this device has made both.
 */
function recordsOf(before: TaskRecord | undefined, incoming: TaskRecord, offered: readonly unknown[]): object {
  const isReplaced = !before?.SyncDate || offered.includes(before.DateTimeComplete)
  const held: Partial<TaskRecord> = isReplaced ? {} : before
  const isOther = !entriesOf(held).some(({ ID }) => entriesOf(incoming).some((entry) => sameId(entry.ID, ID)))
  const sent = Object.fromEntries(taskRecords.map((name) => [name, incoming[name]]))
  return isOther ? { ...sent, DataEntries: united(entriesOf(held), entriesOf(incoming)), DeliveryNotes: united(held.DeliveryNotes, incoming.DeliveryNotes) } : sent
}

/** All lines of both lists, all fields of both records. Where they differ, the later one counts, unless it says nothing. */
function united(one: unknown, other: unknown): unknown {
  if (Array.isArray(one) && Array.isArray(other)) return [...one.filter((line) => !other.some((known) => isSameLine(line, known))), ...(other as unknown[])]
  if (!isRecord(one) || !isRecord(other)) return other || one
  return Object.fromEntries(Object.keys({ ...one, ...other }).map((name) => [name, united(one[name], other[name])]))
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value)
const isSameLine = (one: unknown, other: unknown): boolean => (isRecord(one) && isRecord(other) ? sameId(String(one.ID), String(other.ID)) : one === other)

type Entry = { ID: string }
const entriesOf = (task: Partial<TaskRecord>): Entry[] => (task.DataEntries ?? []) as Entry[]

function deleteTask(store: Store, user: User, id: string): Change[] {
  const held = findTask(store, id)
  if (!held || held.deleted || held.owner !== user.id) return []
  return [{ kind: 'task', id: held.value.Brisvo, value: held.value, owner: held.owner, deleted: true }]
}

// ---------------------------------------------------------------- alerts

export const syncAlerts: Upload = async (office, user, fields) => {
  const alerts = records<Partial<AlertRecord> & { ID: string }>(object(object(fields.alerts, 'alerts').Alerts, 'Alerts').Alerts, 'ID', alertShape)
  forbid(alerts.every(({ ID }) => isOwnOrNew(office.store, 'alert', ID, user)))
  await office.store.save(() => alerts.flatMap((alert): Change[] => {
    const held = office.store.get('alert', alert.ID)
    if (held?.deleted) return []
    const value = { ...held?.value, ...alert, UserID: user.id, Dirty: false, CurrentData: undefined } as unknown as AlertRecord
    return [{ kind: 'alert', id: alert.ID, value, owner: user.id }]
  }))
}

/** Keeps each decision and shows it in the treatment list that it belongs to. */
export const syncTreatments: Upload = async (office, user, fields) => {
  const decisions = records<TreatmentDecision>(object(fields.treatments, 'treatments').Treatments, 'TreatmentID', decisionShape)
  forbid(decisions.every(({ TreatmentID }) => isOwnOrNew(office.store, 'treatment', TreatmentID, user)))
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

/** An upload whose records are only kept, each as it came first. */
export const keep = (kind: 'error' | 'breadcrumb', field: string, listName: string): Upload => async ({ store }, user, fields) => {
  const kept = records<{ ID: string; Name: string }>(object(fields[field], field)[listName], 'ID', noteShape)
  await store.save(() => kept.filter(({ ID }) => !store.get(kind, ID)).map((record) => ({ kind, id: record.ID, value: record, owner: user.id }) as Change))
}

/** A document goes to the client that it names: that has to be one of the sender's. */
export const sendEmails: Upload = async (office, user, fields) => {
  const emails = records<EmailRecord>(object(fields.emails, 'emails').Emails, 'ID', emailShape)
  forbid(emails.every(({ clientID }) => !clientID || mayUse(office, user, [clientID]).length > 0))
  await office.store.save(() => emails.filter(({ ID }) => !office.store.get('email', ID)).map((email): Change => ({ kind: 'email', id: email.ID, value: email, owner: user.id })))
}

export const sendSignature: Upload = async ({ store }, user, fields) => {
  const signature = checked<SignatureRecord>(object(fields.signature, 'signature'), signatureShape)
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
