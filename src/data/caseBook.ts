import { sameId } from '@/core/ids'
import { TryParseFloat } from '@/core/values'

/** Other devices may leave out what says nothing. */
type Told<T> = readonly T[] | null

/** What of a case its words and numbers follow from. */
export interface ToldCase {
  Name?: string
  Diagnoses?: Told<{ Name: string }>
  Animals?: Told<{ Treatments?: Told<{ ProductId: string; Dosage?: number | string }>; Parameters?: Told<{ Name: string; Value: string }> }>
  Products?: Told<{ ProductId: string; Description: string }>
}

export const doseOf = ({ Dosage }: { Dosage?: number | string }): number => Math.max(0, TryParseFloat(Dosage, 0))

/** With what the practice reads without working it out. Like everything that only it reads, the words are English. */
export function withWords<Case extends ToldCase>(one: Case): Case {
  const [diagnoses, animals, products] = [one.Diagnoses ?? [], one.Animals ?? [], one.Products ?? []]
  const count = `${one.Name ?? ''} (${animals.length} animals)`
  const treated = ({ ProductId }: { ProductId: string }): number =>
    animals.filter(({ Treatments }) => Treatments?.some((given) => doseOf(given) > 0 && sameId(given.ProductId, ProductId))).length
  return {
    ...one,
    Animals: animals.map((animal) => ({ ...animal, ClinicalCSV: (animal.Parameters ?? []).map((measure) => `${measure.Name}: ${measure.Value}`).join(', ') })),
    Products: products.map((product) => ({ ...product, NumTreatments: treated(product) })),
    DxCSV: diagnoses.map(({ Name }) => Name).join(', ') || 'No Diagnoses selected',
    ProductsCSV: products.map(({ Description }) => Description).join(', '),
    NumAnimals: `Case Name: ${count}`,
    NumAnimalsLight: count,
  }
}
