import { shallowRef } from 'vue'
import { calendarDays, dayStart, minusDays, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import type { BreedingEventType } from '@/static/breeding'
import { calfHealthOptions, calvingCodes, cowHealthOptions } from '@/static/calving'
import { keyOf } from '@/static/options'
import { AnimalForm, animalKeys, type Mapping } from '../AnimalForm'
import { dateInForce } from './dateInForce'
import { latestFirst } from '../findings'
import { toldDates } from './known'

/** A calving, heat, service or drying off. */
export class HeatService_Data extends Model {
  UID = newGuid()
  /** Empty until it is chosen. */
  Type: BreedingEventType | '' = ''
  /** The record's own day, until another one is chosen. */
  readonly Date = derived(() => this.#day.value || this.#recorded())
  /** From then to the record's day. */
  readonly Days = derived(() => calendarDays(this.Date, this.#recorded()))
  BCS = ''
  Comment = ''
  CalvingCode = ''
  CowHealth = ''
  CalfHealth = ''
  Method = ''
  BullName = ''
  readonly MethodKey = derived(() => this.Method || null)
  readonly CalvingCodeKey = derived(() => keyOf(calvingCodes, this.CalvingCode))
  readonly CowHealthKey = derived(() => keyOf(cowHealthOptions, this.CowHealth))
  readonly CalfHealthKey = derived(() => keyOf(calfHealthOptions, this.CalfHealth))

  readonly #day = shallowRef<WallTime>('')
  readonly #recorded: () => WallTime

  constructor(recorded: () => WallTime, stored: Partial<HeatService_Data> = {}) {
    super()
    this.#recorded = recorded
    load(this, stored)
    this.setDate(stored.Date ?? '')
  }

  /** From now on it keeps this day, whatever becomes of the record's. */
  setDate(day: WallTime): void {
    this.#day.value = day
  }

  increaseDays(): void {
    this.setDaysBefore((this.Days ?? -1) + 1)
  }

  decreaseDays(): void {
    this.setDaysBefore(Math.max(0, (this.Days ?? 0) - 1))
  }

  setDaysBefore(days: number): void {
    this.setDate(minusDays(dayStart(this.#recorded()), days) ?? '')
  }

  /** Without answers that belong to another type, which was chosen first by mistake. */
  toJSON(): object {
    return {
      ...this,
      ...(this.Type !== 'Calving' && { CalvingCode: '', CowHealth: '', CalfHealth: '', CalvingCodeKey: null, CowHealthKey: null, CalfHealthKey: null }),
      ...(this.Type !== 'Service' && { Method: '', BullName: '', MethodKey: null }),
    }
  }
}

/** The breeding events of one animal. */
export class HeatService_Form extends AnimalForm {
  /** In the order in which they were added. */
  Data: HeatService_Data[] = []
  /** The one whose fields are on screen: one of these, or a blank one that joins them once it has a type. */
  CurrentData = this.blank()

  readonly Stats = derived(() => this.Animal?.FertilityStats)
  /** Days since then; empty when it never happened. */
  readonly Calved = derived(() => this.since('Calving', this.Stats?.Calved))
  readonly Service = derived(() => this.since('Service', this.Stats?.LastService))
  readonly Heat = derived(() => this.since('Heat', this.Stats?.Heat))
  readonly DryOff = derived(() => this.since('Dry Off', this.Stats?.DryOff))
  readonly DataDesc = derived(() => this.Data.toSorted(latestFirst))

  constructor(payload: { Data?: Partial<HeatService_Data>[] } = {}) {
    super()
    const { Data = [], ...fields } = payload
    this.restore(fields)
    this.Data = Data.map((stored) => new HeatService_Data(() => this.EventDate, stored))
    this.CurrentData = this.Data.at(-1) ?? this.CurrentData
  }

  private blank(): HeatService_Data {
    return new HeatService_Data(() => this.EventDate)
  }

  private since(type: BreedingEventType, date: WallTime | null | undefined): number | '' {
    return dateInForce(date, toldDates(this.ToldElsewhere, type), this.EventDate).days
  }

  /** Without one it is no event, and its answers wait for another one. */
  setType(type: BreedingEventType | null): void {
    this.CurrentData.Type = type ?? ''
    if (!type) this.Data = this.Data.filter(({ UID }) => UID !== this.CurrentData.UID)
    else if (!this.Data.includes(this.CurrentData)) this.Data.push(this.CurrentData)
  }

  /** Goes on to another event, a new one when none is given. The one before is settled, and with it its day. */
  AddData(next = this.blank()): void {
    this.CurrentData.setDate(this.CurrentData.Date)
    this.CurrentData = next
  }

  RemoveData(event: HeatService_Data): void {
    this.Data = this.Data.filter(({ UID }) => UID !== event.UID)
    if (this.CurrentData.UID === event.UID) this.CurrentData = this.blank()
  }

  override passTo(time: WallTime): void {
    for (const event of this.Data) event.setDate(event.Date)
    super.passTo(time)
  }

  override problems(): Problems {
    const isMissing = this.Data.some(({ Date }) => !Date)
    const isLater = this.Data.some(({ Days }) => (Days ?? 0) < 0)
    return {
      ...super.problems(),
      ...(!this.Data.length && { Data: res.DataIsRequired }),
      ...(isMissing ? { Date: res.DateIsRequired } : isLater && { Date: res.AnEventCannotBeLaterThanItsRecording }),
    }
  }

  isBlank(): boolean {
    return !this.Data.length
  }

  override isDefault(): boolean {
    return this.isBlank()
  }

  /** Whoever goes on from an animal without an event has forgotten it. */
  override isWorthKeeping(): boolean {
    return !super.isDefault() || !this.isDefault()
  }

  toPayload(): string {
    return this.write(HeatService_FormMapping)
  }
}

export const HeatService_FormMapping: Mapping<HeatService_Form> = {
  keys: [
    ...animalKeys,
    'Animal',
    'AnimalSelector',
    'Data',
  ],
  dropped: ['Stats', 'Calved', 'Service', 'Heat', 'DryOff', 'Name', 'ManagementGroup'],
}
