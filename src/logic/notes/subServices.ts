/*
 * Turns the parts of a service into the grouped and translated lines of a table. The parts are
 * first flattened, with their group's total on each; the columns then say how a part is sorted and
 * worded, and the arrangement names the columns to group and order by. Its keys must therefore
 * match those of the columns.
 */
import { sameId } from '@/core/ids'
import type { Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import { getNameFromId } from '@/data/libraries/names'
import { sum, type DN_Service, type DN_SubService } from '@/models/notes/note'
import { orderedServices } from '@/static/subServices'
import { arrange, type Column, type Line } from '@/ui/tableRows'

/** What a line of the table says: one part of a service, in a group of them. */
interface Part {
  group: Named
  name: Named
  quantity: number
  /** Of the whole group. */
  total: number
}

/**
 * An unknown ID gives -1, which + 1 turns into 0, so that || puts it behind the known ones: with
 * ten of them, at 11.
 */
const placeOf = ({ ID }: Named): number => (orderedServices.findIndex((one) => sameId(one.ID, ID)) + 1 || orderedServices.length + 1)

/**
 * The name stored with the part is the last resort, as it has only one language.
 */
const nameOf = ({ ID, Name }: Named, texts: Texts): string =>
  orderedServices.find((one) => sameId(one.ID, ID))?.text(texts) ?? getNameFromId('Lameness_Treatments', ID, texts) ?? Name

export function partsOf({ SubServices }: Pick<DN_Service, 'SubServices'>): Part[] {
  const totalOf = ({ Service }: DN_SubService): number => sum(SubServices.filter((one) => sameId(one.Service.ID, Service.ID)).map(({ Quantity }) => Quantity))
  // A part without a child service goes by the name of its group.
  return SubServices.map((one) => ({ group: one.Service, name: one.ChildService ?? one.Service, quantity: one.Quantity, total: totalOf(one) }))
}

export const partColumns = (texts: Texts): readonly Column<Part>[] => [
  {
    key: 'group',
    label: texts.SubServices,
    kind: 'number',
    value: ({ group }) => placeOf(group),
    text: ({ group, total }) => `${nameOf(group, texts)} (${total})`,
  },
  { key: 'place', label: '', kind: 'number', value: ({ name }) => placeOf(name), hidden: true },
  { key: 'name', label: texts.Name, value: ({ name }) => nameOf(name, texts) },
  { key: 'quantity', label: texts.Quantity, kind: 'number', main: true },
]

/**
 * Unknown services share the last place, so among them the name decides.
 */
export const partArrangement = { groupBy: 'group', orders: [{ key: 'place' }, { key: 'name' }] } as const

/** As a document lists them. */
export const partLines = (service: DN_Service, texts: Texts): Line<Part>[] => arrange(partsOf(service), partColumns(texts), partArrangement)
