import { ofEntry } from '@/data/noteKeys'
import { readDate, type WallTime } from '@/core/dates'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import { groupBy, type Named } from '@/core/values'
import type { LibraryStep, LookupPair } from '@/data/libraries/lookups'
import { DataEntryFormTypes } from '@/static/forms'
import { getPracticeProductName, getProductName, keyify, type ProductChoice } from '../treatments/names'
import type { Application } from '../treatments/treating'
import type { Note, SubService } from './note'
import { pairsOf } from './pairs'
import { place, type Brought } from './place'
import type { NoteRules } from './rules'

// A practice that charges for its own products and services first has to know which of them was meant by each dose and each
// procedure, and whether the client has it. That is what an activity item holds. Only then the dose becomes part of a line.

export type ActivityType = 'Product' | 'Procedure' | 'DataEntry'

/** On the note; not known as what to charge it; or known, and not delivered. */
export type ActivityStatus = 'Reconciled' | 'Invalid' | 'Inelligible'

export interface ActivityItem {
  readonly ID: string
  /** The last stands for having recorded a form, which this kind of note doesn't charge for. */
  readonly Type: ActivityType
  readonly DataEntryID: string
  readonly DataEntryType: number
  /** "WRAP", "DRY" or "TREAT", where the form has records of several kinds. */
  readonly DataType: string
  readonly AnimalID: string
  readonly ManagementID: string
  /** Together with the record, the keys of the application. */
  readonly TreatmentProtocolID: string
  readonly StepID: string
  readonly Name: string
  readonly Quantity: number
  readonly Units: Named | null
  /** When it is due; of a form, when it was recorded. */
  readonly Date: WallTime
  readonly BatchNo: string
  readonly Expiration: WallTime
  /** What was recorded, or its name if that was typed. */
  readonly Standard: ProductChoice
  /** The practice's own, if the record names it. */
  readonly Practice: LookupPair | null
  /** The one that was chosen for it here. */
  readonly Override: LookupPair | null
  /** The order type in the record. */
  readonly Dispensed: string | null
  /** The order type that counts. */
  readonly Delivery: string
  /** Of having recorded a form. */
  readonly SubServices: readonly SubService[]
}

export const blankItem: ActivityItem = {
  ID: '',
  Type: 'Product',
  DataEntryID: '',
  DataEntryType: 0,
  DataType: '',
  AnimalID: '',
  ManagementID: '',
  TreatmentProtocolID: '',
  StepID: '',
  Name: '',
  Quantity: 0,
  Units: null,
  Date: '',
  BatchNo: '',
  Expiration: '',
  Standard: null,
  Practice: null,
  Override: null,
  Dispensed: null,
  Delivery: '',
  SubServices: [],
}

/** What it is charged as. */
export const practiceItem = ({ Override, Practice }: Pick<ActivityItem, 'Override' | 'Practice'>): LookupPair | null => Override ?? Practice

export const isTreatable = ({ Type }: ActivityItem): boolean => Type !== 'DataEntry'

export const isMapped = (item: ActivityItem): boolean => !isTreatable(item) || !!practiceItem(item)

export const isHandedOver = ({ Delivery }: ActivityItem): boolean => ['Administered', 'Dispensed', 'Delivered'].includes(Delivery)

export function statusOf(item: ActivityItem): ActivityStatus {
  if (!isMapped(item)) return 'Invalid'
  return isTreatable(item) && isHandedOver(item) ? 'Reconciled' : 'Inelligible'
}

/** Whether anything was given or done that could be charged. */
export const hasTreatableActivityItems = ({ ActivityItems }: Pick<Note, 'ActivityItems'>): boolean => ActivityItems.some(isTreatable)

/** Whether the practice wants everything mapped, and something isn't. */
export const isMissingMappings = ({ ActivityItems }: Pick<Note, 'ActivityItems'>, { mustMap }: Pick<NoteRules, 'mustMap'>): boolean =>
  mustMap && !ActivityItems.every(isMapped)

/** From level 3 on the panel always stands beside the lines, below only when there is something to choose, or to choose anew. */
export const showsActivity = ({ ActivityItems }: Pick<Note, 'ActivityItems'>, { isDecided, level }: Pick<NoteRules, 'isDecided' | 'level'>): boolean =>
  isDecided && (level > 2 || hasTreatableActivityItems({ ActivityItems }))

// ---------------------------------------------------------------- the items of a record

/** A record, with all that was given and done in it. */
export interface ActivityRecord extends Brought {
  ID: string
  DataType?: string
  DateTimeStamp: WallTime
  AnimalID: string
  ManagementID: string
  form: NonNullable<Brought['form']>
}

/** What the practice charges for. */
export interface Lists {
  /** Its products and services for a standard one, as far as they are on offer. */
  productsFor(standard: string): readonly LookupPair[]
  servicesFor(standard: string): readonly LookupPair[]
  product(id: string | undefined): LookupPair | undefined
  service(id: string | undefined): LookupPair | undefined
  standardService(id: string): LookupPair | undefined
  /** Of a service of its own. */
  standardFor(service: string): LookupPair | undefined
  step(protocol: string, step: string): LibraryStep | undefined
}

/**
 * The items of a record as it is now. Those whose application is still the same keep what was chosen for them. The others
 * are new, and mapped where only one thing can be meant.
 */
export function decide(record: ActivityRecord, held: readonly ActivityItem[], lists: Lists): readonly ActivityItem[] {
  const known = withTodaysKeys(held, record)
  const fresh = record.applications.map((application) => itemOf(record, application, lists))
  const isThere = (one: ActivityItem, other: ActivityItem): boolean =>
    one.Type === other.Type && sameId(one.TreatmentProtocolID, other.TreatmentProtocolID) && sameId(one.StepID, other.StepID)
  const isAsMuch = (one: ActivityItem, other: ActivityItem): boolean => one.Quantity === other.Quantity && one.BatchNo === other.BatchNo
  const isSame = (one: ActivityItem, other: ActivityItem): boolean => one.Type === other.Type && !!renewed(other, one)
  const were = pairsOf(
    fresh,
    known,
    (one, other) => isSame(one, other) && isAsMuch(one, other) && isThere(one, other),
    (one, other) => isSame(one, other) && isAsMuch(one, other),
    (one, other) => isSame(one, other) && isThere(one, other),
    isSame,
  )
  const items = fresh.map((one) => {
    const before = were.get(one)
    const now = before ? renewed(before, one)! : { ...one, Override: onlyChoice(one, lists) }
    // The same object needs no writing.
    return JSON.stringify(now) === JSON.stringify(before) ? before! : now
  })
  return [withSubServices(held.find((item) => !isTreatable(item)) ?? formItem(record), record), ...items]
}

const typeOf = ({ kind }: Application): ActivityType => (kind === 'product' ? 'Product' : 'Procedure')

const isFor = ({ Type, TreatmentProtocolID, StepID }: ActivityItem, application: Application): boolean =>
  Type === typeOf(application) && sameId(TreatmentProtocolID, application.protocol) && sameId(StepID, application.step)

/** Procedures once went by their name and place. */
function withTodaysKeys(held: readonly ActivityItem[], { applications }: ActivityRecord): readonly ActivityItem[] {
  const procedures = applications.filter(({ kind }) => kind === 'procedure')
  const olderKey = ({ Product, name }: Application, index: number): string =>
    keyify('P', typeof Product === 'object' ? Product?.data : emptyGuid(), name, index)
  return held.map((item) => {
    if (item.Type !== 'Procedure' || item.StepID) return item
    const application = procedures.find((one, index) => olderKey(one, index) === item.TreatmentProtocolID)
    return application ? { ...item, TreatmentProtocolID: application.protocol, StepID: application.step } : item
  })
}

function withSubServices(item: ActivityItem, { form: { subServices = [] } }: ActivityRecord): ActivityItem {
  return JSON.stringify(item.SubServices) === JSON.stringify(subServices) ? item : { ...item, SubServices: subServices }
}

const formItem = ({ ID, DataType = '', DateTimeStamp, form }: ActivityRecord): ActivityItem => ({
  ...blankItem,
  ID: newGuid(),
  Type: 'DataEntry',
  DataEntryID: ID,
  DataEntryType: form.type,
  DataType,
  Name: form.name,
  Date: DateTimeStamp,
  SubServices: form.subServices ?? [],
})

function itemOf(record: ActivityRecord, application: Application, lists: Lists): ActivityItem {
  const { protocol, step, totalQuantity, Units, time, BatchNo, Expiration } = application
  return {
    ...blankItem,
    ID: newGuid(),
    Type: typeOf(application),
    DataEntryID: record.ID,
    DataEntryType: record.form.type,
    DataType: record.DataType ?? '',
    AnimalID: record.AnimalID,
    ManagementID: record.ManagementID,
    ...application.animal,
    TreatmentProtocolID: protocol,
    StepID: step,
    Quantity: totalQuantity,
    Units,
    Date: time,
    BatchNo,
    Expiration,
    ...(application.kind === 'product' ? productOf(application) : serviceOf(record, application, lists)),
  }
}

type Charged = Pick<ActivityItem, 'Name' | 'Standard' | 'Practice' | 'Dispensed' | 'Delivery'>

function productOf({ Product, PracticeProduct, Dispensed }: Application): Charged {
  const Practice = PracticeProduct && typeof PracticeProduct === 'object' ? pairOf(PracticeProduct) : null
  // A name that was typed for one of the practice's products says as little as one typed for a standard product.
  const Standard = Product || (Practice ? null : PracticeProduct)
  const type = Dispensed || 'Dispensed'
  return { Name: Practice ? getPracticeProductName(Practice) : getProductName(Standard), Standard, Practice, Dispensed: type, Delivery: type }
}

function serviceOf({ form }: ActivityRecord, { Product, name, protocol, Dispensed }: Application, lists: Lists): Charged {
  const service: LookupPair = { data: (Product && typeof Product === 'object' && Product.data) || emptyGuid(), value: name }
  const isRecorded = protocol === ofEntry
  const isOwn = isRecorded && !isTyped(service) && !lists.standardService(service.data)
  // What a vet notes beside a diagnosis was done there and then.
  const isDone = Dispensed === 'Delivered' || Dispensed === 'Administered' || (isRecorded && form.type === DataEntryFormTypes.DiagnosisTreatments)
  return {
    Name: name,
    Standard: isOwn ? (lists.standardFor(service.data) ?? null) : service,
    Practice: isOwn ? service : null,
    Dispensed,
    Delivery: isDone ? 'Delivered' : 'ToBeDelivered',
  }
}

/** Lists add more to an entry than a record should keep. */
export const pairOf = ({ data, value }: LookupPair): LookupPair => ({ data, value })

export const isTyped = ({ data }: LookupPair): boolean => !data || sameId(data, emptyGuid())

export function isSameLookup(one: ProductChoice, other: ProductChoice): boolean {
  if (!one || !other) return !one && !other
  if (typeof one === 'string' || typeof other === 'string') return one === other
  return isTyped(one) && isTyped(other) ? one.value === other.value : sameId(one.data, other.data)
}

/** An item with what its record says today; null when that is something else than what was decided about. */
function renewed(item: ActivityItem, fresh: ActivityItem): ActivityItem | null {
  const isSame = isSameLookup(item.Standard, fresh.Standard) && isSameLookup(item.Practice, fresh.Practice)
    && readDate(item.Date)?.valueOf() === readDate(fresh.Date)?.valueOf()
  const isCorrected = fresh.Dispensed !== item.Dispensed && fresh.Dispensed !== item.Delivery
  if (!isSame || (item.Type === 'Product' && isCorrected)) return null
  const isTurned = isCorrected && !!fresh.Dispensed
  return { ...fresh, ID: item.ID, Override: item.Override, Delivery: isTurned ? fresh.Delivery : item.Delivery }
}

/** The only thing that the practice has for it, else what its protocol names. */
function onlyChoice({ Type, Standard, Practice, TreatmentProtocolID, StepID }: ActivityItem, lists: Lists): LookupPair | null {
  if (Practice || !Standard || typeof Standard === 'string' || isTyped(Standard)) return null
  const isProduct = Type === 'Product'
  const [only, ...others] = isProduct ? lists.productsFor(Standard.data) : lists.servicesFor(Standard.data)
  if (only && !others.length) return pairOf(only)
  const step = lists.step(TreatmentProtocolID, StepID)
  if (!step || !sameId(isProduct ? step.StandardProductID : step.StandardServiceID, Standard.data)) return null
  const named = isProduct ? lists.product(step.PracticeProductID) : lists.service(step.PracticeServiceID)
  return named ? pairOf(named) : null
}

// ---------------------------------------------------------------- onto the note

export const activityOf = ({ ActivityItems }: Pick<Note, 'ActivityItems'>, entry: string): readonly ActivityItem[] =>
  ActivityItems.filter(({ DataEntryID }) => sameId(DataEntryID, entry))

/** What of a record is charged, as the practice's own product or service and under the order type that counts. */
const chargedOf = (record: ActivityRecord, items: readonly ActivityItem[]): Brought => ({
  AnimalID: record.AnimalID,
  applications: record.applications,
  charged: record.applications.flatMap((application) => {
    const item = items.find((one) => isFor(one, application))
    const own = item && statusOf(item) === 'Reconciled' && practiceItem(item)
    if (!own) return []
    return [item.Type === 'Product' ? { ...application, PracticeProduct: own, Dispensed: item.Delivery } : { ...application, Product: own, name: own.value }]
  }),
})

/** Brings the note in step with a record and its items. How it was charged before follows from the items that the note still has. */
export function placeDecided(
  note: Note,
  entry: string,
  before: ActivityRecord | undefined,
  after: ActivityRecord | undefined,
  items: readonly ActivityItem[],
  rules: Pick<NoteRules, 'isPractice'>,
): Note {
  const held = activityOf(note, entry)
  const placed = place(note, entry, before && chargedOf(before, held), after && chargedOf(after, items), rules)
  if (items.length === held.length && items.every((item, index) => item === held[index])) return placed
  return { ...placed, ActivityItems: [...note.ActivityItems.filter((item) => !held.includes(item)), ...items] }
}

// ---------------------------------------------------------------- the user's choice

/** What was left out stays as it is. */
export interface ActivityChoice {
  /** Null takes it back. */
  practice?: LookupPair | null
  /** The order type. */
  delivery?: string
}

/** Charges items as what was chosen. Their lines follow. */
export function choose(
  note: Note,
  items: readonly ActivityItem[],
  choice: ActivityChoice,
  recordOf: (entry: string) => ActivityRecord | undefined,
  rules: Pick<NoteRules, 'isPractice'>,
): Note {
  const chosen = new Set(items.map(({ ID }) => ID))
  const changed = (
    item: ActivityItem,
  ): ActivityItem => (chosen.has(item.ID)
    ? { ...item, Override: choice.practice === undefined ? item.Override : choice.practice, Delivery: choice.delivery ?? item.Delivery }
    : item)
  const touched = [...groupBy(note.ActivityItems, ({ DataEntryID }) => upper(DataEntryID)).values()].filter((held) => held.some(({ ID }) => chosen.has(ID)))
  const placed = touched.reduce((now, held) => {
    const entry = held[0]!.DataEntryID
    const record = recordOf(entry)
    return record ? place(now, entry, chargedOf(record, held), chargedOf(record, held.map(changed)), rules) : now
  }, note)
  return { ...placed, header: { ...placed.header, Auto: false }, ActivityItems: note.ActivityItems.map(changed) }
}
