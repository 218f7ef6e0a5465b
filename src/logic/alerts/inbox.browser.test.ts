/*
 * Feeds items into the store while the clock passes midnight, and checks that the inbox's list
 * takes in the new day. The effect scope stands in for the page: useInbox watches until it is
 * stopped.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { alertsChanged } from '@/data/alerts'
import { write } from '@/data/store'
import { receiveAlerts } from '../../../test/fixtures/alerts'
import { openApp } from '../../../test/fixtures/app'
import { filteredAlerts, useInbox } from './inbox'

async function receive(ID: string, Date: string): Promise<void> {
  await receiveAlerts([{ ID, Title: ID, IsAlert: true, Date }])
  // The watcher in useInbox reacts to this count and works out the window of days anew.
  alertsChanged.value++
}
const listed = () => filteredAlerts.value.map(({ ID }) => ID)
const scope = effectScope()

beforeEach(async () => {
  await openApp()
  await write([{ sql: 'DELETE FROM Alerts', params: [] }], '')
  // Only Date is faked, so that the timers behind expect.poll keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 4, 22) })
  scope.run(useInbox)
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

test('what comes after midnight is listed', async () => {
  await receive('LATE', new Date(2027, 0, 4, 21).toISOString())
  await expect.poll(listed).toEqual(['LATE'])
  vi.setSystemTime(new Date(2027, 0, 5, 8))
  await receive('EARLY', new Date(2027, 0, 5, 7).toISOString())
  await expect.poll(listed).toEqual(['EARLY', 'LATE'])
})
