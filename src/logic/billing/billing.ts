import { computed } from 'vue'
import { askToDelete } from '@/core/dialogs'
import type { RouteContext } from '@/core/routing'
import { isOn, session } from '@/core/session'
import { format, res } from '@/core/texts'
import type { DeliveryNote_Product } from '@/data/contract/billing'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { inTurn } from '@/data/outbox'
import { adviceOn, billingChanges, billingOf, holdsBilling, settled, withoutLine, type Billing } from '@/models/billing/form'
import { taskModel } from '@/models/tasks/current'
import { changeEntries } from '@/models/tasks/entries'
import { isOpenForChanges } from '@/models/tasks/state'
import type { Task } from '@/models/tasks/Task'
import { isNewDeliveryNotesAllowed } from '@/models/treatments/mode'
import { solutions } from '@/static/modules'

/** Where there is no newer note. While nobody knows which modules there are, that says nothing. */
export const isBillingOffered = (): boolean =>
  session.isBrisvo && session.myAccessibleSolutions.length > 0 && isOn(solutions.DeliveryNotes) && !isNewDeliveryNotesAllowed()

const isBillingOpen = (task: Task): boolean => !task.Complete && isOpenForChanges(task)

/** Whether there is a form to look at, or may be one. */
export const hasBilling = (task: Task): boolean => session.isBrisvo && (holdsBilling(task) || (isBillingOffered() && isBillingOpen(task)))

export async function enterBilling(_: string | null, { redirect }: RouteContext): Promise<void> {
  if (!taskModel.value || !hasBilling(taskModel.value)) return redirect('#Home')
  await applyDatabaseDataForPage('DxTx')
}

/** Every edit of the form is a function of it, and starts from what the one before has left. */
export const editBilling = (task: Task, edit: (billing: Billing) => Billing): Promise<void> =>
  inTurn('billing', async () => {
    const before = billingOf(task)
    const changes = billingChanges(task, before, settled(before, edit(before)))
    if (changes.length) await changeEntries(task, changes)
  })

/** What the parts of its page share. */
export function useBilling() {
  const task = taskModel.value!
  const billing = computed(() => billingOf(task))
  const edit = (change: (now: Billing) => Billing): Promise<void> => editBilling(task, change)
  return {
    task,
    billing,
    isOpen: computed(() => isBillingOpen(task)),
    edit,

    /** False when the line stays. */
    async remove(line: DeliveryNote_Product): Promise<boolean> {
      const count = adviceOn(billing.value, line).length
      const question = count
        ? format(res.AreYouSureYouWantToDeleteThisThisWillAlsoDeleteFORMATO0FORMATCAttachedAdvices, count)
        : res.AreYouSureYouWantToDeleteThis
      if (!(await askToDelete(`${line.Description}\n${question}`))) return false
      await edit((now) => withoutLine(now, line))
      return true
    },
  }
}
