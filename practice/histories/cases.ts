/*
 * Turns the group records of a visit into data entries for single animals, so that each can be
 * applied to an animal's history. One path shares the products of the delivery note among the
 * animals of a syndromic case, the other writes out what the case book holds on each animal. Both
 * join the case's ID and the animal's into the entry's ID and store the payload as JSON text,
 * marked with the form type under which it is to be read.
 */
import type { DataEntryRecord, TaskRecord } from '@/data/contract/tasks'
import { isLater, type WallTime } from '@/core/dates'
import { keyOfAnimal, measuredOn, storedCase, type BookAnimal, type BookCase } from '@/models/caseBook/case'
import { doseOf, givenTo, type CaseTreatment } from '@/models/caseBook/treatments'
import type { SyndromicCase } from '@/models/cases/case'
import { productsOfCase, sharesAmong } from '@/models/notes/cases'
import type { Note } from '@/models/notes/note'
import { DataEntryFormTypes } from '@/static/forms'

interface HeldCase {
  ID: string
  Data: SyndromicCase
}

/** What was delivered for a visit's disease cases, as if each of their animals had been treated by itself. */
export function givenToCases(visit: TaskRecord, start: WallTime): DataEntryRecord[] {
  // A visit without a note, or a note without products, counts as an empty list of lines.
  const lines = (visit.DeliveryNotes as unknown as Note | null | undefined)?.Products ?? []
  return ((visit.SyndromicCases ?? []) as HeldCase[]).flatMap(({ ID, Data: { Animals, EventDate } }) => {
    // The shares lie in the order of Animals, so the place of an animal finds its own: 70
    // delivered to a line of 1 animal and a pen of 6 gives the first 10.
    const products = productsOfCase(lines, ID).map((line) => ({ line, shares: sharesAmong(Animals, line.GroupDeliveredQuantity ?? 0) }))
    // The later of the two dates counts. A disease seen on 1 December and treated on a visit of 5
    // January gives entries of 5 January.
    const time = isLater(EventDate, start) ? EventDate : start
    return Animals.flatMap(({ ID: UID = '', AnimalID }, place) => {
      const MultiTreatments = products.filter(({ shares }) => shares[place]).map(({ line, shares }) => ({ ...line, Quantity: shares[place] }))
      // An animal without an ID still takes its part in the sharing above, but gets no entry. Nor
      // does one whose shares are all zero.
      if (!UID || !MultiTreatments.length) return []
      return [{
        ID: `${ID} ${UID}`,
        DataEntryType: DataEntryFormTypes.SyndromicSurveillance,
        UID,
        Name: AnimalID,
        Known: true,
        DateTimeStamp: time,
        Payload: JSON.stringify({ UID, EventDate: time, MultiTreatments }),
      }]
    })
  })
}

/**
 * JSON.stringify leaves out the undefined Route that 'N/A' turns into, so the stored line then has
 * no route at all.
 */
const lineOf = (one: CaseTreatment) => ({
  PracticeProduct: { data: one.ProductId, value: one.ProductDescription },
  Quantity: doseOf(one),
  Route: one.TxRoute === 'N/A' ? undefined : { ID: '', Name: one.TxRoute },
  Course: one.Course,
  Course_Every: one.TxFrequency,
  Course_Every_Duration: one.TxFrequencyType,
  Course_For: one.TxDuration,
  Course_For_Duration: one.TxDurationType,
  Dispensed: 'Administered',
})

/**
 * Temp, Heart and Resp are flags that say whether the value beside them was measured. They test
 * for null, so a measured 0 still counts. Lines that aren't products are left out of the
 * treatments.
 */
function examined(animal: BookAnimal, { ID, Diagnoses, EventDate }: BookCase): DataEntryRecord {
  const { Celsius, Temperature, HeartRate, RespRate } = measuredOn(animal)
  return {
    ID: `${ID} ${keyOfAnimal(animal)}`,
    DataEntryType: DataEntryFormTypes.ExDxTxPx,
    UID: animal.UID,
    Name: animal.ID,
    Known: true,
    DateTimeStamp: EventDate,
    Payload: JSON.stringify({
      UID: animal.UID,
      EventDate,
      Diagnoses: Diagnoses.map(({ Name }) => ({ data: '', value: Name })),
      Notes: animal.Notes,
      Weight: animal.Weight,
      ...{ Temp: Temperature !== null, Celsius, Temperature, Heart: HeartRate !== null, HeartRate, Resp: RespRate !== null, RespRate },
      MultiTreatments: givenTo(animal).filter(({ IsProduct }) => IsProduct).map(lineOf),
    }),
  }
}

/** What was found on the animals of the case book, and what each was given, as if each had been examined by herself. */
export function examinedInBook({ ExDxTxPx }: Pick<TaskRecord, string>): DataEntryRecord[] {
  // A visit without a case book gives no entries.
  const { AllCases = [] } = (ExDxTxPx ?? {}) as { AllCases?: BookCase[] }
  return AllCases.map(storedCase).flatMap((one) => one.Animals.map((animal) => examined(animal, one)))
}
