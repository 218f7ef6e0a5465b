import { dayStart, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { TryParseFloat } from '@/core/values'
import { practiceProductsJSONUpperMap, stdProductsJSONUpperMap } from '@/data/libraries/lookups'
import { countAnimals, type CaseAnimal, type SyndromicCase } from '../cases/case'
import { _getAnimal } from '../clients/animals'
import { getProductId } from '../treatments/names'
import { withdrawalFor } from '../treatments/ProductApplication'
import type { Application } from '../treatments/treating'
import { inGroups, productName, sum, type DN_Product, type Note } from './note'

// A line can belong to a disease case of the visit. Nobody records who got it: it counts for all animals of the case.

/** A note with the lines of one case alone, or of all cases. Clinical notes are about the visit. */
export function ofCases(note: Note, id = ''): Note {
  const belongs = ({ CaseID }: { readonly CaseID: string }): boolean => !!CaseID && (!id || sameId(CaseID, id))
  return { ...note, Products: note.Products.filter(belongs), Services: note.Services.filter(belongs), ClinicalNotes: [] }
}

/** How many animals share what was delivered for a case. */
export function animalsIn(cases: readonly SyndromicCase[], id: string): number {
  const one = cases.find(({ ID }) => sameId(ID, id))
  return one ? countAnimals(one) : 0
}

/** The parts of a quantity that go to the animals of a case, in their order. One entry may stand for several. */
export function sharesAmong(animals: SyndromicCase['Animals'], quantity: number): number[] {
  const counts = animals.map(({ Quantity }) => Number(Quantity) || 0)
  const all = sum(counts)
  return counts.map((count) => (all ? sum([(quantity * count) / all]) : 0))
}

/** One line of each product that was delivered for a case: those of a group all say what it is charged as. */
export const productsOfCase = (lines: readonly DN_Product[], id: string): DN_Product[] =>
  [...inGroups(lines.filter(({ CaseID }) => sameId(CaseID, id))).values()].map(([line]) => line!)

/** What each of its animals was given, and when. */
export const applicationsOfCase = (one: Readonly<SyndromicCase>, { Products }: Pick<Note, 'Products'>, time = one.EventDate): Application[] =>
  productsOfCase(Products, one.ID).flatMap((line) =>
    sharesAmong(one.Animals, line.GroupDeliveredQuantity ?? 0).flatMap((
      quantity,
      place,
    ) => (quantity ? [applicationOf(one, line, { quantity, place, time })] : []))
  )

function applicationOf(
  { ID, Animals }: Readonly<SyndromicCase>,
  line: DN_Product,
  { quantity, place, time }: { quantity: number; place: number; time: WallTime },
): Application {
  const { Product, PracticeProduct, Units, BatchNo, Expiration, Dispensed, PackSize } = line
  const { meat, milk } = withdrawalFor(
    PracticeProduct ? practiceProductsJSONUpperMap.value.get(getProductId(PracticeProduct)) : stdProductsJSONUpperMap.value.get(getProductId(Product)),
    Product,
  )
  const day = dayStart(time) ?? ''
  return {
    kind: 'product',
    entry: ID,
    protocol: line.ID,
    step: String(place),
    quantity,
    totalQuantity: quantity,
    Product: Product ?? null,
    PracticeProduct: PracticeProduct ?? null,
    name: productName(line),
    Units,
    Route: null,
    BatchNo,
    Expiration,
    Dispensed,
    ChildPrescription: '',
    PackSize,
    Administer: '',
    time,
    day,
    lastDay: day,
    showTime: false,
    WithdrawalMeat: TryParseFloat(meat, null),
    WithdrawalMilk: TryParseFloat(milk, null),
    isCascade: false,
    isConsentRequired: false,
    animal: namesOf(Animals[place]!),
  }
}

/** Several of which nobody has a record stand together: "2 × Calf". */
const namesOf = ({ ID = '', AnimalID, Quantity }: CaseAnimal): NonNullable<Application['animal']> => ({
  AnimalID: AnimalID && Number(Quantity) > 1 ? `${Quantity} × ${AnimalID}` : AnimalID,
  ManagementID: _getAnimal(ID)?.ManagementID ?? '',
})
