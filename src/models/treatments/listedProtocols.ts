import { RecordError } from '@/core/errors'
import { sameId } from '@/core/ids'
import { session } from '@/core/session'
import { groupBy, rounded, TryParseFloat, type Named } from '@/core/values'
import type { ProtocolStep } from '@/data/contract/libraries'
import { staticData, type ListedProtocol } from '@/data/libraries/list'
import { _getStaticData, withoutNamesakes, withoutOwnEntry, withOwnEntry } from '@/data/libraries/load'
import { labTestDryOffProtocols, labTestMastitisProtocols, type LookupPair } from '@/data/libraries/lookups'
import { inBatch, read, type Batch } from '@/data/store'
import { DataEntryFormTypes } from '@/static/forms'
import { ownProtocolGroups } from '@/static/protocols'
import { entryKey, payloadOf, type DataEntry, type EntryChange } from '../tasks/DataEntry'
import { udderDataTypes } from '../tasks/ownTables'
import type { Task } from '../tasks/Task'
import type { Period } from './ProductApplication'

// Vets write protocols of their own on a visit. There they are records; to be chosen, they join the practice's lists.

/** The practice knows both by these words. */
export const timings = { fromStart: 'From start of treatment', afterLast: 'After last treatment' } as const

type Unit = 'Days' | 'Hours'
type Typed = number | string | null

export interface StoredOwnProtocol {
  DataID: string
  Name: string
  /** The ID of its group. */
  Type: string
  Availability: '' | 'Practice Clients Only' | 'Practice Members Only'
}

/** A product that is given once, or several times. */
export interface StoredOwnStep {
  ParentID: string
  DataID: string
  Order: number
  Timing: Typed
  Timing_Type: Unit
  Timing_From: (typeof timings)[keyof typeof timings]
  Treatment: LookupPair | string | null
  Quantity: Typed
  Unit: string
  UnitID: string | null
  Route: string
  RouteID: string | null
  Interval: Typed
  Interval_Type: Unit
  Reccurance: Typed
  Reason: string
  ReasonID: string | null
  WithdrawalMeat?: Period
  WithdrawalMilk?: Period
  IsCustomWithdrawal?: boolean
  IsCascadeWithdrawal?: boolean
}

const number = (value: Typed): number => TryParseFloat(value, 0)

/** Every dose with its time. A step after the last treatment counts from the first dose of the step before it. */
export function dosesOf(steps: readonly StoredOwnStep[]): ProtocolStep[] {
  let hours = 0
  return steps.toSorted((one, other) => one.Order - other.Order).flatMap((step) => {
    const isInDays = step.Timing_Type === 'Days'
    hours = rounded((step.Timing_From === timings.fromStart ? 0 : hours) + number(step.Timing) * (isInDays ? 24 : 1))
    // A day after ten hours is a day and ten hours: nobody reads 1.4166 days.
    const Days = isInDays ? Math.floor(hours / 24) : 0
    const start = { Days, Hours: rounded(hours - 24 * Days) }
    const doses = number(step.Interval) > 0 ? Math.max(1, Math.floor(number(step.Reccurance))) : 1
    return Array.from({ length: doses }, (_, index) => doseOf(step, index, start))
  })
}

/** The antibiotic comes before the sealant: only the time of its making keeps a step in its place among those of one hour. */
const placeOf = ({ Order }: StoredOwnStep): string => new Date(number(Order)).toISOString()

function doseOf(step: StoredOwnStep, index: number, start: Pick<ProtocolStep, 'Days' | 'Hours'>): ProtocolStep {
  const { DataID, Treatment, Quantity, Unit, UnitID, Route, RouteID, Interval, Interval_Type, WithdrawalMeat, WithdrawalMilk, IsCascadeWithdrawal = false } =
    step
  const product = Treatment && typeof Treatment === 'object' ? Treatment : { value: Treatment ?? '', data: undefined }
  return {
    ID: index ? `${DataID}+${index + 1}` : DataID,
    StepApplicationNo: index + 1,
    Name: product.value,
    StandardProductID: product.data,
    Volume: TryParseFloat(Quantity, null),
    Unit,
    UnitID: UnitID ?? '',
    Route,
    RouteID: RouteID ?? '',
    ...start,
    [Interval_Type]: start[Interval_Type] + index * number(Interval),
    Dispensed: null,
    PackSize: null,
    WithdrawalMeat: String(WithdrawalMeat ?? ''),
    WithdrawalMilk: String(WithdrawalMilk ?? ''),
    IsCascadeWithdrawal,
    AppCreatedDate: placeOf(step),
  }
}

// ---------------------------------------------------------------- on a visit

const isRow = (row: number) => ({ DataEntryType, Row }: DataEntry): boolean => DataEntryType === DataEntryFormTypes.Udder && Row === row
const isProtocol = isRow(udderDataTypes.Protocol)

/** The entries of a protocol's steps, in their order. */
export const stepsOf = (entries: readonly DataEntry[], { ID }: Pick<DataEntry, 'ID'>): DataEntry[] =>
  entries.filter((entry) => isRow(udderDataTypes.Protocol_Step)(entry) && sameId(payloadOf<StoredOwnStep>(entry).ParentID, ID)).toSorted((one, other) =>
    payloadOf<StoredOwnStep>(one).Order - payloadOf<StoredOwnStep>(other).Order
  )

// ---------------------------------------------------------------- in the lists

const lists = { [ownProtocolGroups.Mastitis]: staticData.LabTest_MastitisProtocols, [ownProtocolGroups.DryOff]: staticData.LabTest_DryOffProtocols } as const
const allLists = Object.values(lists)

interface Listed {
  list: number | undefined
  protocol: ListedProtocol
}

function listed(entries: readonly DataEntry[], entry: DataEntry): Listed {
  const { Name, Type } = payloadOf<StoredOwnProtocol>(entry)
  const Steps = dosesOf(stepsOf(entries, entry).map((step) => payloadOf<StoredOwnStep>(step)))
  return { list: lists[Type.toUpperCase() as keyof typeof lists], protocol: { ID: entry.ID, Name, IsArchived: false, Steps } }
}

function takeOut({ ID }: Pick<Named, 'ID'>, batch: Batch): void {
  for (const list of allLists) batch.add(withoutOwnEntry(list, ID))
}

/** In place of what it was before, in whichever list, and of an older one of its name: that one's visit may have gone up, and can't be corrected. */
function put({ list, protocol }: Listed, batch: Batch): void {
  takeOut(protocol, batch)
  if (list !== undefined) { for (const statement of [withoutNamesakes(list, protocol), ...withOwnEntry(list, protocol)]) batch.add(statement) }
}

const keyOfName = (name: string): string => name.trim().toLowerCase()

/** What the practice lists under a name is no user's to replace. */
export const isPracticeName = ({ DataID, Name }: Pick<StoredOwnProtocol, 'DataID' | 'Name'>): boolean =>
  [...labTestMastitisProtocols.value, ...labTestDryOffProtocols.value].some((one) =>
    !one.IsOwn && !sameId(one.ID, DataID) && keyOfName(one.Name) === keyOfName(Name)
  )

/** In the transaction in which a protocol is written, corrected or deleted. */
export function followProtocols(task: Task, changes: readonly EntryChange[], batch: Batch): void | (() => void) {
  const changed = changes.filter(({ before, after }) => isProtocol((after ?? before)!))
  if (!changed.length) return
  const now = new Map(task.DataEntries.map((entry) => [entryKey(entry), entry]))
  for (const { before, after } of changes) {
    if (after) now.set(entryKey(after), after)
    else now.delete(entryKey(before!))
  }
  for (const { before, after } of changed) {
    if (after) put(listed([...now.values()], after), batch)
    else takeOut(before!, batch)
  }
  return () => void _getStaticData(allLists, true).catch(RecordError)
}

const stored =
  `SELECT Udder_Data.ID, Type AS Row, Udder_Data.Data AS Payload, Udder_Data.DateModified AS DateTimeStamp FROM Udder_Data JOIN Tasks ON Tasks.ID = Udder_Data.TaskID
  WHERE Type IN (?, ?) AND (TaskManagerID = ? OR Tasks.ID = ?) AND json_valid(Udder_Data.Data) ORDER BY Udder_Data.DateModified, Udder_Data.rowid`

const isSame = (one: ListedProtocol, other: ListedProtocol): boolean => one.Name === other.Name && JSON.stringify(one.Steps) === JSON.stringify(other.Steps)

/** Those that came with visits can be chosen too, on all visits: after a reset of the device, or when another one has corrected them. */
export async function offerStoredProtocols(open: Task): Promise<void> {
  const rows = await read<Pick<DataEntry, 'ID' | 'Row' | 'Payload' | 'DateTimeStamp'>>(stored, [
    udderDataTypes.Protocol,
    udderDataTypes.Protocol_Step,
    session.currentUser,
    open.getID(),
  ])
  if (!rows.length) return
  await _getStaticData(allLists, true)
  const entries = rows.map((row): DataEntry => ({ ...row, DataEntryType: DataEntryFormTypes.Udder, Known: false, Name: '', UID: '' }))
  const known = [...labTestMastitisProtocols.value, ...labTestDryOffProtocols.value]
  const isKnown = ({ protocol }: Listed): boolean => known.some((one) => sameId(one.ID, protocol.ID) && (!one.IsOwn || isSame(one, protocol)))
  const all = entries.filter(isProtocol).map((entry) => listed(entries, entry))
  const isListedTwice = ({ protocol }: Listed): boolean =>
    known.filter(({ IsOwn, IsArchived, Name }) => IsOwn && !IsArchived && keyOfName(Name) === keyOfName(protocol.Name)).length > 1
  // The newest of a name comes last, and replaces the others.
  const namesakes = groupBy(all, ({ list, protocol }) => `${list} ${keyOfName(protocol.Name)}`)
  const changed = [...namesakes.values()].filter((group) => group.some((one) => !isKnown(one) || isListedTwice(one))).flat()
  if (!changed.length) return
  await inBatch('', (batch) => changed.forEach((one) => put(one, batch)))
  await _getStaticData(allLists, true)
}
