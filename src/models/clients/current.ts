import { shallowRef } from 'vue'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import type { Client } from './Client'

/** The client whose menu, animals and letters are on screen. The client list sets it. */
export const currentClient = shallowRef<Client | null>(null)

/** The farm edition's own client: set when a farmer is loaded, null in the vet edition. */
export const TamselClient = shallowRef<Client | null>(null)

/** The open task knows its client, and whom it has recorded; the tasks set this. */
export const clientOfTask = { client: (): Client | null => null, recorded: (): readonly string[] => [] }

/** Whom reports, animals and groups are about: the open task's client, else the one on screen; a farmer's own client. */
export const getCurrentClient = (): Client | null => (session.isBrisvo ? (clientOfTask.client() ?? currentClient.value) : TamselClient.value)

/** Owner of the management groups on show, in upper case; empty without a client. */
export const currentClientUserID = (): string => upper((session.isBrisvo ? currentClient.value : TamselClient.value)?.UserID)
