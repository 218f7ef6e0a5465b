/*
 * Lists breeding events by animal, the latest first, with what is special to a type of event
 * gathered into one column of text. Calvings and services have their answers spelled out with the
 * question before them; for other types that column holds just the comment.
 */
import { calendarDays } from '@/core/dates'
import type { Texts } from '@/core/texts'
import { animalName } from '@/models/clients/names'
import type { BreedingEvent } from '@/models/entries/findings'
import { breedingEventTypes } from '@/static/breeding'
import { calfHealthOptions, calvingCodes, cowHealthOptions } from '@/static/calving'
import { optionText, type Option } from '@/static/options'
import { tableOf, type Parts } from './report'

/** "Calf Health: Weak". Where nobody knew, the answer names its question itself. */
function answer(question: string, options: readonly Option[], value: string | undefined, texts: Texts): string {
  // Undefined means that there is no answer at all, and nothing is printed. An empty string is an
  // answer too, and goes on to the options.
  if (value === undefined) return ''
  const text = optionText(options, value, texts)
  return value ? `${question}: ${text}` : text
}

/**
 * Unlike answer, this treats an empty text as missing, so no question is left standing without its
 * reply.
 */
const named = (question: string, text: string | undefined): string => (text ? `${question}: ${text}` : '')

function details({ Type, Comment, Method, BullName, ...event }: BreedingEvent, texts: Texts): string {
  // Only types listed here get labelled details. A method other than "Bull" reads as AI, but a
  // missing one is left out.
  const asked: Partial<Record<typeof Type, string[]>> = {
    Calving: [
      answer(texts.CalvingCode, calvingCodes, event.CalvingCode, texts),
      answer(texts.CowHealth, cowHealthOptions, event.CowHealth, texts),
      answer(texts.CalfHealth, calfHealthOptions, event.CalfHealth, texts),
    ],
    Service: [named(texts.Method, Method && (Method === 'Bull' ? texts.Bull : texts.Ai)), named(texts.BullName, BullName)],
  }
  // Empty entries are dropped before joining, so no stray commas appear: a service with only a
  // bull and a comment gives two entries and one comma. The comment gets its label only here,
  // where it follows other answers.
  return asked[Type] ? [...asked[Type], named(texts.Comments, Comment)].filter(Boolean).join(', ') : Comment
}

export const parts: Parts<BreedingEvent> = (events, texts) => [{
  title: 'BreedingEvents',
  tables: [tableOf<BreedingEvent>({
    rows: events,
    groupBy: 'Animal',
    orders: [{ key: 'Date', descending: true }],
    columns: [
      { key: 'Animal', label: texts.AnimalID, value: ({ ManagementID, ID }) => animalName({ ManagementID, AnimalID: ID }) },
      { key: 'Type', label: texts.Type, text: ({ Type }) => optionText(breedingEventTypes, Type, texts) },
      { key: 'Date', label: texts.Date, kind: 'date', main: true },
      { key: 'Days', label: texts.DaysBefore, kind: 'number', value: ({ Date, EventDate }) => calendarDays(Date, EventDate) },
      { key: 'BCS', label: texts.BCS, kind: 'number' },
      { key: 'Details', label: texts.FurtherInformation, wide: true, value: (event) => details(event, texts) },
      // In most languages the usual word for it is that of the event's own date.
      { key: 'EventDate', label: texts.EventDateOfRecord, kind: 'date' },
    ],
  })],
}]
