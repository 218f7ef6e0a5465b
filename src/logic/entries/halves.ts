import { computed, onScopeDispose, ref, shallowRef, type Component, type Ref } from 'vue'
import { res, type TextKey } from '@/core/texts'

/** What comes before the animals, as a half of the form's page of its own. It emits `record` to go on to them. */
export interface Preparation {
  content: Component
  /** Names the half, to which a tab leads at any time. Without a title something is chosen there, to which Done leads back. */
  title?: TextKey
}

/** What was chosen to be recorded: what each record has from then on, and the management group with which it begins. */
export interface Errand {
  carried: Readonly<Record<string, unknown>>
  group: string
}

interface Page {
  /** An entry was opened to be corrected. */
  isCorrection: boolean
  isBegun: boolean
  group: Ref<string | null>
  begin: (carried: object) => void
}

/** Leads from one half of a form's page to the other, and back. */
export function useHalves(preparation: Preparation | undefined, { isCorrection, isBegun, group, begin }: Page) {
  const isTitled = !!preparation?.title
  const half = ref<'prepare' | 'record'>(preparation && !isCorrection && !(isTitled && isBegun) ? 'prepare' : 'record')
  const errand = shallowRef<Errand | null>(null)
  /** The group that was chosen before is back afterwards. */
  let before: { group: string | null } | null = null
  function restoreGroup(): void {
    if (before) group.value = before.group
    before = null
  }
  onScopeDispose(restoreGroup)

  return {
    half,
    errand,
    tabs: computed(
      () => (isTitled && !isCorrection ? [{ ID: 'prepare' as const, Name: res[preparation!.title!] }, { ID: 'record' as const, Name: res.Record }] : []),
    ),
    /** Done leads here first. */
    back: isTitled || !preparation ? undefined : (): void => {
      restoreGroup()
      half.value = 'prepare'
    },
    record(chosen?: Errand): void {
      half.value = 'record'
      if (!chosen) return
      errand.value = chosen
      before = { group: group.value }
      group.value = chosen.group
      begin(chosen.carried)
    },
  }
}
