import { pick } from '@/core/values'
import type { CopyName } from '@/data/contract/actions'
import type { AnimalRecord } from '@/data/contract/animals'
import type { GroupRecord } from '@/data/contract/groups'
import type { ClientRecord, HoldingRecord } from '@/data/contract/clients'
import type { SignatureRecord } from '@/data/contract/login'
import type { Envelope, FarmEventRecord, TaskRecord } from '@/data/contract/tasks'
import { localText } from '@/core/dates'
import { mergeRecord, type Edits } from '@/core/edits'
import { newGuid, sameId, upper } from '@/core/ids'
import { taskKey } from '@/data/taskRow'
import { hashPassword, passwordFits, type User } from './accounts'
import { dosesOfEvent, settledDoses } from './doses'
import { forbidUnknownClients, repeatsOf, takeFarmEvents } from './farmEvents'
import { listedHerd, recordedOn } from './histories/histories'
import { Refused, type Fields } from './http'
import {
  checked,
  clientOfHolding,
  clientsOf,
  findTask,
  forbid,
  forbidOthersClients,
  isAnothers,
  list,
  nextNumber,
  object,
  records,
  type Office,
} from './office'
import { changedEntries, copyOf, isSameCopy, unite, withLost, type Copy } from './recorded'
import { animalShape, clientShape, farmEventShape, groupShape, holdingShape, noteShape, signatureShape, taskShape } from './shapes'
import type { Change, Held, Kind, Store } from './store'

type Upload = (office: Office, user: User, fields: Fields) => Promise<void>

/** Whether nobody else holds a record under this ID. */
export const isOwnOrNew = (store: Store, kind: Kind, id: string, user: User): boolean => (store.get(kind, id)?.owner ?? user.id) === user.id

// ---------------------------------------------------------------- edits

export function editsIn(fields: Fields, id: string): Edits {
  const edits = object(object(fields.edits ?? {}, 'edits')[id] ?? {}, 'edits')
  if (Object.values(edits).every((save) => typeof save === 'string')) return edits as Edits
  throw new Refused('request', 'Edits name the saves that made them.')
}

/**
 * The practice's record with what a device has edited. Edits that came before change nothing, nor do those of a record that is
 * gone; saving it again lets the next download settle it on the device. A device that names no edits sends a whole record.
 */
export function edited<T extends object>(held: Held<T> | undefined, sent: T, edits: Edits): T {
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
      kind: 'client',
      id: client.ID,
      value: mergeClient(office, now(client)),
      deleted: office.store.get('client', client.ID)?.deleted,
      saves: Object.values(editsIn(fields, client.ID)),
    })),
    ...passwords,
    ...passwords.filter(({ kind }) => kind === 'password').flatMap(({ id }) =>
      office.accounts.othersOf(office.store.get('client', id)?.value.UserID ?? '', user)
    ),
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
      PMSClientID: before.PMSClientID,
      Animals: before.Animals,
      AnimalReferences: before.AnimalReferences,
      Events: before.Events,
      Tasks: before.Tasks,
      Solutions: before.Solutions,
      DeliveryNotes: before.DeliveryNotes,
    }),
    Username: office.accounts.isFree(incoming.Username ?? '', incoming.ID) ? incoming.Username : (before?.Username ?? ''),
    Holdings: mergeHoldings(holdingsOf(office, incoming), before?.Holdings ?? []),
    // It waits for the office, whatever else devices correct.
    ResetPassword: !!(incoming.ResetPassword || before?.ResetPassword),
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
export const withoutPasswords = <T>(value: T): T => JSON.parse(JSON.stringify(value, (key, field: unknown) => (secrets.has(key) ? '' : field))) as T

// ---------------------------------------------------------------- animals and groups

const correctable = [
  'ManagementID',
  'AnimalID',
  'Status',
  'Sex',
  'BreedCode',
  'BreedGroup',
  'ManagementGroup',
  'DOB',
  'ReasonDisposal',
  'Colour',
  'Groups',
] as const satisfies (keyof AnimalRecord)[]

export const syncAnimal: Upload = async (office, user, fields) => {
  const [animal] = records<AnimalRecord>([fields.animal], 'ID', animalShape)
  if (!animal) return
  // A vet's new holding may still be on its way; a farmer corrects the animals of their own herd.
  const client = clientOfHolding(office, user, animal.HoldingID)
  forbid(!user.clientID || (!!client && listedHerd(office, client, 'en', recordedOn(office, client)).some(({ ID }) => sameId(ID, animal.ID))))
  const corrected = pick(animal, correctable.filter((field) => field in animal))
  const edits = editsIn(fields, animal.ID)
  // The herd's lists go by it, in whatever letters a device writes it.
  const HoldingID = client?.Holdings.find(({ ID }) => sameId(ID, animal.HoldingID))?.ID ?? animal.HoldingID
  await office.store.save(() => {
    const value = edited(office.store.get('animal', animal.ID), corrected, edits)
    return [{ kind: 'animal', id: animal.ID, value: { ...value, ID: animal.ID, HoldingID }, saves: Object.values(edits) }]
  })
}

export const syncGroups: Upload = async (office, user, fields) => {
  const groups = records<GroupRecord>(object(fields.groups, 'groups').Groups, 'id', groupShape)
  forbid(
    groups.every((group) =>
      sameId(group.UserID, office.store.get('group', group.id)?.owner ?? group.UserID) && (!user.clientID || sameId(group.UserID, user.id))
    ),
  )
  await office.store.save(() => groups.map((group) => {
    const held = office.store.get('group', group.id)
    // Its ID stands in everybody's answers.
    forbid(!held || held.value.Visible || held.maker === user.id)
    const edits = editsIn(fields, group.id)
    const merged = edited(held, group, edits)
    // Two devices may have added animals at the same time.
    const value = merged.animals?.length ? { ...merged, total: merged.animals.length } : merged
    return { kind: 'group', id: group.id, value, owner: upper(group.UserID), saves: Object.values(edits), maker: value.Visible ? undefined : user.id }
  }))
}

// ---------------------------------------------------------------- tasks

export const syncOpenTasks: Upload = async (office, user, fields) => {
  const tasks = records<TaskRecord>(fields.tasks, 'ID', taskShape)
  forbidOthersClients(user, tasks)
  await office.store.save(() => {
    const taken = tasks.flatMap((task, index) => takeTask(office.store, user, task, index, editsIn(fields, taskKey(task))))
    return [...taken, ...repeatsOf(office, user, taken)]
  })
}

export async function syncEnvelope(office: Office, user: User, fields: Fields): Promise<{ KeptTasks: string[] }> {
  const envelope = object(fields.taskList, 'taskList') as Envelope
  const tasks = records<TaskRecord>(envelope.Tasks, 'ID', taskShape)
  const events = records<FarmEventRecord>(envelope.FarmEvents, 'ID', farmEventShape)
  const deleted = list(envelope.DeletedTasks ?? [], 'DeletedTasks')
  forbid(events.every((event) => isOwnOrNew(office.store, 'farmEvent', event.ID, user)))
  forbidUnknownClients(office, user, events)
  forbidOthersClients(user, tasks)
  const copies = object(fields.copies ?? {}, 'copies')
  const known = object(fields.known ?? {}, 'known')
  await office.store.save(() => {
    const taken = tasks.map((task, index) => ({
      task,
      changes: takeTask(office.store, user, task, index, editsIn(fields, taskKey(task)), copyName(copies[taskKey(task)], task)),
    }))
    return [
      ...taken.flatMap(({ task, changes }) => [
        ...changes,
        ...(user.clientID && task.Complete ? changes.flatMap((change) => dosesSettled(office, user, change)) : []),
      ]),
      ...repeatsOf(office, user, taken.flatMap(({ changes }) => changes)),
      ...deleted.flatMap((id) => deleteTask(office.store, user, id, list(known[id] ?? [], 'known'))),
      ...takeFarmEvents(office, user, events),
    ]
  })
  return { KeptTasks: deleted.filter((id) => findTask(office.store, id)?.owner === user.id && !findTask(office.store, id)?.deleted) }
}

/** What was given on a farmer's event has left the cupboard. */
const dosesSettled = (office: Office, user: User, { id, value }: Change): Change[] =>
  settledDoses(office, user, dosesOfEvent(office.store.get('task', id)?.value), dosesOfEvent(value as TaskRecord))

/** An older device names no copies: then the time of completion tells them apart. */
function copyName(sent: unknown, { DateTimeComplete }: TaskRecord): CopyName {
  const { name, follows, lost } = object(sent ?? {}, 'copies')
  return { name: String(name ?? DateTimeComplete ?? newGuid()), follows: list(follows ?? [], 'follows'), lost: list(lost ?? [], 'lost') }
}

/** The name of a copy as the practice has it, whatever letters a device writes it in. */
const asHeld = (held: Held<TaskRecord> | undefined, copy: string): string => Object.keys(held?.copies ?? {}).find((name) => sameId(name, copy)) ?? copy

/** What a device sends of a task, beside what the practice holds. */
interface Sent {
  user: User
  held: Held<TaskRecord> | undefined
  incoming: TaskRecord
  edits: Edits
  copy: CopyName | undefined
  isOwn: boolean
  /** All of it has come before. */
  isKnown: boolean
  /** Who planned it for a colleague may still correct it: the rest of it stays as the colleague has it. */
  correctsColleagues: boolean
}

/** What a device knows of a task. One that comes with all that was recorded is a copy with a name. */
function takeTask(store: Store, user: User, incoming: TaskRecord, index: number, edits: Edits, named?: CopyName): Change[] {
  const held = findTask(store, incoming.Brisvo) ?? findTask(store, incoming.ID)
  const copy = named && { ...named, name: asHeld(held, named.name), follows: named.follows.map((name) => asHeld(held, name)) }
  const before = held?.value
  const isOwn = !held || held.owner === user.id
  forbid(isOwn || hadTask(user, held))
  if (held && !isOwn && copy && !incoming.Complete) return correctRecords(held, incoming, copy)
  const hasEdits = Object.keys(edits).length > 0
  const saves = [...Object.values(edits), ...(incoming.DateModified ? [incoming.DateModified] : [])]
  const isKnown = !!saves.length && saves.every((save) => held?.saves?.includes(save))
  const correctsColleagues = !isOwn && !incoming.Complete && isPlanner(user, held) && hasEdits
  const sent: Sent = { user, held, incoming, edits, copy, isOwn, isKnown, correctsColleagues }
  if (isOutdated(sent)) return []
  const taken = copy && takeCopy(held, incoming, copy)
  // Work done before the device heard that the task was deleted counts. What the office had seen by then stays deleted.
  if (held?.deleted && !taken?.isNews) return []
  const task = editedTask(sent)
  const value = withoutPasswords({
    ...before,
    ...task,
    ID: before?.ID ?? nextNumber(store) + index,
    Brisvo: before?.Brisvo ?? (incoming.Brisvo || String(incoming.ID)),
    UserID: ownerAfter(sent, task),
    CreatedByUserID: before?.CreatedByUserID ?? user.id,
    SyncDate: before?.SyncDate ?? (copy && incoming.Complete ? localText() : null),
    // An open task goes up without what was recorded on it. Edits say which parts of that have changed. Its disease cases are
    // there to be read: only a copy tells which of them were deleted since.
    ...(taken?.recorded ?? { ...(before && !hasEdits && unite(before, {})), SyndromicCases: before?.SyndromicCases ?? [] }),
    IsServerCompletePending: false,
    IsResyncInProgress: false,
    Dirty: false,
  })
  return [{
    kind: 'task',
    id: value.Brisvo,
    value,
    owner: upper(value.UserID),
    saves,
    copies: taken && withoutPasswords(taken.copies),
    entries: taken?.entries,
  }]
}

/** An older copy opens no finished or deleted task again, takes none back from the colleague who has it now, and undoes nothing when it comes twice. */
function isOutdated({ held, incoming, copy, isOwn, isKnown, correctsColleagues }: Sent): boolean {
  const isFinished = !!held?.value.SyncDate
  // Work done before the device heard of the colleague counts, unless they were faster: then it comes again as a task of its own.
  if (!isOwn && isFinished) return true
  if (incoming.Complete) return false
  return !!held?.deleted || !(isOwn || correctsColleagues) || (!copy && (isFinished || isKnown))
}

/** What is recorded doesn't change the task itself, and a copy that names no edits changes no finished one. */
function editedTask({ held, incoming, edits, isKnown }: Sent): TaskRecord {
  if (!held || held.deleted) return incoming
  const isFinished = !!held.value.SyncDate
  const isSettled = incoming.Complete ? isFinished && !Object.keys(edits).length : isFinished || isKnown
  return isSettled ? held.value : edited(held, incoming, edits)
}

function ownerAfter({ user, held, isOwn, correctsColleagues }: Sent, { UserID }: TaskRecord): string {
  if (held && correctsColleagues) return held.value.UserID
  return (isOwn && !user.clientID && UserID) || user.id
}

/** What the user had corrected before they heard that a colleague has the task now. The task itself is the colleague's. */
function correctRecords(held: Held<TaskRecord>, incoming: TaskRecord, copy: CopyName): Change[] {
  if (held.deleted || !copy.follows.some((name) => held.copies?.[name])) return []
  const { recorded, copies, entries, isNews } = takeCopy(held, incoming, copy)
  return isNews
    ? [{
      kind: 'task',
      id: held.value.Brisvo,
      value: withoutPasswords({ ...held.value, ...recorded }),
      owner: held.owner,
      copies: withoutPasswords(copies),
      entries,
    }]
    : []
}

/** Whether the task was the user's, or planned by them for a colleague. */
const hadTask = (user: User, held: Held<TaskRecord>): boolean => held.left?.[user.id] !== undefined || isPlanner(user, held)

const isPlanner = (user: User, { value }: Held<TaskRecord>): boolean => sameId(String(value.CreatedByUserID), user.id)

/** What the device has changed since the latest copy that both sides know. A copy that comes again, or after a later one, changes nothing. */
function takeCopy(held: Held<TaskRecord> | undefined, sent: TaskRecord, { name, follows, lost = [] }: CopyName) {
  const before: Copy = held?.value ?? {}
  const known = held?.copies ?? {}
  const base = known[follows.findLast((one) => known[one]) ?? '']
  const incoming = withLost(sent, base ?? {}, lost)
  const named = { ...known, ...Object.fromEntries([...follows, name].filter((one) => !(one in known)).map((one) => [one, null])) }
  const isKnown = name in known || (!!base && base.Complete === incoming.Complete && isSameCopy(base, incoming))
  if (isKnown) return { recorded: unite(before, {}), entries: [], copies: named, isNews: false }
  const recorded = unite(before, incoming, base ?? {})
  // Others have recorded something too: whoever gets all of it starts from there.
  const united = isSameCopy(recorded, incoming) ? {} : { [newGuid()]: copyOf({ ...recorded, Complete: incoming.Complete || !!before.SyncDate }) }
  return { recorded, entries: changedEntries(before, recorded), copies: { ...named, [name]: copyOf(incoming), ...united }, isNews: true }
}

/** Only who knows of everything that was recorded and completed can mean to delete it. Otherwise the visit comes again. */
function deleteTask(store: Store, user: User, id: string, known: readonly string[]): Change[] {
  const held = findTask(store, id)
  if (!held || held.deleted || held.owner !== user.id) return []
  const names = known.map((name) => asHeld(held, name))
  const last = held.copies?.[names.findLast((name) => held.copies?.[name]) ?? ''] ?? {}
  const isMeant = isSameCopy(last, held.value) && (!held.value.SyncDate || !!last.Complete)
  return [{ kind: 'task', id: held.value.Brisvo, value: held.value, owner: held.owner, deleted: isMeant }]
}

// ---------------------------------------------------------------- the rest

/** An upload whose records are only kept, each as it came first. */
export const keep = (kind: 'error' | 'breadcrumb', field: string, listName: string): Upload => async ({ store }, user, fields) => {
  const kept = records<{ ID: string; Name: string }>(object(fields[field], field)[listName], 'ID', noteShape)
  await store.save(() => kept.filter(({ ID }) => !store.get(kind, ID)).map((record) => ({ kind, id: record.ID, value: record, owner: user.id }) as Change))
}

export const sendSignature: Upload = async ({ store }, user, fields) => {
  const signature = checked<SignatureRecord>(object(fields.signature, 'signature'), signatureShape)
  await store.save(() => [{ kind: 'signature', id: user.id, value: signature, owner: user.id }])
}

export const syncCulture: Upload = async ({ store }, user, fields) => {
  await store.save(() => [{ kind: 'user', id: user.id, value: { ...store.get('user', user.id)?.value, culture: String(fields.culture ?? '') } }])
}

/** How many prescription numbers a device may give out by itself: where there is no signal, a vet's phone and tablet must not both give out the same. */
const stretch = 1000

/** The number after which a device goes on. `last` is the one it gave out last, null for a new device. It gets further numbers long before its own run out. */
export async function prescriptionRevFor({ store }: Office, user: User, last: number | null): Promise<number> {
  let rev = 0
  await store.save(() => {
    const held = store.get('user', user.id)?.value
    const revs = { ...held?.prescriptionRevs }
    const free = (): number => Math.max(0, ...Object.keys(revs).map((place) => Number(place) + 1))
    const goOn = (place: number, from = 0): void => void (rev = revs[place] = Math.max(from, revs[place] ?? place * stretch))
    // A device may have gone back to an older copy of its data.
    if (last === null) goOn(free())
    else goOn(Math.floor(last / stretch), last)
    if (rev % stretch >= stretch * 0.9) goOn(free())
    return held?.prescriptionRevs?.[Math.floor(rev / stretch)] === rev ? [] : [{ kind: 'user', id: user.id, value: { ...held, prescriptionRevs: revs } }]
  })
  return rev
}

/** Those of them that the user may see. */
export const clientsAmong = (office: Office, user: User, clientIDs: string[]): ClientRecord[] => {
  const wanted = new Set(clientIDs.map((id) => id.toUpperCase()))
  return clientsOf(office, user).filter((client) => wanted.has(client.ID.toUpperCase()))
}
