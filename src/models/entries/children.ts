import { dayEnd, localText, sameDay, type WallTime } from '@/core/dates'
import { sameId, upper } from '@/core/ids'
import { dataEntry, entryKey, findDataEntry, payloadOf, type DataEntry, type EntryChange } from '../tasks/DataEntry'
import { isHeldByDocument } from '../tasks/locks'
import type { Task } from '../tasks/Task'
import type { AnimalForm, ChildDataEntry } from './AnimalForm'

// A treatment that was added from another form is an entry of its own. The other one holds a link to it.

/** Some forms take no children, and store no list of them; some ask for the day of the treatment. */
type Parent = Pick<AnimalForm, 'UID' | 'ID' | 'ManagementID' | 'EventDate'> & Partial<Pick<AnimalForm, 'ChildDataEntries'>> & { TREATMENT?: { Date: WallTime } }

/** The day of the treatments that were added to a record. */
export const treatedOn = ({ EventDate, TREATMENT }: Pick<Parent, 'EventDate' | 'TREATMENT'>): WallTime => TREATMENT?.Date || EventDate

/** An entry with another payload. */
export const rewritten = (entry: DataEntry, payload: Pick<AnimalForm, 'UID' | 'ID'>): EntryChange => ({
  before: entry,
  after: dataEntry(entry.DataEntryType, { UID: payload.UID, ID: payload.ID, Row: entry.Row, toPayload: () => JSON.stringify(payload) }, entry.ID),
})

/**
 * Its children go where it goes: to another animal, to a day that somebody has chosen. What was corrected in a child alone
 * stays as long as the form keeps its animal and day; `before` is what the form said until now.
 */
export function followingParent(task: Task, parent: Parent, before?: Parent): EntryChange[] {
  const { UID, ID, ManagementID, ChildDataEntries = [] } = parent
  const EventDate = treatedOn(parent)
  const isMoved = !before || !sameId(before.UID, UID) || before.ID !== ID
  const isOtherDay = !before || !sameDay(treatedOn(before), EventDate)
  if ((!isMoved && !isOtherDay) || isHeldByDocument(task)) return []
  const isByClock = !before && sameDay(EventDate, localText())
  return ChildDataEntries.flatMap(({ DataEntryID }) => {
    const child = DataEntryID && findDataEntry(task, DataEntryID)
    if (!child) return []
    const payload = payloadOf<AnimalForm>(child)
    const animal = isMoved && !(sameId(payload.UID, UID) && payload.ID === ID) && { UID, ID, ManagementID }
    // It may have become midnight between a treatment and the form to which it was added: both keep their days.
    const isBegunByClock = isByClock && sameDay(payload.EventDate, child.DateTimeStamp)
    const day = isOtherDay && !isBegunByClock && !sameDay(payload.EventDate, EventDate) && { EventDate: timeOn(EventDate, payload.EventDate, child) }
    return animal || day ? [rewritten(child, { ...payload, ...animal, ...day } as AnimalForm)] : []
  })
}

/** A treatment's time on another day. An hour that somebody chose stays; that of the clock tells nothing of when it was given there. */
export const timeOn = (
  day: WallTime,
  before: WallTime,
  { DateTimeStamp }: Pick<DataEntry, 'DateTimeStamp'>,
): WallTime => (!day || !before || sameDay(before, DateTimeStamp) ? (dayEnd(day) ?? '') : day.slice(0, 10) + before.slice(10))

/** Reading the text spares parsing hundreds of records. */
const hasLinks = ({ Payload }: DataEntry): boolean => /"DataEntryID"\s*:\s*"/.test(Payload)

/** Takes the links to deleted entries away. */
function unlinking(task: Task, deleted: readonly DataEntry[]): EntryChange[] {
  const gone = new Set(deleted.map(entryKey))
  return task.DataEntries.filter((entry) => !gone.has(entryKey(entry)) && hasLinks(entry)).flatMap((entry) => {
    const payload = payloadOf<AnimalForm>(entry)
    const left = (payload.ChildDataEntries ?? []).filter((link: ChildDataEntry) => !gone.has(upper(link.DataEntryID)))
    return left.length === payload.ChildDataEntries?.length ? [] : [rewritten(entry, { ...payload, ChildDataEntries: left } as AnimalForm)]
  })
}

/** Changes together with those of linked entries: children follow their parents, and no link leads to a deleted entry. What is said of an entry itself counts. */
export function withLinks(task: Task, changes: readonly EntryChange[]): EntryChange[] {
  const changed = new Set(changes.map(({ before, after }) => entryKey((after ?? before)!)))
  const deleted = changes.flatMap(({ before, after }) => (before && !after ? before : []))
  const followers = changes.flatMap((
    { before, after },
  ) => (after && hasLinks(after) ? followingParent(task, payloadOf<AnimalForm>(after), before && payloadOf<AnimalForm>(before)) : []))
  return [...changes, ...[...followers, ...(deleted.length ? unlinking(task, deleted) : [])].filter(({ before }) => !changed.has(entryKey(before!)))]
}
