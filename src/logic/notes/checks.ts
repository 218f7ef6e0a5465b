import { long } from '@/core/dates'
import { choose } from '@/core/dialogs'
import { appRouting } from '@/core/routing'
import { format, res } from '@/core/texts'
import { hasTreatableActivityItems, isMissingMappings } from '@/models/notes/activity'
import { ofCases } from '@/models/notes/cases'
import { isConsentRequired, isSignatureRequired, toBeAsked, withHeader } from '@/models/notes/consent'
import { groupsOf, type Group, type Note } from '@/models/notes/note'
import { isFinalised } from '@/models/notes/prescriptions'
import { rulesOf } from '@/models/notes/rules'
import { isDefaultLocationValid } from '@/models/notes/stock'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { country } from '@/static/countries'
import { editNote } from './follow'

/** A visit is only complete with its note in order. Whoever leaves the note hears the same, and may put it off. */
export type Occasion = 'completion' | 'done'

interface Answer {
  label: string
  act?: (task: Task) => Promise<void>
  /** To the next check, back to the visit or note, or past everything that is left. */
  then: 'next' | 'stay' | 'end'
}

interface Check {
  fails: (note: Note, task: Task) => boolean
  text: (note: Note, task: Task, at: Occasion) => string
  /** The likeliest first. The last one also counts for a question that is dismissed. */
  buttons: (note: Note, task: Task, at: Occasion) => readonly Answer[]
}

/** Opens the part of the note where it can be put right. */
const show = (hash: string, label = res.Now): Answer => ({ label, act: () => appRouting.run(hash), then: 'stay' })
const view = (): Answer => show('#DeliveryNote', format(res.ViewFORMATO0FORMATC, res.DeliveryNote))
const later = (at: Occasion): Answer => (at === 'completion' ? { label: res.Cancel, then: 'stay' } : { label: res.Later, then: 'next' })

const hasLines = ({ Products, Services, ClinicalNotes }: Note): boolean => Products.length + Services.length + ClinicalNotes.length > 0
const isPractice = (): boolean => !!rulesOf()?.isPractice

export const mapping: Check = {
  fails: (note) => isMissingMappings(note, { mustMap: !!rulesOf()?.mustMap }),
  text: () => res.YouMustMapAllProductsAndProceduresToTheirPracticeEquivalents,
  buttons: (_note, _task, at) => [show('#DeliveryNoteScratchPad'), later(at)],
}

export const consent: Check = {
  fails: (note) => isConsentRequired(toBeAsked(note)) || isSignatureRequired(note.header),
  text(_note, _task, at) {
    if (!country().clientsSign) return res.PleaseTickThatTheClientConsents
    return at === 'completion' ? res.CascadeUseSurgeryConsentRequiredInDeliveryNotes : res.CascadeUseSurgeryConsentRequired
  },
  buttons: (_note, _task, at) => [
    show('#DeliveryNoteConsent'),
    { label: res.Never, act: (task) => editNote(task, (note) => withHeader(note, { NeverConsent: true })), then: 'next' },
    later(at),
  ],
}

/** Nobody has to decide about a note on which nothing stands. */
const isUntouched = (note: Note): boolean => note.header.Auto && !hasLines(note) && !hasTreatableActivityItems(note)

const finalise = (): Answer => ({ label: res.Finalise, act: (task) => editNote(task, (note) => withHeader(note, { IsFinalised: true })), then: 'next' })

export const draft: Check = {
  fails: (note) => !note.header.IsFinalised && !isUntouched(note),
  text: (_note, _task, at) =>
    [res.YouHaveADraftDeliveryNoteThatWillBeDiscardedIfYouDoNotMarkItAsFinalised, ...(at === 'done' ? [res.NoteItCanStillBeEditedWhileFinalised] : [])].join(
      '\n',
    ),
  buttons: (
    _note,
    _task,
    at,
  ) => (at === 'completion' ? [finalise(), view(), { label: res.DiscardDeliveryNote, then: 'end' }, later(at)] : [finalise(), later(at)]),
}

const openPrescriptions = ({ Prescriptions }: Note): number => Prescriptions.filter((one) => !isFinalised(one)).length

/** In France, these are what the client gets, in place of a note that is finalised. */
export const prescriptions: Check = {
  fails: (note) => openPrescriptions(note) > 0,
  text: (note) => format(res.FORMATO0FORMATCPrescriptionsHaveYetToBeFinalized, openPrescriptions(note)),
  buttons: () => [show('#DeliveryNotePrescriptions'), { label: res.Never, then: 'next' }, { label: res.Cancel, then: 'stay' }],
}

interface Nothing {
  name: string
  kind: 'Product' | 'Procedure'
  /** Of a group or a service. */
  id: string
  caseID: string
}

const withBatch = ({ name, batch, expiry }: Group): string =>
  [name, batch && `${res.BN}: ${batch}`, expiry && `${res.Exp} ${long(expiry)}`].filter(Boolean).join(' ')

const chargedAsNothing = (note: Note): Nothing[] => [
  ...groupsOf(note).filter(({ delivered }) => !delivered).map((group): Nothing => ({
    name: withBatch(group),
    kind: 'Product',
    id: group.key,
    caseID: group.lines[0]!.CaseID,
  })),
  ...note.Services.filter(({ IsProcedure, Quantity }) => IsProcedure && !Number(Quantity)).map(({ ID, Service, CaseID }): Nothing => ({
    name: Service?.value ?? '',
    kind: 'Procedure',
    id: ID,
    caseID: CaseID,
  })),
]

/** `hashOf` tells where a quantity is set. */
const quantities = (linesOf: (note: Note) => Note, hashOf: (one: Nothing) => string): Check => ({
  fails: (note) => isPractice() && chargedAsNothing(linesOf(note)).length > 0,
  text: (note) =>
    `${res.TheFollowingDeliveryNoteItemsHaveZeroQuantityPleaseAdjustTheQuantityOrDeleteThem}\n\n${
      chargedAsNothing(linesOf(note)).map(({ name }) => `- ${name}`).join('\n')
    }`,
  buttons: (note, _task, at) => [show(hashOf(chargedAsNothing(linesOf(note))[0]!)), later(at)],
})

const zeroQuantities = quantities(
  (note) => note,
  ({ kind, id }) => `#DeliveryNote${kind === 'Product' ? 'Product' : 'Service'}/${encodeURIComponent(id)}`,
)

/** Of what was delivered for disease cases. Whoever leaves these is asked about nothing else. */
export const caseQuantities = quantities(ofCases, ({ caseID, kind, id }) => `#SyndromicSurveillance/${caseID}/${kind}/${encodeURIComponent(id)}`)

const hasSubAccounts = ({ Client }: Task): boolean => !!Client?.AnimalReferences.length

export const subAccount: Check = {
  fails: (note, task) => hasLines(note) && !note.header.SubAccount && viewModel.SubAccountRequired && (isPractice() || hasSubAccounts(task)),
  text: (_note, task) =>
    [res.DeliveryNoteRequiresASubAccount, ...(hasSubAccounts(task) ? [] : [res.YouWillNotBeAbleToCompleteThisTaskUntilSubAccountsAreSetupForTheClient])].join(
      ' ',
    ),
  buttons: (_note, task, at) => {
    // Only the office can give the client one.
    if (!hasSubAccounts(task)) return [{ ...later(at), label: res.OK }]
    return at === 'completion' ? [view(), later(at)] : [{ label: res.OK, then: 'stay' }]
  },
}

export const defaultLocation: Check = {
  fails: (note) => !isDefaultLocationValid(note, { isPractice: isPractice() }),
  text: () => res.DeliveryNoteRequiresADefaultLocation,
  buttons: (_note, _task, at) => [at === 'completion' ? view() : { label: res.Now, then: 'stay' }, later(at)],
}

/** Where visits have notes of their own. */
const orders: Readonly<Record<Occasion, readonly Check[]>> = {
  completion: [mapping, consent, draft, zeroQuantities, prescriptions, subAccount, defaultLocation],
  done: [mapping, consent, draft, subAccount, defaultLocation, zeroQuantities],
}

/** Asks about everything that is wrong with the open task's note. True when the user may go on. */
export async function isInOrder(task: Task, at: Occasion, checks = rulesOf()?.isForCasesAlone ? [caseQuantities] : orders[at]): Promise<boolean> {
  for (const { fails, text, buttons } of checks) {
    const note = task.Note
    if (!note || !fails(note, task)) continue
    const answers = buttons(note, task, at)
    const { act, then } = answers[await choose(text(note, task, at), answers.map(({ label }) => label))] ?? answers.at(-1)!
    await act?.(task)
    if (then !== 'next') return then === 'end'
  }
  return true
}
