import type { AlertModel } from '@/models/alerts/AlertModel'
import { reportType } from '@/static/reports'
import { openEmailModal } from '../documents/email'
import type { DocumentKind } from '../documents/kinds'
import { aboutAlert, reportsAlert } from './documents'

/** What a vet writes to the client about a laboratory's report, with the part of it that they have framed. */
const labReport = (alert: AlertModel, framed: string | null, sent?: () => void): DocumentKind => ({
  type: reportType.LabResult,
  name: 'Laboratory Test Reports',
  subject: (texts) => texts.LabResults,
  orientation: 'p',
  undated: true,
  needsNoAddress: true,
  notesOnPaper: true,
  original: 'offered',
  sections: ({ subject, notes }) => [
    ...(subject?.trim() ? [{ kind: 'heading' as const, text: subject }] : []),
    ...(framed ? [{ kind: 'picture' as const, image: framed, width: 530, height: 800, shrinks: true as const }] : []),
    ...(notes.trim() ? [{ kind: 'text' as const, text: notes }] : []),
  ],
  queued: reportsAlert(alert, sent),
})

/** Opens the dialog in which a vet writes about a laboratory's report. Without a part of it, the client gets the whole. */
export async function writeReport(alert: AlertModel, framed: string | null, sent?: () => void): Promise<void> {
  const about = await aboutAlert(alert, alert.LabResultGroupID || alert.ID)
  openEmailModal(labReport(alert, framed, sent), { about, title: 'WriteReport', original: !framed })
}
