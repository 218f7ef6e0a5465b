import type { TextKey, Texts } from '@/core/texts'
import { branch } from '@/data/branch'
import type { EmailRecord } from '@/data/contract/queues'
import type { Batch } from '@/data/store'
import type { Header } from '@/models/notes/note'
import type { reportType } from '@/static/reports'
import type { OneOf } from '@/static/options'
import type { About } from './about'
import type { Head, Section } from './content'

/** A document that the app can write. Everything that is said about it stands here; the dialogs, the viewer and the outbox need no more. */
export interface DocumentKind {
  type: OneOf<typeof reportType>
  /** Under which the practice files it. */
  name: string
  /** Which one, where a visit has several: what somebody types for one of them isn't the next one's. */
  id?: string
  /** What the usage log calls it, where that's another name. */
  logged?: string
  /** Of its e-mail, unless the user types another. Without one it is the title. */
  subject?: (texts: Texts) => string
  format?: 'a3'
  orientation: 'p' | 'l'
  /** Above the sections; the date of the visit stands behind it. */
  title?: (texts: Texts) => string
  /** It says the date itself. */
  undated?: true
  /** The client's address stands above the title. */
  isAddressFirst?: true
  /** Where its head differs from that of other documents: its number in a box, say. */
  head?: (usual: Head, inputs: Pick<Inputs, 'about' | 'texts'>) => Head
  /** What the law wants at the foot of every page. */
  notice?: (texts: Texts) => string
  sections: (inputs: Inputs) => readonly Section[] | Promise<readonly Section[]>
  /** It says nothing but what the user writes: without that, there is nothing to send. */
  written?: true
  /** The client doesn't get it in their inbox. */
  unpublished?: true
  /** The client gets it in their inbox, whether or not it goes to an address. */
  needsNoAddress?: true
  /** What the user writes stands on the document alone, and not in the e-mail too. */
  notesOnPaper?: true
  /** The document that the practice has sent goes along: always, or if the user ticks that. */
  original?: 'always' | 'offered'
  /** What the user may tick for it before it is drawn. Its sections read them. */
  ticks?: readonly Tick[]
  /** Sending it makes something final: its button says so, and asks first. Nobody publishes it otherwise. */
  final?: { send: TextKey; question: readonly TextKey[] }
  /** Whether what it says is still true once it is drawn. Otherwise nothing is stored or sent, and the user is told. */
  holds?: () => boolean | Promise<boolean>
  /** It has its own place for a signature. */
  unsigned?: true
  /**
   * What becomes true in the transaction that queues its e-mail, and what follows once that is on disk: unless it says
   * otherwise, that the visit is reported to the client. The file is a data URL.
   */
  queued?: (about: About, batch: Batch, file: string) => void | (() => void) | Promise<() => void>
  /** What follows once the user has looked at it. */
  shown?: (file: string) => Promise<void>
  /** The record behind it, which goes to the practice with its e-mail, and as which document. */
  carries?: (about: About) => Pick<EmailRecord, 'payloadData' | 'sendDeliveryNote' | 'sendAdviceScript'>
  /** Whom it is for, if that isn't the client: they then get nothing of it, and no address is known. */
  recipient?: string
  /** What the visit's delivery note keeps of it, once the user has looked at it or it was sent. The file is a data URL. */
  onNote?: (file: string, isSent: boolean) => Partial<Header>
}

export interface Tick {
  label: TextKey
  isTicked: boolean
}

export interface Inputs {
  about: About
  /** Those of the document's language, which needn't be the app's. */
  texts: Texts
  /** Its locale, for the names of months and days. */
  locale: string
  /** What the user wrote into the e-mail. */
  notes: string
  /** What they typed above it. */
  subject?: string
  /** It leaves the practice, or shows what would: notes for colleagues stay out of it. */
  isOut?: boolean
}

/** Of several documents in one e-mail, and of a letter. */
export const branchSubject = (texts: Texts): string => `${branch.value?.Name ?? ''} ${texts.Report}`.trim()

export const subjectOf = ([kind, ...others]: readonly DocumentKind[], texts: Texts): string =>
  (!others.length && (kind?.subject ?? kind?.title)?.(texts)) || branchSubject(texts)
