import { utcText } from '@/core/dates'
import { ask } from '@/core/dialogs'
import { newGuid, upper } from '@/core/ids'
import { isOn, session } from '@/core/session'
import { res } from '@/core/texts'
import type { MedicineCupboardPayload, MedicineRecord } from '@/data/contract/farm'
import { getID, withQuantities } from '@/data/farmLists'
import { drain, drainQuietly } from '@/data/outbox'
import { post, postInParts } from '@/data/server'
import { inBatch } from '@/data/store'
import { solutions } from '@/static/modules'
import { exchangeStore } from './exchange'
import { StockStore } from './keeping'
import { longestPeriods, Medicine } from './medicine'
import { filing, Shelf, type FarmChange } from './shelf'

const lists = ['Medicines', 'DisposedMedicines', 'DeletedMedicines', 'Purchases'] as const

export const medicines = new Shelf<MedicineRecord>('Medicines')
/** What the practice has left on the farm, or sold, and the farmer has not confirmed yet. */
export const purchases = new Shelf<MedicineRecord>('Purchases')

export const loadCupboard = async (): Promise<void> => void (await Promise.all([medicines.load(), purchases.load()]))

export const medicineQueue = exchangeStore<MedicineCupboardPayload>({
  lists,
  blanks: () => ({ Medicines: new Medicine(), Purchases: new Medicine() }),
  load: loadCupboard,
  permission: 'SyncMedicines',
  isWanted: () => !session.isBrisvo && isOn(solutions.MedicineCupboard),
  get: {
    operation: 'GetMedicineCupboard',
    date: 'LastGetMedicineCupboardDate',
    text: 'GetMedicines',
    fetch: (since) => postInParts('GetMedicineCupboard', { since }, lists),
    fromLogin: ({ MedicineCupboard }) => MedicineCupboard,
  },
  send: {
    operation: 'SyncMedicineCupboard',
    date: 'LastSyncMedicineCupboardDate',
    text: 'SyncMedicines',
    post: (fields) => post('SyncMedicineCupboard', fields),
  },
})

/** What was given leaves the cupboard at the practice before the record of it arrives: of two phones' doses, that says which one stands. */
export const sendStockFirst = async (): Promise<void> => void (session.isBrisvo || (await drainQuietly(medicineQueue, false)))

class MedicineCupboard extends StockStore<MedicineRecord> {
  /**
   * Takes a purchase into stock, with what the farmer has corrected on it: as a record of its own, or as part of the same batch.
   * Another phone that confirms it too does exactly the same.
   */
  async confirm(purchase: MedicineRecord, typed: MedicineRecord, quantity: number): Promise<void> {
    // Another phone has confirmed it while the farmer was reading. What came of it stays, with the doses taken since.
    if (!purchases.find(getID(purchase))) return
    const ID = upper(purchase.PurchaseID || newGuid())
    const record = withQuantities({ ...typed, Tamsel: ID, ID, Moves: [{ ID, by: quantity, start: quantity }] })
    const same = this.sameBatch(record)
    await this.takePurchase(purchase, same ? this.joined(same, record) : { after: record }, !same)
  }

  /** False when the user wants to keep it. */
  async discard(purchase: MedicineRecord): Promise<boolean> {
    const isMeant = await ask(`${purchase.Name}\n${res.AreYouSureYouWantToDeleteThis}`, res.Discard, res.Cancel)
    if (isMeant) await this.takePurchase(purchase)
    return isMeant
  }

  /** One that doesn't become a record of its own is filed under a new ID: another phone may have made one of it, which stays. */
  private async takePurchase(purchase: MedicineRecord, change?: FarmChange<MedicineRecord>, isOwnRecord = false): Promise<void> {
    const done: (() => void)[] = []
    await inBatch(res.Saving, (batch) => {
      done.push(purchases.change([{ before: purchase }], batch))
      if (change) done.push(medicines.change([change], batch))
      if (!isOwnRecord) batch.add(filing('DeletedMedicines', { ...purchase, Tamsel: upper(newGuid()), DateModified: utcText() }))
    })
    for (const finish of done) finish()
    sendMedicines()
  }
}

export const sendMedicines = (): void => void drain(medicineQueue)

export const cupboard = new MedicineCupboard({
  stock: medicines,
  deleted: 'DeletedMedicines',
  disposed: 'DisposedMedicines',
  send: sendMedicines,
  named: (ID) => ({ Tamsel: ID, ID }),
  question: () => res.ThisWillMergeThisWithAnExistingMedicine,
  // What was typed by hand may lack what the practice says of its product.
  brings: (record, into) => ({
    TransactionDate: record.TransactionDate || into.TransactionDate,
    ...longestPeriods([into, record]),
    ...(record.IsStdProduct && !into.IsStdProduct && { UID: record.UID, IsStdProduct: true, Withdrawal: record.Withdrawal }),
  }),
})
