import { computed, onScopeDispose, reactive, shallowRef, watch, type Ref } from 'vue'
import { utcText, type Dayjs } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { sameId } from '@/core/ids'
import { packageType, session } from '@/core/session'
import { format, res } from '@/core/texts'
import { alertsBetween, alertsChanged, alertsOfClient, type AlertLine } from '@/data/alerts'
import { download } from '@/data/exchange'
import { drain } from '@/data/outbox'
import { descriptionOf, titleOf } from '@/models/alerts/AlertModel'
import { alertQueue, alertsDownload } from '@/models/alerts/exchange'
import { changeAlerts, findAlerts } from '@/models/alerts/store'
import { treatmentQueue } from '@/models/queues'
import { alertWindow, viewModel } from '@/models/user/TaskManager'
import { alertKinds } from '@/static/alertKinds'
import { AlertCats } from '@/static/alerts'
import type { OneOf } from '@/static/options'

/** An item with its texts in the language on screen. */
export interface InboxItem extends AlertLine {
  title: string
  information: string
  /** What the search looks through. */
  words: string
}

type Category = OneOf<typeof AlertCats>

/** By one condition each, from which the list and the counts beside the categories come. */
const categories: Readonly<Record<Category, (item: AlertLine) => boolean>> = {
  [AlertCats.All]: () => true,
  [AlertCats.Read]: ({ Read }) => Read,
  [AlertCats.Unread]: ({ Read }) => !Read,
  [AlertCats.Complete]: ({ IsComplete }) => IsComplete,
  [AlertCats.Uncomplete]: ({ IsComplete }) => !IsComplete,
  [AlertCats.Client]: ({ ClientID }) => !!ClientID,
  [AlertCats.NoClient]: ({ ClientID }) => !ClientID,
  [AlertCats.Vet]: ({ VetID }) => !!VetID,
  [AlertCats.NoVet]: ({ VetID }) => !VetID,
  [AlertCats.Contacted]: ({ IsClientContacted }) => IsClientContacted,
  [AlertCats.NotContacted]: ({ IsClientContacted }) => !IsClientContacted,
  [AlertCats.Reported]: ({ IsReported }) => IsReported,
  [AlertCats.NotReported]: ({ IsReported }) => !IsReported,
  [AlertCats.Signed]: ({ isSigned }) => isSigned,
  [AlertCats.NotSigned]: ({ isSigned }) => !isSigned,
  [AlertCats.Mine]: isMine,
  [AlertCats.NotMine]: (item) => !isMine(item),
}

function isMine({ UserID }: AlertLine): boolean {
  return !!UserID && sameId(UserID, session.currentUser)
}

/** What somebody works through. It stays while they look at an item and come back. */
export const inbox = reactive({ category: AlertCats.All as Category, text: '', selected: [] as string[] })

/** All that the user has of the chosen days. */
const lines = shallowRef<readonly AlertLine[]>([])
let asked = 0

async function readLines(): Promise<void> {
  const question = ++asked
  const [start, end] = alertWindow(viewModel.AlertDuration)
  const found = await alertsBetween(utcText(start), utcText(end))
  if (question === asked) lines.value = found
}

/** Keeps the list in step with the store, for as long as its page is there. Nobody remembers later what they had ticked. */
export function useInbox(): void {
  onScopeDispose(() => (inbox.selected = []))
  watch([alertsChanged, () => viewModel.AlertDuration], () => void readLines().catch(BrisvoErrorHandler), { immediate: true })
}

/** With its texts in the language on screen. */
function itemOf(line: AlertLine): InboxItem {
  const IsDocument = alertKinds.find(({ type }) => type === line.type)?.flag === 'IsDocument'
  const [title, description] = [titleOf({ ...line, IsDocument }), descriptionOf(line)]
  const isBegun = line.undecided > 0 && line.undecided < line.treatments
  const due = isBegun ? format(res.FORMATO0FORMATCLeft, line.undecided) : format(res.FORMATO0FORMATCTreatmentsDueOnThisDate, line.treatments)
  const more = line.treatments ? due : description
  return {
    ...line,
    title,
    information: [title, more].filter(Boolean).join(': '),
    words: [title, description, line.ClientName, line.HoldingName].join('\n').toLowerCase(),
  }
}

/** What the user has on a client, for as long as its page is there. */
export function useClientAlerts(client: string): Readonly<Ref<readonly InboxItem[]>> {
  const found = shallowRef<readonly AlertLine[]>([])
  watch(alertsChanged, () => void alertsOfClient(client).then((alerts) => (found.value = alerts)).catch(BrisvoErrorHandler), { immediate: true })
  return computed(() => found.value.filter(({ IsDeleted, IsArchive }) => !IsDeleted && !IsArchive).map(itemOf))
}

/** Treatments that the practice asks a farmer for today, as long as there is something left to say of them. */
export function useTreatmentsToday(today: () => Dayjs): Readonly<Ref<readonly InboxItem[]>> {
  const found = shallowRef<readonly AlertLine[]>([])
  async function find(): Promise<void> {
    found.value = session.isBrisvo ? [] : await alertsBetween(utcText(today().startOf('day')), utcText(today().endOf('day')))
  }
  watch([alertsChanged, () => today().date()], () => void find().catch(BrisvoErrorHandler), { immediate: true })
  return computed(() => found.value.filter(({ undecided, IsDeleted, IsArchive }) => undecided && !IsDeleted && !IsArchive).map(itemOf))
}

const items = computed(() => lines.value.filter(({ IsDeleted }) => !IsDeleted).map(itemOf))

/** Of the chosen kind. What was rejected has a place of its own. */
const ofKind = computed(() => {
  const kind = alertKinds.find(({ word }) => word === viewModel.AlertType)
  const isArchive = viewModel.AlertType === 'ARC'
  return items.value.filter((item) => item.IsArchive === isArchive && (!kind || item.type === kind.type))
})

const searched = computed(() => {
  const text = inbox.text.trim().toLowerCase()
  return text ? ofKind.value.filter(({ words }) => words.includes(text)) : ofKind.value
})

/** What the list shows, the newest first. */
export const filteredAlerts = computed(() => searched.value.filter(categories[inbox.category]))

/** What is ticked, as far as the list shows it: nobody rejects an item that a search has hidden. */
export const selectedAlerts = computed(() => {
  const ticked = new Set(inbox.selected)
  return filteredAlerts.value.flatMap(({ ID }) => (ticked.has(ID) ? ID : []))
})

export const countOf = (category: Category): number => searched.value.filter(categories[category]).length

/** Unread ones of a kind, or of all. What was rejected needs nobody's eye. */
export const unreadOf = (word: string): number => {
  if (word === 'ARC') return 0
  const kind = alertKinds.find((one) => one.word === word)
  return items.value.filter((item) => !item.Read && !item.IsArchive && (word === 'ALL' || item.type === kind?.type)).length
}

/** Shows one kind, all of it. */
export function setAlertType(word: string): void {
  viewModel.AlertType = word
  Object.assign(inbox, { category: AlertCats.All, text: '', selected: [] })
}

/** Asked before an item leaves this user's inbox. */
export const rejection = (): string =>
  `${res.AreYouSureYouWantToRejectThisItemItWillNoLongerBeAvailableToYouVia} ${packageType()}, ${res.ButWillRemainAvailableToOtherUsers}`

/** Does the same to all that are ticked. */
export async function changeSelected(changes: Parameters<typeof changeAlerts>[1]): Promise<void> {
  await changeAlerts(await findAlerts(selectedAlerts.value), changes)
  inbox.selected = []
}

export async function rejectSelected(): Promise<void> {
  const { length } = selectedAlerts.value
  const question = length > 1 ? format(res.RejectFORMATO0FORMATCItemsTheyStayAvailableToOtherUsers, length) : rejection()
  if (await ask(question, res.Reject, res.Cancel)) await changeSelected({ IsArchive: true })
}

/** Sends what was done here and fetches what is new, and says how much went. */
export async function syncAlertsNow(): Promise<void> {
  const queues = [treatmentQueue, alertQueue]
  const count = async (): Promise<number> => (await Promise.all(queues.map((queue) => queue.count?.() ?? 0))).reduce((sum, one) => sum + one, 0)
  const waiting = await count()
  for (const queue of queues) if ((await drain<never>(queue as never, true)).stopped) return
  if (!(await download(alertsDownload, true))) return
  toast.success(waiting ? format(res.FORMATO0FORMATCOfFORMATO1FORMATCAlertsSynced, waiting - (await count()), waiting) : res.NoAlertsToSync)
}

/** Opens the inbox with the kind that a tile or an address names. A look into it closes no visit. */
export function openInbox(hash: string, word: string | null): void {
  const kind = alertKinds.find(({ route }) => route && [hash, `#${word}`].includes(route))
  if (kind) setAlertType(kind.word)
  else if (hash === '#AlertsAll' || word === 'AlertsAll' || !viewModel.AlertType) setAlertType('ALL')
}
