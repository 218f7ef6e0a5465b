import { isLater, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { entryState } from '@/core/entryState'
import { emptyGuid, sameId } from '@/core/ids'
import { derived, dropNames, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import { _getAnimal, type Animal } from '@/models/clients/animals'
import { groupOf } from '@/models/clients/groups'
import type { EntrySource } from '@/models/tasks/DataEntry'
import type { BreedingDate } from './findings'
import { scanTold, type ToldScan } from './news'
import { breedingDates } from './visit'

/** An entry that belongs to another one, as a treatment to the score that led to it. */
export interface ChildDataEntry {
  Type: number | null
  DataEntryID: string | null
}

/** An animal that gets the same as others at once. */
export type Waiting = Pick<EntrySource, 'UID' | 'ID'>

/** The stored shape of a record. `Written`: what is stored otherwise than the record holds it, under names of its own. */
export interface Mapping<Record, Written = never> {
  /** What is stored, in this order. */
  keys: readonly (keyof Record | Written)[]
  /** What the animal in it is stored without. */
  dropped: readonly string[]
}

/** With these, in this order, most records begin. */
export const animalKeys = [
  'UID',
  'ID',
  'ManagementID',
  'EventDate',
  '_AnimalID',
  'CategoriseAnimals',
  'ShowCategoriseOption',
  'UseTime',
  'ChildDataEntries',
] as const satisfies readonly (keyof AnimalForm)[]

/** The type of the form that is making a record, if one is. */
let making: number | undefined

/** A record has to know its form while it is being made: its parts take over then what the visit tells of the animal. */
export function madeFor<Form extends AnimalForm>(type: number, make: () => Form): Form {
  const before = making
  making = type
  try {
    return make()
  } finally {
    making = before
  }
}

/** What is recorded about one animal on one day. Its entry stores the payload. */
export abstract class AnimalForm extends Model {
  /** The empty ID for an animal that is not in the herd's list. */
  UID = emptyGuid()
  /** The official ID, or what was typed for an unknown animal. */
  ID = ''
  ManagementID = ''
  EventDate: WallTime = ''
  /** Left from an earlier way to choose the animal; the practice knows the field. */
  _AnimalID: unknown = ''
  /** How the animal's group was shown when it was chosen, and whether it can be shown under headings. */
  CategoriseAnimals = true
  ShowCategoriseOption = false
  /** Whether the event has a time of day. */
  UseTime = false
  AnimalSelector = {}
  ChildDataEntries: ChildDataEntry[] = []
  /** What forms of this type have told of the animal is no news to it. None where animals are treated without a form. It isn't stored. */
  FormType = making
  /** As the herd's list has it now. One that has left the herd since stays as it was chosen. */
  readonly Animal = derived(() => _getAnimal(this.UID) ?? (sameId(this.#chosen?.ID, this.UID) ? this.#chosen : undefined))

  /** What other forms of the visit have told of her breeding, up to the record's day: the practice learns it later. */
  readonly ToldElsewhere = derived((): readonly BreedingDate[] => breedingDates(this, this.FormType).filter(({ Date }) => !isLater(Date, this.EventDate)))
  /** What they have found last of her pregnancy. */
  readonly ScannedElsewhere = derived((): ToldScan | null => scanTold(this, this.EventDate, this.FormType))

  #stored: object = {}
  #chosen: Animal | undefined
  #isTakenOver = false
  /** What another device has stored that may run a newer version: a correction keeps it. */
  #unknown: object = {}

  protected restore(payload: object): void {
    const { Animal: chosen, ...fields } = payload as { Animal?: Animal }
    this.#stored = payload
    this.#chosen = chosen
    load(this, fields)
    this.#unknown = Object.fromEntries(Object.entries(fields).filter(([key]) => !(key in this)))
  }

  /** It was opened to be corrected. `_part`: what of it is meant, where it is about several animals. */
  opened(_part?: string): this {
    return this
  }

  /** Its entry's ID in a record that is stored again. A new one has none. */
  protected entryIn(ID?: string): { DataID?: string } {
    return ID && 'EventDate' in this.#stored ? { DataID: ID } : {}
  }

  /** What the record was stored with, as long as it is about the same animal. */
  protected asStored(): Partial<this> {
    const stored = this.#stored as Partial<this>
    return sameId(stored.UID, this.UID) ? stored : {}
  }

  /** Starts on the animal of the form before. That alone is nothing to be stored: nobody has chosen it here. */
  takeOver(uid: string, id: string | null): this {
    const animal = _getAnimal(uid)
    Object.assign(this, { UID: uid, ID: animal?.AnimalID ?? id ?? '', ManagementID: animal?.ManagementID ?? '' })
    this.#isTakenOver = true
    return this
  }

  /** Takes the chosen animal; without one the ID stands for an unknown animal, or for none. */
  addAnimal(animal: Animal | null, id = ''): void {
    this.#chosen = animal ?? undefined
    this.UID = animal?.ID ?? emptyGuid()
    this.ID = animal?.AnimalID ?? id
    this.ManagementID = animal?.ManagementID ?? ''
    this.CategoriseAnimals = entryState.isCategorised
    this.ShowCategoriseOption = !!groupOf(entryState.currentGroup)?.record.GroupBy
    this.#isTakenOver = false
  }

  /** When the animal was born, where the record says so itself. */
  get Born(): WallTime {
    return ''
  }

  /** A calf may still be without its official ID. */
  hasAnimal(): boolean {
    return !!this.ID || !sameId(this.UID, emptyGuid())
  }

  /** Calvings, services and the like that were added to it. The day of the record may have been moved since. */
  protected addedDates(): readonly WallTime[] {
    return []
  }

  problems(): Problems {
    const isOvertaken = this.addedDates().some((date) => isLater(date, this.EventDate))
    return { ...(!this.hasAnimal() && { ID: res.AnimalIdIsRequired }), ...(isOvertaken && { EventDate: res.AnEventCannotBeLaterThanItsRecording }) }
  }

  ValidityCheck(): boolean {
    return !Object.keys(this.problems()).length
  }

  /** Counts for another moment. */
  moveTo(time: WallTime): void {
    this.EventDate = time
  }

  /** Counts from the moment in which it is saved. Since its fields were filled in it may have become midnight: days that stand there stay. */
  passTo(time: WallTime): void {
    this.moveTo(time)
  }

  /** Nothing was found, done or noted: it has its animal alone. Treatments that were added to it are records of their own. */
  abstract isBlank(): boolean

  /** Nothing has been entered that would be lost. */
  isDefault(): boolean {
    return this.isBlank() && (this.#isTakenOver || !this.hasAnimal())
  }

  /** Whether choosing the animal has said all: nothing else needs to be entered. */
  get isToldByChoice(): boolean {
    return false
  }

  /** Whether going on to the next animal stores it. */
  isWorthKeeping(): boolean {
    return !this.isDefault()
  }

  /** What the record for the next animal starts with. */
  carriedOver(): object {
    return {}
  }

  /** The records to store: one for each animal that this one stands for. `_waiting`: those that get the same, its own among them. A corrected one comes first. */
  forEachAnimal(_waiting?: readonly Waiting[]): EntrySource[] {
    return [this]
  }

  /** The text under which its entry, with this ID, stores the record. */
  abstract toPayload(ID?: string): string

  /** `instead` has what is stored otherwise than the record holds it. */
  protected write({ keys, dropped }: Mapping<this, string>, instead: Partial<Record<string, unknown>> = {}): string {
    return JSON.stringify({
      ...Object.fromEntries(keys.map((key) => [key, instead[key as string] === undefined ? this[key as keyof this] : instead[key as string]])),
      ...this.#unknown,
    }, dropNames(dropped))
  }
}
