import { sameId, upper } from '@/core/ids'
import { load } from '@/core/model'
import type { ClientDataRecord, HerdData } from '@/data/contract/clients'
import { registerIncoming } from '@/data/exchange'
import { post } from '@/data/server'
import { inBatches, read } from '@/data/store'
import { ClientData } from '@/data/tables'
import { permissions } from '@/data/user/permissions'
import { clientsOfVisits } from './animalExchange'
import type { Task } from '../tasks/Task'
import { noFigures, refreshOpenClient } from './store'

/** The practice's figures on the herds of these clients: cell counts, mastitis, tubes. */
const fetchFigures = (clients: string[]) => post('GetClientData', { clients })

/** A practice may leave out an empty list. */
async function storeFigures(figures: readonly ClientDataRecord[] = []): Promise<void> {
  await inBatches(
    '',
    figures,
    ({ ClientID, HoldingID, Data, DateModified }, batch) => ClientData.put([upper(ClientID), upper(HoldingID), JSON.stringify(Data), DateModified], batch),
  )
  await refreshOpenClient()
}

/** Those of the farm that a visit is about. None where it could be one of several. */
export async function figuresOfVisit({ ClientID, HoldingIDs }: Pick<Task, 'ClientID' | 'HoldingIDs'>): Promise<HerdData | null> {
  const known = await read<Pick<ClientDataRecord, 'HoldingID'> & { Data: string }>('SELECT HoldingID, Data FROM ClientData WHERE UPPER(ClientID) = ?', [
    upper(ClientID),
  ])
  const [own, another] = HoldingIDs.length ? known.filter(({ HoldingID }) => HoldingIDs.some((id) => sameId(id, HoldingID))) : known
  return own && !another ? load(noFigures(), JSON.parse(own.Data) as HerdData) : null
}

/** For the clients whose animals are fetched, too. */
registerIncoming<{ ClientData: ClientDataRecord[] }>({
  operation: 'GetClientData',
  permission: 'GetClients',
  every: 'day',
  fetch: async () => fetchFigures(await clientsOfVisits()),
  store: ({ ClientData: figures }) => storeFigures(figures),
})

/** Brings a client's figures up to date while somebody works with them. Out of reach, the device's own stay. */
export async function getClientData(clientID: string): Promise<void> {
  if (!permissions?.getPermission('GetClientData', permissions.GetClients)) return
  const answer = await fetchFigures([upper(clientID)]).catch(() => null)
  if (answer) await storeFigures(answer.ClientData)
}
