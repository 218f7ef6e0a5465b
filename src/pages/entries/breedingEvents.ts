/*
 * Registers the breeding events form, whose page is loaded on demand while its model is imported
 * at once. An entry holds a list of events in `Data`, and label, column and breeding events are
 * all derived from that list.
 */
import '@/logic/entries/bulls'
import { long } from '@/core/dates'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { registerForm, type AnimalEntryForm } from '@/logic/entries/forms'
import { breedingEventsReport } from '@/logic/reports/breedingEvents'
import type { BreedingEvent } from '@/models/entries/breedingEvents'
import { HeatService_Form, latestFirst } from '@/models/entries/HeatService_Form'
import { breedingEventTypes } from '@/static/breeding'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'
import { optionText } from '@/static/options'

const typeText = ({ Type }: { Type: string }): string => optionText(breedingEventTypes, Type)

export const breedingEventsForm = registerForm<AnimalEntryForm<HeatService_Form>>({
  type: DataEntryFormTypes.HeatService,
  title: 'BreedingEvents',
  route: '#HeatService',
  page: () => import('./BreedingEvents.vue'),
  isAvailable: () => isAccessible(solutions.HeatService),
  order: [10, 1],
  make: (payload) => new HeatService_Form(payload),
  // Events keep their stored order here; an empty list joins to an empty string and so shows the
  // dash.
  label: ({ Data }) => Data.map((event) => typeText(event)).join(', ') || '–',
  // `toSorted` returns a copy, so showing the latest first leaves the payload's own order alone.
  columns: () => [{ key: 'Data', label: res.Events, wide: true, value: ({ payload }) => payload.Data.toSorted(latestFirst).map((event) => `${typeText(event)}: ${long(event.Date) ?? ''}`).join(', ') }],
  report: breedingEventsReport,
  // The entry's fields come after the event's, so they win over equal names.
  breedingEvents: ({ ManagementID, ID, EventDate, Data }) => Data.map((event) => ({ ...event, ManagementID, ID, EventDate }) as BreedingEvent),
})
