import type { AnimalRecord, ScheduledTreatment } from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import { Chance } from './chance'
import type { Calendar } from './days'
import { plannedProduct, plannedService } from './products'

interface Plan {
  /** In English. */
  name: string
  volume: number
  /** Doses, and the days between them. */
  doses: number
  every: number
  isService?: true
}

const plans: readonly Plan[] = [
  { name: 'Calcium', volume: 1, doses: 2, every: 1 },
  { name: 'Vitamin E and selenium', volume: 20, doses: 1, every: 1 },
  { name: 'Meloxicam', volume: 15, doses: 3, every: 2 },
  { name: 'Cloprostenol', volume: 2, doses: 1, every: 1 },
  { name: 'Blood sample', volume: 1, doses: 1, every: 1, isService: true },
]

/** From the day before the week that histories are counted from to the end of the next one: every day has some that are due. */
const days = { first: -1, last: 12 }

/** What some cows still have to be given, whoever visits the farm next. */
export function plannedTreatments(animal: AnimalRecord, calendar: Calendar, culture: Culture): ScheduledTreatment[] {
  const chance = new Chance(`planned ${animal.ID}`)
  if (!animal.FertilityStats || !chance.is(0.5)) return []
  const { name, volume, doses, every, isService } = chance.pick(plans)
  const begin = chance.whole(days.first, days.last)
  return Array.from({ length: doses }, (_, dose): ScheduledTreatment => ({
    AnimalID: animal.ID,
    TreatmentID: chance.id(),
    ...(isService ? plannedService(name, culture) : plannedProduct(name, culture)),
    StartDate: calendar.ago(-begin - dose * every).slice(0, 10).split('-').reverse().join('/'),
    Volume: volume,
    BatchNo: '',
    Expiration: '',
    PersonAdministered: '',
    Dispensed: 'ToBeDelivered',
    confirmed: false,
  }))
}
