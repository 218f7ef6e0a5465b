import { convertMonthYearDate, isLater, localText, readDate, type WallTime } from '@/core/dates'
import { emptyGuid, sameId, upper } from '@/core/ids'
import { groupBy, removeHyphensSpacesAndLowerCase as plain, type Named } from '@/core/values'
import type { FarmCourse } from '@/data/contract/farm'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { chosenForUdder, treatingOfChoice, type UdderTreatment } from '../treatments/choice'
import type { Course } from '../treatments/course'
import { stepDate } from '../treatments/protocols'
import { untreated, type StoredLine, type StoredProtocol, type Treating } from '../treatments/treating'
import type { FarmTreatments, TreatedAnimal } from './farmTreatments'
import { recordIn } from './udder/given'

// What farmers have given to their animals, on whichever of their forms, as everybody else hears of it.

const isListed = (id: string | null | undefined): id is string => !!id && !sameId(id, emptyGuid())

/** A stored treatment. Older ones lack some of it. */
export type Given = Readonly<Partial<TreatedAnimal>>

/** An animal that isn't in the herd's list goes by what was typed. */
export const animalOf = ({ UID, ID = '' }: Given): string => (isListed(UID) ? upper(UID) : plain(ID))

/** What a record has given, by animal. Older ones hold many animals. */
export const byAnimal = <Line extends Given>({ TreatedAnimalResults = [] }: { readonly TreatedAnimalResults?: readonly Line[] }): Line[][] => [
  ...groupBy(TreatedAnimalResults, animalOf).values(),
]

/** A stored record without what one of its animals got. */
export const withoutDoses = <Record extends Partial<Pick<FarmTreatments, 'TreatedAnimalResults'>>>(
  record: Record,
  doses: readonly TreatedAnimal[],
): Record => ({
  ...record,
  TreatedAnimalResults: record.TreatedAnimalResults?.filter(({ TID }) => !doses.some((dose) => sameId(dose.TID, TID))),
})

/** One from the list, or the name that somebody has typed. */
export const productOf = ({ TreatmentID, TreatmentName = '' }: Given): NonNullable<StoredLine['Product']> =>
  isListed(TreatmentID) ? { data: TreatmentID, value: TreatmentName } : TreatmentName

/** In the words of all other courses. The same number is another unit in each of its two fields. */
export const farmersCourse = ({ Course_Every = '', Course_Every_Duration, Course_For = '', Course_For_Duration }: Partial<FarmCourse>): Course => ({
  Course_Every,
  Course_Every_Duration: ({ 1: 'Minutes', 2: 'Hours' } as const)[Number(Course_Every_Duration)] ?? 'Days',
  Course_For,
  Course_For_Duration: ({ 1: 'Hours', 4: 'Weeks' } as const)[Number(Course_For_Duration)] ?? 'Days',
})

const named = (ID: string | null | undefined, Name = ''): Named | undefined => (ID || Name ? { ID: ID ?? '', Name } : undefined)

/** What a farmer has recorded was given. */
const given = 'Administered'

const lineOf = (one: Given, EventDate: WallTime): StoredLine => {
  const start = readDate(one.TreatmentDate)
  return {
    TID: one.TID,
    Product: productOf(one),
    Quantity: one.Dosage,
    Units: named(one.UnitId, one.Unit),
    Route: named(one.RouteId, one.Route),
    BatchNo: one.BatchNo,
    Expiration: convertMonthYearDate(one.Expiration ?? ''),
    WithdrawalMeat: one.WithdrawalMeat,
    WithdrawalMilk: one.WithdrawalMilk,
    Administer: one.Administer,
    Reason: named(one.ReasonId, one.Reason) ?? '',
    TreatmentMode: one.TreatmentMode ?? 'T',
    Dispensed: given,
    Course: one.Course,
    ...farmersCourse(one),
    StartDate: start ? localText(start) : EventDate,
  }
}

/** Of the treatments form. */
export function treatingOfFarm(entry: DataEntry): Treating[] {
  const record = recordIn(entry)
  return byAnimal(payloadOf<FarmTreatments>(entry)).map((lines): Treating => {
    const { UID = '', ID = '', ManagementID = '' } = lines[0]!
    return {
      ...untreated,
      ...record,
      UID,
      ID,
      ManagementID,
      ProtocolStartDate: record.EventDate,
      MultiTreatments: lines.map((one) => lineOf(one, record.EventDate)),
    }
  })
}

/** Of a protocol, only what was due by then: the farmer is asked for the rest on its day. */
const begun = (protocol: StoredProtocol, start: WallTime): StoredProtocol => ({
  ...protocol,
  Steps: protocol.Steps.map((step) => ({ ...step, Dispensed: isLater(stepDate(start, step), start) ? null : given })),
})

/** What a vet's fields say, recorded by a farmer. */
const asGiven = (record: Treating): Treating => ({
  ...record,
  Protocols: record.Protocols.map((protocol) => begun(protocol, record.ProtocolStartDate)),
  MultiTreatments: record.MultiTreatments.map((line) => ({
    ...line,
    Dispensed: given,
    CourseSteps: line.CourseSteps?.map((step) => ({ ...step, Dispensed: given })),
  })),
})

/** Of the form about udders. */
export function treatingOfFarmUdder(entry: DataEntry): Treating[] {
  const { Treatment = {} } = payloadOf<{ Treatment?: UdderTreatment & { EventDate?: WallTime } }>(entry)
  const record = recordIn(entry)
  return treatingOfChoice(chosenForUdder(Treatment), { ...record, EventDate: Treatment.EventDate || record.EventDate }).map(asGiven)
}
