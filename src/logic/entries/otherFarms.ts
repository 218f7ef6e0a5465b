import { shallowRef, watch, type Ref } from 'vue'
import { RecordError } from '@/core/errors'
import { wears } from '@/models/clients/animalIDs'
import { _getAnimal, keepBeside, type Animal } from '@/models/clients/animals'
import { _getAnimalFromDB, readOtherFarms } from '@/models/clients/animalStore'

/** More would push the animals of the visit's own farms out of sight. */
const most = 2

/** Who wears a typed number on the client's other farms: a visit has the animals of its own farms alone. `typed` is empty while nobody is missing. */
export function useOtherFarms(typed: () => string): Readonly<Ref<readonly Animal[]>> {
  const found = shallowRef<readonly Animal[]>([])

  async function find(text: string): Promise<void> {
    const rows = (await readOtherFarms()).filter((row) => wears(row, text)).slice(0, most)
    const records = await Promise.all(rows.map(({ ID }) => _getAnimalFromDB(String(ID))))
    // By now another digit may have been typed.
    if (typed() !== text) return
    keepBeside(records.filter((record) => record !== null))
    found.value = rows.flatMap(({ ID }) => _getAnimal(String(ID)) ?? [])
  }

  watch(typed, (text) => {
    if (found.value.length) found.value = []
    if (text) void find(text).catch(RecordError)
  })
  return found
}
