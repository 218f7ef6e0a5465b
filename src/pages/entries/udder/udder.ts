import { session } from '@/core/session'
import { res } from '@/core/texts'
import { ofKinds, ownEntries, registerForm, type AnimalEntryForm, type EntryForm, type EntryKind, type KindForm, type Records } from '@/logic/entries/forms'
import { defineReport, type Parts } from '@/logic/reports/report'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import type { DataEntry } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import { udderDataTypes } from '@/models/tasks/ownTables'
import type { Task } from '@/models/tasks/Task'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { reportType } from '@/static/reports'
import { udderSections, type UdderSection } from '@/static/udder'
import { withPage } from '../animalForm'

// Everything about udders is one form of several kinds. A folder adds its own by `registerUdderKind`, and is named in `app/forms.ts`.

interface Reported {
  /** Its part of the report. */
  part?: () => Promise<Parts<DataEntry>>
}

interface UdderKind extends KindForm, Reported {
  section: UdderSection
}

const kinds: UdderKind[] = []

/** Of an area, in the order in which they are offered. */
export const kindsUnder = (section: string): UdderKind[] => kinds.filter((kind) => kind.section === section)

const shared = {
  type: DataEntryFormTypes.Udder,
  route: '#Udder',
  isAvailable: (task: Task): boolean => session.isBrisvo && !!task.Client?.Solutions.includes(solutions.Udder),
} as const

/** `records`: what is otherwise than with the usual ones. */
type Own<Form, Payload extends object> = Omit<Form, keyof typeof shared | 'kinds' | 'records'> & Reported & {
  kind: EntryKind<Payload>
  records?: Partial<Records<Payload>>
}

/** View Data has columns for all kinds together. */
const recordsOf = <Payload extends object>({ kind, records }: Pick<Own<object, Payload>, 'kind' | 'records'>): Records<Payload> => ({
  ...ownEntries(shared.type, kind.row),
  columns: () => [],
  ...records,
})

const add = (section: UdderSection, form: object): void => void kinds.push({ ...form, section } as unknown as UdderKind)

/** Adds what has a page of its own. */
export const registerUdderKind = <Payload extends object>(section: UdderSection, form: Own<EntryForm<Payload>, Payload>): void =>
  add(section, { ...shared, ...form, records: recordsOf(form) })

/** Adds a record about one cow, which needs its fields alone. */
export const registerUdderRecord = <Form extends AnimalForm>(section: UdderSection, form: Own<AnimalEntryForm<Form>, Form>): void =>
  add(section, withPage({ ...shared, isTimed: true, takesTreatments: false, otherAnimal: 'asks', ...form, records: recordsOf(form) }))

registerForm<EntryForm<object>>({
  ...shared,
  title: 'UdderHealthManagement',
  pageTitle: () => res.MarisaneUdderHealthManagement,
  page: () => import('./Udder.vue'),
  kinds: () => kinds,
  records: ofKinds(() => kinds),
  report: defineReport<DataEntry>({
    type: reportType.Udder,
    name: 'Udder',
    route: '#UdderReport',
    orientation: 'l',
    title: (texts) => texts.MarisaneUdderHealthManagement,
    rows: (task) =>
      entriesOf(task, shared.type).filter(({ Row }) => Row !== udderDataTypes.Lab && Row !== udderDataTypes.Protocol && Row !== udderDataTypes.Protocol_Step),
    async load() {
      const loaded = await Promise.all(Object.keys(udderSections).flatMap(kindsUnder).map(({ part }) => part?.()))
      return { parts: (...told) => loaded.flatMap((parts) => parts?.(...told) ?? []) }
    },
  }),
})
