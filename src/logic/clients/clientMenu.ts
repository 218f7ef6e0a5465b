import type { Component } from 'vue'
import { shallowReactive } from 'vue'
import { toast } from '@/core/dialogs'
import { hasRoute, type RouteContext } from '@/core/routing'
import { isPhone, myHeader } from '@/core/screen'
import { session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import type { Client } from '@/models/clients/Client'
import { currentClient, TamselClient } from '@/models/clients/current'
import { _getClient } from '@/models/clients/store'

/** Something to do with or for a client. Features add their own. */
export interface ClientAction {
  label: TextKey
  icon: string
  /** Place in the menu. */
  order: number
  /** Left out when it can't be done now. */
  offered?: (client: Client) => boolean
  /** A short fact beside the label. */
  detail?: (client: Client) => string | number
  /** The screen that it leads to, if there is one. */
  hash?: string
  /** A dialog over the menu. */
  dialog?: Component
  run?: (client: Client) => void
}

const actions = shallowReactive(new Map<TextKey, ClientAction>())

export const registerClientAction = (action: ClientAction): void => void actions.set(action.label, action)

/** What can be done for the client now, in the order of the menu. */
export const ClientActions = (client: Client): ClientAction[] =>
  [...actions.values()].filter((action) => (!action.hash || hasRoute(action.hash)) && (action.offered?.(client) ?? true)).sort((one, other) =>
    one.order - other.order
  )

/** A tablet has room for the client beside the list. */
export const isBesideList = (): boolean => session.isBrisvo && !isPhone()

let shown = ''

/** Shows a client beside the list. Of two taps in a row, the later one counts. */
export async function showClient(id: string): Promise<void> {
  shown = id
  const client = await _getClient(id)
  if (id !== shown) return
  currentClient.value = client
  if (!client) toast.warning(res.ThisClientIsNoLongerOnThisDevice)
}

/** Makes the client the one on screen, once it has been read. */
export async function openClientMenu(id: string | null, { redirect }: RouteContext): Promise<void | (() => void)> {
  const client = session.isBrisvo ? await _getClient(id ?? '') : TamselClient.value
  if (client) {
    return () => {
      if (session.isBrisvo) currentClient.value = client
      myHeader(isBesideList() ? res.Clients : client.FullName.trim())
    }
  }
  toast.warning(res.ThisClientIsNoLongerOnThisDevice)
  redirect(session.isBrisvo ? '#Clients' : '#Home')
}
