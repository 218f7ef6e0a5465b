import { computed, ref, shallowRef, watch } from 'vue'
import { backCloses } from '@/core/back'
import { ask } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { sameId } from '@/core/ids'
import { format, res } from '@/core/texts'
import type { Named } from '@/core/values'
import { registerSettings } from '@/data/user/settings'
import type { Lameness_Form, Lameness_Hoof } from '@/models/entries/feet/claws'
import { taskModel } from '@/models/tasks/current'
import { isLamenessUnknownClaw, zoneText } from '@/static/claws'
import { isLimbGroup, limbsIn, type Limb, type LimbGroup } from '@/static/limbs'

/** Looking at the history, trimming as a routine, or working on what was found. */
export type Mode = 'H' | 'P' | 'T'

/** The visit on which every cow gets a preventative trim. */
export const trimming = registerSettings(() => ({ DefaultTrimVisit: '' }))

/** With what a new record begins. */
export const byDefault = (): Pick<Lameness_Form, 'DefaultPreventative'> => ({
  DefaultPreventative: !!taskModel.value && sameId(trimming.now.DefaultTrimVisit, taskModel.value.getID()),
})

/** In which a cow begins, until the app is closed. */
const startMode = ref<Mode>('T')

/** What was recorded decides where a correction goes on. */
function modeFor({ feet, DefaultPreventative }: Lameness_Form): Mode {
  const recorded = DefaultPreventative ? [] : feet.filter((foot) => !foot.isBlank)
  if (!recorded.length) return startMode.value
  return recorded.every((foot) => foot.Preventative) ? 'P' : 'T'
}

/** What the limb buttons and the picture of the claws do to the record on screen. */
export function useClaws(record: () => Lameness_Form) {
  const mode = ref<Mode>('T')
  /** The foot that is worked on. */
  const limb = ref<Limb | null>(null)
  /** The zone whose findings are open. */
  const area = shallowRef<Named | null>(null)
  const lastArea = shallowRef<Named | null>(null)
  /** Whose history is listed; without any, that of all. */
  const listed = ref<readonly Limb[]>([])
  backCloses(() => !!area.value, () => void (area.value = null))

  function choose(next: Limb | null, zone: Named | null = null): void {
    limb.value = next
    area.value = zone
    lastArea.value = zone
  }

  function setMode(next: Mode): void {
    mode.value = next
    choose(null)
  }

  /** Which feet one tap has marked as trimmed: a second one takes that back. */
  let marked: { by: LimbGroup | 'default'; feet: readonly Limb[] } | null = null

  watch(record, (now) => {
    marked = null
    setMode(modeFor(now))
    listed.value = []
  }, { immediate: true })

  const mayEmpty = async (foot: Lameness_Hoof): Promise<boolean> =>
    foot.isBlank
    || ask(
      format(
        res.ThisWillRemoveTheFORMATO0FORMATCDetailsRelatedToTheFORMATO1FORMATCLimb,
        foot.Preventative ? res.Preventative : res.Therapeutic,
        res[foot.Name],
      ),
      res.OK,
      res.Cancel,
    )

  async function mark(by: LimbGroup | 'default', all: readonly Limb[]): Promise<void> {
    const feet: Limb[] = []
    for (const one of all) {
      if (record().foot(one).Preventative || !(await mayEmpty(record().foot(one)))) continue
      record().addPreventiveHoof(one)
      feet.push(one)
    }
    marked = { by, feet }
  }

  /** False when that has marked none of them. */
  function unmark(by: LimbGroup | 'default'): boolean {
    const feet = marked?.by === by ? marked.feet.filter((one) => record().foot(one).Preventative) : []
    for (const one of feet) record().deletePreventativeHoof(one)
    marked = null
    return feet.length > 0
  }

  async function trim(code: Limb | LimbGroup): Promise<void> {
    if (isLimbGroup(code)) return unmark(code) ? undefined : mark(code, limbsIn(code))
    if (record().foot(code).Preventative) record().deletePreventativeHoof(code)
    else if (await mayEmpty(record().foot(code))) record().addPreventiveHoof(code)
  }

  async function treat(one: Limb): Promise<void> {
    const foot = record().foot(one)
    if (one === limb.value) {
      if (area.value) return void (area.value = null)
      if (!foot.isOnlyTrimmed && !(await mayEmpty(foot))) return
      record().deletePreventativeHoof(one)
      return choose(null)
    }
    if (foot.Preventative && !(await mayEmpty(foot))) return
    record().addTherapeuticHoof(one)
    choose(one)
  }

  function list(code: Limb | LimbGroup): void {
    if (isLimbGroup(code)) listed.value = limbsIn(code)
    else listed.value = listed.value.includes(code) ? listed.value.filter((one) => one !== code) : [...listed.value, code]
  }

  return {
    mode,
    setMode,
    startMode,
    limb,
    area,
    lastArea,
    listed,
    foot: computed(() => limb.value && record().foot(limb.value)),
    chosen: computed(
      (): readonly Limb[] => (mode.value === 'H' ? listed.value : mode.value === 'P' ? record().PreventativeHoof : limb.value ? [limb.value] : []),
    ),

    async tapLimb(code: Limb | LimbGroup): Promise<void> {
      if (mode.value === 'H') list(code)
      else if (mode.value === 'P') await trim(code)
      else for (const one of limbsIn(code)) await treat(one)
    },

    /** Of what is recorded there already the user is asked whether it was wrong. */
    async tapZone(ID: string): Promise<void> {
      const foot = record().foot(limb.value!)
      const known = foot.findArea(ID)
      const zone = { ID, Name: zoneText(ID) }
      if (known && (await ask(res.ThisWillRemoveAllDetailsRelatedToThisAreaAreYouSure, res.Remove, res.Correct))) {
        foot.removeArea(ID)
        lastArea.value = zone
      } else choose(limb.value, zone)
    },

    /** What is recorded opens where it was recorded. */
    open(foot: Lameness_Hoof, { ID, Name }: Named): void {
      setMode(foot.Preventative ? 'P' : 'T')
      if (!foot.Preventative) choose(foot.Name, isLamenessUnknownClaw(ID) ? null : { ID, Name })
    },

    /** Turned off, it leaves a cow who began with it as she is, and the next one untrimmed. */
    async trimAllByDefault(isOn: boolean): Promise<void> {
      // A look at another form or a restart doesn't end it: the next cows are only tapped.
      trimming.change({ DefaultTrimVisit: isOn ? taskModel.value!.getID() : '' }).catch(BrisvoErrorHandler)
      record().DefaultPreventative = isOn
      const isChosen = record().hasAnimal()
      if (isOn) await mark('default', limbsIn('ALL').toReversed())
      else if (isChosen) unmark('default')
      else { for (const { Name, Preventative } of record().feet) if (Preventative) record().deletePreventativeHoof(Name) }
      // Who is chosen afterwards was trimmed.
      if (!isChosen) marked = null
    },
  }
}
