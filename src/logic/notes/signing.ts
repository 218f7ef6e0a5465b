import { shallowRef } from 'vue'
import { isServiceConsentRequired, isWithdrawalConsentRequired } from '@/models/notes/consent'
import type { Note } from '@/models/notes/note'

/** What the client is reading or signing. */
export const signing = shallowRef<'consent' | 'signatures' | null>(null)

/** The client first agrees to what needs it, and then signs. */
export function sign({ header }: Note): void {
  signing.value = isServiceConsentRequired(header) || isWithdrawalConsentRequired(header) ? 'consent' : 'signatures'
}
