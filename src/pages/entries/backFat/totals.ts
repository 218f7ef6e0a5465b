import { computed, shallowRef } from 'vue'
import type { BackFat, Totals } from '@/models/entries/breeding/backFat'
import { taskModel } from '@/models/tasks/current'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import type { BackFatScore } from '@/static/backFat'
import { DataEntryFormTypes } from '@/static/forms'

const measured = (): readonly DataEntry[] => (taskModel.value ? entriesOf(taskModel.value, DataEntryFormTypes.BackFat) : [])
const earlier = shallowRef<ReadonlySet<string>>(new Set())

/** The screen was opened: what there is by now doesn't count. */
export const countAnew = (): void => void (earlier.value = new Set(measured().map(({ ID }) => ID)))

/** How the cows that were measured since then lie to their target, as their records stand now. */
export const totals = computed((): Totals => {
  const scores = measured().filter(({ ID }) => !earlier.value.has(ID)).map((entry) => payloadOf<BackFat>(entry).Score)
  const count = (score: BackFatScore): number => scores.filter((one) => one === score).length
  return { Below: count('BELOW'), Target: count('TARGET'), Above: count('ABOVE') }
})
