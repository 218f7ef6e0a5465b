import { sameId } from '@/core/ids'
import type { ConsentResponse, Header, Note } from './note'

// What the client agrees to and signs.

/** The user has changed it: from then on it is no longer the note that was worked out. */
export const withHeader = (note: Note, fields: Partial<Header>): Note => ({ ...note, header: { ...note.header, ...fields, Auto: false } })

const isOpen = (needed: readonly string[], given: readonly string[]): boolean => needed.some((id) => !given.some((known) => sameId(id, known)))

/** To an operation or an anaesthetic. */
export const isServiceConsentRequired = ({ ServiceConsentDataEntries: needed, ServiceConsentDataEntriesConfirmed: given }: Header): boolean => isOpen(needed, given)

/** To a medicine used otherwise than its label says. */
export const isWithdrawalConsentRequired = ({ CascadeWithdrawalDataEntries: needed, CascadeWithdrawalDataEntriesConfirmed: given }: Header): boolean => isOpen(needed, given)

/** Whether the client has still to agree to something, unless the vet has decided to go without. */
export const isConsentRequired = (header: Header): boolean => !header.NeverConsent && (isServiceConsentRequired(header) || isWithdrawalConsentRequired(header))

export const isSignatureRequired = ({ NeverConsent, ServiceConsentDataEntries, CascadeWithdrawalDataEntries, ClientSignatureImage }: Header): boolean =>
  !NeverConsent && !ClientSignatureImage && ServiceConsentDataEntries.length + CascadeWithdrawalDataEntries.length > 0

/** Nobody under age can agree to anything. */
export const hasValidServiceConsent = ({ HasServiceConsent, IsOver18 }: ConsentResponse): boolean => HasServiceConsent && IsOver18

const hasValidCascadeConsent = ({ HasCascadeWithdrawalConsent, IsOver18 }: ConsentResponse): boolean => HasCascadeWithdrawalConsent && IsOver18

/** The earlier answers. What has to be agreed to now is not among them, or nobody would read it. */
export const openingAnswers = (header: Header): ConsentResponse => ({
  ...header.ConsentResponse,
  HasServiceConsent: header.ConsentResponse.HasServiceConsent && !isServiceConsentRequired(header),
  HasCascadeWithdrawalConsent: header.ConsentResponse.HasCascadeWithdrawalConsent && !isWithdrawalConsentRequired(header),
})

/** Whether the client has agreed to all that is asked. */
export const isAnswered = (header: Header, answers: ConsentResponse): boolean =>
  (!isServiceConsentRequired(header) || hasValidServiceConsent(answers)) && (!isWithdrawalConsentRequired(header) || hasValidCascadeConsent(answers))

export const confirmConsent = (note: Note, answers: ConsentResponse): Note =>
  withHeader(note, {
    ConsentResponse: { ...answers },
    ...(hasValidServiceConsent(answers) && { ServiceConsentDataEntriesConfirmed: note.header.ServiceConsentDataEntries }),
    ...(hasValidCascadeConsent(answers) && { CascadeWithdrawalDataEntriesConfirmed: note.header.CascadeWithdrawalDataEntries }),
  })
