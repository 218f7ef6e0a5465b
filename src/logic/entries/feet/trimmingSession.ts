import { computed, ref, watch, type Ref } from 'vue'
import type { Problems } from '@/core/editing'
import { trimOn, type SessionTrim } from '@/models/entries/feet/sessionRecords'
import type { FarmDynamic } from '@/models/entries/feet/trimmingSession'
import { isLimbGroup, limbs, limbsIn, type Limb, type LimbGroup } from '@/static/limbs'
import type { OpenPart } from '../record'

/** Looking at the history, or recording. */
export type Mode = 'H' | 'D'

/** In which a cow begins, until the app is closed. */
const startMode = ref<Mode>('D')

/** What the limb buttons do to the cow on screen: several feet are trimmed at one tap, lesions belong to one foot. `part`: what the page saves with her. */
export function useTrimming(record: () => FarmDynamic, problems: () => Problems, part?: Ref<OpenPart | null>) {
  const mode = ref<Mode>('D')
  /** What is worked on. */
  const current = ref<Limb | LimbGroup | null>(null)
  /** Whose history is listed. */
  const listed = ref<Limb | LimbGroup>('ALL')
  /** The foot that is chosen first was trimmed because she is lame. */
  const isLame = ref(false)
  /** Feet whose reason came with the choice of them: nobody has said it yet. */
  const unsaid = new Set<Limb>()
  /** Whose feet the last tap has trimmed: a second one takes that back. */
  let tapped: Limb | LimbGroup | null = null
  /** Somebody has gone on without choosing it. */
  const isFootMissing = ref(false)
  /** That she is lame was entered, but can't be saved without a foot. */
  const lameness: OpenPart = {
    isLeftOut: false,
    isChanged: () => isLame.value,
    join() {
      mode.value = 'D'
      return !(isFootMissing.value = isLame.value)
    },
    cancel: () => setLame(false),
  }

  function setLame(now: boolean): void {
    isLame.value = now
    isFootMissing.value = false
    if (part) part.value = now ? lameness : null
  }

  const trimOf = (code: Limb | LimbGroup): SessionTrim | undefined => trimOn(record()[limbsIn(code)[0]!])

  watch(record, (now) => {
    current.value = limbs.find((limb) => !now[limb].isBlank()) ?? null
    mode.value = now.isWorthKeeping() ? 'D' : startMode.value
    listed.value = 'ALL'
    unsaid.clear()
    tapped = null
    setLame(false)
  }, { immediate: true })
  watch(problems, (now) => (current.value = limbs.find((limb) => now[limb]) ?? current.value))

  /** The feet are trimmed for the reason of those before; a group leaves the others untrimmed. */
  function choose(code: Limb | LimbGroup): void {
    const before = current.value
    const reason = (before ? trimOf(before) === 'Lame' : isLame.value) ? 'Lame' : 'Routine'
    const isSaid = isLame.value
    current.value = code
    setLame(false)
    tapped = !before || isLimbGroup(code) ? code : null
    if (tapped) {
      for (const limb of limbsIn(code)) {
        record()[limb].setTrim(reason)
        if (!isSaid) unsaid.add(limb)
      }
    }
    if (isLimbGroup(code)) { for (const limb of limbs) if (!limbsIn(code).includes(limb)) record()[limb].setTrim(undefined) }
  }

  /** What was found on a foot meanwhile says that it was meant. */
  const isMistaken = (code: Limb | LimbGroup): boolean => code === tapped && limbsIn(code).every((limb) => record()[limb].isOnlyTrimmed())

  /** That she is lame was said before, and still needs a foot. */
  function takeBack(code: Limb | LimbGroup): void {
    setLame(trimOf(code) === 'Lame')
    for (const limb of limbsIn(code)) record()[limb].setTrim(undefined)
    current.value = tapped = null
    unsaid.clear()
  }

  return {
    mode,
    startMode,
    isFootMissing,
    listed: computed(() => limbsIn(listed.value)),
    chosen: computed(() => (mode.value === 'H' ? [listed.value] : current.value ? [current.value] : [])),
    /** Only one foot has lesions of its own. */
    limb: computed(() => (current.value && !isLimbGroup(current.value) ? current.value : null)),
    trim: computed(() => (current.value ? trimOf(current.value) : isLame.value ? 'Lame' : undefined)),

    tapLimb(code: Limb | LimbGroup): void {
      if (mode.value === 'H') listed.value = code
      else if (isMistaken(code)) takeBack(code)
      else choose(code)
    },

    /** A routine trim without a word about feet was one of all feet. The first tap on a reason that came with them confirms it, the next one takes it back. */
    tapTrim(reason: SessionTrim): void {
      tapped = null
      if (!current.value) {
        setLame(reason === 'Lame' && !isLame.value)
        if (reason === 'Routine') choose('ALL')
        return unsaid.clear()
      }
      const feet = limbsIn(current.value)
      const isConfirmed = feet.filter((limb) => unsaid.delete(limb)).length > 0
      const next = trimOf(current.value) === reason && !isConfirmed ? undefined : reason
      for (const limb of feet) record()[limb].setTrim(next)
    },
  }
}
