import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { toast } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { sameId, upper } from '@/core/ids'
import { current as routed, type RouteContext } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { drain } from '@/data/outbox'
import { GetAnimalsForClientsQueue, mergedAnimals, modifiedAnimals } from '@/models/clients/animalExchange'
import { idFilter, keepBeside } from '@/models/clients/animals'
import { addFlatAnimalStats, type Animal } from '@/models/clients/animalStats'
import { _getAnimalFromDB, closeLookup, readHerd, type AnimalRow } from '@/models/clients/animalStore'
import type { Client } from '@/models/clients/Client'
import { Client_Animal } from '@/models/clients/Client_Animal'
import { currentClient, TamselClient } from '@/models/clients/current'
import { taskModel } from '@/models/tasks/current'
import { entriesWaiting } from '@/models/tasks/elsewhere'
import { DataEntryFormTypes } from '@/static/forms'
import { choices } from '@/static/options'
import { withMedicines } from '../entries/findings'
import { navigateToEnterData } from '../tasks/enterData'

export const animalStatuses = () => choices(['Live', 'Live'], ['Dead', 'Dead'], ['Sold', 'Sold'], ['Unknown', 'Unknown'])
/** How an animal can have left the herd. */
export const historicAnimalStatuses = () => animalStatuses().filter(({ ID }) => ID !== 'Live')

const blankFilter = () => ({ text: '', managementOnly: false, statuses: ['Live'], holdingIDs: [] as string[] })

/** The animals screen of one client. It stays as it was left until another client's animals are opened. */
export const clientAnimals = reactive({ clientID: '', ...blankFilter() })
const rows = shallowRef<readonly AnimalRow[] | null>(null)
const current = shallowRef<Animal | null>(null)
/** The animal that was chosen last; its record may still be on its way. */
let chosen = ''
/** The search has led to an animal: the next digit begins another one. */
let isFound = false
/** News of the herd are on their way. */
const fetching = ref(false)

function show(clientID: string): void {
  Object.assign(clientAnimals, { clientID, ...blankFilter() })
  rows.value = current.value = null
  chosen = ''
}

/** The vet has turned to other things: the next client's animals start afresh. */
export function leaveAnimals(): void {
  if (!session.isBrisvo) return
  show('')
  // The forms of an open visit choose from its herd.
  if (!taskModel.value) closeLookup()
}

/** Whose screens are open: the vet may have turned to another client than that of the open visit. */
export const shownClient = (): Client | null => (session.isBrisvo ? currentClient.value : TamselClient.value)

/** Where a screen about them leads back to: the menu of their visit, if it was opened there, else their own. */
export function wayFromClient(): string {
  if (!session.isBrisvo) return '#Home'
  const isOfVisit = sameId(taskModel.value?.ClientID, currentClient.value?.ID) && !/^#client/i.test(routed.value.from)
  return isOfVisit ? '#TaskActions' : `#ClientActions/${currentClient.value?.ID}`
}

/** Opens the screen, and asks the practice for news of the herd meanwhile. */
export async function openAnimals(_: string | null, { redirect }: RouteContext): Promise<void | (() => void)> {
  const client = shownClient()
  if (!client) return redirect(session.isBrisvo ? '#Clients' : '#Home')
  if (clientAnimals.clientID !== upper(client.ID)) show(upper(client.ID))
  fetching.value = true
  void GetAnimalsForClientsQueue.add(client.ID).finally(() => (fetching.value = false))
  await readRows()
  // Something may have been recorded on her meanwhile.
  if (chosen) await select(chosen)
  if (!isPhone() && !current.value) await selectFirst()
  return () => void (entryState.currentFormType = DataEntryFormTypes.Animal)
}

async function readRows(): Promise<void> {
  const client = clientAnimals.clientID
  const read = await readHerd(client)
  if (client === clientAnimals.clientID) rows.value = read
}

/** The animals of the chosen holdings that stand as wanted. */
const offered = computed<readonly AnimalRow[]>(() => {
  const { statuses, holdingIDs } = clientAnimals
  const holdings = new Set(holdingIDs.map(upper))
  return (rows.value ?? []).filter(({ Status, HoldingID }) =>
    (!statuses.length || statuses.includes(String(Status))) && (!holdings.size || holdings.has(upper(String(HoldingID))))
  )
})

/** Those of them that fit what is typed, found by their management ID before those found by their official one. */
const found = computed<readonly AnimalRow[]>(() => {
  const { text, managementOnly } = clientAnimals
  const all = offered.value
  const byManagementID = idFilter(all, text, true)
  const best = all.filter((_, index) => byManagementID(index))
  if (managementOnly) return best
  const byAnyID = idFilter(all, text, false)
  return [...best, ...all.filter((_, index) => !byManagementID(index) && byAnyID(index))]
})

/** As many as a list shows; typing finds the others. */
const listed = 20
const shown = computed(() => found.value.slice(0, listed))

/** Shows an animal in place of the one before, with what she was given since the practice last heard of her. */
async function select(id: string): Promise<void> {
  chosen = id
  const [record, waiting] = id ? await Promise.all([_getAnimalFromDB(id), entriesWaiting(clientAnimals.clientID)]) : [null, []]
  // By now the user may have chosen another one.
  if (id === chosen) current.value = record && addFlatAnimalStats(withMedicines(record, waiting))
}

const selectFirst = (): Promise<void> => select(String(shown.value[0]?.ID ?? ''))

/** Beside the list stands the animal whose number was typed, not the one before: somebody might correct that. */
async function showTyped(): Promise<void> {
  const number = upper(clientAnimals.text.trim())
  const named = number ? found.value.filter(({ ManagementID }) => upper(String(ManagementID)) === number) : []
  if (named.length === 1) await select(String(named[0]!.ID))
}

/** The record to be corrected, as it is stored now. */
async function correction(): Promise<Client_Animal | null> {
  const record = await _getAnimalFromDB(chosen)
  return record && new Client_Animal(record)
}

async function save(animal: Client_Animal): Promise<void> {
  await animal.Save()
  await readRows()
  await select(animal.ID)
}

/** News of the herd: the list follows, and the animal on show. */
async function followMerge(): Promise<void> {
  if (!mergedAnimals.value.counts.some(({ ClientID }) => ClientID === clientAnimals.clientID)) return
  await readRows()
  if (chosen) await select(chosen)
  if (!current.value && !isPhone()) await selectFirst()
}

/** Sends the corrections and fetches the herd. The user is told when it is done, or why not. */
async function syncAnimals(): Promise<void> {
  if ((await drain(modifiedAnimals, true)).stopped) return
  if (await GetAnimalsForClientsQueue.addByHand(clientAnimals.clientID)) toast.success(`${res.SyncAnimals}: ${res.Done}`)
}

function close(): void {
  chosen = ''
  current.value = null
}

/** Records something about an animal: the forms of the client's visit start with it. */
async function enterData({ ID, AnimalID }: Pick<AnimalRow, 'ID' | 'AnimalID'>): Promise<void> {
  // On a phone its dialog would cover them.
  if (isPhone()) close()
  const record = await _getAnimalFromDB(String(ID))
  await navigateToEnterData(shownClient(), false)
  // The visit may be to another farm, and she may have been sold.
  if (record) keepBeside([record])
  entryState.currentAnimalUID = String(ID)
  entryState.currentAnimalID = String(AnimalID ?? '').replace(/\s/g, '')
}

export function useAnimals() {
  // They may have arrived while the screen was being opened.
  watch(mergedAnimals, () => void followMerge().catch(RecordError), { immediate: true })
  watch(() => clientAnimals.text, () => isPhone() || void showTyped().catch(BrisvoErrorHandler))
  return {
    client: computed(shownClient),
    rows,
    shown,
    current,
    fetching,
    /** Counts what the client's tile counts, unless the filters are set otherwise. */
    information: computed(() => format(res.FORMATO0FORMATCOfFORMATO1FORMATCAnimals, shown.value.length, offered.value.length)),
    /** Animals that fit and are not listed. */
    unlisted: computed(() => found.value.length - shown.value.length),
    /** A herd whose numbers have no letters needs no more than a phone's digits. */
    hasDigitsOnly: computed(() => !!rows.value?.length && rows.value.every(({ ManagementID }) => !/[a-z]/i.test(String(ManagementID)))),
    /** What the keys below the list make of the search. */
    typed: computed({
      get: () => clientAnimals.text,
      set(text) {
        clientAnimals.text = isFound ? text.slice(clientAnimals.text.length) : text
        isFound = false
      },
    }),
    select(row: AnimalRow): void {
      isFound = true
      void select(String(row.ID)).catch(BrisvoErrorHandler)
    },
    close,
    correction,
    save,
    enterData: (animal: Pick<AnimalRow, 'ID' | 'AnimalID'>): void => void enterData(animal).catch(BrisvoErrorHandler),
    syncAnimals,
  }
}
