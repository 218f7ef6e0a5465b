import { toast } from '@/core/dialogs'
import { isAccessible, isOn, session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { download, incomingOf, outgoingOf } from '@/data/exchange'
import { drain } from '@/data/outbox'
import { settings, type SyncDate } from '@/data/user/settings'
import { solutions } from '@/static/modules'

export interface CloudAction {
  label: TextKey
  /** The setting that tells when it last succeeded. */
  date: SyncDate
  /** Does it now, and tells how it ended. */
  go(): Promise<void>
}

interface Entry {
  label: TextKey
  date: SyncDate
  /** The exchanges by their operation. Those that nobody has registered are left out, with the entry when none remains. */
  operations: readonly string[]
  shown?: () => boolean
}

const alerts = () => isOn(solutions.Alerts)
const productModules = [solutions.DeliveryNotes, solutions.LabTests, solutions.ExDxTxPx, solutions.MedicineCupboard]
const products = () => productModules.some(isOn) || (session.isBrisvo && isAccessible(solutions.NewDeliveryNotes))

// What goes to the practice first: this is what somebody comes here for.
const vet: readonly Entry[] = [
  { label: 'SynchroniseTasks', date: 'LastSyncDate', operations: ['DeletedTasks', 'AutoSyncTasks', 'SyncAllCompleted', 'AutoSyncFarmEvent'] },
  { label: 'SynchroniseAlerts', date: 'LastSyncAlertDate', operations: ['SyncAlerts'], shown: alerts },
  { label: 'GetTasks', date: 'LastGetTasksDate', operations: ['GetTasks'] },
  { label: 'GetClients', date: 'LastGetClientsDate', operations: ['GetClients'] },
  { label: 'GetAlerts', date: 'LastGetAlertsDate', operations: ['GetAlerts'], shown: alerts },
  { label: 'GetAnimalsForTasks', date: 'LastGetAnimalsDate', operations: ['GetTodaysAnimals'], shown: () => isOn(solutions.Animals) },
  { label: 'GetLibrary', date: 'LastGetLibraryDate', operations: ['GetLibrary'] },
  { label: 'GetAbsences', date: 'LastGetAbsencesDate', operations: ['GetAbsences'] },
  { label: 'GetProducts', date: 'LastGetBillingLibraryDate', operations: ['GetBillingLibrary'], shown: products },
  { label: 'GetBranchDetails', date: 'LastGetBranchDate', operations: ['GetBranch'] },
]

const farm: readonly Entry[] = [
  {
    label: 'SynchroniseEvents',
    date: 'LastSyncDate',
    operations: ['DeletedTasks', 'AutoSyncTasks', 'SyncAllCompleted', 'SyncMedicineCupboard', 'SyncFeedStore'],
  },
  { label: 'GetMedicines', date: 'LastGetMedicineCupboardDate', operations: ['GetMedicineCupboard'], shown: () => isOn(solutions.MedicineCupboard) },
  { label: 'GetFeedStore', date: 'LastGetFeedStoreDate', operations: ['GetFeedStore'], shown: () => isOn(solutions.FeedStore) },
  { label: 'GetAnimals', date: 'LastGetAnimalsDate', operations: ['GetTodaysAnimals'] },
  { label: 'GetEvents', date: 'LastGetTasksDate', operations: ['GetTasks'] },
  { label: 'GetAlerts', date: 'LastGetAlertsDate', operations: ['GetAlerts'], shown: alerts },
  { label: 'GetLibrary', date: 'LastGetLibraryDate', operations: ['GetLibrary'] },
  { label: 'GetProducts', date: 'LastGetBillingLibraryDate', operations: ['GetBillingLibrary'], shown: products },
  { label: 'GetFarmDetails', date: 'LastGetClientsDate', operations: ['GetClients'] },
]

/** The exchanges that the user can start by hand, in the order of the menu. */
export function cloudActions(): CloudAction[] {
  return (session.isBrisvo ? vet : farm)
    .filter(({ operations, shown }) => operations.some((name) => incomingOf(name) ?? outgoingOf(name)) && (shown?.() ?? true))
    .map(({ label, date, operations }) => ({
      label,
      date,
      go: async () => void ((await byHand(label, operations)) && date === 'LastSyncDate' && (await settings.stamp(date))),
    }))
}

/** Stops at the first exchange that fails; that one has told why. */
export async function byHand(label: TextKey, operations: readonly string[]): Promise<boolean> {
  if (await isAllSent(operations)) {
    toast.success(res.AlreadySynchronised)
    return true
  }
  for (const name of operations) {
    const [kind, queue] = [incomingOf(name), outgoingOf(name)]
    if (kind && !(await download(kind, true))) return false
    if (queue && (await drain(queue, true)).stopped) return false
  }
  toast.success(`${res[label]}: ${res.Done}`)
  return true
}

/** Whether the user only wants to send, and there is nothing to send. */
async function isAllSent(operations: readonly string[]): Promise<boolean> {
  const queues = operations.flatMap((name) => outgoingOf(name) ?? [])
  for (const queue of queues) await queue.gather?.()
  if (!queues.length || operations.some(incomingOf)) return false
  const counts = await Promise.all(queues.map((queue) => queue.count?.() ?? 1))
  return counts.every((count) => !count)
}
