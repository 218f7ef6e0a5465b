/*
 * Lets a protocol be written step by step, checked, and turned into entries of a task and back. A
 * protocol owns its steps in an ordered list; each step is edited like any other dose of a
 * product. Reading starts at the protocol's entry and collects the step entries that belong to it.
 * Saving compares the record with what the task holds and yields changes, which the caller has to
 * apply. The DataID of protocol and steps ties both directions together.
 */
import type { Problems } from '@/core/editing'
import { newGuid, sameId, upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived, load, Model } from '@/core/model'
import { missing, res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import { routeJSON, treatDiagnoses, unitsJSON, type LookupPair } from '@/data/libraries/lookups'
import { DataEntryFormTypes } from '@/static/forms'
import { ownProtocolGroups } from '@/static/protocols'
import { dataEntry, findDataEntry, payloadOf, type DataEntry, type EntryChange } from '../tasks/DataEntry'
import { udderDataTypes } from '../tasks/ownTables'
import type { Task } from '../tasks/Task'
import { isPracticeName, stepsOf, timings, type StoredOwnProtocol, type StoredOwnStep } from './listedProtocols'
import { entryOf } from './names'
import { found, ProductApplication } from './ProductApplication'

/** More is a slip of the finger. */
const mostDoses = 100

/** A product to give, once or several times. What the dose depends on is said when it is given. */
export class Udder_Protocol_Step extends ProductApplication {
  DataID = newGuid()
  Timing: StoredOwnStep['Timing'] = ''
  Timing_Type: StoredOwnStep['Timing_Type'] = 'Days'
  /**
   * Counted from the start of the protocol, or from the first dose of the step before.
   */
  Timing_From: StoredOwnStep['Timing_From'] = timings.fromStart
  Interval: StoredOwnStep['Interval'] = ''
  Interval_Type: StoredOwnStep['Interval_Type'] = 'Days'
  /**
   * How many doses in all: 3 with an interval of 12 hours means 0, 12 and 24 hours after the step
   * begins.
   */
  Reccurance: StoredOwnStep['Reccurance'] = ''
  Reason: Named | undefined = undefined
  /** The pack is chosen for the animal. */
  override readonly packs = derived((): readonly LookupPair[] => [])

  /**
   * Stored rows keep name and ID of unit, route and reason apart; here each pair becomes one entry
   * again. Restoring has to wait until super() is done, or the initial values of the fields above
   * would overwrite it. Reason is looked up separately, since restore doesn't know it.
   */
  constructor({ Treatment, Unit, UnitID, Route, RouteID, Reason, ReasonID, ...fields }: Partial<StoredOwnStep> = {}) {
    super()
    this.restore({ ...fields, Product: Treatment, Units: entryOf(unitsJSON.value, UnitID, Unit), Route: entryOf(routeJSON.value, RouteID, Route) })
    this.Reason = found(entryOf(treatDiagnoses.value, ReasonID, Reason), (id) => treatDiagnoses.value.find(({ ID }) => upper(ID) === id))
  }

  /**
   * Only some of a dose's rules hold here: route, unit and quantity may stay open. A product typed
   * by hand is refused.
   */
  override problems(): Problems {
    const { Product, WithdrawalMeat, WithdrawalMilk } = super.problems()
    const isTyped = !!this.Product && typeof this.Product !== 'object'
    // Interval and number go together: 3 doses without an interval lack the interval, an interval
    // without a number lacks the number. A single dose needs none.
    const isRepeated = TryParseFloat(this.Reccurance, 0) > 1
    const hasInterval = TryParseFloat(this.Interval, 0) > 0
    return {
      ...((Product || isTyped) && { Product: res.ATreatmentIsRequired }),
      ...(WithdrawalMeat && { WithdrawalMeat }),
      ...(WithdrawalMilk && { WithdrawalMilk }),
      ...(isRepeated && !hasInterval && { Interval: missing(res.Interval) }),
      ...(hasInterval && !TryParseFloat(this.Reccurance, 0) && { Reccurance: missing(res.NumberOfTreatments) }),
      ...numberProblems(this, { Timing: { min: 0 }, Interval: { min: 0 }, Reccurance: { min: 1, max: mostDoses }, Quantity: { min: 0 } }),
    }
  }

  /** As it stands in its protocol. */
  toStored(ParentID: string, Order: number): StoredOwnStep {
    const {
      DataID,
      Timing,
      Timing_Type,
      Timing_From,
      Product,
      Quantity,
      Units,
      Route,
      Interval,
      Interval_Type,
      Reccurance,
      Reason,
      WithdrawalMeat,
      WithdrawalMilk,
      IsCustomWithdrawal,
      IsCascadeWithdrawal,
    } = this
    // A number becomes its text, 0 becomes "0", and null becomes empty.
    const text = (typed: StoredOwnStep['Timing']): string => String(typed ?? '')
    return {
      ParentID,
      DataID,
      Order,
      Timing: text(Timing),
      Timing_Type,
      Timing_From,
      Treatment: Product ?? null,
      Quantity: text(Quantity),
      Unit: Units?.Name ?? '',
      UnitID: Units?.ID || null,
      Route: Route?.Name ?? '',
      RouteID: Route?.ID || null,
      Interval: text(Interval),
      Interval_Type,
      Reccurance: text(Reccurance),
      Reason: Reason?.Name ?? '',
      ReasonID: Reason?.ID || null,
      WithdrawalMeat,
      WithdrawalMilk,
      IsCustomWithdrawal,
      IsCascadeWithdrawal,
    }
  }
}

/** A protocol that a vet writes on a visit, for mastitis or for drying off. */
export class Udder_Protocol extends Model {
  DataID = newGuid()
  Name = ''
  Type: string = ownProtocolGroups.Mastitis
  /** To whom the practice may offer it. */
  Availability: StoredOwnProtocol['Availability'] = ''
  Steps: Udder_Protocol_Step[]

  constructor(stored: Partial<StoredOwnProtocol> = {}, steps: readonly StoredOwnStep[] = []) {
    super()
    load(this, stored)
    this.Steps = steps.map((step) => new Udder_Protocol_Step(step))
  }

  addStep(): Udder_Protocol_Step {
    this.Steps.push(new Udder_Protocol_Step())
    return this.Steps.at(-1)!
  }

  /**
   * Compares objects, not IDs, so it takes a step out of this very list.
   */
  removeStep(step: Udder_Protocol_Step): void {
    this.Steps = this.Steps.filter((one) => one !== step)
  }

  /**
   * The place is looked up in the old list and used in the one without the step: C of A, B, C
   * moved by -1 goes to place 1, giving A, C, B. The last one moved down stays last.
   */
  moveStep(step: Udder_Protocol_Step, by: 1 | -1): void {
    const steps = this.Steps.filter((one) => one !== step)
    steps.splice(this.Steps.indexOf(step) + by, 0, step)
    this.Steps = steps
  }

  isBlank(): boolean {
    return !this.Name.trim() && !this.Steps.length
  }

  /** Those of a step stand under its ID: "STEP.Product". */
  problems(): Problems {
    // Keyed by ID rather than place, a step's messages stay with it when it is moved.
    return {
      ...(!this.Name.trim() && { Name: res.NameIsRequired }),
      ...(isPracticeName(this) && { Name: res.ThePracticeHasAProtocolOfThisName }),
      ...(!this.Steps.length && { Steps: res.AtLeastOneStepIsRequired }),
      ...Object.fromEntries(this.Steps.flatMap((step) => Object.entries(step.problems()).map(([field, text]) => [`${step.DataID}.${field}`, text]))),
    }
  }

  /** What is stored of it: a row for itself, and one for each step. */
  toStored(): { protocol: StoredOwnProtocol; steps: StoredOwnStep[] } {
    const { DataID, Name, Type, Availability } = this
    // The place in the list becomes Order, so moving or removing leaves no gaps.
    return { protocol: { DataID, Name: Name.trim(), Type, Availability }, steps: this.Steps.map((step, index) => step.toStored(DataID, index)) }
  }
}

export const protocolIn = (task: Task, entry: DataEntry): Udder_Protocol =>
  new Udder_Protocol(payloadOf<StoredOwnProtocol>(entry), stepsOf(task.DataEntries, entry).map((step) => payloadOf<StoredOwnStep>(step)))

/**
 * The DataID serves as the entry's ID too, so saving again finds the entry to replace.
 */
const entryFor = (Row: number, record: { DataID: string }): DataEntry =>
  dataEntry(DataEntryFormTypes.Udder, { UID: '', ID: '', Row, toPayload: () => JSON.stringify(record) }, record.DataID)

/** Everything that a protocol changes on its visit. */
export function changesOf(task: Task, record: Udder_Protocol): EntryChange[] {
  const { protocol, steps } = record.toStored()
  const known = stepsOf(task.DataEntries, { ID: protocol.DataID })
  // Steps that the task still holds but the record has lost.
  const gone = known.filter(({ ID }) => !steps.some(({ DataID }) => sameId(DataID, ID)))
  const change = (after: DataEntry): EntryChange => ({ before: findDataEntry(task, after.ID), after })
  // Every remaining step is written again, because its Order may have changed without an edit.
  // With s1, s2, s3 stored and s3, s2 left, that makes four changes: the protocol, s3, s2, and s1
  // with only a "before", which means removal.
  return [
    change(entryFor(udderDataTypes.Protocol, protocol)),
    ...steps.map((step) => change(entryFor(udderDataTypes.Protocol_Step, step))),
    ...gone.map((before) => ({ before })),
  ]
}
