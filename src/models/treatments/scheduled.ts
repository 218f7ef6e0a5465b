import { calendarDays, dayStart, startOfToday, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import type { ScheduledTreatment, TrackedTreatmentDTO, TreatmentTrackerRecord } from '@/data/contract/animals'
import { routeJSON, unitsJSON, type LookupPair } from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { _getAnimal, type Animal } from '../clients/animals'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { isSamePair, longestInBook, pairsInBook } from './withdrawalBook'
import { hasPracticeProducts } from './mode'
import type { Application } from './treating'

// What the practice has planned for its animals. The plan comes with them; what a visit says of it is recorded as updates.

/** A scheduled treatment as it stands now, with the lists' entries in place of their names. */
export interface TrackedTreatment extends Omit<ScheduledTreatment, 'TreatmentText' | 'VolumeType' | 'Route' | 'confirmed'> {
  Animal: Animal
  TreatmentText: LookupPair
  VolumeType: Named | undefined
  /** None when the practice has planned one that its list doesn't have: one has to be chosen before a product can be saved. */
  Route: Named | undefined
  Confirmed: boolean
  /** From the day of the record; negative when it is overdue. */
  DueDays: number
  /** It was handed over, and charged, before this visit. */
  HasExistingDeliveryNote: boolean
}

const isHandedOver = (type: string): boolean => type === 'Dispensed' || type === 'Administered'

/** By `TreatmentID`. Of several updates of one treatment the last one counts. */
export const latestUpdates = (updates: readonly TrackedTreatmentDTO[]): ReadonlyMap<string, TrackedTreatmentDTO> =>
  new Map(updates.map((update) => [upper(update.TreatmentID), update]))

type Updates = ReturnType<typeof latestUpdates>

/** Records hold a route's name alone. It stays when the list is in another language by now, or has lost it. */
const recordedRoute = (name: string): Named | undefined => routeJSON.value.find(({ Name }) => Name === name) ?? (name ? { ID: name, Name: name } : undefined)

/** All that is planned for these animals, the most urgent first: as it came from the practice, as other visits have left it, and as this one has. */
export function trackedTreatments(animals: readonly Animal[], day: WallTime | null, updates: Updates, elsewhere: Updates = new Map()): TrackedTreatment[] {
  const routes = new Map(routeJSON.value.map((route) => [route.Name, route]))
  const units = new Map(unitsJSON.value.map((unit) => [unit.Name, unit]))
  const from = day || startOfToday()

  function track(Animal: Animal, { confirmed, ...planned }: ScheduledTreatment): TrackedTreatment {
    const said = elsewhere.get(upper(planned.TreatmentID))
    // What a colleague has given meanwhile isn't due because somebody here had only corrected it.
    const before = said && (said.Confirmed || !confirmed) ? said : { ...planned, Confirmed: confirmed }
    const now = updates.get(upper(planned.TreatmentID)) ?? before
    const isRecorded = now !== before || before === said
    const { BatchNo, Expiration, WithdrawalMeat, WithdrawalMilk, PersonAdministered, Dispensed, Confirmed, Route, VolumeType } = now
    return {
      ...planned,
      Animal,
      BatchNo,
      Expiration,
      WithdrawalMeat,
      WithdrawalMilk,
      PersonAdministered,
      Dispensed,
      Confirmed,
      TreatmentText: typeof planned.TreatmentText === 'object' ? planned.TreatmentText : { value: planned.TreatmentText, data: planned.StandardProductID },
      Route: isRecorded ? recordedRoute(Route) : routes.get(Route),
      VolumeType: typeof VolumeType === 'string' ? units.get(VolumeType) : VolumeType,
      DueDays: calendarDays(from, planned.StartDate) ?? 0,
      HasExistingDeliveryNote: isHandedOver(before.Dispensed),
    }
  }
  return animals.flatMap((animal) => (animal.TrackedTreatments ?? []).map((treatment) => track(animal, treatment))).sort((one, other) =>
    one.DueDays - other.DueDays
  )
}

type TrackedPeriods = Pick<TrackedTreatment, 'WithdrawalMeat' | 'WithdrawalMilk'>

/** Given in another way, a product may have other periods. What somebody has typed meanwhile stays. */
export function periodsBy({ IsProduct, TreatmentText, Route }: TrackedTreatment, route: Named, typed: Partial<TrackedPeriods> = {}): Partial<TrackedPeriods> {
  if (!IsProduct || !country().hasWithdrawalBook || !pairsInBook(TreatmentText).length) return {}
  const [before, now] = [longestInBook(TreatmentText, Route), longestInBook(TreatmentText, route)]
  const held = { meat: typed.WithdrawalMeat ?? before.meat, milk: typed.WithdrawalMilk ?? before.milk }
  const isInBook = [before, ...pairsInBook(TreatmentText, Route)].some((pair) => isSamePair(pair, held))
  return isInBook ? { WithdrawalMeat: now.meat, WithdrawalMilk: now.milk } : {}
}

/** What keeps it from being saved. Only a product is given by a route, and has periods. */
export const problemsOf = (
  { Volume, Route, IsProduct, WithdrawalMeat, WithdrawalMilk }: Pick<TrackedTreatment, 'Volume' | 'Route' | 'IsProduct' | 'WithdrawalMeat' | 'WithdrawalMilk'>,
): Problems => ({
  ...((!TryParseFloat(Volume, 0) || (IsProduct && !Route)) && { Treatment: res.SelectedTreatmentIsInvalid }),
  ...(IsProduct && numberProblems({ WithdrawalMeat, WithdrawalMilk }, { WithdrawalMeat: { min: 0 }, WithdrawalMilk: { min: 0 } })),
})

/** What a visit says of it, as it is stored: in this order. `time`: when it was given, from which withdrawal periods count. */
export const updateOf = (treatment: TrackedTreatment, time: WallTime): TrackedTreatmentDTO => ({
  AnimalID: treatment.AnimalID,
  TreatmentID: treatment.TreatmentID,
  TreatmentText: treatment.TreatmentText.value,
  StartDate: time,
  Route: treatment.Route?.Name ?? '',
  Volume: treatment.Volume,
  VolumeType: treatment.VolumeType,
  ProdProcName: treatment.ProdProcName,
  ProdProcCode: treatment.ProdProcCode,
  StandardProductID: treatment.TreatmentText.data || treatment.StandardProductID,
  BatchNo: treatment.BatchNo,
  Expiration: treatment.Expiration,
  WithdrawalMeat: treatment.WithdrawalMeat,
  WithdrawalMilk: treatment.WithdrawalMilk,
  Dispensed: treatment.Dispensed,
  Confirmed: treatment.Confirmed,
  IsProduct: treatment.IsProduct,
  PersonAdministered: treatment.PersonAdministered,
  // One that was only planned until today is charged today.
  HasExistingDeliveryNote: treatment.HasExistingDeliveryNote && isHandedOver(treatment.Dispensed),
})

export const updatesIn = (entry: DataEntry): readonly TrackedTreatmentDTO[] => payloadOf<TreatmentTrackerRecord>(entry).UpdatedTreatments ?? []

/** What an entry brings onto the delivery note. What was charged before the visit, and isn't given in it, comes on no other note. */
export const applicationsOfTracker = (entry: DataEntry): Application[] =>
  [...latestUpdates(updatesIn(entry)).values()].filter(({ Confirmed, HasExistingDeliveryNote }) => Confirmed || !HasExistingDeliveryNote).map((update) =>
    applicationOf(entry, update)
  )

/** The note knows it by its animal and its `TreatmentID`. */
function applicationOf({ ID }: DataEntry, update: TrackedTreatmentDTO): Application {
  const { IsProduct, TreatmentText, StandardProductID, ProdProcCode, ProdProcName, StartDate } = update
  const quantity = TryParseFloat(update.Volume, 0)
  const day = dayStart(StartDate) ?? ''
  const animal = _getAnimal(update.AnimalID)
  return {
    kind: IsProduct ? 'product' : 'procedure',
    entry: ID,
    protocol: update.AnimalID,
    step: update.TreatmentID,
    quantity,
    totalQuantity: quantity,
    Product: StandardProductID ? { value: TreatmentText, data: StandardProductID } : TreatmentText,
    PracticeProduct: IsProduct && ProdProcCode && hasPracticeProducts() ? { value: ProdProcName || TreatmentText, data: ProdProcCode } : null,
    name: TreatmentText,
    Units: update.VolumeType ?? null,
    Route: recordedRoute(update.Route) ?? null,
    BatchNo: update.BatchNo,
    Expiration: update.Expiration,
    Dispensed: IsProduct ? update.Dispensed : isHandedOver(update.Dispensed) ? 'Delivered' : 'ToBeDelivered',
    ChildPrescription: '',
    PackSize: null,
    Administer: update.PersonAdministered,
    time: StartDate,
    day,
    lastDay: day,
    showTime: false,
    WithdrawalMeat: TryParseFloat(update.WithdrawalMeat, null),
    WithdrawalMilk: TryParseFloat(update.WithdrawalMilk, null),
    isCascade: false,
    isConsentRequired: false,
    animal: animal ? { AnimalID: animal.AnimalID, ManagementID: animal.ManagementID } : undefined,
  }
}
