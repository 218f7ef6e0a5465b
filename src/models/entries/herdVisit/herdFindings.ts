// What the records of herd visits have to tell of their animals.
import { calendarDays, convertMonthYearDate, dayStart, isLater, readDate, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { isEntered, TryParseFloat } from '@/core/values'
import { stdProductsJSONUpperMap } from '@/data/libraries/lookups'
import { courseEnding } from '@/data/noteKeys'
import { _getAnimal } from '@/models/clients/animals'
import { getKeyForRes, stageByDay } from '@/models/clients/lactation'
import { payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { withdrawalFor } from '@/models/treatments/ProductApplication'
import { treatingOfProtocols, untreated, type Planned, type StoredProtocol, type Treating } from '@/models/treatments/treating'
import { herdVisitScans } from '@/static/breeding'
import { DataEntryFormTypes } from '@/static/forms'
import { dateInForce } from '../breeding/dateInForce'
import type { ConditionScore } from '../breeding/bodyCondition'
import { eventsOnDates, type Findings, type Found, type Scan } from '../findings'
import type { StoredAnimal } from './herdVisit'
import { toldDates } from '../breeding/known'
import { breedingDates } from '../visit'

/** What was found counts for the day, what was scanned and given for its hour. */
const found = ({ Animal: { UID, ID, ManagementID }, EventDate }: StoredAnimal): Found => ({ UID, ID, ManagementID, EventDate: dayStart(EventDate) ?? '' })

const datesIn = <List extends 'CalvingDate' | 'HeatService' | 'DryOff'>(
  animal: Pick<StoredAnimal, List>,
  list: List,
  field: keyof NonNullable<StoredAnimal[List]>[number],
): WallTime[] => (animal[list] ?? []).map((one) => String((one as Record<string, unknown>)[field as string] ?? '')).filter(readDate)

/** With two digits, as all other forms have it. */
function scoreOf({ VetTechBCS: [scored] = [] }: StoredAnimal): string {
  const score = TryParseFloat(scored?.Score, null)
  return score === null ? '' : score.toFixed(2)
}

/** Where a cow stood between two calvings. */
export type Cycle = Readonly<Pick<ConditionScore, 'CalvedDate' | 'DryDate' | 'Stage'>>

const isKnown = ({ Stage }: Partial<Cycle>): boolean => !!Stage && Stage !== 'Unknown'

/** As it was stored. Older records, and those of a cow whose herd wasn't on the device, leave it to what is known today. */
export const cycleOf = ({ CalvedDate = '', DryDate = '', Stage = null, ...animal }: StoredAnimal): Cycle =>
  isKnown({ Stage }) ? { CalvedDate, DryDate, Stage } : cycleNow(animal)

/** Where she stood when her record was stored, with the dates that it noted itself: what was taken out of it since was never known. */
export type CycleThen = Partial<Cycle> & Pick<StoredAnimal, 'CalvingDate' | 'DryOff'>

/** What was noted beside it counts before the practice's dates and those of other forms. `then`: what was stored, where she has gone on since. */
export function cycleNow(animal: StoredAnimal, then: CycleThen = {}): Cycle {
  const { EventDate, ...cow } = found(animal)
  const told = breedingDates(cow, DataEntryFormTypes.VetTech)
  const known = _getAnimal(animal.Animal.UID)
  const notedThen = [...datesIn(then, 'CalvingDate', 'CalveDate'), ...datesIn(then, 'DryOff', 'DryOffDate')]
  const until = (date: WallTime | null | undefined, before = ''): WallTime =>
    date && !isLater(date, EventDate) ? date : notedThen.includes(before) ? '' : before
  const noted = (dates: readonly WallTime[]): WallTime => dateInForce('', dates, EventDate).date
  const CalvedDate = noted(datesIn(animal, 'CalvingDate', 'CalveDate'))
    || dateInForce(until(known?.BCSStats?.Calved, then.CalvedDate), toldDates(told, 'Calving'), EventDate).date
  const DryDate = noted(datesIn(animal, 'DryOff', 'DryOffDate'))
    || dateInForce(until(known?.BCSStats?.DryOff, then.DryDate), toldDates(told, 'Dry Off'), EventDate).date
  if (isKnown(then) && then.CalvedDate === CalvedDate && then.DryDate === DryDate) return { CalvedDate, DryDate, Stage: then.Stage! }
  return { CalvedDate, DryDate, Stage: getKeyForRes(stageByDay(EventDate, CalvedDate, DryDate, known?.BCSStats?.PredictedCalving, known)) }
}

/** The shortest time since one of these days or since what the record says; 0 when it never happened. */
function latest(dates: readonly WallTime[], said: number | string | undefined, day: WallTime): number {
  const all = [...dates.map((date) => calendarDays(date, day) ?? -1).filter((days) => days >= 0), ...[TryParseFloat(said, 0)].filter((days) => days > 0)]
  return all.length ? Math.min(...all) : 0
}

/** A scan says what else was noted of the cow on the visit. */
function scansOf(animal: StoredAnimal): Scan[] {
  const about = { ...found(animal), EventDate: animal.EventDate ?? '' }
  const [served, heats] = [datesIn(animal, 'HeatService', 'ServiceDate'), datesIn(animal, 'HeatService', 'HeatDate')]
  return herdVisitScans.flatMap((list) => (animal[list] ?? []) as readonly Scan[]).map((scan) => ({
    ...scan,
    ...about,
    BCS: scoreOf(animal) || (scan.BCS ?? null),
    Services: TryParseFloat(scan.Services, 0) + served.filter((date) => !scan.CalvedDate || date > scan.CalvedDate).length,
    LastService: latest(served, scan.LastService, about.EventDate),
    LastHeat: latest(heats, scan.LastHeat, about.EventDate),
    HeatDate: [scan.HeatDate ?? '', ...heats].sort().at(-1)!,
    ServiceDates: [...(scan.ServiceDates ?? []), ...served],
  }))
}

export const herdFindings = {
  conditionScores: (
    animal: StoredAnimal,
  ) => (scoreOf(animal) ? [{ ...found(animal), ...cycleOf(animal), Score: scoreOf(animal), Comments: animal.VetTechBCS?.[0]?.Comment ?? '' }] : []),
  mobilityScores: (animal: StoredAnimal) =>
    (animal.Mobility ?? []).map(({ Score = null, vtLF: LF, vtRF: RF, vtLH: LH, vtRH: RH, CommentIDs, Comments: CommentNote }) => ({
      ...found(animal),
      Score,
      LF,
      RF,
      LH,
      RH,
      CommentIDs,
      CommentNote,
    })),
  scans: scansOf,
  breedingEvents: (animal: StoredAnimal) =>
    eventsOnDates(
      { ...found(animal), BCS: scoreOf(animal), Comments: animal.VetTechBCS?.[0]?.Comment ?? '' },
      {
        'Calving': datesIn(animal, 'CalvingDate', 'CalveDate'),
        'Heat': datesIn(animal, 'HeatService', 'HeatDate'),
        'Service': datesIn(animal, 'HeatService', 'ServiceDate'),
        'Dry Off': datesIn(animal, 'DryOff', 'DryOffDate'),
      },
    ),
  ketosisTests(animal: StoredAnimal) {
    const tests = [
      ...(animal.KetoBlood ?? []).map(({ Threshold = '', BHBA = '', Comments = '' }) => ({ SampleType: 'Blood', Threshold, Reading: BHBA, Comments })),
      ...(animal.KetoMilk ?? []).map(({ Result = '', Comments = '' }) => ({ SampleType: 'Milk', Threshold: '', Reading: Result, Comments })),
    ]
    return tests.map((test) => ({ ...found(animal), ...cycleOf(animal), BCS: scoreOf(animal) || null, ...test }))
  },
  weighings: (animal: StoredAnimal) =>
    (animal.HeightWeight ?? []).filter(({ Height = '', Weight = '' }) => isEntered(Height) || isEntered(Weight)).map((
      { Height = '', Weight = '', DOB = '', Comments = '' },
    ) => ({ ...found(animal), Height: String(Height), Weight: String(Weight), DOB, Stage: '', Notes: Comments })),
} satisfies { [Kind in keyof Findings]?: (animal: StoredAnimal) => readonly Findings[Kind][] }

type Given = NonNullable<StoredAnimal['Treatments']>[number]

/** Older records don't say what is a product. */
const isProduct = (
  { IsProduct, ProductId }: Given,
): boolean => (typeof IsProduct === 'boolean' ? IsProduct : stdProductsJSONUpperMap.value.has(upper(ProductId)))

const unitOf = ({ UnitID, Outer = '' }: Given) => (UnitID || Outer ? { ID: UnitID ?? '', Name: Outer } : undefined)

/** The products and services that an animal was given. What was only offered isn't told. */
export function givenOn({ Treatments = [] }: StoredAnimal, StartDate: WallTime): Pick<Treating, 'MultiTreatments' | 'Services'> {
  const given = Treatments.filter(({ IsTreated, Description }) => IsTreated && Description)
  return {
    MultiTreatments: given.filter(isProduct).map((product) => {
      const { Description = '', ProductId = '', Quantity = '', BN = '', ExpDate = '', Administer = '' } = product
      const Product = { value: Description, data: ProductId }
      const { meat, milk } = withdrawalFor(stdProductsJSONUpperMap.value.get(upper(ProductId)), Product)
      const Expiration = convertMonthYearDate(ExpDate)
      return {
        StartDate,
        Product,
        Quantity,
        Units: unitOf(product),
        BatchNo: BN,
        Expiration,
        Administer,
        WithdrawalMeat: meat,
        WithdrawalMilk: milk,
      }
    }),
    Services: given.filter((service) => !isProduct(service)).map((service) => {
      const { ProductId = '', Description = '', Quantity = '' } = service
      return { data: ProductId, value: Description, Quantity, Units: unitOf(service), IsConsentRequired: false, Dispensed: 'Delivered' }
    }),
  }
}

/** A scan and the note of a fresh cow may name the same protocol. Both courses count: the steps of the second have IDs of their own. */
function toldApart(records: readonly Treating[]): Treating[] {
  const courses = new Map<string, number>()
  const courseOf = (protocol: StoredProtocol): StoredProtocol => {
    const course = courses.get(upper(protocol.ID)) ?? 0
    courses.set(upper(protocol.ID), course + 1)
    return course ? { ...protocol, Steps: protocol.Steps.map((step) => ({ ...step, ID: step.ID + courseEnding(course) })) } : protocol
  }
  return records.map((record) => ({ ...record, Protocols: record.Protocols.map(courseOf) }))
}

/** What an animal was given: each scan's protocols begin by their own delay. */
export function treatingOfHerdVisit(entry: DataEntry): Treating[] {
  const animal = payloadOf<StoredAnimal>(entry)
  const about = { ...found(animal), EventDate: animal.EventDate || entry.DateTimeStamp }
  const given = givenOn(animal, about.EventDate)
  const protocols = toldApart(herdVisitScans.flatMap((list) => animal[list] ?? []).flatMap((scan) => treatingOfProtocols(entry, scan as Planned, about))).map((
    one,
  ): Treating => ({ ...one, DataType: 'WRAP' }))
  if (!given.MultiTreatments.length && !given.Services.length) return protocols
  return [
    { ...untreated, DataEntryType: entry.DataEntryType, DataType: 'WRAP', DataEntryID: entry.ID, ...about, ProtocolStartDate: about.EventDate, ...given },
    ...protocols,
  ]
}
