import { emptyGuid, sameId, upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import { keyOfService } from '@/data/noteKeys'
import { DataEntryFormTypes as types, type FormType } from '@/static/forms'
import type { Copy } from './recorded'

// Two devices that don't know of each other score or advise the same cow, and charge for it on a line of their own. The practice keeps
// one of each, under the ID that it had first.

/** What a visit has once. */
interface Thing {
  key: string
  id: string
}

type Line = Readonly<Record<string, unknown>>

const linesIn = (value: unknown): readonly Line[] => (Array.isArray(value) ? (value as Line[]) : [])

/** Unknown animals go by what was typed. */
const animalKey = (uid: unknown, typed: unknown): string => (uid && !sameId(String(uid), emptyGuid()) ? upper(String(uid)) : upper(String(typed ?? '').trim()))

const animalOf = ({ Animal }: Line): string => animalKey((Animal as Line | undefined)?.UID, (Animal as Line | undefined)?.ID)

/** Whether a form gives each animal a single score. Of the others' records, the practice keeps all. */
const isScore: Readonly<Record<FormType, boolean>> = {
  ...{ [types.BCS]: true, [types.BackFat]: true, [types.Mobility]: true, [types.InternationalMobility]: true },
  ...{ [types.GeneralNotes]: false, [types.HeightsWeights]: false, [types.Treatments]: false, [types.DiagnosisTreatments]: false },
  ...{ [types.Lameness]: false, [types.FarmDynamic]: false, [types.Dermatitis]: false, [types.Udder]: false, [types.UdderFarm]: false },
  ...{ [types.Fertility]: false, [types.TCM]: false, [types.HeatService]: false, [types.BeefFertility]: false, [types.NewBeefFertility]: false },
  ...{ [types.CalfHealth]: false, [types.CalfWatch]: false, [types.VetTech]: false, [types.StandingIndex]: false, [types.LabCase]: false },
  ...{ [types.ExDxTxPx]: false, [types.SyndromicSurveillance]: false, [types.TreatmentTracker]: false },
}

/** Lists of a herd visit's cow that hold one score. */
const scoresOfCow = { VetTechBCS: 'DataID', Mobility: 'DataID' } as const

function recordsIn({ DataEntries, VetTech, Billing }: Copy): Thing[] {
  const scored = linesIn(DataEntries).filter(({ DataEntryType }) => isScore[Number(DataEntryType) as FormType])
  const cows = linesIn((VetTech as unknown as Line | null)?.AllVetTechs).map((cow) => ({ cow, animal: animalOf(cow) }))
  const advice = linesIn((Billing as unknown as Line | null)?.BillingAdvice)
  return [
    ...advice.map((one) => ({ id: String(one.ID), animal: animalOf(one), kind: `advice on ${upper(String(one.DNID))}` })),
    ...scored.map(({ ID, DataEntryType, UID, Name }) => ({ id: String(ID), animal: animalKey(UID, Name), kind: String(DataEntryType) })),
    ...cows.map(({ cow, animal }) => ({ id: String(cow.ID), animal, kind: 'cow' })),
    ...cows.flatMap(({ cow, animal }) =>
      Object.entries(scoresOfCow).flatMap(([list, id]) => linesIn(cow[list]).slice(0, 1).map((score) => ({ id: String(score[id]), animal, kind: list })))
    ),
  ].filter(({ animal }) => animal).map(({ id, animal, kind }) => ({ id, key: `${kind} ${animal}` }))
}

/** What the note says by itself of a form or a service, and what it knows of a record. */
function chargesIn({ DeliveryNotes: note }: Copy): Thing[] {
  const services = linesIn(note?.Services).filter(({ Manual, CaseID, Service }) => !Manual && !CaseID && !!Service)
  const records = linesIn((note?.ActivityManager as Line | undefined)?.ActivityItems).filter(({ Type }) => Type === 'DataEntry')
  return [
    ...services.map(({ ID, Service }) => ({ id: String(ID), key: keyOfService(Service as Parameters<typeof keyOfService>[0]) })),
    ...records.map(({ ID, DataEntryID }) => ({ id: String(ID), key: upper(String(DataEntryID)) })),
  ]
}

/** What a device sends, and what it had sent before, with the practice's IDs for what both have. */
export function withIDsOf(held: Copy, sent: Copy, base: Copy): readonly [sent: Copy, base: Copy] {
  // Lines name records: these come first.
  return [recordsIn, chargesIn].reduce<readonly [Copy, Copy]>(([now, before], thingsIn) => {
    const names = namesFor(thingsIn(held), [...thingsIn(now), ...thingsIn(before)])
    return names.size ? [renamed(now, names), renamed(before, names)] : [now, before]
  }, [sent, base])
}

/** The practice's IDs by the device's. What a device has beside the practice's own is something else. */
function namesFor(held: readonly Thing[], theirs: readonly Thing[]): ReadonlyMap<string, string> {
  const [there, known] = [held, theirs].map((things) => new Set(things.map(({ id }) => upper(id)))) as [Set<string>, Set<string>]
  const free = groupBy(held.filter(({ id }) => !known.has(upper(id))), ({ key }) => key)
  const names = new Map<string, string>()
  for (const { id, key } of theirs) {
    if (there.has(upper(id)) || names.has(upper(id))) continue
    const twin = free.get(key)?.shift()
    if (twin) names.set(upper(id), twin.id)
  }
  return names
}

const guids = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi

/** Also within payloads, which are text. */
const renamed = (copy: Copy, names: ReadonlyMap<string, string>): Copy =>
  JSON.parse(JSON.stringify(copy).replace(guids, (id) => names.get(upper(id)) ?? id)) as Copy
