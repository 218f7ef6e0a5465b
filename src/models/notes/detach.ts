import { sameId } from '@/core/ids'
import { getGroupKey, inGroups, isDelivered, quantityOf, sum, type DN_Product, type DN_Service, type Note, type ServiceMap, type TreatMap } from './note'

/** An application by the keys under which a line holds it. */
export interface Held {
  entry: string
  protocol: string
  step: string
}

type Steps = Readonly<Record<string, Readonly<Record<string, { readonly quantity: number }>>>>

/** The applications of one record without those that go; null when none of them does. */
function remaining(protocols: Steps, entry: string, gone: readonly Held[]): Steps | null {
  const goes = (protocol: string, step: string): boolean =>
    gone.some((one) => sameId(one.entry, entry) && sameId(one.protocol, protocol) && sameId(one.step, step))
  if (!Object.entries(protocols).some(([protocol, steps]) => Object.keys(steps).some((step) => goes(protocol, step)))) return null
  const left = Object.entries(protocols).map(([protocol, steps]) =>
    [protocol, Object.fromEntries(Object.entries(steps).filter(([step]) => !goes(protocol, step)))] as const
  )
  return Object.fromEntries(left.filter(([, steps]) => Object.keys(steps).length))
}

/**
 * Takes deleted applications from their lines. These stay, with what they charge for, as if the user had written them: only
 * the user knows whether it was the record that was wrong, or also what was given.
 */
export function detach(note: Note, gone: readonly Held[]): Note {
  const changed = new Map(note.Products.flatMap((line) => detachedProduct(line, gone)).map((line) => [line.ID, line]))
  const lines = note.Products.map((line) => changed.get(line.ID) ?? line)
  const touched = [...inGroups(lines)].filter(([, group]) => group.some(({ ID }) => changed.has(ID)))
  const recorded = new Map(touched.map(([key, group]) => [key, sum(group.filter(isDelivered).map(quantityOf))]))
  return {
    ...note,
    // What is charged beyond what is still recorded counts as added by hand.
    Products: lines.map((line) => ({ line, left: recorded.get(getGroupKey(line)) })).map((
      { line, left },
    ) => (left === undefined ? line : { ...line, AutoFullPackGroupDeliveredQuantity: left })),
    Services: note.Services.map((line) => detachedService(line, gone)),
    ActivityItems: note.ActivityItems.filter((item) =>
      !gone.some(({ entry, protocol, step }) => sameId(entry, item.DataEntryID) && sameId(protocol, item.TreatmentProtocolID) && sameId(step, item.StepID))
    ),
  }
}

function detachedProduct(line: DN_Product, gone: readonly Held[]): DN_Product[] {
  const maps = Object.entries(line.AnimalTreatMap).map(([entry, protocols]) => ({ entry, protocols, left: remaining(protocols, entry, gone) }))
  if (!maps.some(({ left }) => left)) return []
  const AnimalTreatMap: TreatMap = Object.fromEntries(
    maps.map(({ entry, protocols, left }) => [entry, left ?? protocols] as const).filter(([, protocols]) => Object.keys(protocols).length),
  )
  return [{
    ...line,
    Manual: true,
    AnimalTreatMap,
    DataEntries: line.DataEntries.filter((id) => Object.keys(AnimalTreatMap).some((entry) => sameId(entry, id))),
  }]
}

function detachedService(line: DN_Service, gone: readonly Held[]): DN_Service {
  const maps = Object.entries(line.AnimalServiceMap).map(([entry, { quantity: _quantity, ...protocols }]) => ({
    entry,
    left: remaining(protocols as Steps, entry, gone),
  }))
  if (!maps.some(({ left }) => left)) return line
  const part = (left: Steps): ServiceMap[string] => ({
    quantity: sum(Object.values(left).flatMap((steps) => Object.values(steps).map(({ quantity }) => quantity))),
    ...left,
  })
  const AnimalServiceMap: ServiceMap = Object.fromEntries(
    maps.flatMap(({ entry, left }) => (!left ? [[entry, line.AnimalServiceMap[entry]!]] : Object.keys(left).length ? [[entry, part(left)]] : [])),
  )
  return {
    ...line,
    Manual: true,
    AutoQuantity: sum(Object.values(AnimalServiceMap).map(({ quantity }) => quantity)),
    AnimalServiceMap,
    DataEntries: Object.keys(AnimalServiceMap),
  }
}
