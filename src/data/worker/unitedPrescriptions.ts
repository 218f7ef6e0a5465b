import { newGuid, upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import type { NoteLine } from '../contract/tasks'
import { notFinal } from '../noteKeys'
import { changed, type Json } from './changes'
import type { Entries } from './tellers'
import type { States } from './unitedNotes'

// A record is on one prescription. Two devices may have it on different ones, or treat further animals alike.

const recordsOn = (line: NoteLine): string[] => (line.DataEntries ?? []) as string[]
const isFinal = (line: NoteLine | undefined): line is NoteLine => !!line?.Pdf

/** Where one device has a record. */
interface Place {
  entry: string
  line: NoteLine
}

const placesIn = (lines: readonly NoteLine[]): ReadonlyMap<string, Place> =>
  new Map(lines.flatMap((line) => recordsOn(line).map((entry) => [upper(entry), { entry, line }] as const)))

const byId = (lines: readonly NoteLine[]): ReadonlyMap<string, NoteLine> => new Map(lines.map((line) => [upper(line.ID), line]))

/** A final one is a document: it stays whole. Where both devices have finalised the same one, there are two. */
function finalOnes([held, sent, base]: States<ReadonlyMap<string, NoteLine>>): NoteLine[] {
  return [...new Set([...held.keys(), ...sent.keys()])].flatMap((id) => {
    const [there, now, before] = [held.get(id), sent.get(id), base.get(id)]
    if (isFinal(there) && isFinal(now) && there.Pdf !== now.Pdf && !isFinal(before)) return [there, { ...now, ID: newGuid() }]
    // Whoever has changed that counts: it may have been opened again.
    const counted = (now?.Pdf || '') === (before?.Pdf || '') ? (there ?? now) : now
    return isFinal(counted) ? counted : []
  })
}

/** Where a record stands now: where the device has it whose record counts. Nowhere when it was deleted. */
function placeOf(id: string, records: readonly Entries[], places: States<ReadonlyMap<string, Place>>): Place | undefined {
  const [held, sent, base, now] = records.map((all) => all.get(id) && JSON.stringify([...all.get(id)!.values()].map(({ says }) => says)))
  if (now === undefined && (held ?? sent ?? base) !== undefined) return undefined
  const [there, here, before] = places.map((all) => all.get(id))
  const isMoved = upper(here?.line.ID) !== upper(before?.line.ID)
  return (sent !== base || (held === base && isMoved) ? here : there) ?? here ?? there
}

/** `records`: what was recorded there, here, and before, and last what has become of it. */
export function unitedPrescriptions(lists: States<readonly NoteLine[]>, records: readonly Entries[]): NoteLine[] {
  const known = lists.map(byId) as unknown as States<ReadonlyMap<string, NoteLine>>
  const places = lists.map(placesIn) as unknown as States<ReadonlyMap<string, Place>>
  const final = finalOnes(known)
  const done = new Set(final.flatMap(recordsOn).map(upper))
  const open = [...new Set([...places[0].keys(), ...places[1].keys()])].filter((id) => !done.has(id)).flatMap((id) => placeOf(id, records, places) ?? [])
  const ids = new Set(final.map(({ ID }) => upper(ID)))
  const numbers = new Set(final.map(({ PrescriptionNo }) => PrescriptionNo))
  const groups = groupBy(open, ({ line }) => `${upper(line.ID)}|${JSON.stringify(line.KeySet)}`)
  const openOnes = [...groups.values()].map((group): NoteLine => {
    const { line } = group[0]!
    const id = upper(line.ID)
    const one = { ...line, ...(changed(known[0].get(id), known[1].get(id), known[2].get(id)) as NoteLine | undefined) }
    const ID = ids.has(id) ? newGuid() : one.ID
    // No two may have the same number. The next device that goes on with the visit gives it one.
    const PrescriptionNo = numbers.has(one.PrescriptionNo) ? '' : one.PrescriptionNo
    ids.add(id)
    numbers.add(one.PrescriptionNo)
    const AnimalInfoMap = Object.fromEntries(group.map((place) => [place.entry, ((place.line.AnimalInfoMap ?? {}) as Json)[place.entry]]))
    return { ...one, ...notFinal, ID, PrescriptionNo, KeySet: line.KeySet, DataEntries: group.map(({ entry }) => entry), AnimalInfoMap }
  })
  return [...final, ...openOnes]
}
