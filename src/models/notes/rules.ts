import { viewModel } from '../user/TaskManager'
import { getDeliveryNoteLevel, getDeliveryNoteMode, getSyndromicMode } from '../treatments/mode'

/** How a practice works with its delivery notes. It follows from the modules, and is never read from a stored note. */
export interface NoteRules {
  /** "France": as in "Standard", with prescriptions that become final. What else a country decides, `country` says. */
  mode: 'France' | 'Standard' | 'Practice'
  /** 1 to 4, of "Practice". */
  level: number
  /** Products and services are the practice's own. */
  isPractice: boolean
  /** What is recorded during the visit comes onto the note. */
  isFed: boolean
  /** Only what the practice can charge and what was delivered becomes a line. */
  isDecided: boolean
  /** Everything recorded has to be mapped before the visit can be completed. */
  mustMap: boolean
  /** Lines can belong to disease cases. */
  isSyndromic: boolean
  /** Only disease cases have deliverables: the visit has no note of its own to look at. */
  isForCasesAlone: boolean
}

/** Null where there are no notes of this kind, and while nobody knows which modules there are. */
export function rulesOf(): NoteRules | null {
  const mode = getDeliveryNoteMode()
  if (!mode) return null
  const level = getDeliveryNoteLevel()
  const isPractice = mode === 'Practice'
  const isDecided = isPractice && level > 1
  const syndromic = getSyndromicMode()
  const isForCasesAlone = syndromic === 'DeliverablesOnly'
  return {
    mode,
    level,
    isPractice,
    isDecided,
    isFed: !isForCasesAlone && (!isPractice || level > 1),
    mustMap: isDecided && viewModel.MapUnchargedTreatments,
    isSyndromic: isPractice && (isForCasesAlone || syndromic === 'DeliveryNoteFull'),
    isForCasesAlone,
  }
}
