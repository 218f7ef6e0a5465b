import { dayjs, localText, toServerString, tryConvertToServerString, type DateText } from '@/core/dates'
import { Draft } from '@/core/model'
import { res } from '@/core/texts'
import type { LoginPayload } from '../contract/login'
import { registerOutgoing } from '../exchange'
import { post } from '../server'
import { read } from '../store'
import { registerSettings, settings, surroundings, type StoredSettings } from './settings'

/** An older version told by the dates whether the signature has reached the practice. */
const wasUnsent = ({ Signature, SignatureModifiedServerDate, LastSyncSettings }: StoredSettings): boolean =>
  !!Signature && (SignatureModifiedServerDate ?? '') > (tryConvertToServerString(LastSyncSettings) ?? '')

/** What stands under the user's documents. */
export const { now: signature } = registerSettings((stored) => ({
  /** The strokes; empty when the signature came from the practice. */
  Signature: null as string | null,
  SignatureImage: null as string | null,
  /** Drawn or deleted here, and not sent yet. */
  SignatureUnsent: wasUnsent(stored),
  Title: surroundings.fullName(),
  ReportFooter: false,
}))

surroundings.isSignaturePendingSync = () => signature.SignatureUnsent

/** Title and footer while their dialog is open; they count once confirmed. */
export const signing = new Draft(signature, ['Title', 'ReportFooter'])

function confirm(): void {
  signing.commit()
  settings.DateModified = localText()
}

/** Takes a newly drawn signature; it waits to be sent. */
export async function saveSignature(strokes: string, image: string): Promise<void> {
  confirm()
  Object.assign(signature, { Signature: strokes, SignatureImage: image, SignatureUnsent: true })
  await settings.stamp('SignatureModifiedServerDate', toServerString(dayjs()))
}

export async function saveSignatureSettingsOnly(): Promise<void> {
  confirm()
  await settings.save()
}

/** Takes the practice's signature, unless one was drawn here and has not been sent. */
export async function saveServerSignature({ Signature, SignatureModified }: Pick<LoginPayload, 'Signature' | 'SignatureModified'>): Promise<void> {
  if (!Signature || signature.SignatureUnsent) return
  settings.SignatureModifiedServerDate = SignatureModified
  if (signature.SignatureImage !== Signature) Object.assign(signature, { Signature: '', SignatureImage: Signature })
  await settings.save()
}

export const signatureQueue = registerOutgoing({
  operation: 'SendSignature',
  permission: 'Login',
  next: async () => (signature.SignatureUnsent ? [{ ID: settings.ID, DateModified: settings.SignatureModifiedServerDate }] : []),
  send: ([row]) =>
    post('SendSignature', { signature: { Signature: signature.SignatureImage ?? '', SignatureModified: String(row!.DateModified), Title: signature.Title } }),
  async accepted([row]) {
    // One that was drawn while the request was out still has to go.
    if (settings.SignatureModifiedServerDate !== row!.DateModified) return
    signature.SignatureUnsent = false
    await settings.stamp('LastSyncSettings')
  },
  name: () => res.Signature,
  everybodys: () =>
    read<{ ID: string; DateModified: DateText | null; Owner: string }>(
      "SELECT ID, DateModified, UPPER(ID) AS Owner FROM UserSettings WHERE Data ->> 'SignatureUnsent' = 1",
    ),
  count: async () => Number(signature.SignatureUnsent),
})
