/*
 * Gives a service's parts out of order and checks the German headings and cells that the
 * document's table makes of them.
 */
import { expect, test } from 'vitest'
import { textsOf } from '@/core/texts'
import { newService, type SubService } from '@/models/notes/note'
import { clawServices } from '@/static/subServices'
import { cellText } from '@/ui/tableRows'
import { partColumns, partLines } from './subServices'

test('what a service consists of is listed in its order, and in the language of the document', async () => {
  const { treatments, totalFeet, preventative, therapeutic } = clawServices
  const part = (group: { ID: string }, child: string, Quantity: number): SubService => ({
    Service: { ID: group.ID, Name: 'Group' },
    ChildService: { ID: child, Name: 'Bolus' },
    Quantity,
  })
  // The parts go in against the expected order, and one ID is in lower case, so its name and place
  // are found only if case is ignored.
  const SubServices = [part(treatments, 'own', 1), part(totalFeet, therapeutic.ID.toLowerCase(), 2), part(totalFeet, preventative.ID, 4)].map((one) => ({
    ...one,
    ID: '',
    ParentID: '',
    AnimalServiceMap: {},
  }))
  const german = await textsOf('de-de')
  const [name, quantity] = ['name', 'quantity'].map((key) => partColumns(german).find((column) => column.key === key)!)
  const lines = partLines(newService({ SubServices }), german).map(({ heading, row }) => heading ?? `${cellText(name!, row!)} ${cellText(quantity!, row!)}`)
  // The heading's 6 is 2 + 4. No list knows "own", so its stored name, Bolus, is what remains.
  expect(lines).toEqual(['Füße insgesamt (6)', 'Routine 4', 'Therapie 2', 'Behandlungen (1)', 'Bolus 1'])
})
