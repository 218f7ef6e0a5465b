import { isAccessible } from '@/core/session'
import { country } from '@/static/countries'
import { solutions } from '@/static/modules'

const { AdvisorDeliveryNote, AdvocateDeliveryNote, CommunicatorDeliveryNote, NewDeliveryNotes, OperatorDeliveryNote } = solutions

const levels = [OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote]

const prioritySolution = (): 'France' | 'Practice' | 'Standard' | null => {
  if (country().hasFinalPrescriptions) return 'France'
  if (levels.some(isAccessible)) return 'Practice'
  return isAccessible(NewDeliveryNotes) ? 'Standard' : null
}

/** How syndromic surveillance feeds the delivery note. */
export type SyndromicMode = 'DeliverablesOnly' | 'DeliveryNoteFull' | 'DeliveryNoteWithTreatment' | 'None'

export function getSyndromicMode(): SyndromicMode {
  const solution = prioritySolution()
  if (solution === 'France') return 'None'
  if (isAccessible(solutions.SyndromicSurveillanceTreatments)) return 'DeliveryNoteWithTreatment'
  if (!isAccessible(solutions.SyndromicSurveillance)) return 'None'
  return solution ? 'DeliveryNoteFull' : 'DeliverablesOnly'
}

/** Whether what was delivered can be charged to a disease case. */
export const hasCaseDeliverables = (): boolean => ['DeliverablesOnly', 'DeliveryNoteFull'].includes(getSyndromicMode())

/** Whose products and services a practice works with: its own or the standard ones. Null without delivery notes of this kind. */
export const getDeliveryNoteMode = ():
  | 'France'
  | 'Practice'
  | 'Standard'
  | null => (getSyndromicMode() === 'DeliverablesOnly' ? 'Practice' : prioritySolution())

/** 1 to 4. */
export const getDeliveryNoteLevel = (): number => (getSyndromicMode() === 'DeliverablesOnly' ? 2 : levels.findLastIndex(isAccessible) + 1 || 1)

export const isNewDeliveryNotesAllowed = (): boolean => !!getDeliveryNoteMode()

export const hasPracticeProducts = (): boolean => getDeliveryNoteMode() === 'Practice'
