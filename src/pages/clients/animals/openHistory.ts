/*
 * Opens an animal's history as a Quasar dialog; view is optional, and the caller gets no handle to
 * the dialog.
 */
import { Dialog } from 'quasar'
import type { ViewName } from '@/logic/clients/history'
import type { Client } from '@/models/clients/Client'
import type { Client_Animal } from '@/models/clients/Client_Animal'
import AnimalHistory from './AnimalHistory.vue'

export const openHistory = (animal: Client_Animal, client: Client | null, view?: ViewName): void =>
  void Dialog.create({ component: AnimalHistory, componentProps: { animal, client, view } })
