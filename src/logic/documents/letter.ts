import { reportType } from '@/static/reports'
import { branchSubject, type DocumentKind } from './kinds'

/** A free text to the client. */
export const letter: DocumentKind = {
  type: reportType.Client,
  name: 'Client',
  subject: branchSubject,
  orientation: 'p',
  sections: ({ notes }) => [{ kind: 'text', text: notes }],
}
