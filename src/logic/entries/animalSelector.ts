import { computed, ref, watch, type InjectionKey, type Ref } from 'vue'
import { ageWords, calendarDays, type WallTime } from '@/core/dates'
import { toast } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { isPhone } from '@/core/screen'
import { format, res } from '@/core/texts'
import { removeHyphensSpacesAndLowerCase } from '@/core/values'
import { doesUnknownIDMatchExistingAnimal, findTypedAnimal } from '@/models/clients/animalIDs'
import { _getAnimal, getAnimalsByManagementID, getFilteredAnimals, inLookup, type Animal } from '@/models/clients/animals'
import { lookupState } from '@/models/clients/animalStore'
import { animalsIn, groupOf, loadGroups } from '@/models/clients/groups'
import { numberOf } from '@/models/clients/names'
import { counted } from '@/static/units'
import { arrange, type Column } from '@/ui/tableRows'
import { useOtherFarms } from './otherFarms'

/** Whom a record is about: a known animal, an unknown one that has an ID alone, or nobody yet. */
export interface Chosen {
  /** The empty ID for an unknown animal. */
  UID: string
  /** The official ID, or what was typed for an unknown animal. */
  ID: string
}

export const nobody: Chosen = { UID: emptyGuid(), ID: '' }
/** One of the herd's own. */
export const isKnown = ({ UID }: Pick<Chosen, 'UID'>): boolean => !!UID && !sameId(UID, nobody.UID)
/** A calf may still be without its official ID. */
export const isSomebody = (chosen: Chosen): boolean => isKnown(chosen) || !!chosen.ID
const plain = removeHyphensSpacesAndLowerCase

/** An unknown animal goes by what was typed for it. */
export const animalKey = (chosen: Chosen): string => (isKnown(chosen) ? upper(chosen.UID) : plain(chosen.ID))
export const isSameAnimal = (one: Chosen, other: Chosen): boolean => animalKey(one) === animalKey(other)

/** Told to the form's fields: a number is being typed, whose animal may be another one with the next digit. */
export const isNumberOpen: InjectionKey<Readonly<Ref<boolean>>> = Symbol('number')

/** What the open form has recorded during this visit. */
export interface RecordedAnimal extends Chosen {
  /** What there is to say in a few letters: the score. */
  text: string
  /** The ID of the entry. */
  entry: string
}

/** How a form takes its animals, when it isn't one after the other. */
export interface Picking {
  /** Animals that are recorded already aren't offered again. A search still finds them, and a tap opens what was recorded. */
  once?: boolean
  /** Typing only searches: an animal is chosen by a tap alone. */
  byTap?: boolean
  /** Nobody but the herd's own animals will do. */
  knownOnly?: boolean
  /** Only those for whom it holds are offered. */
  among?: (animal: Animal) => boolean
  /** A typed number only counts once somebody goes on from it. */
  whole?: boolean
  /** Those that wait: they aren't offered again. */
  queue?: readonly { UID: string }[]
  /** Where animals wait, whose tag was read joins their end, and nothing else changes. */
  join?: (next: Chosen) => void
  /** Where animals wait, what is typed over a number takes the place of its animal. */
  takeOut?: (one: Chosen) => void
  /**
   * Asked before the animal changes. Gives who is chosen then: the same as before where the form has to keep it.
   * `typedOn`: the number before was only the beginning of this one. `isSettled`: for whom the record is was said just now.
   */
  ask?: (next: Chosen, typedOn: boolean, isSettled?: boolean) => Chosen | Promise<Chosen>
}

const offered = 10

export { numberOf }

/** What a tile shows of an animal that is recorded or chosen. */
export const shownAs = ({ UID, ID }: Chosen): Pick<Animal, 'ManagementID' | 'AnimalID'> => _getAnimal(UID) ?? { ManagementID: '', AnimalID: ID }
/** What one calls it by. */
export const numberFor = (animal: Chosen): string => numberOf(shownAs(animal))

/** "12", "12, 14", "24 animals". */
export const numbersFor = (animals: readonly Chosen[]): string =>
  animals.length > offered ? format(res.FORMATO0FORMATCAnimals, animals.length) : animals.map(numberFor).join(', ')

/** On the day of the record. A phone has room for the figures alone. */
export function ageOf(DOB: WallTime, day: WallTime): string {
  const age = ageWords(DOB, day)
  if (!age) return ''
  const days = counted(calendarDays(DOB, day)!, 'Days')
  const words = isPhone() ? age : format(res.FORMATO0FORMATCOld, age)
  return age === days ? words : `${words} (${days})`
}

/** Digits may be the beginning of her number, as she wears it or as it is written in full. */
function mayBegin(typed: string, animal: Pick<Animal, 'ManagementID' | 'AnimalID'>): boolean {
  const digits = plain(typed)
  const bare = digits.replace(/^0+/, '')
  return [numberOf(animal), animal.AnimalID].map(plain).some((number) => number.startsWith(digits) || (!!bare && number.replace(/^0+/, '').startsWith(bare)))
}

export const chosenBy = ({ ID, AnimalID }: Animal): Chosen => ({ UID: ID, ID: AnimalID })

/** Rows of tiles, under headings where the group is divided by something. */
export function tileRows(animals: readonly Animal[], columns: number, grouping: Column<Animal> | null): (string | Animal[])[] {
  const rows: (string | Animal[])[] = []
  for (const { heading, row } of arrange(animals, grouping ? [grouping] : [], { groupBy: grouping?.key })) {
    const last = rows.at(-1)
    if (!row) rows.push(heading)
    else if (Array.isArray(last) && last.length < columns) last.push(row)
    else rows.push([row])
  }
  return rows
}

/** The animals that come after the one recorded last, in the order of the herd; after its end it begins again. */
export function following(herd: readonly Animal[], recorded: readonly RecordedAnimal[], isOffered: (animal: Animal) => boolean = () => true): Animal[] {
  const last = recorded.findLast(({ UID }) => inLookup(UID))
  const start = last ? herd.indexOf(inLookup(last.UID)!) + 1 : 0
  const next: Animal[] = []
  for (let place = 0; place < herd.length && next.length < offered; place++) {
    const animal = herd[(start + place) % herd.length]!
    if (isOffered(animal)) next.push(animal)
  }
  return next
}

/**
 * Which animal a form is about. Every key and every tap chooses at once: a known animal, the ID of an unknown one, or
 * nobody while the typed text fits none.
 */
export function useAnimalSelector(chosen: Ref<Chosen>, group: Readonly<Ref<string | null>>, recorded: () => readonly RecordedAnimal[], picking: Picking = {}) {
  const text = ref('')
  const typed = computed(() => text.value.trim())
  const found = computed(() => findTypedAnimal(typed.value))
  /** The animal on which the typing began: it is back when all is deleted. */
  let before = nobody
  /** Decided by the first digit: what was entered before any animal was chosen goes along with the number as it grows. */
  const isWhole = ref(false)
  const refused = ref('')
  /** Somebody went on from a number that names nobody, and was told: the next digit begins another one. */
  const isRefused = computed(() => !!text.value && text.value === refused.value)
  let answered = chosen.value

  /** False when the form keeps the animal that it has. */
  function choose(next: Chosen, typedOn = false, isSettled = false): boolean | Promise<boolean> {
    const answer = picking.ask?.(next, typedOn, isSettled) ?? next
    return answer instanceof Promise ? answer.then((now) => accept(now, next)).catch((error) => (BrisvoErrorHandler(error), false)) : accept(answer, next)
  }

  function accept(now: Chosen, wanted: Chosen): boolean {
    const isTaken = isSameAnimal(now, wanted)
    answered = now
    if (isSomebody(now) && !isTaken) text.value = ''
    chosen.value = now
    return isTaken
  }

  /** Where no animals can be had, every ID is taken as it is typed. */
  function named(): Chosen {
    if (found.value) return chosenBy(found.value)
    const unknown = recorded().findLast((one) => !isKnown(one) && plain(one.ID) === plain(typed.value))
    return { ...nobody, ID: unknown?.ID ?? (lookupState.value === 'empty' ? typed.value : '') }
  }

  function identify(typedOn: boolean): void {
    if (!picking.byTap && !isWhole.value) void choose(typed.value ? named() : before, typedOn)
  }

  /** Whom the card shows: the typed number's animal before it is chosen, too. */
  const shown = computed(() => (isWhole.value && typed.value ? named() : chosen.value))

  // The form has gone on to another animal.
  watch(chosen, (now) => picking.byTap || isSameAnimal(now, answered) || (text.value = ''), { flush: 'sync' })
  // What was searched for is no number on the card, and the other way round.
  watch(() => picking.byTap, () => void (text.value = ''), { flush: 'sync' })
  // A number that was typed while the herd was on its way.
  watch(lookupState, () => text.value && identify(true))
  void loadGroups().catch(BrisvoErrorHandler)

  const animal = computed(() => _getAnimal(shown.value.UID))
  const pool = computed(() => (picking.among ? animalsIn(group.value).filter(picking.among) : animalsIn(group.value)))
  const herd = computed(() => getFilteredAnimals('', false, true, pool.value))
  const marks = computed(() => new Map(recorded().map((entry) => [upper(entry.UID), entry])))
  const recordOf = ({ ID }: Animal): RecordedAnimal | undefined => marks.value.get(upper(ID))
  /** On a phone a known ID needs no other; a tablet says why it can't be recorded as an unknown one. */
  const isUnknownOffered = computed(() => {
    if (!typed.value || picking.knownOnly || lookupState.value === 'loading') return false
    return !!picking.byTap || (lookupState.value === 'ready' && !(isPhone() && found.value))
  })

  /** What to tap when the typed number has chosen nobody. */
  const hint = computed(() => {
    if (!isUnknownOffered.value) return ''
    return animals.value.length || elsewhere.value.length
      ? format(res.TapTheRightAnimalOrFORMATO0FORMATC, res.UnknownId)
      : format(res.NoAnimalFORMATO0FORMATCTapFORMATO1FORMATC, typed.value, res.UnknownId)
  })

  const queued = computed(() => new Set(picking.queue?.map(({ UID }) => upper(UID))))
  const isOffered = ({ ID }: Animal): boolean => !queued.value.has(upper(ID)) && !(picking.once && marks.value.has(upper(ID)))

  /** Those who wear the typed number, unless it has chosen one of them. */
  const wearers = computed(() => (typed.value ? getAnimalsByManagementID(typed.value).filter((one) => one !== animal.value && pool.value.includes(one)) : []))

  const elsewhere = useOtherFarms(() => (picking.among || picking.knownOnly || found.value || getAnimalsByManagementID(typed.value).length ? '' : typed.value))

  const animals = computed(() => {
    // A single letter fits too many.
    if (typed.value.length > 1) return getFilteredAnimals(typed.value, false, false, pool.value)
    const next = groupOf(group.value) ? herd.value.filter(isOffered) : following(herd.value, recorded(), isOffered)
    return wearers.value.length ? [...wearers.value, ...next.filter((one) => !wearers.value.includes(one))] : next
  })

  /** From here on the number belongs to what is entered below it. True while it isn't settled yet whose that is. */
  function goOn(): boolean {
    const next = shown.value
    if (picking.byTap || (!isWhole.value && !isSomebody(next))) {
      // The next digit begins another number. Who names nobody may still say that it is an unknown ID.
      if (!picking.byTap && isSomebody(named())) text.value = ''
      else refused.value = text.value
      return false
    }
    const isOpen = !isSameAnimal(next, chosen.value)
    text.value = ''
    if (isOpen && isSomebody(next)) void choose(next)
    return isOpen
  }

  /**
   * Somebody comes by a tap, or by her tag. Typed digits that may be the beginning of her number were meant for her. Others name an
   * animal of their own: whose the sheet is gets settled before she follows.
   */
  function turnTo(tapped: Pick<Animal, 'ManagementID' | 'AnimalID'>, go: (typedOn: boolean, isSettled: boolean) => void, isRead = false): void {
    const typedOn = !!typed.value && !isRead && (!!picking.byTap || tapped === animal.value || mayBegin(typed.value, tapped))
    const next = named()
    const isOpen = !picking.byTap && isWhole.value && !typedOn && isSomebody(next) && !isSameAnimal(next, chosen.value)
    text.value = ''
    const isSettled = !isOpen || choose(next)
    if (isSettled instanceof Promise) void isSettled.then((isFree) => isFree && go(false, true)).catch(BrisvoErrorHandler)
    else if (isSettled) go(typedOn && !isWhole.value, isOpen)
  }

  /** Takes the animal that a typed search names. False when the form refuses it. */
  function takeNamed(next: Chosen): boolean {
    text.value = ''
    void choose(next)
    return isSameAnimal(answered, next)
  }

  return {
    text,
    shown,
    animal,
    animals,
    /** Of the client's other farms, who wears the typed number. */
    elsewhere,
    last: computed(() => {
      const entry = recorded().at(-1)
      return entry && { ...entry, animal: shownAs(entry) }
    }),
    hint,
    isRefused,
    isUnknownOffered,
    isUnknownRefused: computed(() => isUnknownOffered.value && doesUnknownIDMatchExistingAnimal(typed.value)),
    recordOf,

    /** `isOver`: in place of the number that stood there. */
    type(typedText: string, isOver = false): void {
      const isAnother = isRefused.value && typedText.startsWith(text.value)
      const now = isAnother ? typedText.slice(text.value.length) : typedText
      const typedOn = !!text.value && !isAnother
      const isReplaced = isOver && !typedOn && !!picking.takeOut
      if (isReplaced) picking.takeOut!(chosen.value)
      if (!typedOn) [before, isWhole.value] = [isReplaced ? nobody : chosen.value, !!picking.whole]
      text.value = now
      identify(typedOn)
    },

    turnTo,

    take: (next: Animal, isRead = false): void => turnTo(next, (typedOn, isSettled) => void choose(chosenBy(next), typedOn, isSettled), isRead),

    takeUnknown(): void {
      const id = typed.value
      if (doesUnknownIDMatchExistingAnimal(id)) return toast.again('warning', res.UnknownAnimalIDCannotMatchExistingAnimalManagementIDOrAnimalID)
      text.value = ''
      void choose({ ...nobody, ID: id }, !isWhole.value)
    },

    goOn,

    /** Asked before anything is saved or left. False while it isn't settled whose a typed number is: that is said, or asked. */
    settle(): boolean {
      if (!typed.value) return true
      const next = named()
      if (isSomebody(next)) return picking.byTap ? takeNamed(next) : !goOn()
      refused.value = text.value
      if (picking.byTap) toast.again('warning', hint.value || (picking.knownOnly ? `${res.UnknownAnimal}: ${typed.value}` : res.AnimalIdIsRequired))
      return false
    },
  }
}
