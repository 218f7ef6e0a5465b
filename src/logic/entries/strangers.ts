import { watch } from 'vue'
import { choose, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { format, res } from '@/core/texts'
import { groupBy, removeHyphensSpacesAndLowerCase as plain } from '@/core/values'
import { tasksChanged } from '@/data/tasks'
import { animalsLookup, type Animal } from '@/models/clients/animals'
import { addFlatAnimalStats } from '@/models/clients/animalStats'
import { lookupOwner, lookupState, readRecords } from '@/models/clients/animalStore'
import { animalName } from '@/models/clients/names'
import { ownersIn } from '@/models/clients/wearers'
import { madeFor, type AnimalForm } from '@/models/entries/AnimalForm'
import { prepareSending } from '@/models/tasks/completion'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry, type EntryChange } from '@/models/tasks/DataEntry'
import { tellBetter } from '@/models/tasks/entries'
import { findTask } from '@/models/tasks/open'
import type { Task } from '@/models/tasks/Task'
import { registerCompletionCheck } from '../tasks/completion'
import { numberFor, numbersFor } from './animalSelector'
import { formOf, type AnimalEntryForm } from './forms'

// Who records before the herd is on the device types a number. Once the herd is there, the records go to the animal that wears it:
// else she would be scanned and charged twice, and her treatment would never reach her card.

/** A record names its animal where it is about one, and in a list where it is about several. */
interface Named {
  UID: string
  ID: string
}

const isTyped = (value: object): value is Named =>
  'UID' in value && 'ID' in value && (!value.UID || sameId(String(value.UID), emptyGuid())) && !!value.ID && typeof value.ID === 'string'

/** Reading the text spares parsing what names known animals alone. */
const mayHaveTyped = ({ Payload }: DataEntry): boolean => /"UID":"(?:0{8}-0{4}-0{4}-0{4}-0{12})?"/.test(Payload)

/** All typed numbers in it. Nobody has ever read those of many that were entered at once. */
function typedIn(value: unknown): string[] {
  if (!value || typeof value !== 'object' || (value as { IsBulk?: boolean }).IsBulk) return []
  return [...(isTyped(value) ? [value.ID] : []), ...Object.values(value).flatMap(typedIn)]
}

/** The same payload about animals that are known. */
function naming(value: unknown, hers: (typed: string) => Animal | undefined): unknown {
  if (!value || typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map((one) => naming(one, hers))
  const fields = Object.fromEntries(Object.entries(value).map(([name, field]) => [name, naming(field, hers)]))
  const animal = isTyped(value) && hers(value.ID)
  return animal ? { ...fields, UID: animal.ID, ID: animal.AnimalID, ...('ManagementID' in value && { ManagementID: animal.ManagementID }) } : fields
}

/** Her record, with what is known of her. A form that is about several animals, or about none, only gets her name. */
async function hersNow(entry: DataEntry, hers: (typed: string) => Animal | undefined): Promise<DataEntry> {
  const payload = payloadOf<AnimalForm>(entry)
  const animal = isTyped(payload) && hers(payload.ID)
  const form = formOf(entry) as AnimalEntryForm<AnimalForm> | undefined
  if (animal && form?.load) {
    const { make } = await form.load()
    const record = madeFor(form.type, () => make(JSON.parse(entry.Payload) as object))
    record.addAnimal(animal)
    return dataEntry(entry.DataEntryType, record, entry.ID)
  }
  const owner = hers(entry.Name)
  const { UID, ID } = !entry.Known && owner ? { UID: owner.ID, ID: owner.AnimalID } : { UID: entry.UID, ID: entry.Name }
  return dataEntry(entry.DataEntryType, { UID, ID, Row: entry.Row, toPayload: () => JSON.stringify(naming(payload, hers)) }, entry.ID)
}

const read = new WeakMap<DataEntry, readonly string[]>()

/** The typed numbers in an entry, which never changes: a visit has hundreds. */
function numbersIn(entry: DataEntry): readonly string[] {
  const numbers = read.get(entry) ?? (mayHaveTyped(entry) ? typedIn(payloadOf(entry)).map(plain) : [])
  read.set(entry, numbers)
  return numbers
}

/** What a final document tells of stays as it is there. */
const strangersOn = (task: Task): DataEntry[] =>
  task.DataEntries.filter((entry) => numbersIn(entry).length && !formOf(entry)?.records.isLocked?.(task, { ID: entry.ID, payload: payloadOf(entry) }))

/** Whose records were taken over, and whose two of one form there are now. */
function tell(task: Task, found: ReadonlyMap<string, Animal>): void {
  const animals = [...new Set(found.values())].map(({ ID: UID, AnimalID: ID }) => ({ UID, ID }))
  toast.again('success', format(res.TheHerdIsHereRecordsNowBelongToFORMATO0FORMATC, numbersFor(animals)))
  for (const animal of animals) {
    const own = task.DataEntries.filter(({ UID }) => sameId(UID, animal.UID))
    for (const [first, second] of groupBy(own, ({ DataEntryType, Row }) => `${DataEntryType} ${Row}`).values()) {
      const form = formOf(first!) as AnimalEntryForm<AnimalForm> | undefined
      if (second && form && !form.isRepeatable)
        toast.again('warning', format(res.FORMATO0FORMATCHasSeveralRecordsInFORMATO1FORMATC, numberFor(animal), res[form.title]))
    }
  }
}

/** Gives records with these typed numbers to their animals, all or none. */
async function giveTo(task: Task, found: ReadonlyMap<string, Animal>): Promise<void> {
  const hers = (typed: string): Animal | undefined => found.get(plain(typed))
  const theirs = strangersOn(task).filter((entry) => numbersIn(entry).some(hers))
  const changes = await Promise.all(theirs.map(async (before): Promise<EntryChange> => ({ before, after: await hersNow(before, hers) })))
  if ((await tellBetter(task, changes)).length) tell(task, found)
}

/** What was typed on a visit, with those of the herd whom it may mean. */
function meantOn(task: Task, herd: readonly Animal[]): Map<string, Animal[]> {
  const typed = new Set(strangersOn(task).flatMap(numbersIn))
  return new Map([...typed].map((number) => [number, ownersIn(herd, number)]))
}

/** Whose number fits one animal alone is that one. */
async function recognise(task: Task, herd: readonly Animal[]): Promise<void> {
  const found = [...meantOn(task, herd)].flatMap(([number, [one, ...others]]) => (one && !others.length ? [[number, one] as const] : []))
  if (found.length) await giveTo(task, new Map(found))
}

const isHerdOf = ({ ClientID }: Task): boolean => lookupState.value === 'ready' && lookupOwner.clientID === upper(ClientID)

/** One after the other: what the one before has given away is no stranger's any more. */
let turn: Promise<unknown> = Promise.resolve()
const inTurn = (work: () => Promise<void>): Promise<unknown> => (turn = turn.then(work).catch(RecordError))

/** What was looked at with this herd. */
let seen: readonly unknown[] = []

function recogniseOpen(): void {
  const task = taskModel.value
  if (!task || task.SyncDate || !isHerdOf(task)) return
  void inTurn(async () => {
    const now = [task, task.DataEntries, animalsLookup.value]
    if (task !== taskModel.value || !isHerdOf(task) || now.every((one, place) => one === seen[place])) return
    seen = now
    await recognise(task, animalsLookup.value)
  })
}
watch([taskModel, animalsLookup, tasksChanged], recogniseOpen)

/** A visit may be complete before its herd has come. */
prepareSending(async (keys) => {
  for (const key of keys) {
    const task = await findTask(key)
    if (!task || !strangersOn(task).length) continue
    const records = await readRecords({ sql: 'UPPER(ClientID) = ?', params: [upper(task.ClientID)] })
    await inTurn(() => recognise(task, records.map((record) => addFlatAnimalStats(record))))
  }
})

/** Of several animals that wear a typed number, the user says which one it was. */
registerCompletionCheck(async (task) => {
  if (!isHerdOf(task)) return true
  await turn
  for (const [number, animals] of meantOn(task, animalsLookup.value)) {
    if (animals.length < 2) continue
    const offered = animals.slice(0, 6)
    const answer = await choose(format(res.WhichAnimalIsFORMATO0FORMATC, number), [...offered.map(animalName), res.UnknownAnimal, res.Cancel])
    if (answer < 0 || answer > offered.length) return false
    if (offered[answer]) await giveTo(task, new Map([[number, offered[answer]]]))
  }
  return true
})
