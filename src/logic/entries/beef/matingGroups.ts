/*
 * Turns what the user says of a mating group into stored rules and back, and finds the animals
 * that follow from them. readGroup makes a Mating of a record, the draft holds it while it is
 * edited, and rulesOf builds the rules from it, both for the members on screen and for the record
 * that toGroup gives. Reading relies on the set names, the fields and partly the positions that
 * writing uses, so the two have to change together. useMatingGroups keeps one editor at a time and
 * puts a new one in its place after saving.
 */
import { computed, shallowRef } from 'vue'
import { chosenDay, readDate, utcText, type DateText, type WallTime } from '@/core/dates'
import { useProblems, type Problems } from '@/core/editing'
import { guardEdits, mayLeave, type TypedWork } from '@/core/leaving'
import { sameId, upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { Draft } from '@/core/model'
import { res } from '@/core/texts'
import type { ChosenAnimal, GroupRecord, Rule, RuleSet } from '@/data/contract/groups'
import { _getAnimal, inLookup, type Animal } from '@/models/clients/animals'
import { storeGroup } from '@/models/clients/groupExchange'
import { findByRules, findMembers, groupRecord, groups, groupsOwner } from '@/models/clients/groups'
import { asks, calvingsIn, fieldIDOf, setNamed } from '@/models/clients/mating'
import { fieldOf, operatorOf, ruleOn } from '@/models/clients/rules'
import { between, type Comparison } from '@/static/conditions'

/** What the user says of a group. */
interface Mating {
  name: string
  StartDate: WallTime | null
  EndDate: WallTime | null
  /**
   * Null sets no criterion. 'All' is stored as a choice of three sexes, which tells it from null
   * on reading.
   */
  Sex: 'Female' | 'All' | null
  /** In months. */
  AgeFrom: number | null
  AgeTo: number | null
  /** The first days of the months between which they calved last. */
  CalvingFrom: WallTime | null
  /**
   * That month counts to its end: with 1 June here, a calving on 20 June is inside.
   */
  CalvingTo: WallTime | null
  NoCalving: boolean
  FinalLactation: boolean
  /** By hand, by their IDs. */
  added: string[]
  /**
   * Those that the criteria would find but the user doesn't want. IDs are kept in upper case, as
   * in `added`.
   */
  removed: string[]
}

// ---------------------------------------------------------------- the stored rules

const rule = (label: Parameters<typeof fieldIDOf>[0], comparison: Comparison, value: Rule['value'] = '', second: Rule['value'] = ''): Rule =>
  ruleOn(fieldOf(fieldIDOf(label))!, comparison, value ?? '', second ?? '')

/**
 * A set without a name has no `name` at all; readGroup finds the named ones by it.
 */
const set = (operator: '&&' | '||', children: RuleSet['children'], name?: string): RuleSet => ({
  templateName: 'group-template',
  ...(name && { name }),
  children,
  selectedLogicalOperator: operatorOf(operator),
})

/** As others store a day: the moment at which it begins here. */
const momentOf = (day: WallTime | null): string => {
  // Two hours ahead of UTC, 1 April becomes 31 March 22:00 UTC. No day gives an empty text.
  const date = readDate(day)
  return date ? utcText(date.startOf('day')) : ''
}

function criteriaOf({ Sex, AgeFrom, AgeTo, CalvingFrom, CalvingTo, NoCalving, FinalLactation }: Mating): RuleSet['children'] {
  // A range with one end is left out. With NoCalving the range rule is written even so, with empty
  // texts for missing ends, because readGroup takes the first rule of this set for the range.
  const isRange = !!CalvingFrom && !!CalvingTo
  return [
    ...(Sex === 'Female' ? [rule('Sex', '==', 'Female')] : []),
    ...(Sex === 'All' ? [set('||', ['Bull', 'Female', 'Male'].map((sex) => rule('Sex', '==', sex)))] : []),
    ...(AgeFrom !== null && AgeTo !== null ? [rule('AgeMonths', between, AgeFrom, AgeTo)] : []),
    ...(isRange || NoCalving
      ? [set('||', [rule('LastCalved', between, momentOf(CalvingFrom), momentOf(CalvingTo)), ...(NoCalving ? [rule('LastCalvedMonths', '==', 0)] : [])])]
      : []),
    ...(FinalLactation ? [rule('FinalLactation', '==', true)] : []),
  ]
}

/**
 * The name is stored beside the ID, and is empty for an animal that isn't in the lookup. Reading
 * uses the ID alone.
 */
const animalRules = (comparison: '==' | '!=', ids: readonly string[]): Rule[] =>
  ids.map((id) => rule('AnimalID', comparison, { value: _getAnimal(id)?.Name ?? '', data: id }))

/**
 * With 6 added and 2 removed, 'included' asks for AnimalID 6 and 'not included' for any but 2.
 * Without either the whole set 'animals' is left out.
 */
function rulesOf(mating: Mating): RuleSet['children'] {
  const { added, removed } = mating
  const byHand = set('&&', [set('||', animalRules('==', added), 'included'), set('&&', animalRules('!=', removed), 'not included')], 'animals')
  return [set('&&', criteriaOf(mating), 'mating'), ...(added.length || removed.length ? [byHand] : [])]
}

/**
 * The empty text has to be caught first, as Number('') would make it 0. A real 0 stays.
 */
const numberIn = (value: Rule['value']): number | null => (value === '' || value == null ? null : Number(value))
const dayIn = (value: Rule['value'] | null): WallTime | null => chosenDay(value as DateText | null)
/**
 * Upper case, because `add` compares these IDs by plain equality.
 */
const animalsIn = (rules: RuleSet | undefined): string[] => (rules?.children ?? []).map((one) => upper(((one as Rule).value as ChosenAnimal | undefined)?.data))

/** The groups dialog can give a mating group other rules, or none: then its animals count as added by hand. */
const pickedIn = (record: GroupRecord): string[] =>
  (record.UptoDate || !record.animals.length ? findMembers(record).map(({ ID }) => ID) : record.animals).map(upper)

function readGroup(record: GroupRecord): Mating {
  const { name, StartDate, EndDate, children } = record
  // Undefined for a group that wasn't put together here; its animals then count as added by hand.
  const criteria = setNamed(children, 'mating')
  // Looks only at rules directly in the set. The sexes of 'All' and the calvings stand in sets of
  // their own and are looked for separately.
  const find = (label: Parameters<typeof asks>[1]): Rule | undefined => criteria?.children.find((one): one is Rule => asks(one, label))
  const [age, calvings] = [find('AgeMonths'), criteria && calvingsIn(criteria)]
  const range = calvings?.children[0] as Rule | undefined
  // The calvings are a nested set too, so its first rule has to tell which one this is.
  const isAnySex = !!criteria?.children.some((one) => 'children' in one && asks(one.children[0], 'Sex'))
  const byHand = setNamed(children, 'animals')?.children ?? []
  return {
    name,
    StartDate: dayIn(StartDate),
    EndDate: dayIn(EndDate),
    Sex: isAnySex ? 'All' : find('Sex') ? 'Female' : null,
    AgeFrom: numberIn(age?.value),
    AgeTo: numberIn(age?.secondaryValue),
    CalvingFrom: dayIn(range?.value),
    CalvingTo: dayIn(range?.secondaryValue),
    NoCalving: !!calvings?.children.some((one) => asks(one, 'LastCalvedMonths')),
    FinalLactation: !!find('FinalLactation'),
    added: criteria ? animalsIn(setNamed(byHand, 'included')) : pickedIn(record),
    removed: animalsIn(setNamed(byHand, 'not included')),
  }
}

// ---------------------------------------------------------------- the editor

const newGroup = (): GroupRecord =>
  groupRecord({ UserID: groupsOwner(), Mating: true, UptoDate: true, Visible: true, selectedLogicalOperator: operatorOf('||') })

/** Puts together who runs with the bull. The animals follow each criterion at once. */
export class MatingEditor implements TypedWork {
  private readonly draft: Draft<Mating>
  /**
   * Apart from the other problems, because only the name decides whether `save` goes on.
   */
  private readonly naming = useProblems((): Problems => (this.pending.name.trim() ? {} : { name: res.NameIsRequired }))
  /**
   * Computed on first reading, which matters here: this line runs before the constructor has set
   * the draft. It uses the same rules that toGroup stores.
   */
  private readonly found = computed(() => findByRules({ Mating: true, children: rulesOf(this.pending), selectedLogicalOperator: operatorOf('||') }))
  /** An end without a beginning says nothing. */
  readonly problems = computed((): Problems => {
    const { AgeFrom, AgeTo, CalvingFrom, CalvingTo } = this.pending
    // Reports the end that is missing, not the one that was given: AgeFrom 24 without AgeTo gives
    // a problem for AgeTo. A 0 counts as given.
    const other = (
      own: unknown,
      one: unknown,
      field: string,
    ): Problems => ((own ?? null) === null && (one ?? null) !== null ? { [field]: res.BothEndsAreNeeded } : {})
    return {
      ...this.naming.problems.value,
      ...numberProblems(this.pending, { AgeFrom: {}, AgeTo: {} }),
      ...other(AgeFrom, AgeTo, 'AgeFrom'),
      ...other(AgeTo, AgeFrom, 'AgeTo'),
      ...other(CalvingFrom, CalvingTo, 'CalvingFrom'),
      ...other(CalvingTo, CalvingFrom, 'CalvingTo'),
    }
  })

  /**
   * The record stays as it was opened: toGroup copies it, and `save` hands it over beside the new
   * state.
   */
  constructor(readonly record = newGroup()) {
    this.draft = new Draft(readGroup(record))
  }

  get pending(): Mating {
    return this.draft.pending
  }

  get members(): readonly Animal[] {
    return this.found.value
  }

  isChanged(): boolean {
    return this.draft.isChanged()
  }

  cancel(): void {
    this.draft.cancel()
  }

  add(animals: readonly Pick<Animal, 'ID'>[]): void {
    const ids = animals.map(({ ID }) => upper(ID))
    // Has to come before the members are read: an animal that fits the criteria is then found
    // again and isn't added by hand as well.
    this.pending.removed = this.pending.removed.filter((id) => !ids.includes(id))
    const missing = ids.filter((id) => !this.members.some(({ ID }) => sameId(ID, id)))
    this.pending.added = [...this.pending.added, ...missing]
  }

  remove({ ID }: Pick<Animal, 'ID'>): void {
    this.pending.added = this.pending.added.filter((id) => !sameId(id, ID))
    // Whoever is still a member after leaving `added` is there by the criteria, and has to be
    // excluded. Removing her twice adds no second entry, as she is no member by then.
    if (this.members.some((animal) => sameId(animal.ID, ID))) this.pending.removed = [...this.pending.removed, upper(ID)]
  }

  toGroup(): GroupRecord {
    const [StartDate, EndDate] = [this.pending.StartDate, this.pending.EndDate].map(momentOf) as [string, string]
    // A visit holds the animals of its own holdings alone: the others stay in the group.
    const animals = [...this.members.map(({ ID }) => upper(ID)), ...this.record.animals.filter((id) => !inLookup(id))]
    // A basic group becomes one that follows rules once it is stored from here. For others this is
    // falsy, and spreading it changes nothing.
    const followsRules = this.record.Basic && { Basic: false, UptoDate: true }
    return {
      ...this.record,
      ...followsRules,
      name: this.pending.name.trim(),
      StartDate,
      EndDate,
      _StartDate: StartDate,
      _EndDate: EndDate,
      children: rulesOf(this.pending),
      animals,
      total: animals.length,
    }
  }

  /** False while it has no name. */
  async save(): Promise<boolean> {
    if (!this.naming.isValid()) return false
    await storeGroup(this.toGroup(), this.record)
    return true
  }
}

/** The mating groups of the client, and the one that is being put together. */
export function useMatingGroups() {
  const editor = shallowRef(new MatingEditor())
  // Both functions look up the editor when they are called, so the guard holds for whichever one
  // is current.
  guardEdits({ isChanged: () => editor.value.isChanged(), cancel: () => editor.value.cancel() })

  async function begin(group?: GroupRecord): Promise<void> {
    // If the user wants to stay, the editor and what was typed remain. Without a group a new one
    // begins.
    if (await mayLeave([editor.value])) editor.value = new MatingEditor(group)
  }

  return {
    editor,
    matingGroups: computed(() => groups.value.filter(({ record }) => record.Mating)),
    begin,
    /** False when something is missing. */
    async save(): Promise<boolean> {
      if (!(await editor.value.save())) return false
      // Reached only once the group is stored; after a refusal or an error the editor keeps what
      // was typed.
      editor.value = new MatingEditor()
      return true
    },
  }
}
