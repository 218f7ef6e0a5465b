import { computed, inject, provide, ref, shallowRef, type InjectionKey, type Ref } from 'vue'
import { appRouting, type RouteContext } from '@/core/routing'
import { session } from '@/core/session'
import { practiceServicesLookup, sharedServicesLookup, type LookupPair } from '@/data/libraries/lookups'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { inOrder } from '@/models/notes/edits'
import type { Note } from '@/models/notes/note'
import { rulesOf } from '@/models/notes/rules'
import { taskModel } from '@/models/tasks/current'
import { findDataEntry } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { isOpenForChanges } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { hasPracticeProducts } from '@/models/treatments/mode'
import { DataEntryFormTypes } from '@/static/forms'
import { formOf } from '../entries/forms'
import { openTreatment } from '../treatments/treatmentDialog'
import { editNote, openNote } from './follow'

export type NoteDialogKind = 'add' | 'product' | 'service' | 'clinicalNote' | 'procedure' | 'records' | 'order' | 'prescription'

/** How the page shows what stands on the note. */
export type NoteView = 'products' | 'animals' | 'prescriptions'

let opened = 0
/** What is open above the note, and about which of its lines; null for a new one. Each time it starts afresh. */
export const noteDialog = shallowRef<{ kind: NoteDialogKind; id: string | null; key: number } | null>(null)

export const openNoteDialog = (kind: NoteDialogKind, id: string | null = null): void => void (noteDialog.value = { kind, id, key: ++opened })

/** Whether the recorded items fill the page instead of the lines that they give. */
export const isActivityLarge = ref(false)

/** What the practice gets with a completed visit stays as it is. */
export const isNoteOpen = (task: Task): boolean => !task.Complete && isOpenForChanges(task) && !isHeldByDocument(task)

/** Whether visits have notes. */
export const isNoteOffered = (): boolean => session.isBrisvo && rulesOf()?.isForCasesAlone === false

/** Whether there is a note to look at, or may be one. */
export const hasNote = (task: Task): boolean => isNoteOffered() && (!!task.Note || isNoteOpen(task))

/** Reads what a note needs, and makes it where there is none yet. */
export const prepareNote = async (task: Task): Promise<void> => void (await (isNoteOpen(task) ? openNote(task) : applyDatabaseDataForPage('DeliveryNote')))

/** Shows the open task's note, and one of its lines if that is still there. */
export async function enterNote(kind: NoteDialogKind | 'activity' | null, id: string | null, { redirect }: RouteContext): Promise<void | (() => void)> {
  const task = taskModel.value
  if (!task || !hasNote(task)) return redirect('#Home')
  await prepareNote(task)
  return () => {
    noteDialog.value = null
    isActivityLarge.value = kind === 'activity'
    if (kind && kind !== 'activity' && id && inOrder(task.Note!).includes(id)) openNoteDialog(kind, id)
  }
}

const shownCase: InjectionKey<Readonly<Ref<string>>> = Symbol()
/** Below this, only one disease case's lines are shown, and new ones belong to it. */
export const provideCase = (id: Readonly<Ref<string>>): void => provide(shownCase, id)

/** What the parts of the note's page share. */
export function useNote() {
  const task = taskModel.value!
  return {
    task,
    rules: rulesOf()!,
    note: computed(() => task.Note!),
    isOpen: computed(() => isNoteOpen(task)),
    /** The disease case that is shown alone; empty for the whole note. */
    caseID: inject(shownCase, ref('')),
    edit: (change: (note: Note) => Note): Promise<void> => editNote(task, change),
  }
}

/** Wherever procedures are chosen: the same work from two lists would stand on the note twice. */
export const servicesOnOffer = (): readonly LookupPair[] => (hasPracticeProducts() ? practiceServicesLookup : sharedServicesLookup).value

/** A treatment opens above the note, any other record and a disease case on its own page. */
export async function openRecord(id: string): Promise<void> {
  const entry = findDataEntry(taskModel.value!, id)
  if (entry?.DataEntryType === DataEntryFormTypes.DiagnosisTreatments) return openTreatment({ entry: id })
  const form = entry && formOf(entry)
  if (form) await appRouting.run(`${form.route}/${id}`)
}
