import { sameId } from '@/core/ids'
import { countAnimals, type SyndromicCase } from '../cases/case'
import { sum, type Note } from './note'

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
