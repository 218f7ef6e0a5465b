import { reactive, shallowReactive, watch } from 'vue'
import { askToDelete, toast } from '@/core/dialogs'
import { mayLeave } from '@/core/leaving'
import { appRouting, current, type RouteContext } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { recorded } from '@/data/recorded'
import { offerToTakeBack } from '@/models/queues'
import { taskModel } from '@/models/tasks/current'
import { entriesOf } from '@/models/tasks/DataEntry'
import { findTask, setCurrentCalendarTask } from '@/models/tasks/open'
import { _DataEntryCount } from '@/models/tasks/state'
import { changeTask, deleteTask } from '@/models/tasks/store'
import type { Task } from '@/models/tasks/Task'
import type { AnyForm } from '../entries/forms'

export type TaskMenuPage = 'Menu' | 'Enter Data' | 'View Data' | 'Reports'

/** The menu of the open task, and the page it shows. It outlives the screens, and draws nothing while it is closed. */
export const taskMenu = reactive({ open: false, page: 'Menu' as TaskMenuPage })

/** The kind that View Data lists, and the item that was opened from there: after a correction the user is back at it. */
export const viewData = shallowReactive({ form: null as AnyForm | null, itemID: '' })

export const openSubMenu = (page: TaskMenuPage = 'Menu'): void => void Object.assign(taskMenu, { open: true, page })

export const closeSubMenu = (): void => void (taskMenu.open = false)

export const toggleSubMenu = (): void => (taskMenu.open ? closeSubMenu() : openSubMenu())

/** Lists what was recorded of a kind; null closes the list. */
export const showKind = (form: AnyForm | null): void => void Object.assign(viewData, { form, itemID: '' })

export const isCalendarVisible = (): boolean => /^#(home|taskmanager|taskactions|enterdata|viewdata|reports|addevent)/i.test(current.value.hash)

/** On a tablet a menu stands beside the calendar, which stays usable; everywhere else it lies over the screen. */
export const isBeside = (): boolean => !isPhone() && isCalendarVisible()

/** Goes to a screen from the menu, which makes way once the screen shows. */
export async function leaveMenuTo(hash: string): Promise<void> {
  await appRouting.run(hash)
  // Whoever has gone back from a question that came first is in the menu again.
  if (!/^#(taskactions|enterdata|viewdata|reports)/i.test(current.value.hash)) closeSubMenu()
}

// Not only the menu leads to pages: a link does, too.
watch(current, () => isCalendarVisible() || closeSubMenu())

/** Opens the menu at a page: of the task with this ID, else of the open one. */
export async function enterTaskMenu(page: TaskMenuPage, id: string | null, { redirect }: RouteContext): Promise<void | (() => void)> {
  const task = id ? await findTask(id) : taskModel.value
  if (!task) return redirect('#Home')
  return () => {
    if (task !== taskModel.value) setCurrentCalendarTask(task)
    openSubMenu(page)
  }
}

function deletionQuestion(task: Task): string {
  const question = session.isBrisvo ? res.AreYouSureYouWantToDeleteThisTask : res.AreYouSureYouWantToDeleteThisEvent
  // Answers are no data, but they are lost like it.
  const answers = recorded.DataEntries.silent.flatMap((type) => entriesOf(task, type))
  const count = _DataEntryCount(task) + answers.length
  if (!count) return question
  return `${question} ${format(res.FORMATO0FORMATCDataEntriesWouldAlsoBeDeleted, count)}`
}

/** Asks, and deletes the task with everything on it. Whoever is typing on a form of it is asked about that too. */
export async function deleteTaskConfirm(task: Task): Promise<void> {
  if (!(await askToDelete(deletionQuestion(task))) || !(await mayLeave())) return
  // Before the copy is made with which it can be brought back: that mustn't say that anybody has got them.
  const { reopenUnsent } = await import('../notes/prescriptions')
  await offerToTakeBack([task.getID()], (batch, unseen) => {
    const steps = unseen.length ? [reopenUnsent(task, unseen, batch), changeTask(task, { IsReported: false }, batch)] : []
    return () => steps.forEach((finish) => finish())
  })
  await deleteTask(task)
  toast.success(res.DeletedBackupsInTheSettingsBringItBack)
  closeSubMenu()
  if (!isCalendarVisible()) await appRouting.run('#Home')
}
