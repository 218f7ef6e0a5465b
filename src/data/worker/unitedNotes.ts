import type { DeliveryNoteRecord, NoteLine } from '../contract/tasks'
import { keyIn, newGuid, upper } from '@/core/ids'
import { groupBy, rounded } from '@/core/values'
import { isDelivered, rowOf } from '../noteKeys'
import { changed, isRecord, type Json } from './changes'
import { isParted, toldApart, toldTogether, whole, type Entries, type Told } from './tellers'
import { unitedPrescriptions } from './unitedPrescriptions'

// Two devices charge what they have recorded on lines that both of them may have changed. A line holds applications of many
// records: those of each record, or of each part of a cow's, come from the device whose record counts, and all quantities follow from them.

/** What the practice holds, what a device has, and what both had in common. */
export type States<T> = readonly [held: T, sent: T, base: T]
type Note = DeliveryNoteRecord | null | undefined
/** What was recorded, and last what has become of it. */
type Records = readonly [...States<Entries>, now: Entries]

const charging = { Products: 'AnimalTreatMap', Services: 'AnimalServiceMap' } as const
type Charging = keyof typeof charging

/** What one record, or a part of it, has brought onto one line. */
interface Share {
  entry: string
  /** The part of the record. */
  teller: string
  line: string
  kind: string
  part: unknown
}

/** Applications that differ in this never share a line. */
const kindOf = (line: NoteLine): string => JSON.stringify([rowOf(line), line.Dispensed ?? '', line.ChildPrescription ?? ''])

const partsOn = (line: NoteLine | undefined, name: Charging): [string, unknown][] => Object.entries((line?.[charging[name]] ?? {}) as Json)

function sharesIn(lines: readonly NoteLine[], name: Charging, entries: Entries): ReadonlyMap<string, Share[]> {
  const shares = lines.flatMap((line) => partsOn(line, name).flatMap(([entry, part]): Share[] => {
    const share = { entry, line: upper(line.ID), kind: kindOf(line) }
    const tellers = entries.get(upper(entry))
    return isParted(tellers)
      ? toldApart(tellers, part as Json).map((told) => ({ ...share, teller: told.teller, part: told }))
      : [{ ...share, teller: whole, part }]
  }))
  return groupBy(shares, ({ entry, teller }) => `${upper(entry)}|${teller}`)
}

/** Whose record tells what counts now. */
function tellingOf({ entry, teller }: Pick<Share, 'entry' | 'teller'>, records: Records): 'held' | 'sent' | 'both' | 'none' {
  const [held, sent, base, now] = records.map((all) => all.get(upper(entry))?.get(teller)?.says)
  if (now === undefined && (held ?? sent ?? base) !== undefined) return 'none'
  // What one device has deleted, and another one has changed, is there again as the other one had it.
  if (sent !== base || (held === undefined && sent !== undefined)) return 'sent'
  return held === base ? 'both' : 'held'
}

/** Of all that was recorded, as it counts now. */
function countedShares(name: Charging, lists: States<readonly NoteLine[]>, records: Records): Share[] {
  const [held, sent, base] = lists.map((list, index) => sharesIn(list, name, records[index]!)) as unknown as States<ReadonlyMap<string, Share[]>>
  const isMoved = (key: string): boolean => JSON.stringify(sent.get(key)) !== JSON.stringify(base.get(key))
  const counted = [...new Set([...held.keys(), ...sent.keys()])].flatMap((key) => {
    const telling = tellingOf((held.get(key) ?? sent.get(key))![0]!, records)
    if (telling === 'none') return []
    return (telling === 'sent' || (telling === 'both' && isMoved(key)) ? sent : held).get(key) ?? []
  })
  return [...groupBy(counted, ({ entry, line, kind }) => [upper(entry), line, kind].join('|')).values()].map((shares) => joinedShare(name, shares, records[3]))
}

function joinedShare(name: Charging, shares: readonly Share[], now: Entries): Share {
  const [first] = shares as [Share]
  const tellers = now.get(upper(first.entry))
  if (!isParted(tellers)) return first
  const part = toldTogether(tellers, shares.map((share) => share.part as Told))
  return { ...first, part: name === 'Services' ? { quantity: quantityIn(part), ...part } : part }
}

/** Lines name each edited field a second time, with "_" before it. */
const withFields = (line: NoteLine, fields: Json): NoteLine => ({
  ...line,
  ...Object.fromEntries(Object.entries(fields).flatMap(([name, value]) => [name, `_${name}`].filter((one) => one in line).map((one) => [one, value]))),
})

function unitedLines(name: Charging, lists: States<readonly NoteLine[]>, entries: Records): NoteLine[] {
  const shares = groupBy(countedShares(name, lists, entries), ({ line }) => line)
  const ids = new Set([...lists[0], ...lists[1]].map(({ ID }) => upper(ID)))
  return [...ids].flatMap((id) => {
    const [held, sent, base] = lists.map((list) => list.find(({ ID }) => upper(ID) === id))
    return splitLine(name, changed(held, sent, base) as NoteLine | undefined, [held, sent, base], shares.get(id) ?? [])
  })
}

/** One device may have given the line another batch, while the other one has added to it from the former. */
function splitLine(name: Charging, line: NoteLine | undefined, states: States<NoteLine | undefined>, shares: readonly Share[]): NoteLine[] {
  const isByHand = !!line && (!!line.Manual || !states.some((state) => partsOn(state, name).length))
  const kinds = new Map([
    ...(line && (isByHand || shares.some(({ kind }) => kind === kindOf(line))) ? [[kindOf(line), [] as Share[]] as const] : []),
    ...groupBy(shares, ({ kind }) => kind),
  ])
  return [...kinds].map(([kind, parts], index) => {
    const from = [line, states[1], states[0]].find((one) => one && kindOf(one) === kind)!
    const own = index ? withFields({ ...from, ID: newGuid() }, { Manual: false }) : from
    return withFields(own, {
      ID: own.ID,
      [charging[name]]: Object.fromEntries(parts.map(({ entry, part }) => [entry, part])),
      DataEntries: parts.map(({ entry }) => entry),
    })
  })
}

// ---------------------------------------------------------------- quantities

const sum = (numbers: readonly number[]): number => rounded(numbers.reduce((all, one) => all + one, 0))

/** Of an application, or of all that a record has brought. */
const quantityIn = (part: unknown): number => (!isRecord(part) ? 0 : 'quantity' in part ? Number(part.quantity) || 0 : sum(Object.values(part).map(quantityIn)))
const quantityOn = (line: NoteLine, name: Charging): number => sum(partsOn(line, name).map(([, part]) => quantityIn(part)))

/** What was recorded, and what each device has added to that by hand. */
const charged = (recorded: number, [held, sent, base]: States<number>): number => Math.max(0, sum([recorded, held, sent, -base]))

/** The fields that say how much is charged, worked out anew. `recorded` gives how much of it records tell. */
function withQuantities(
  line: NoteLine,
  names: readonly string[],
  recorded: (list: readonly NoteLine[]) => number,
  lines: readonly NoteLine[],
  states: States<readonly NoteLine[]>,
): NoteLine {
  const beyond = (list: readonly NoteLine[], name: string): number => (list[0] ? sum([Number(list[0][name]) || 0, -recorded(list)]) : 0)
  const isSaid = (name: string): boolean => line[name] !== null && line[name] !== undefined && line[name] !== ''
  return withFields(
    line,
    Object.fromEntries(
      names.filter(isSaid).map((name) => [name, charged(recorded(lines), states.map((list) => beyond(list, name)) as unknown as States<number>)]),
    ),
  )
}

function productsOf(lists: States<readonly NoteLine[]>, entries: Records): NoteLine[] {
  const lines = unitedLines('Products', lists, entries)
  const delivered = (group: readonly NoteLine[]): number =>
    sum(group.filter(({ Dispensed }) => isDelivered({ Dispensed })).map((line) => quantityOn(line, 'Products')))
  return lines.map((line) => {
    const groupIn = (list: readonly NoteLine[]): NoteLine[] => list.filter((one) => rowOf(one) === rowOf(line))
    const own = withFields(line, { Quantity: quantityOn(line, 'Products') })
    // Each line names what is charged for its whole group.
    return line.GroupKey
      ? withQuantities(
        own,
        ['GroupDeliveredQuantity', 'AutoFullPackGroupDeliveredQuantity'],
        delivered,
        groupIn(lines),
        lists.map(groupIn) as unknown as States<NoteLine[]>,
      )
      : own
  })
}

const servicesOf = (lists: States<readonly NoteLine[]>, entries: Records): NoteLine[] =>
  unitedLines('Services', lists, entries).map((line) => {
    const same = (list: readonly NoteLine[]): NoteLine[] => list.filter(({ ID }) => upper(ID) === upper(line.ID))
    const states = lists.map(same) as unknown as States<NoteLine[]>
    return withQuantities(
      withParts(line, states, entries),
      ['Quantity', 'AutoQuantity'],
      (list) => sum(list.map((one) => quantityOn(one, 'Services'))),
      [line],
      states,
    )
  })

const partsIn = ([line]: readonly NoteLine[]): NoteLine[] => (line?.SubServices ?? []) as NoteLine[]
const keyOfPart = ({ Service, ChildService }: NoteLine): string => [Service, ChildService].map((one) => upper((one as { ID?: string } | null)?.ID)).join('|')

/** Of what a service consists comes from the records, too: each has its share of each part. */
function withParts(line: NoteLine, states: States<readonly NoteLine[]>, records: Records): NoteLine {
  const lists = states.map((state) => groupBy(partsIn(state), keyOfPart))
  const keys = new Set(lists.slice(0, 2).flatMap((parts) => [...parts.keys()]))
  if (!keys.size) return line
  const SubServices = [...keys].flatMap((key) => {
    const [held, sent, base] = lists.map((parts) => parts.get(key)?.[0]) as unknown as States<NoteLine | undefined>
    const AnimalServiceMap = countedMap([held, sent, base].map((part) => (part?.AnimalServiceMap ?? {}) as Json) as unknown as States<Json>, records)
    const Quantity = sum(Object.values(AnimalServiceMap).map(quantityIn))
    return Quantity ? [{ ...(held ?? sent)!, AnimalServiceMap, Quantity }] : []
  })
  return { ...line, SubServices }
}

function countedMap([held, sent, base]: States<Json>, records: Records): Json {
  const partIn = (map: Json, entry: string): unknown => map[keyIn(map, entry)]
  const entries = new Map(Object.keys({ ...held, ...sent }).map((entry) => [upper(entry), entry]))
  const counted = [...entries.values()].map((entry) => {
    const telling = tellingOf({ entry, teller: whole }, records)
    const isSent = telling === 'sent' || (telling === 'both' && JSON.stringify(partIn(sent, entry)) !== JSON.stringify(partIn(base, entry)))
    return [entry, telling === 'none' ? undefined : partIn(isSent ? sent : held, entry)] as const
  })
  return Object.fromEntries(counted.filter(([, part]) => part !== undefined))
}

// ---------------------------------------------------------------- the whole note

const texts = ['ClientNotes', 'PracticeNotes']

/** Nobody's text takes the place of another's. */
function joinedText(held: string, sent: string, base: string): string {
  if (sent === base || held.includes(sent)) return held
  return base && held.includes(base) ? held.replace(base, () => sent) : held + sent
}

/** A number that one device has freed may still be in use on the other one. */
function prescriptionsOf(note: DeliveryNoteRecord, notes: States<Note>, entries: Records): Partial<DeliveryNoteRecord> {
  const Prescriptions = unitedPrescriptions(notes.map((one) => one?.Prescriptions ?? []) as unknown as States<NoteLine[]>, entries)
  const used = new Set(Prescriptions.map(({ PrescriptionNo }) => PrescriptionNo))
  return { Prescriptions, RedundantPrescriptionNos: ((note.RedundantPrescriptionNos ?? []) as string[]).filter((number) => !used.has(number)) }
}

export function unitedNote(notes: States<Note>, entries: Records): DeliveryNoteRecord {
  const note = changed(...notes) as DeliveryNoteRecord
  const joined = texts.filter((name) => note[name]).map((
    name,
  ) => [name, joinedText(...(notes.map((one) => String(one?.[name] ?? '')) as unknown as States<string>))])
  const linesIn = (name: Charging): States<readonly NoteLine[]> => notes.map((one) => one?.[name] ?? []) as unknown as States<NoteLine[]>
  return {
    ...note,
    ...Object.fromEntries(joined),
    Products: productsOf(linesIn('Products'), entries),
    Services: servicesOf(linesIn('Services'), entries),
    ...(notes.some((one) => one?.Prescriptions?.length) && prescriptionsOf(note, notes, entries)),
  }
}
