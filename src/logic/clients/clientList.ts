import { Screen } from 'quasar'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'
import { clientsChanged, enoughClients, searchClients, type ClientLine, type ClientSearch, type FoundClients } from '@/data/clients'
import { searchText } from '@/data/searchText'
import { ClientCats } from '@/static/clients'

/** Stays while the vet looks at a client and comes back. */
export const clientSearch = reactive<ClientSearch>({ text: '', category: ClientCats.All, letter: 'a', parts: ['', '', '', ''] })

/** As in a telephone book. A business may have one name only. */
export const listName = ({ Forename, Surname }: Pick<ClientLine, 'Forename' | 'Surname'>): string => [Surname, Forename].filter(Boolean).join(', ')

export interface ListedClient extends ClientLine {
  /** The first one of an initial carries it. */
  heading?: string
}

const initialOf = ({ Surname, Forename }: ClientLine): string => (Surname?.trim() || Forename?.trim() || '').charAt(0)

/** Divides a list that is in order of names by initials; a small one and a capital one stay apart. */
function withHeadings(lines: readonly ClientLine[]): ListedClient[] {
  const groups = new Map<string, ClientLine[]>()
  for (const line of lines) {
    const members = groups.get(initialOf(line))
    if (members) members.push(line)
    else groups.set(initialOf(line), [line])
  }
  const ordered = [...groups].sort(([one], [other]) => searchText(one).localeCompare(searchText(other)) || (one < other ? -1 : 1))
  if (ordered.length < 2) return [...lines]
  return ordered.flatMap(([heading, members]) => members.map((line, index) => (index ? line : { ...line, heading })))
}

/**
 * The rows that fill the window, which a keyboard makes smaller. A search reads and draws only these until the list is
 * scrolled: that halves the time to each key. Asking the browser itself for the height would lay out the page once more.
 */
const rowsInSight = (): number => Math.ceil(Screen.height / 100)
const moreRows = 60

/** The clients that fit what is typed, as fast as it is typed. */
export function useClientList() {
  const found = shallowRef<FoundClients | null>(null)
  const lines = shallowRef<ListedClient[]>([])
  let first = rowsInSight()
  const shown = ref(first)
  let asked = 0

  async function find(): Promise<void> {
    const question = ++asked
    const isSearch = !!clientSearch.text.trim()
    const answer = await searchClients({ ...clientSearch, parts: [...clientSearch.parts] }, shown.value > first ? enoughClients : first)
    // An earlier question may be answered last.
    if (question !== asked) return
    found.value = answer
    lines.value = isSearch ? answer.lines : withHeadings(answer.lines)
  }

  const ask = (): void => void find().catch(BrisvoErrorHandler)
  watch(clientSearch, () => {
    shown.value = first = rowsInSight()
    ask()
  }, { immediate: true })
  watch(clientsChanged, ask)
  onScopeDispose(() => void asked++)

  /** How many the list has in all, also those that are not read yet. */
  const length = computed(() => (found.value?.letters.length ? lines.value.length : Math.min(found.value?.count ?? 0, enoughClients)))

  function showMore(): void {
    shown.value += moreRows
    if (lines.value.length < length.value) ask()
  }
  return { found, lines, shown, length, showMore }
}
