import type { Component } from 'vue'
import { addRoute, current, type Route } from '@/core/routing'
import { entryState, setCurrentDateTime } from '@/core/entryState'
import { sameId } from '@/core/ids'
import { isTablet } from '@/core/screen'
import { session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { compare } from '@/core/values'
import { applyDatabaseDataForPage, type PageType } from '@/data/libraries/pages'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import type { Findings, Found } from '@/models/entries/findings'
import type { SubService } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, entriesOf, findDataEntry } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import type { Application, Treating } from '@/models/treatments/treating'
import type { DataEntryFormTypes } from '@/static/forms'
import type { OneOf } from '@/static/options'
import { cellText, type Column } from '@/ui/tableRows'
import type { Report } from '../reports/report'
import { dayOfVisit } from '../tasks/visitDay'
import type { Preparation } from './halves'
import { refuseTreatment } from './refusal'

/** One thing that was recorded, as View Data lists it: an entry, or a part of a larger record. */
export interface Item<Payload> {
  ID: string
  payload: Readonly<Payload>
  /** What it is, in a form of several kinds. */
  form?: KindForm
}

/** What a form has recorded on a visit: menus count it, View Data lists it. */
export interface Records<Payload extends object> {
  items: (task: Task) => Item<Payload>[]
  /** Without reading them. */
  count: (task: Task) => number
  /** Deletes one of these. It is gone once that is on disk. */
  remove: (task: Task, id: string) => Promise<void>
  /** What View Data shows between the animal and the buttons. */
  columns: () => readonly Column<Item<Payload>>[]
  /** What a question says of one of these, where the columns leave out too much to know it again. */
  told?: (payload: Readonly<Payload>) => readonly string[]
  /** What a finalised document has made unchangeable can only be looked at; without an item, whether nothing may be added. */
  isLocked?: (task: Task, item?: Item<Payload>) => boolean
  /** What such a document fixes beside the animal and the day, where that isn't the whole entry: the rest can still be corrected. */
  fixed?: readonly (keyof Payload & string)[]
  /** Asked before one of these is deleted, where that isn't said by its animal. */
  deletion?: (payload: Readonly<Payload>, task: Task) => string | Promise<string>
  /** Whom a record is about, where it doesn't say so in the fields that all others have. */
  animalOf?: (payload: Readonly<Payload>) => Pick<Found, 'ID' | 'ManagementID'>
  /** False for records that are about no animal: View Data leaves out its columns. */
  hasAnimal?: false
}

/** What records say to others than their form. */
export interface Tells<Payload extends object> {
  /** What one of these has found on its animal, by kind: reports gather each kind from all forms. */
  findings?: { [Kind in keyof Findings]?: (payload: Readonly<Payload>) => readonly Findings[Kind][] }
  /** What one of its entries says of treating animals, if the form takes any treatment. */
  treating?: (entry: DataEntry) => readonly Treating[]
  /** What was given and done according to one of its entries, if that is about several animals: then it is no record of treating one. */
  applications?: (entry: DataEntry) => readonly Application[]
  /** Of what recording it consists, where the delivery note tells it. */
  subServices?: (payload: Readonly<Payload>) => readonly SubService[]
}

/** A kind of data that is recorded during a task. Menus, counts and View Data come from the list of these; nobody keeps another. */
export interface EntryForm<Payload extends object> {
  /** The number under which entries are stored. */
  type: OneOf<typeof DataEntryFormTypes>
  title: TextKey
  /** In the menu of a farmer's event, where that calls it otherwise. */
  titleForFarmers?: TextKey
  /** Of its page, for practices that call it otherwise. */
  pageTitle?: () => string
  /** "#BCS"; with an entry's ID behind it, the form opens that one. */
  route: `#${string}`
  /** Told the record that it opens. */
  page: (id: string | null) => ReturnType<NonNullable<Route['page']>>
  /** Whether the user, or the task's client, has the module. */
  isAvailable: (task: Task) => boolean
  /** Stands in the visit's own menu, with this icon, and not among what is entered. */
  icon?: string
  /** Place in the Enter Data menu of the vet's and the farmer's edition: 0 to 9 stand first, with a star. */
  order?: readonly [vet: number, farm: number]
  records: Records<Payload>
  tells?: Tells<Payload>
  /** Whether it goes on with what has a day already: then nobody asks when the visit is. */
  hasDay?: (task: Task) => boolean
  /** A phone has no room for it: there, its records lead to the report. */
  onTablets?: true
  /** The libraries that its fields offer. */
  libraries?: PageType
  report?: Report
  /** Several kinds of records of one type, each a form by itself. Menus and View Data show them as one. */
  kinds?: () => readonly KindForm[]
  /** Which of these it is. */
  kind?: EntryKind<Payload>
}

/** One of several kinds of records of a type. */
export interface EntryKind<Payload extends object> {
  /** The `Row` of its entries; null for what records nothing. */
  row: number | null
  /** Begins a record from the address: "#Udder/EXDX". */
  code: string
  /** What View Data says of a record. */
  details: (payload: Readonly<Payload>) => string
}

/** What comes with the page of a form. Its components get the `record`. */
export interface FormParts<Form extends AnimalForm> {
  /** A blank record, or the one that a payload holds. */
  make: (payload?: object) => Form
  /** Also told its `problems`, whether it is `locked`, and how to `choose` another animal, where it declares them. */
  fields: Component
  /** What stands beside the animal, also told which `entry` is being corrected, where it declares it. */
  facts?: Component
  /** What the form does with a typed `text` that is no animal's number. */
  typed?: Component
  /** Below the fields, told all `entries` of the visit. Its event `open` with an entry's ID opens that one. */
  soFar?: Component
  /** What comes before the animals. */
  preparation?: Preparation
}

/** A form about one animal at a time: `EntryPage` does everything but the fields. */
export interface AnimalEntryForm<Form extends AnimalForm> extends Omit<EntryForm<Form>, 'page'> {
  /** With its page: most visits open few forms. */
  load: () => Promise<FormParts<Form>>
  /** Once that is loaded. */
  make?: FormParts<Form>['make']
  /** What an animal's tile says of its entry in a few letters: the score. */
  label: (payload: Readonly<Form>) => string
  /** Its hour counts, and can be chosen: always, or where doses follow from a record. */
  isTimed?: boolean | ((record: Readonly<Form>) => boolean)
  /** All its records have the day of the visit, which is chosen before the animals. */
  hasOwnDay?: false
  /** An animal may have several in one visit: her number begins another one. */
  isRepeatable?: boolean
  /** Animals that are chosen one after the other wait, and one Next records the same for all of them. */
  takesSeveral?: true
  /** Asked before a record is stored for so many animals, with the entries that are still on their way to the disk. False where it has said why not. */
  mayStore?: (record: Form, animals: number, unsaved: readonly DataEntry[]) => boolean
  /** Whether a new record moves along when another animal is tapped. Without this it is saved for the one before. */
  otherAnimal?: 'asks'
  /** What was entered before any animal joins the record that the chosen one has. Gives what adds it there; null when the user goes back. Without this, they can only drop it. */
  joinTo?: (entered: Form, theirs: Form) => Promise<((record: Form) => void) | null>
  /** No treatment can be added to it. */
  takesTreatments?: false
}

export type AnyForm = EntryForm<object>
export type KindForm = AnyForm & { kind: EntryKind<object> }
export type ReportingForm = AnyForm & { report: Report }
/** Of any payload. */
type Registered = Pick<AnyForm, 'type' | 'title' | 'pageTitle' | 'route' | 'page'>
const forms: AnyForm[] = []

export function registerForm<Form extends Registered>(form: Form): Form {
  const registered = form as unknown as AnyForm
  forms.push(registered)
  const report: Partial<Report> | undefined = registered.report
  if (report) report.rows ??= (task) => registered.records.items(task).map(({ payload }) => payload)
  addFormRoute(registered)
  return form
}

/** Where a form opens. A registered one may have another page, which its address alone leads to. */
export function addFormRoute<Payload extends object>(form: EntryForm<Payload>): void {
  const registered = form as unknown as AnyForm
  const shown = (parameter: string | null): AnyForm => formAt(registered, parameter)
  addRoute(form.route, {
    page(parameter) {
      const found = shown(parameter)
      return found.page(idAt(found, parameter))
    },
    title(parameter) {
      const { pageTitle, title } = shown(parameter)
      return pageTitle?.() ?? res[title]
    },
    enter: (parameter, { redirect }) => enter(shown(parameter), parameter, redirect),
  })
}

/** Of several kinds, the one that begins there, or whose record opens. */
function formAt(form: AnyForm, parameter: string | null): AnyForm {
  if (!form.kinds || !parameter) return form
  const entry = taskModel.value && findDataEntry(taskModel.value, parameter)
  const recorded = entry && formOf(entry)
  return form.kinds().find((one) => one === recorded || sameId(one.kind.code, parameter)) ?? form
}

interface Addressed {
  route: string
  kind?: Pick<KindForm['kind'], 'code'>
}

/** The record that an address opens; none where a new one begins. */
const idAt = ({ kind }: Addressed, parameter: string | null): string | null => (kind && sameId(kind.code, parameter) ? null : parameter)

/** Where a record that was corrected leads back to. */
export const openedFrom = (): string => (current.value.from.startsWith('#DeliveryNote') ? '#DeliveryNote' : '#ViewData')

/** Where the user chooses what to record. */
export const menuOf = ({ kind, route }: Addressed): string => (kind ? route : '#EnterData')

export const isShownAsReport = ({ onTablets }: Pick<AnyForm, 'onTablets'>): boolean => !!onTablets && !isTablet()

async function enter(form: AnyForm, parameter: string | null, redirect: (hash: string) => void): Promise<void | (() => void)> {
  const id = idAt(form, parameter)
  if (!mayOpen(form, id)) return redirect('#Home')
  if (id && isShownAsReport(form)) return redirect(form.report!.route)
  if (!id && form.records.isLocked?.(taskModel.value!)) {
    refuseTreatment()
    return redirect(menuOf(form))
  }
  if (!id && !form.hasDay?.(taskModel.value!) && !(await dayOfVisit(taskModel.value!))) return redirect('#EnterData')
  if (form.libraries) await applyDatabaseDataForPage(form.libraries)
  return () => begin(form)
}

/** A form needs a task, and what is to be corrected has to be there. Behind a slash stands what of it is meant. */
function mayOpen(form: AnyForm, parameter: string | null): boolean {
  const task = taskModel.value
  const [id] = parameter?.split('/') ?? []
  if (!task || !id) return !!task
  const entry = findDataEntry(task, id)
  return (!!entry && formOf(entry) === form) || form.records.items(task).some(({ ID }) => sameId(ID, id))
}

function begin({ type, title }: Pick<AnyForm, 'type' | 'title'>): void {
  entryState.currentFormType = type
  entryState.currentFormName = title
  setCurrentDateTime()
}

const placeOf = ({ order }: AnyForm): number => order?.[session.isBrisvo ? 0 : 1] ?? 10

/** The forms used most first, then by the keys of their titles: a place is the same in every language. */
const sorted = (): AnyForm[] => forms.toSorted((one, other) => placeOf(one) - placeOf(other) || compare(one.title, other.title))

/** The usual records: each is an entry. */
export const ownEntries = <Payload extends object>(type: number, row?: number | null): Pick<Records<Payload>, 'items' | 'count' | 'remove'> => ({
  items: (task) => entriesOf(task, type, row).map((entry) => ({ ID: entry.ID, payload: payloadOf<Payload>(entry) })),
  count: (task) => entriesOf(task, type, row).length,
  async remove(task, id) {
    const entry = findDataEntry(task, id)
    if (entry) await removeEntry(task, entry)
  },
})

/** Those of several kinds, each of which answers for its own. */
export const ofKinds = (kinds: () => readonly KindForm[]): Records<object> => ({
  items: (task) => kinds().flatMap((form) => form.records.items(task).map((item) => ({ ...item, form }))),
  count: (task) => kinds().reduce((count, { records }) => count + records.count(task), 0),
  async remove(task, id) {
    const kind = kinds().find(({ records }) => records.items(task).some(({ ID }) => sameId(ID, id)))
    await kind?.records.remove(task, id)
  },
  columns: () => [
    { key: 'Type', label: res.Type, value: ({ form }) => form && res[form.title] },
    { key: 'Details', label: res.Details, value: ({ form, payload }) => form?.kind.details(payload) },
  ],
})

export function formOf({ DataEntryType, Row }: Pick<DataEntry, 'DataEntryType' | 'Row'>): AnyForm | undefined {
  const form = forms.find(({ type }) => type === DataEntryType)
  return form?.kinds?.().find(({ kind }) => kind.row === Row) ?? form
}

/** What View Data says of a record beside its animal and its day. `labelled`: "Score 3.25", not "3.25" alone. Sentences say themselves what they are about. */
export function wordsOf<Payload extends object>(
  { title, kind, records }: Pick<EntryForm<Payload>, 'title' | 'kind' | 'records'>,
  payload: Readonly<Payload>,
  labelled: boolean,
): string {
  if (kind) return [res[title], kind.details(payload)].filter(Boolean).join(' · ')
  if (records.told) return records.told(payload).join(', ')
  const words = records.columns().map((column) => ({
    label: column.wide ? '' : column.label,
    text: cellText(column, { ID: '', payload }).replaceAll('\n', ', '),
  }))
  return words.flatMap(({ label, text }) => (!text ? [] : labelled ? `${label} ${text}`.trim() : text)).join(', ')
}

export interface MenuItem {
  form: AnyForm
  starred: boolean
  /** How much of it the task holds. */
  count: number
}

const menuItem = (task: Task) => (form: AnyForm): MenuItem => ({ form, starred: placeOf(form) < 10, count: form.records.count(task) })

const fillable = (task: Task): AnyForm[] => sorted().filter((form) => form.isAvailable(task))

/** The forms that may be filled in. */
export const DataEntryMenuItems = (task: Task): MenuItem[] => fillable(task).filter(({ icon }) => !icon).map(menuItem(task))

/** Those that stand beside them. */
export const ownMenuItems = (task: Task): MenuItem[] => fillable(task).filter(({ icon }) => icon).map(menuItem(task))

/** All forms, whoever may fill them in. */
export const allForms = (): readonly AnyForm[] => forms

/** What was recorded, also by forms that the user may no longer fill in. */
export const recordedMenuItems = (task: Task): MenuItem[] => sorted().map(menuItem(task)).filter(({ count }) => count > 0)

export const reportingForms = (): ReportingForm[] => sorted().filter((form): form is ReportingForm => !!form.report)

const recordsBehind = ({ rows, count }: Report, task: Task): number => (count ? count(task) : rows(task).length)

/** The reports on what was recorded or may be, with the number of records behind each. Of several with one name, those that tell something. */
export function ReportMenuItems(task: Task): { form: ReportingForm; count: number }[] {
  const items = reportingForms().map((form) => ({ form, count: recordsBehind(form.report, task) }))
  const telling = new Set(items.filter(({ count }) => count).map(({ form }) => form.title))
  return items.filter(({ form, count }) => count || (form.isAvailable(task) && !telling.has(form.title)))
}

/** How many reports have something to tell of a visit. */
export const countReports = (task: Task): number => reportingForms().filter(({ report }) => recordsBehind(report, task)).length

/** Entries that are linked to it stay. */
export const removeEntry = (task: Task, before: DataEntry): Promise<void> => changeEntries(task, [{ before }])
