/*
 * Takes deleted visits and a database copy through log-ins on chosen days, with the device's clock
 * and the practice's set apart. Each log-in clears what has expired, so every step builds on the
 * files the last one left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { utcText } from '@/core/dates'
import { session } from '@/core/session'
import { listArchives } from '@/data/archive'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { clearHistoricBackups, keepDeleted, keyIn, listBackups } from './backups'

const phone = scriptedPlatform()
const visit = (ID: string) => ({ Tasks: [{ ID, Data: JSON.stringify({ Title: ID }) }] })
const listed = async () => (await listBackups()).map(keyIn)

function logIn(day: number, hour: number, year = 2027, practices = 2027): Promise<void> {
  // Months count from 0, so 2 is March.
  vi.setSystemTime(new Date(year, 2, day, hour))
  useSettings(new SettingsModel({ LastGetTasksDate: utcText(new Date(practices, 2, day, 8)) }))
  return clearHistoricBackups()
}

beforeEach(() => {
  usePlatform(phone)
  session.currentUser = 'ANN'
  // Only `Date` is faked: real timers still run, so awaited work can finish.
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
})
afterEach(() => void vi.useRealTimers())

test('backups stay for 30 days, those of an older version from their first log-in on', async () => {
  await phone.files.write('Delete_ANN', `${JSON.stringify(visit('OLD'))}\n{"half a li`)
  await phone.files.write('Brisvo/Archives/VetQUARVEL_01032027_1700_00000.db', 'copy')
  // The clock is years behind when they are put by.
  await logIn(1, 17, 2020)
  // The log-in wrote the generated ID into the file; without that, each reading would make
  // another.
  const [old] = await listBackups()
  await keepDeleted(visit('NEW'))
  // Restored, and deleted again.
  await keepDeleted(visit(old!.ID))
  // Three lines give two visits: the last one's key is the first one's ID, which hides the first.
  expect(await listed()).toEqual([old!.ID, 'NEW'])

  for (const [year, practices, why] of [[2028, 2027, 'the clock ran a year ahead'], [2027, 2028, 'the practice’s did']] as const) {
    await logIn(2, 9, year, practices)
    expect([await listed(), (await listArchives()).length], why).toEqual([[old!.ID, 'NEW'], 1])
  }
  // On 31 March the last expired day is 1 March, whatever the hour.
  for (const [day, visits, copies] of [[30, [old!.ID, 'NEW'], 1], [31, [], 0]] as const) {
    await logIn(day, 9)
    expect([await listed(), (await listArchives()).length]).toEqual([visits, copies])
  }
})
