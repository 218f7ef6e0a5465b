import type { DateText } from '@/core/dates'
import { res } from '@/core/texts'
import { registerOutgoing } from '../exchange'
import { post } from '../server'
import { read } from '../store'
import { settings } from './settings'

export const signatureQueue = registerOutgoing({
  operation: 'SendSignature',
  permission: 'Login',
  next: async () => (settings?.SignatureUnsent ? [{ ID: settings.ID, DateModified: settings.SignatureModifiedServerDate }] : []),
  send: ([row]) =>
    post('SendSignature', { signature: { Signature: settings.SignatureImage ?? '', SignatureModified: String(row!.DateModified), Title: settings.Title } }),
  async accepted([row]) {
    // One that was drawn while the request was out still has to go.
    if (settings.SignatureModifiedServerDate !== row!.DateModified) return
    settings.SignatureUnsent = false
    await settings.stamp('LastSyncSettings')
  },
  name: () => res.Signature,
  everybodys: () =>
    read<{ ID: string; DateModified: DateText | null; Owner: string }>(
      "SELECT ID, DateModified, UPPER(ID) AS Owner FROM UserSettings WHERE Data ->> 'SignatureUnsent' = 1",
    ),
  count: async () => Number(settings?.SignatureUnsent ?? false),
})
