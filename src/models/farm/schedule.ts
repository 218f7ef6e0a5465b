import { shallowRef } from 'vue'
import { readDate } from '@/core/dates'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { FeedingRecord } from '@/data/contract/farm'
import { feedingColumns, type FeedingLine } from '@/data/feedingRow'
import { read, write } from '@/data/store'
import { FeedingSchedule } from '@/data/tables'
import { registerSettings, settings } from '@/data/user/settings'
import { lastTime } from './feeding'

/** For how many days a feeding stays on the device once it is over. Vets have none. */
export const usualExpiration = 30
export const feedingSettings = registerSettings((): { FeedingExpiration?: number } => (session.isBrisvo ? {} : { FeedingExpiration: usualExpiration }))

export interface PlannedFeeding extends FeedingLine {
  key: string
}

/** What the calendar shows. Who opens one reads its record. */
export const schedule = shallowRef<readonly PlannedFeeding[]>([])

export async function loadSchedule(): Promise<void> {
  // An update may still be filling the column.
  const rows = await read<{ ID: string; Line: string | null; Dirty: string; Data: string }>(
    'SELECT ID, Line, Dirty, iif(Line IS NULL, Data, NULL) AS Data FROM FeedingSchedule WHERE UPPER(TaskManagerID) = ? ORDER BY rowid',
    [session.currentUser],
  )
  const lineOf = ({ Line, Data }: (typeof rows)[number]): string => Line ?? feedingColumns(JSON.parse(Data) as FeedingRecord).Line
  const planned = rows.map((row) => ({ feeding: { ...(JSON.parse(lineOf(row)) as FeedingLine), key: row.ID }, isSent: row.Dirty !== 'true' }))
  const old = planned.filter(({ feeding, isSent }) => isSent && isOver(feeding)).map(({ feeding }) => feeding)
  await write(old.map(({ key }) => FeedingSchedule.deletion(['ID'], [key])), res.DeletingFeeds)
  schedule.value = planned.map(({ feeding }) => feeding).filter((feeding) => !old.includes(feeding))
}

/** Long enough ago that nobody looks for it. What it took stays taken. By the practice's clock: what a wrong one here deletes would not come again. */
function isOver(feeding: FeedingLine): boolean {
  const [last, now] = [lastTime(feeding), readDate(settings.LastGetFeedStoreDate)]
  return !!last && !!now && !last.isAfter(now.subtract(feedingSettings.now.FeedingExpiration ?? usualExpiration, 'day'))
}
