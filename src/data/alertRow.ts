import { alertKinds } from '@/static/alertKinds'
import type { AlertRecord } from './contract/alerts'

/** The columns that repeat parts of an item, for its lists. */
export const alertColumns = (alert: Partial<AlertRecord>) => ({
  ...Object.fromEntries(alertKinds.map(({ column, flag }) => [column, !!alert[flag]])),
  IsArchive: !!alert.IsArchive,
  Complete: !!alert.IsComplete,
  Date: alert.Date,
  ClientID: alert.ClientID,
  Type: alertKinds.find(({ flag }) => alert[flag])?.type ?? 0,
})
