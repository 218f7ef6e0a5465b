import type { EventDisplayInfo } from '@fullcalendar/vue3'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { TaskLine } from '@/data/tasks'
import { viewLocation } from '@/logic/clients/position'
import { element, eventLines } from '@/ui/eventLines'
import { phoneLink } from '@/ui/links'

/** A link of its own: a tap on it doesn't open the task too. */
const link = (textContent: string, href: string, act?: () => void): Node => element('a', {
  textContent,
  href,
  onclick: (tap) => {
    tap.stopPropagation()
    if (!act) return
    tap.preventDefault()
    act()
  },
})

/** A task in the calendar's lists of days. Vets also see what it is about, where, and how to get there or ring. */
export function taskLines({ event, timeText }: EventDisplayInfo): { domNodes: Node[] } {
  const { type, place, client } = event.extendedProps as { type?: string; place?: string; client?: TaskLine['client'] }
  const texts = session.isBrisvo ? [type, place] : []
  const links = session.isBrisvo && client
    ? [
      client.Phone && link(client.Phone, phoneLink(client.Phone)),
      client.Latitude && client.Longitude && link(res.ViewLocation, '#', () => viewLocation(client.Latitude, client.Longitude)),
    ]
    : []
  return eventLines(
    timeText,
    event.title,
    ...texts.filter(Boolean).map((textContent) => element('span', { textContent })),
    element('span', {}, ...links.filter((one) => one instanceof Node)),
  )
}
