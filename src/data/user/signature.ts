import { res } from '@/core/texts'
import { registerOutgoing } from '../exchange'
import { post } from '../server'
import { settings } from './settings'

/** A signature drawn here, or a deleted one. One that came from the practice has a picture and no strokes. */
const isWaiting = (): boolean => !!settings && settings.isSignatureNew() && (!!settings.Signature || !settings.SignatureImage)

export const signatureQueue = registerOutgoing({
  operation: 'SendSignature',
  permission: 'Login',
  next: async () => (isWaiting() ? [{ ID: settings.ID, DateModified: settings.SignatureModifiedServerDate }] : []),
  send: ([row]) => post('SendSignature', { signature: { Signature: settings.SignatureImage ?? '', SignatureModified: String(row!.DateModified), Title: settings.Title } }),
  async accepted([row]) {
    // One that was drawn while the request was out still has to go.
    if (settings.SignatureModifiedServerDate === row!.DateModified) await settings.stamp('LastSyncSettings')
  },
  name: () => res.Signature,
  count: async () => (isWaiting() ? 1 : 0),
})
