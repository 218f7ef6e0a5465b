import { shallowRef } from 'vue'
import { isServiceConsentRequired, isWithdrawalConsentRequired, toBeAsked } from '@/models/notes/consent'
import type { Note } from '@/models/notes/note'
import { country } from '@/static/countries'

/** What the client is reading or signing. */
export const signing = shallowRef<'consent' | 'signatures' | null>(null)

/** The client first agrees to what needs it, and then signs. In France, ticks are enough. */
export function sign(note: Note): void {
  const header = toBeAsked(note)
  const isAsked = isServiceConsentRequired(header) || isWithdrawalConsentRequired(header)
  signing.value = isAsked ? 'consent' : country().clientsSign ? 'signatures' : null
}
