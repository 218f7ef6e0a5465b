import type { Animal } from './animals'
import { getCurrentClient } from './current'

/** Which kind of animal she is: a farm unit keeps one. A strange animal is taken for one of the client's first. */
export function speciesOf(animal: Pick<Animal, 'HoldingID'> | null): string {
  const client = getCurrentClient()
  return (client?.findHolding(animal?.HoldingID) ?? client?.Holdings[0])?.Species || 'Cattle'
}
