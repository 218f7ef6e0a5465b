/*
 * Runs repeated downloads of one made-up kind against fresh settings and checks which date each of
 * them sends.
 */
import { expect, test } from 'vitest'
import type { UtcTime } from '@/core/dates'
import { fetchKind, registerIncoming } from './exchange'
import { connection } from './statements'
import { SettingsModel, useSettings } from './user/settings'

test('once the practice has set its clock right, a download brings what changed since by that', async () => {
  connection.write = async () => {}
  useSettings(new SettingsModel())
  const asked: (string | null)[] = []
  let time: UtcTime = '2028-01-05T08:00:00.000Z'
  const kind = registerIncoming({
    operation: 'GetClients',
    permission: 'GetClients',
    date: 'LastGetClientsDate',
    async fetch(since) {
      asked.push(since)
      return { practice: 1, time }
    },
    store: async () => {},
  })
  await fetchKind(kind)
  time = '2027-01-05T09:00:00.000Z'
  // The first round still sends the 2028 date and clears it, as the answer's time lies before it;
  // the second sends null and stores the 2027 time, which the third sends.
  for (let hour = 0; hour < 3; hour++) await fetchKind(kind)
  expect(asked).toEqual([null, '2028-01-05T08:00:00.000Z', null, time])
})
