import { upper } from '@/core/ids'
import { herdVisitScans } from '@/static/breeding'
import { courseEnding, courseOf, getTreatmentFakeProtocolID, ofEntry } from '../noteKeys'
import { isRecord, type Json } from './changes'

// What a note charges, records tell. A cow of a herd visit is told of part by part, and each device may have given her something:
// the note then has it by its place in the record that both have become.

/** Under which protocol a note has applications, and what their steps end with. */
type Place = readonly [protocol: string, ending: string]

/** A record, or a part of one that only changes as a whole. */
export interface Teller {
  says: string
  /** Of a part: where the note has what it tells of. */
  places?: readonly Place[]
}

/** What was recorded, by its IDs. */
export type Entries = ReadonlyMap<string, ReadonlyMap<string, Teller>>

/** The part under which a record stands that isn't told apart. */
export const whole = ''

export const isParted = (tellers: ReadonlyMap<string, Teller> | undefined): tellers is ReadonlyMap<string, Teller> => !!tellers && !tellers.has(whole)

const listIn = (record: Json, name: string): Json[] => ((record[name] ?? []) as unknown[]).filter(isRecord)

const protocolsIn = (scan: Json): string[] => {
  const held = listIn(scan, 'Protocols').map(({ ID }) => String(ID))
  return held.length ? held : ((scan.TreatmentProtocolIDs ?? []) as (string | null)[]).filter((id) => id !== null)
}

/** By the IDs of its parts. Who scores a cow changes nothing of what she was given. */
export function tellersIn(record: Json): ReadonlyMap<string, Teller> {
  if (!['Treatments', ...herdVisitScans].some((list) => list in record)) return new Map([[whole, { says: JSON.stringify(record) }]])
  const counts = new Map<string, number>()
  const next = (name: string): number => counts.set(name, (counts.get(name) ?? -1) + 1).get(name)!
  const placeOf = ({ IsProduct }: Json): Place => (IsProduct === false ? [ofEntry, String(next(ofEntry))] : [getTreatmentFakeProtocolID(next('')), ''])
  return new Map([
    ...listIn(record, 'Treatments').map((one) =>
      [upper(String(one.ID)), { says: JSON.stringify(one), places: one.IsTreated && one.Description ? [placeOf(one)] : [] }] as const
    ),
    ...herdVisitScans.flatMap((list) => listIn(record, list)).map((scan) =>
      [upper(String(scan.DataID)), { says: JSON.stringify(scan), places: protocolsIn(scan).map((id) => [id, courseEnding(next(upper(id)))] as const) }] as const
    ),
  ])
}

/** One application, apart from where the note has it. */
export interface Told {
  /** The part that tells of it, and which of its places is meant. */
  teller: string
  place: number
  step: string
  application: unknown
}

const nowhere = -1

/** What a line has of one record, by the parts that tell of it. */
export const toldApart = (tellers: ReadonlyMap<string, Teller>, part: Json): Told[] =>
  Object.entries(part).flatMap(([protocol, steps]) => (isRecord(steps) ? Object.entries(steps) : []).map(([id, application]): Told => {
    const [step, ending] = protocol === ofEntry ? ['', id] : courseOf(id)
    for (const [teller, { places = [] }] of tellers) {
      const place = places.findIndex((one) => upper(one[0]) === upper(protocol) && one[1] === ending)
      if (place !== nowhere) return { teller, place, step, application }
    }
    return { teller: protocol, place: nowhere, step: id, application }
  }))

/** The same as one part of a line again. */
export function toldTogether(tellers: ReadonlyMap<string, Teller>, told: readonly Told[]): Json {
  const part: Record<string, Json> = {}
  for (const { teller, place, step, application } of told) {
    const [protocol, ending] = tellers.get(teller)?.places?.[place] ?? [teller, '']
    ;(part[protocol] ??= {})[step + ending] = application
  }
  return part
}
