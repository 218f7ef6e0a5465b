import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { choose, toast } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { BrisvoErrorHandler, RecordError } from '@/core/errors'
import { guardEdits, type Edits } from '@/core/leaving'
import { sameId, upper } from '@/core/ids'
import type { RouteContext } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { drain } from '@/data/outbox'
import { GetAnimalsForClientsQueue, mergedAnimals, modifiedAnimals } from '@/models/clients/animalExchange'
import { idFilter } from '@/models/clients/animals'
import { _getAnimalFromDB, closeLookup, readHerd, type AnimalRow } from '@/models/clients/animalStore'
import type { Client } from '@/models/clients/Client'
import { Client_Animal } from '@/models/clients/Client_Animal'
import { currentClient, TamselClient } from '@/models/clients/current'
import { DataEntryFormTypes } from '@/static/forms'
import { choices } from '@/static/options'

export const animalStatuses = () => choices(['Live', 'Live'], ['Dead', 'Dead'], ['Sold', 'Sold'], ['Unknown', 'Unknown'])
/** How an animal can have left the herd. */
export const historicAnimalStatuses = () => animalStatuses().filter(({ ID }) => ID !== 'Live')

/** Records something about the chosen animal; set by the screens that do. */
export const dataEntry = { open: null as (() => void) | null }

const blankFilter = () => ({ text: '', managementOnly: false, statuses: ['Live'], holdingIDs: [] as string[] })

/** The animals screen of one client. It stays as it was left until another client's animals are opened. */
export const clientAnimals = reactive({ clientID: '', ...blankFilter() })
const rows = shallowRef<readonly AnimalRow[] | null>(null)
const current = shallowRef<Client_Animal | null>(null)
/** The animal that was chosen last; its record may still be on its way. */
let chosen = ''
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
  closeLookup()
}

const shownClient = (): Client | null => (session.isBrisvo ? currentClient.value : TamselClient.value)

/** Opens the screen, and asks the practice for news of the herd meanwhile. */
export async function openAnimals(_: string | null, { redirect }: RouteContext): Promise<void | (() => void)> {
  const client = shownClient()
  if (!client) return redirect(session.isBrisvo ? '#Clients' : '#Home')
  if (clientAnimals.clientID !== upper(client.ID)) show(upper(client.ID))
  fetching.value = true
  void GetAnimalsForClientsQueue.add(client.ID).finally(() => (fetching.value = false))
  await readRows()
  if (!isPhone() && !current.value) await select(shown.value[0])
  return () => void (entryState.currentFormType = DataEntryFormTypes.Animal)
}

async function readRows(): Promise<void> {
  const client = clientAnimals.clientID
  const read = await readHerd(client)
  if (client === clientAnimals.clientID) rows.value = read
}

/** As many as a list shows; typing finds the others. */
const listed = 20

/** The animals that fit the filters, those found by their management ID before those found by their official one. */
const shown = computed<AnimalRow[]>(() => {
  const { text, managementOnly, statuses, holdingIDs } = clientAnimals
  const all = rows.value ?? []
  const holdings = new Set(holdingIDs.map(upper))
  const isOffered = ({ Status, HoldingID }: AnimalRow): boolean => (!statuses.length || statuses.includes(String(Status))) && (!holdings.size || holdings.has(upper(String(HoldingID))))
  const [byManagementID, byAnyID] = [idFilter(all, text, true), idFilter(all, text, false)]
  const best = all.filter((row, index) => byManagementID(index) && isOffered(row)).slice(0, listed)
  if (managementOnly || best.length === listed) return best
  return [...best, ...all.filter((row, index) => !byManagementID(index) && byAnyID(index) && isOffered(row))].slice(0, listed)
})

/** Opens an animal in the editor, in place of the one before. */
async function select(row: AnimalRow | undefined): Promise<void> {
  const id = (chosen = String(row?.ID ?? ''))
  const record = id ? await _getAnimalFromDB(id) : null
  // By now the user may have chosen another one, or begun to type.
  if (id !== chosen || current.value?.isChanged()) return
  current.value = record && new Client_Animal(record)
}

/** The user turns to something else: what they have typed is saved or dropped as they say. False when they want to go on with it. */
async function settle(): Promise<boolean> {
  const edited = current.value
  if (!edited?.isChanged()) return true
  const answer = await choose(format(res.SaveTheChangesToFORMATO0FORMATC, edited.Name), [res.Yes, res.No])
  if (answer === 1) edited.Cancel()
  return answer === 0 ? save() : answer === 1
}

/** The corrections of the animal in the editor. */
const edits: Edits = {
  isChanged: () => !!current.value?.isChanged(),
  cancel: () => current.value?.Cancel(),
}

async function turnTo(row: AnimalRow): Promise<void> {
  if (await settle()) await select(row)
}

async function save(): Promise<boolean> {
  try {
    await current.value?.Save()
    await readRows()
    return true
  } catch (failure) {
    BrisvoErrorHandler(failure)
    return false
  }
}

/** News of the herd: the list follows. An animal that is being corrected stays in the editor as the user has it. */
async function followMerge(): Promise<void> {
  if (!mergedAnimals.value.counts.some(({ ClientID }) => ClientID === clientAnimals.clientID)) return
  await readRows()
  if (current.value?.isChanged()) return
  if (chosen) await select(rows.value?.find(({ ID }) => sameId(String(ID), chosen)))
  else if (!isPhone()) await select(shown.value[0])
}

/** Sends the corrections and fetches the herd. The user is told when it is done, or why not. */
async function syncAnimals(): Promise<void> {
  if ((await drain(modifiedAnimals, true)).stopped) return
  if (await GetAnimalsForClientsQueue.addByHand(clientAnimals.clientID)) toast.success(`${res.SyncAnimals}: ${res.Done}`)
}

function enterData(row: AnimalRow): void {
  entryState.currentAnimalUID = String(row.ID)
  entryState.currentAnimalID = String(row.AnimalID ?? '').replace(/\s/g, '')
  dataEntry.open?.()
}

export function useAnimals() {
  guardEdits(edits)
  watch(mergedAnimals, () => void followMerge().catch(RecordError))
  return {
    client: computed(shownClient),
    rows,
    shown,
    current,
    fetching,
    information: computed(() => format(res.FORMATO0FORMATCOfFORMATO1FORMATCAnimals, shown.value.length, rows.value?.length ?? 0)),
    /** A herd whose numbers have no letters needs no more than a phone's digits. */
    hasDigitsOnly: computed(() => !!rows.value?.length && rows.value.every(({ ManagementID }) => !/[a-z]/i.test(String(ManagementID)))),
    select: (row: AnimalRow) => turnTo(row).catch(BrisvoErrorHandler),
    edits,
    close(): void {
      chosen = ''
      current.value = null
    },
    save,
    enterData,
    syncAnimals,
  }
}
