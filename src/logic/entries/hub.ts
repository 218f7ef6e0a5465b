import { inject, onScopeDispose, shallowRef, watch, type Component, type InjectionKey, type Ref } from 'vue'
import { sameDay, type WallTime } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { hasProblems, useProblems, type Problems } from '@/core/editing'
import { entryState } from '@/core/entryState'
import { Draft } from '@/core/model'
import { isOn } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import type { Named } from '@/core/values'
import { lookupState } from '@/models/clients/animalStore'
import { groupOf, membersOf } from '@/models/clients/groups'
import { problemsIn, type Part, type PartedForm } from '@/models/entries/parts'
import { solutions } from '@/static/modules'
import type { Errand } from './halves'
import type { OpenField, OpenPart } from './record'
import type { ChildRequest } from '../treatments/treatmentDialog'

/** One of the things that a hub records. */
export interface Kind<Form extends PartedForm = PartedForm> {
  /** The part of the record that holds it, or a list of such parts. */
  key: keyof Form & string
  title: TextKey
  /** They are given the part as `record`, and its `problems`. */
  fields: Component
  /** Of what a list consists. */
  listOf?: new() => Part
  /** Of a list with several things, such as products, each of which stands by itself in the menu: which of them this is. */
  thing?: Named
  /** What an animal's first ones begin with, if they aren't blank. They count once one of them was saved or changed. */
  begin?: () => readonly Part[]
  /** How the others of its list are called, where that isn't by their days. */
  several?: (part: never) => string
  /** Whether it says that something was found or done. Without it, all do. */
  isTold?: (part: never) => boolean
  /** Asked before something is taken out of a list. */
  removal?: TextKey
  /** The animal can be treated from here. */
  treats?: true
}

/** What somebody goes through the herd for. It is chosen before the animals. */
export interface HubTask<Form extends PartedForm = PartedForm> {
  /** Records keep it as their `MenuType`. */
  key: string
  title: TextKey
  /** The management group with whose animals it begins. */
  group: string
  kinds: readonly (keyof Form & string)[]
}

/** A form that records several kinds of things about an animal, each by itself. */
export interface Hub<Form extends PartedForm = PartedForm> {
  kinds: (record: Form) => readonly Kind<Form>[]
  /** The management group with whose animals it opens, and what it says when that has none. */
  group?: { ID: string; none: TextKey }
  /** The next animal begins with the same kind. Other hubs return to their menu. */
  keepsKind?: true
  /** One of them is chosen first. Without any, all kinds are offered. */
  tasks?: readonly HubTask<Form>[]
}

/** What the page around a hub does for it. */
export interface HubHost {
  /** What is open, so that it is saved with the rest and never lost. */
  part: Ref<OpenPart | null>
  /** Those that may keep the record from being saved. */
  fields: Set<OpenField>
  /** To be asked before the open part is saved by itself. */
  areSettled: () => boolean
  /** Somebody has come to correct one record. */
  isFixed: boolean
  /** Which kinds can only be looked at. */
  lockedKinds: Ref<readonly string[]>
  /** What was chosen before the animals. */
  errand: Ref<Errand | null>
  /** To save the record. */
  attempts: Ref<number>
  /** Says on the page what the record lacks to take anything. */
  isReady: () => boolean
  /** How its animal can be treated, if it can. */
  treating: Ref<(ChildRequest & { locked: boolean }) | null>
}

export const hubHost: InjectionKey<HubHost> = Symbol('hub')

/** Its record isn't saved before the field says so. */
export function useOpenField(field: OpenField): void {
  const fields = inject(hubHost, null)?.fields
  fields?.add(field)
  onScopeDispose(() => fields?.delete(field))
}

/** The same for a date that can be typed. */
export const useTypedDay = (field: Readonly<Ref<OpenField | undefined>>): void =>
  useOpenField({ isUnread: () => !!field.value?.isUnread(), settle: () => field.value?.settle() ?? true, forget: () => field.value?.forget() })

/** Offers the animals of a group for as long as the form is open. Who belongs to it is known once the herd is there. */
export function useOpeningGroup({ ID, none }: NonNullable<Hub['group']>): void {
  const before = entryState.currentGroup
  let isDecided = false

  function decide(): void {
    if (isDecided || lookupState.value !== 'ready' || !isOn(solutions.ManagementGroups) || !groupOf(ID)) return
    isDecided = true
    if (membersOf(ID).length) entryState.currentGroup = ID
    else toast.warning(res[none])
  }
  watch([lookupState, () => groupOf(ID)], decide, { immediate: true })
  onScopeDispose(() => void (entryState.currentGroup = before))
}

const valueOf = (record: PartedForm, { key }: Kind): unknown => record[key as keyof PartedForm]

export const eventsOf = (record: PartedForm, kind: Kind): readonly Part[] => (kind.listOf ? (valueOf(record, kind) as Part[]) : [])

/** Those of a list that one entry of the menu stands for. */
const isOf = ({ thing }: Kind) => (part: Part): boolean => !thing || (part as Part & Partial<Named>).ID === thing.ID

export const holdsSomething = (
  record: PartedForm,
  kind: Kind,
): boolean => (kind.listOf ? eventsOf(record, kind).some(isOf(kind)) : !(valueOf(record, kind) as Part).isBlank())

/** Those that the kind stands for. */
const partsOf = (record: PartedForm, kind: Kind): readonly Part[] => (kind.listOf ? eventsOf(record, kind).filter(isOf(kind)) : [valueOf(record, kind) as Part])

const isWrong = (part: Part): boolean => hasProblems(problemsIn(part))

/** What has to be corrected in it before the record can be saved. */
export const problemOf = (record: PartedForm, kind: Kind): string | undefined =>
  Object.values(Object.assign({}, ...partsOf(record, kind).map((part) => record.problemsIn(part))) as Problems)[0]

export const nameOf = ({ thing, title }: Kind): string => thing?.Name ?? res[title]

/** A kind that is being edited. Of a list it is the one that has to be corrected, the last part, the one that was chosen, or a new one; the record holds nothing of it before Save. */
export class OpenKind implements OpenPart {
  private readonly part: Part
  private readonly draft: Draft<Part>
  private readonly checked = useProblems(() => this.pending.problems())
  readonly problems = this.checked.problems
  /** With what else the animal begins. It is saved with this one. */
  readonly alongside = shallowRef<readonly Part[]>([])

  constructor(
    readonly kind: Kind,
    private readonly record: PartedForm,
    readonly isLeftOut: boolean,
    chosen?: Part | 'another',
  ) {
    const listed = chosen === 'another' ? undefined : (chosen ?? partsOf(record, kind).find(isWrong) ?? partsOf(record, kind).at(-1))
    const [first, ...more] = listed || chosen ? [] : (kind.begin?.() ?? [])
    this.alongside.value = more
    this.part = kind.listOf ? (listed ?? (first ?? new kind.listOf()).tell(record)) : (valueOf(record, kind) as Part)
    this.draft = new Draft(this.part)
    this.pending.tell(record)
    if (this.isHeld && isWrong(this.part)) this.checked.attempts.value++
  }

  get pending(): Part {
    return this.draft.pending
  }

  /** Those of its list that aren't edited now. */
  get others(): Part[] {
    return eventsOf(this.record, this.kind).filter((part) => part !== this.part)
  }

  /** Those of them that stand beside it on the screen. */
  get shownOthers(): Part[] {
    return this.kind.thing ? [] : [...this.others, ...this.alongside.value]
  }

  /** Its list has it already. */
  get isListed(): boolean {
    return eventsOf(this.record, this.kind).includes(this.part)
  }

  /** Where neither it nor what the record holds says anything, nothing was entered. */
  isChanged(): boolean {
    return this.draft.isChanged() && !(this.pending.isEmptied() && (!this.isHeld || this.part.isEmptied()))
  }

  /** The record has it already. */
  private get isHeld(): boolean {
    return !this.kind.listOf || this.isListed
  }

  /** A default counts once somebody has agreed to it. */
  get offered(): string {
    if (!this.kind.begin || this.isListed || this.isChanged() || !this.record.hasAnimal() || this.pending.isBlank()) return ''
    return (this.kind.isTold?.(this.pending as never) ?? true) ? nameOf(this.kind) : ''
  }

  cancel(): void {
    this.part.keepOf(this.pending)
    this.draft.cancel()
  }

  /** The record is of another day, or about another animal. */
  follow(): void {
    const isChanged = this.isChanged()
    if (!this.isListed) this.part.tell(this.record)
    if (isChanged) this.pending.tell(this.record)
    else this.draft.cancel()
  }

  join(): boolean {
    const isValid = this.checked.isValid()
    const isEmptied = this.isHeld && this.pending.isEmptied()
    if (!isEmptied && !(isValid && this.isDayFree())) return false
    this.draft.commit()
    if (this.kind.listOf) this.put([...this.others, ...this.alongside.value, ...(isEmptied ? [] : [this.part])])
    this.alongside.value = []
    this.record.joined(this.part)
    return true
  }

  private isDayFree(): boolean {
    const dayOf = (part: Part): WallTime => (part as Part & { Date?: WallTime }).Date ?? ''
    if (!this.others.some((other) => sameDay(dayOf(other), dayOf(this.pending)))) return true
    toast.again('warning', res.DateHasAlreadyBeenAdded)
    return false
  }

  /** Without a word, the one that is being edited. */
  remove(part = this.part): void {
    this.alongside.value = this.alongside.value.filter((one) => one !== part)
    this.put(eventsOf(this.record, this.kind).filter((one) => one !== part))
  }

  private put(events: Part[]): void {
    Object.assign(this.record, { [this.kind.key]: events })
  }
}

/** What is offered: on the task that is open its kinds, and those of another one in which there is something. */
export function kindsOf<Form extends PartedForm>(hub: Hub<Form>, record: Form, errand: Errand | null): readonly Kind[] {
  const all = hub.kinds(record) as unknown as readonly Kind[]
  const task = hub.tasks?.find(({ key }) => key === errand?.carried.MenuType)
  if (!task) return all
  const offered = task.kinds.flatMap((key) => all.find((kind) => kind.key === key) ?? [])
  return [...offered, ...all.filter((kind) => !offered.includes(kind) && holdsSomething(record, kind))]
}
