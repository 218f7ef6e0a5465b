import { RecordError } from '@/core/errors'
import { sameId, upper } from '@/core/ids'
import type { RouteContext } from '@/core/routing'
import { session } from '@/core/session'
import { _getAnimals, GetAnimalsForClientsQueue } from '@/models/clients/animalExchange'
import { lookupOwner } from '@/models/clients/animalStore'
import type { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { closeTask } from '@/models/tasks/open'
import { shownClient } from './animals'

/** Opens the summary at once. The herd follows: from the device, then with the practice's news. */
export function openSummary(_: string | null, { redirect }: RouteContext): void | (() => void) {
  const client = shownClient()
  if (!client) return redirect(session.isBrisvo ? '#Clients' : '#Home')
  return () => {
    // Herd, groups and letters are those of the open visit's client.
    if (taskModel.value && !sameId(taskModel.value.ClientID, client.ID)) closeTask()
    void bringHerd(client).catch(RecordError)
  }
}

async function bringHerd({ ID }: Client): Promise<void> {
  // A visit has loaded its own holdings, which its forms go on with.
  const isLoaded = lookupOwner.clientID === upper(ID) && (!!taskModel.value || !lookupOwner.holdingIDs.length)
  await (isLoaded ? GetAnimalsForClientsQueue.add(ID) : _getAnimals(ID))
}
