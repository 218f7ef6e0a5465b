import { computed, shallowRef, watch } from 'vue'
import { localText, utcText } from '@/core/dates'
import { ask, askToDelete, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { mayLeave, type TypedWork } from '@/core/leaving'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { Draft } from '@/core/model'
import { isPhone } from '@/core/screen'
import { res } from '@/core/texts'
import type { GroupRecord } from '@/data/contract/groups'
import { getAnimalsAndWaitIfFullLoad, GetAnimalsForClientsQueue, mergedAnimals } from '@/models/clients/animalExchange'
import type { Animal } from '@/models/clients/animals'
import { getAnimalsLastModifiedDate, loadLookup, lookupLoaded, lookupOwner } from '@/models/clients/animalStore'
import type { Client } from '@/models/clients/Client'
import { getCurrentClient } from '@/models/clients/current'
import { deleteGroup, storeGroup } from '@/models/clients/groupExchange'
import {
  findByRules,
  findMembers,
  groupRecord,
  groups,
  groupsOwner,
  isWholeHerdVisited,
  loadGroups,
  readWholeHerd,
  totals,
  wholeHerd,
  type Group,
} from '@/models/clients/groups'
import { fieldOf, fits, isUnread, operatorOf, readField, ruleOn, valueText } from '@/models/clients/rules'
import { taskModel } from '@/models/tasks/current'
import { closeTask } from '@/models/tasks/open'
import { ANIMALLOAD } from '@/static/clients'
import { conditionFields } from '@/static/conditions'
import type { Column } from '@/ui/tableRows'

/** Shows the groups over any screen, one of them opened; set by the page that does. */
export const groupsDialog = { show: (_group: string): void => {} }

/** Opens the groups of the client open now, with their whole herd: a member that isn't read yet would leave the group as soon as another joins it. */
export async function openGroups(group = ''): Promise<void> {
  const client = getCurrentClient()
  if (!client) return
  if (lookupOwner.clientID !== upper(client.ID)) await getAnimalsAndWaitIfFullLoad(client.ID)
  else if (!(await getAnimalsLastModifiedDate(client.ID))) await GetAnimalsForClientsQueue.add(client.ID, ANIMALLOAD.AFTER_WITH_SPINNER)
  await lookupLoaded()
  // Reading it has failed: the second time, the user hears why.
  if (lookupOwner.clientID !== upper(client.ID)) await loadLookup(client.ID)
  await Promise.all([loadGroups(), readWholeHerd()])
  groupsDialog.show(group)
}

/** Groups are about the open task's client: with another client's visit open, its groups would show. */
export function openGroupsOf(client: Client): Promise<void> {
  if (taskModel.value && !sameId(taskModel.value.ClientID, client.ID)) closeTask()
  return openGroups()
}

const newRule = () => ruleOn(conditionFields[0]!, '==')

const newGroup = (): GroupRecord => groupRecord({ UserID: groupsOwner(), children: [newRule()], selectedLogicalOperator: operatorOf('&&') })

/** Rules within others. Older versions read them as a group of their own that nobody has saved. */
export const newRuleSet = (): GroupRecord => ({ ...newGroup(), id: emptyGuid(), DateModified: utcText() })

const treeOf = ({ children, selectedLogicalOperator }: GroupRecord): string => JSON.stringify([children, selectedLogicalOperator])

/** The column by whose values a group is divided, in the table of its animals and where a form offers them; null for a group that isn't. */
export function groupingOf(key: string): Column<Animal> | null {
  const field = fieldOf(key)
  if (!field) return null
  const now = localText()
  const value = (animal: Animal) => readField(key, animal, now)
  const kind = field.Type === 'int' ? 'number' : field.Type === 'date' ? 'date' : 'text'
  return {
    key: 'group',
    label: res[field.label],
    hidden: true,
    kind,
    value: (animal) => String(value(animal) ?? ''),
    text: (animal) => valueText(key, value(animal)),
  }
}

/** What decides who belongs to a group. */
const membership = ['animals', 'children', 'selectedLogicalOperator', 'Basic', 'UptoDate'] as const satisfies (keyof GroupRecord)[]

/** A group that is looked at or edited. */
export class GroupEditor {
  private readonly draft: Draft<GroupRecord>
  private readonly tree: string

  constructor(
    readonly record: GroupRecord,
    readonly isSystem = false,
  ) {
    // Of some groups only the animals know who belongs.
    const isListed = record.UptoDate || record.animals.length > 0
    this.draft = new Draft(isListed ? record : { ...record, animals: findMembers(record, wholeHerd.value).map(({ ID }) => upper(ID)) })
    this.tree = treeOf(record)
  }

  get pending(): GroupRecord {
    return this.draft.pending
  }

  isChanged(): boolean {
    return this.draft.isChanged()
  }

  /** The rules decide: always, until now, or because they were changed here. */
  private followsRules(): boolean {
    const { Basic, UptoDate } = this.pending
    return !Basic && (UptoDate || this.record.UptoDate || treeOf(this.pending) !== this.tree)
  }

  /** Who belongs as things stand in the editor. */
  get members(): readonly Animal[] {
    const herd = wholeHerd.value
    return this.followsRules() ? findByRules(this.pending, herd) : this.pending.animals.flatMap((id) => herd.byID.get(upper(id)) ?? [])
  }

  /** Begins with nobody again, by the other way. */
  async choose(byHand: boolean): Promise<void> {
    const { pending } = this
    if (byHand === pending.Basic) return
    const isEmpty = !pending.animals.length && !fits(pending, localText())
    if (!isEmpty && !(await ask(res.AreYouSureThisWillRemoveTheCurrentCriteria, res.OK, res.Cancel))) return
    Object.assign(pending, {
      Basic: byHand,
      UptoDate: false,
      animals: [],
      children: byHand ? [] : [newRule()],
      selectedLogicalOperator: operatorOf(byHand ? '||' : '&&'),
    })
  }

  add(animals: readonly Pick<Animal, 'ID'>[]): void {
    this.pending.animals = [...new Set([...this.pending.animals, ...animals.map(({ ID }) => upper(ID))])]
  }

  remove({ ID }: Pick<Animal, 'ID'>): void {
    this.pending.animals = this.pending.animals.filter((id) => upper(id) !== upper(ID))
  }

  /** Says what is missing, or stores the group and gives its ID. */
  async save(): Promise<string | null> {
    const name = this.pending.name.trim()
    const animals = this.animalsNow()
    if (!name || !(animals.length || this.pending.UptoDate)) {
      toast.again('error', res.ManagementGroupMustHaveANameAndAnimalsUnlessGroupIsKeptUpToDate)
      return null
    }
    if (isUnread(this.pending)) {
      toast.again('error', res.EnterANumber)
      return null
    }
    const edited = JSON.parse(JSON.stringify(this.pending)) as GroupRecord
    // A new name changes no list.
    if (!this.isRegrouped()) return storeGroup({ ...edited, name, animals: this.record.animals }, this.record)
    const children = edited.Basic ? this.rulesFor(animals) : edited.children
    return storeGroup({ ...edited, name, animals, children, total: animals.length }, this.record)
  }

  private isRegrouped(): boolean {
    const changes = this.draft.changes()
    return !this.record.id || membership.some((field) => field in changes)
  }

  /** Who can't be found on this device stays in the group. */
  private animalsNow(): string[] {
    const { animals } = this.pending
    return this.followsRules() ? [...this.members.map(({ ID }) => upper(ID)), ...animals.filter((id) => !wholeHerd.value.byID.has(upper(id)))] : [...animals]
  }

  /** Others read picked animals as rules, one for each. */
  private rulesFor(animals: readonly string[]): GroupRecord['children'] {
    const known = new Map(this.record.children.map((rule) => ['value' in rule && typeof rule.value === 'object' ? upper(rule.value?.data) : '', rule]))
    return animals.map((id) => known.get(id) ?? ruleOn(fieldOf('$.ID')!, '==', { value: wholeHerd.value.byID.get(upper(id))?.Name ?? '', data: id }))
  }
}

/** The list of groups and the one in the editor. */
export function useGroups(first: string) {
  const editor = shallowRef<GroupEditor | null>(null)
  const chosen = computed(() => editor.value?.record.id.toLowerCase() ?? null)
  const edits: TypedWork = { isChanged: () => !!editor.value?.isChanged(), cancel: () => show(null) }

  function show(group: Group | null | undefined): void {
    editor.value = group ? new GroupEditor(group.record, group.isSystem) : null
  }
  watch(mergedAnimals, () => void readWholeHerd().catch(RecordError))
  const find = (id: string): Group | undefined => groups.value.find(({ ID }) => ID === id.toLowerCase())
  // Beside the list there is room for one from the start.
  show(find(first) ?? (isPhone() ? null : groups.value[0]))

  return {
    editor,
    chosen,
    edits,
    /** How many animals of the client each group has. */
    totals: computed(
      () => (isWholeHerdVisited() ? totals.value : new Map(groups.value.map(({ ID, record }) => [ID, findMembers(record, wholeHerd.value).length]))),
    ),
    async choose(group: Group | null): Promise<void> {
      if (await mayLeave([edits])) show(group)
    },
    async begin(): Promise<void> {
      if (await mayLeave([edits])) editor.value = new GroupEditor(newGroup())
    },
    /** The group stays on show, and the dialog open. */
    async save(): Promise<false> {
      const id = await editor.value!.save()
      if (id) show(find(id))
      return false
    },
    async remove(): Promise<false> {
      const { record } = editor.value!
      if (await askToDelete(`${record.name}\n${res.AreYouSureThisCannotBeUndone}`)) {
        await deleteGroup(record)
        show(null)
      }
      return false
    },
  }
}
