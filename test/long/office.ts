// The practice's side, once it has got a visit.
import type { ClientRecord } from '@/data/contract/clients'
import type { TaskRecord } from '@/data/contract/tasks'
import { Accounts } from '../../practice/accounts'
import { recordedOn, withHistory } from '../../practice/histories/histories'
import type { Office } from '../../practice/office'
import { purchasesOfVisits } from '../../practice/purchases'
import type { Copy } from '../../practice/recorded'
import { Store } from '../../practice/store'
import { client, demo } from './device'
import { cows } from './entering'

const owner = 'F1000000-0000-0000-0000-000000000001'
export const farmer = { id: 'FA000000-0000-0000-0000-000000000001', username: 'ann', fullName: 'Ann Hill', clientID: client.ID }
/**
 * The round trip through JSON makes a deep copy, so setting UserID and emptying Holdings leaves
 * the imported client as it was.
 */
const ownClient = { ...(JSON.parse(JSON.stringify(client)) as ClientRecord), UserID: farmer.id, Holdings: [] }

/**
 * Each call starts with a store of its own that holds just the client, so nothing of one compared
 * visit can reach the next.
 */
export function openOffice(): Office {
  const store = new Store()
  store.seed('client', client.ID, ownClient, 0)
  return { store, accounts: new Accounts(store, 1e9), demo, dataDir: undefined }
}

export async function officeWith(visit: Copy): Promise<Office> {
  const office = openOffice()
  await office.store.save(() => [{ kind: 'task', id: visit.Brisvo!, value: visit as TaskRecord, owner }])
  return office
}

/** What came into the farmer's cupboard. */
export const purchases = (office: Office) => purchasesOfVisits(office, farmer, () => false)

/** What the next visit reads of the herd's treatments, with all doses of a course. */
export function cards(office: Office) {
  const recorded = recordedOn(office, ownClient)
  return cows.flatMap((cow) => {
    const told = recorded.get(cow.ID)
    // A course becomes one row with the sum of its doses: Volume 5 with Recurrances 3 makes 15,
    // and a missing count stands for one dose. StartDate is cut to its ten characters for the day,
    // because the keys that comparePractice() expects end in a day, too. A cow of which nothing is
    // recorded gives no rows.
    return (told ? withHistory(cow, told, 'en').Treatments : []).map(({ Treatment, StartDate, Volume, Recurrances }) => ({
      cow: cow.AnimalID,
      key: `${Treatment} | ${cow.AnimalID} | ${StartDate.slice(0, 10)}`,
      quantity: Number(Volume) * (Recurrances ?? 1),
    }))
  })
}
