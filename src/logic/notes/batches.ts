import type { WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { format, type Texts } from '@/core/texts'
import { inGroups, sum, type DN_Product } from '@/models/notes/note'
import type { Task } from '@/models/tasks/Task'
import { amount, keyify } from '@/models/treatments/names'
import type { Application } from '@/models/treatments/treating'
import type { Column } from '@/ui/tableRows'
import { applicationsIn } from '../entries/findings'

// A dose without a batch stands on the line of doses that have one: nobody knows yet that it is from another. What tells of
// the dose alone leaves its batch blank, and the line says how much of it has none.

/** Doses, by their places in the records. */
export type DoseKeys = ReadonlySet<string>

export const doseKey = ({ entry, protocol, step }: Pick<Application, 'entry' | 'protocol' | 'step'>): string => keyify(upper(entry), protocol, step)

interface Dose {
  key: string
  quantity: number
}

const dosesOn = ({ AnimalTreatMap }: DN_Product, ofEntry = ''): Dose[] =>
  Object.entries(AnimalTreatMap).filter(([entry]) => !ofEntry || upper(entry) === upper(ofEntry)).flatMap(([entry, protocols]) =>
    Object.entries(protocols).flatMap(([protocol, steps]) =>
      Object.entries(steps).map(([step, { quantity }]) => ({ key: doseKey({ entry, protocol, step }), quantity }))
    )
  )

/** Those that have none of their own, on lines whose batch comes from others. One that was typed on the line holds for all of it. */
export function dosesWithoutBatch({ DataEntries, Note }: Pick<Task, 'DataEntries' | 'Note'>): DoseKeys {
  const lines = [...inGroups(Note?.Products ?? []).values()].filter((group) => group.every(({ IsBatchRecorded }) => IsBatchRecorded)).flat()
  const records = new Set(lines.flatMap((line) => line.DataEntries.map(upper)))
  const blank = new Set(DataEntries.filter(({ ID }) => records.has(upper(ID))).flatMap(applicationsIn).filter(({ BatchNo }) => !BatchNo).map(doseKey))
  return new Set(lines.flatMap((line) => dosesOn(line)).map(({ key }) => key).filter((key) => blank.has(key)))
}

/** How much of some lines that is, by order type. */
export function quantitiesWithout(lines: readonly DN_Product[], doses: DoseKeys): Record<string, number> {
  const quantities: Record<string, number> = {}
  for (const line of lines)
    quantities[line.Dispensed ?? ''] = sum([
      quantities[line.Dispensed ?? ''],
      ...dosesOn(line).filter(({ key }) => doses.has(key)).map(({ quantity }) => quantity),
    ])
  return quantities
}

/** Whether a record has nothing on a line that is of its batch. */
export function isWithoutBatch(line: DN_Product, entry: string, doses: DoseKeys): boolean {
  const own = dosesOn(line, entry)
  return own.length > 0 && own.every(({ key }) => doses.has(key))
}

interface Batched {
  batch: string
  expiry: WallTime
  unit: string
  quantities: Readonly<Record<string, number>>
  /** How much of these has no batch. */
  unbatched: Readonly<Record<string, number>>
}

const without = ({ quantities, unbatched }: Batched): number => sum(Object.keys(quantities).map((way) => unbatched[way]))

/** False where all of it is without. */
const hasBatch = (row: Batched): boolean => !without(row) || without(row) < sum(Object.values(row.quantities))

/** "A7", and below it "6 ml without batch". */
export const batchColumns = (texts: Texts) =>
  [
    {
      key: 'batch',
      label: texts.BatchNo,
      value: (row: Batched): string =>
        [hasBatch(row) && row.batch, without(row) > 0 && format(texts.FORMATO0FORMATCWithoutBatch, amount(without(row), row.unit, texts))].filter(Boolean).join(
          '\n',
        ),
    },
    { key: 'expiry', label: texts.Expiration, kind: 'date', value: (row: Batched): WallTime => (hasBatch(row) ? row.expiry : '') },
  ] as const satisfies readonly Column<Batched>[]
