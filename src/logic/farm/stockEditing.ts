import { ref, toRaw, type Ref } from 'vue'
import { useEditing, type Problems } from '@/core/editing'
import { numberProblem } from '@/core/limits'
import type { TypedWork } from '@/core/leaving'
import { enteredIn, type Model } from '@/core/model'
import { res } from '@/core/texts'
import type { StockRecord } from '@/data/contract/farm'

/** A medicine or a feed in its dialog. */
export interface StockEditing<Stored extends StockRecord = StockRecord> extends TypedWork {
  record: Readonly<Ref<Stored>>
  /** Beside the record, where it is the sum of what has happened to it. */
  quantity: Ref<number | null>
  problems: Readonly<Ref<Problems>>
  isValid(): boolean
  /** All that is stored, with what was typed. */
  typed(): Stored
}

/** `find` adds to what both stores ask for. */
export function useStockEditing<Stored extends StockRecord, Edited extends Model & Stored>(
  stored: Stored | null,
  begin: () => Edited,
  find: (record: Edited) => Problems = () => ({}),
): StockEditing<Stored> & { record: Readonly<Ref<Edited>> } {
  const before = stored?.Quantity ?? null
  const quantity = ref(before)

  /** Feedings may have taken more than there was: that is nobody's mistake here. */
  function quantityProblem(): string | null {
    if (quantity.value === null) return res.QuantityIsRequired
    return quantity.value === before ? null : numberProblem(quantity.value, { min: 0 })
  }

  const editing = useEditing(
    begin,
    (record) => ({
      ...(!record.Name.trim() && { Name: res.NameIsRequired }),
      ...(!record.Unit && { Unit: res.UnitsIsRequired }),
      Quantity: quantityProblem() ?? undefined,
      ...find(record),
    }),
    (record) => enteredIn([record, quantity.value]),
  )
  const typed = (): Stored => ({ ...stored, ...toRaw(editing.record.value), Name: editing.record.value.Name.trim() })
  return { ...editing, quantity, typed }
}
