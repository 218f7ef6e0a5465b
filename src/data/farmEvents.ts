import { readDate } from '@/core/dates'
import { farmEventTypesJSON } from '@/static/clients'
import type { ClientRecord } from './contract/clients'
import type { FarmEventRecord, TaskFields } from './contract/tasks'

type ClientEvent = ClientRecord['Events'][number]

/** How a farm event stands among the client's own. */
export const asClientEvent = ({ Start, Type, Name }: FarmEventRecord): ClientEvent => ({
  Date: Start,
  Type: farmEventTypesJSON.find(({ ID }) => ID === Number(Type))?.Name ?? 'General',
  Name,
})

/** The client's own events with those on their way. The practice may have one of these already: an answer can get lost. */
export function withWaiting(events: readonly ClientEvent[], waiting: readonly FarmEventRecord[]): ClientEvent[] {
  const isKnown = (one: ClientEvent): boolean => events.some(({ Date, Name }) => Name === one.Name && isSameTime(Date, one.Date))
  return [...waiting.map(asClientEvent).filter((event) => !isKnown(event)), ...events]
}

/** The practice may write it with other digits. */
const isSameTime = (one: string, other: string): boolean => one === other || readDate(one)?.valueOf() === readDate(other)?.valueOf()

/** How long it takes, as tasks say it: in minutes. */
export const lengthOf = ({ Start, Finish }: Pick<FarmEventRecord, 'Start' | 'Finish'>): Pick<TaskFields, 'DurationType' | 'DurationValue'> => ({
  DurationType: 1,
  DurationValue: Math.max(1, readDate(Finish)?.diff(readDate(Start), 'minute') || 60),
})
