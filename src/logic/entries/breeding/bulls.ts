import { addBulls } from '@/models/clients/store'
import { taskModel } from '@/models/tasks/current'
import { followEntries } from '@/models/tasks/entries'
import type { LookupItem } from '@/ui/fields/matching'
import { findingsIn } from '../findings'

/** The bulls that the client of the open task is known to use, and those named since. */
export function bullsLookup(named: readonly string[]): LookupItem[] {
  const known = taskModel.value?.Client?.Holdings.flatMap(({ Bulls }) => Bulls) ?? []
  return [...new Set([...known, ...named])].map((value) => ({ value, data: value }))
}

/** A bull that a service names for the first time is remembered with it. */
followEntries(({ Client }, changes, batch) => {
  if (!Client?.Holdings.length) return
  const services = changes.flatMap(({ after }) => (after ? findingsIn(after, 'breedingEvents') : [])).filter(({ Type }) => Type === 'Service')
  const named = new Set(services.map(({ BullName }) => BullName?.trim() ?? ''))
  const added = [...named].filter((name) => name && !Client.Holdings.some(({ Bulls }) => Bulls.includes(name)))
  if (added.length) return addBulls(Client, added, batch)
})
