import { computed, ref, watch } from 'vue'
import { ageWords, startOfToday } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { entryState } from '@/core/entryState'
import { BrisvoErrorHandler } from '@/core/errors'
import { emptyGuid, upper } from '@/core/ids'
import { isPhone } from '@/core/screen'
import { format, res } from '@/core/texts'
import { doesUnknownIDMatchExistingAnimal, findTypedAnimal } from '@/models/clients/animalIDs'
import { _getAnimal, animalsLookup, getFilteredAnimals, type Animal } from '@/models/clients/animals'
import { lookupState } from '@/models/clients/animalStore'
import { loadGroups } from '@/models/clients/groups'

/** What the open form has recorded during this visit. */
export interface Recorded {
  /** The animal's; the empty ID for an unknown animal. */
  UID: string
  /** The official ID, or what was typed for an unknown animal. */
  ID: string
  /** What there is to say in a few letters: the score. */
  text: string
  /** The ID of the entry. */
  entry: string
}

/** How a form takes its animals, when it isn't one after the other. */
export interface Picking {
  /** Animals that are recorded already aren't offered again. A search still finds them, and a tap opens what was recorded. */
  once?: boolean
  /** Each pick joins this queue. Typing only searches then: the form stays on the queue's first animal. */
  queue?: readonly { UID: string }[]
}

const offered = 10

/** What one reads on the animal: its management ID, or the digits that are printed large on its ear tag. */
export const numberOf = ({ ManagementID, AnimalID }: Pick<Animal, 'ManagementID' | 'AnimalID'>): string => ManagementID || AnimalID.replace(/\s/g, '').slice(-6)

/** What a tile shows of an animal that is recorded or chosen. */
export const shownAs = ({ UID, ID }: Pick<Recorded, 'UID' | 'ID'>): Pick<Animal, 'ManagementID' | 'AnimalID'> => _getAnimal(UID) ?? { ManagementID: '', AnimalID: ID }

/** On the day of the record. */
export function ageOf({ DOB }: Animal): string {
  const age = ageWords(DOB, entryState.currentDateTime || startOfToday())
  return age ? format(res.FORMATO0FORMATCOld, age) : ''
}

export const inRows = <T>(list: readonly T[], columns: number): T[][] => Array.from({ length: Math.ceil(list.length / columns) }, (_, row) => list.slice(row * columns, (row + 1) * columns))

/** The animals that come after the one recorded last, in the order of the herd; after its end it begins again. */
export function following(herd: readonly Animal[], recorded: readonly Recorded[], isOffered: (animal: Animal) => boolean = () => true): Animal[] {
  const last = recorded.findLast(({ UID }) => _getAnimal(UID))
  const start = last ? herd.indexOf(_getAnimal(last.UID)!) + 1 : 0
  return [...herd.slice(start), ...herd.slice(0, start)].filter(isOffered).slice(0, offered)
}

/**
 * Which animal the open form is about. Every key and every tap tells it at once: a known animal, the ID of an unknown
 * one, or neither while the typed text fits nobody.
 */
export function useAnimalSelector(recorded: () => readonly Recorded[], tell: (animal: Animal | null, id: string) => void, picking: Picking = {}) {
  const text = ref('')
  const typed = computed(() => text.value.trim())
  /** The animal on which the typing began: it is back when all is deleted. */
  let before = { UID: emptyGuid(), ID: '' }
  let choosing = false

  function choose(chosen: Animal | null, id: string): void {
    if (picking.queue) return tell(chosen, id)
    choosing = true
    entryState.currentAnimalUID = chosen?.ID ?? emptyGuid()
    entryState.currentAnimalID = id || null
    choosing = false
    tell(chosen, id)
  }

  function identify(): void {
    if (picking.queue) return
    if (!typed.value) return choose(_getAnimal(before.UID), before.ID)
    const found = findTypedAnimal(typed.value)
    // Where no animals can be had, every ID is taken as it is typed.
    choose(found, found?.AnimalID ?? (lookupState.value === 'empty' ? typed.value : ''))
  }

  // The form has gone on to another animal.
  watch(() => [entryState.currentAnimalUID, entryState.currentAnimalID], () => choosing || picking.queue || (text.value = ''), { flush: 'sync' })
  // A number that was typed while the herd was on its way.
  watch(lookupState, () => text.value && identify())
  watch(animalsLookup, () => void loadGroups().catch(BrisvoErrorHandler), { immediate: true })

  const animal = computed(() => _getAnimal(entryState.currentAnimalUID))
  const herd = computed(() => getFilteredAnimals('', false, entryState.currentGroup, true))
  const marks = computed(() => new Map(recorded().map((entry) => [upper(entry.UID), entry])))
  /** On a phone a known ID has chosen its animal by now; a tablet says why it can't be recorded as an unknown one. */
  const isUnknownOffered = computed(() => {
    if (!typed.value || lookupState.value === 'loading') return false
    return !!picking.queue || (lookupState.value === 'ready' && !(isPhone() && animal.value))
  })

  /** What to tap when the typed number has chosen nobody. */
  const hint = computed(() => {
    if (!isUnknownOffered.value) return ''
    return animals.value.length ? format(res.TapTheRightAnimalOrFORMATO0FORMATC, res.UnknownId) : format(res.NoAnimalFORMATO0FORMATCTapFORMATO1FORMATC, typed.value, res.UnknownId)
  })

  const queued = computed(() => new Set(picking.queue?.map(({ UID }) => upper(UID))))
  const isOffered = ({ ID }: Animal): boolean => !queued.value.has(upper(ID)) && !(picking.once && marks.value.has(upper(ID)))

  const animals = computed(() => {
    // A single letter fits too many.
    if (typed.value.length > 1) return getFilteredAnimals(typed.value, false, entryState.currentGroup)
    return entryState.currentGroup ? herd.value.filter(isOffered) : following(herd.value, recorded(), isOffered)
  })

  return {
    text,
    animal,
    animals,
    last: computed(() => {
      const entry = recorded().at(-1)
      return entry && { ...entry, animal: shownAs(entry) }
    }),
    hint,
    isUnknownOffered,
    isUnknownRefused: computed(() => isUnknownOffered.value && doesUnknownIDMatchExistingAnimal(typed.value)),
    recordOf: ({ ID }: Animal): Recorded | undefined => marks.value.get(upper(ID)),

    type(now: string): void {
      if (!text.value) before = { UID: entryState.currentAnimalUID, ID: entryState.currentAnimalID ?? '' }
      text.value = now
      identify()
    },

    take(tapped: Animal): void {
      text.value = ''
      choose(tapped, tapped.AnimalID)
    },

    takeUnknown(): void {
      const id = typed.value
      if (doesUnknownIDMatchExistingAnimal(id)) return toast.again('warning', res.UnknownAnimalIDCannotMatchExistingAnimalManagementIDOrAnimalID)
      text.value = ''
      choose(null, id)
    },
  }
}
