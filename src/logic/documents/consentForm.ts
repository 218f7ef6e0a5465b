/*
 * Lays out the paper that proves a client's consent, one page for each procedure they agreed to.
 * The visit's entries are first narrowed to those agreed to in the note's header, then grouped
 * into procedures, and each of these becomes a run of sections. Statements and signatures come
 * from that one header, so they are the same on every page; only the procedure, its animals and
 * its advice differ.
 */
import type { Texts } from '@/core/texts'
import { hasAgreed } from '@/models/notes/consent'
import type { Header } from '@/models/notes/note'
import type { Task } from '@/models/tasks/Task'
import { viewModel } from '@/models/user/TaskManager'
import { reportType } from '@/static/reports'
import { consentsOf, needsServiceConsent, type Consented } from '../notes/consents'
import { nameOfService } from '../notes/rows'
import { paperTable, type Section } from './content'
import { visitFacts } from './deliveryNote'
import type { DocumentKind } from './kinds'
import { picture } from './produce'

/** What the client has confirmed, in the words that were read on the screen. */
const statements = ({ HasServiceConsent, IsOver18, HasOwnersConsent }: Header['ConsentResponse'], texts: Texts): string[] => [
  ...(HasServiceConsent
    ? [
      texts
        .IGiveConsentForTheAdministrationOfAnaestheticAndTheSurgicalProcedureExplainedToMeDuringThisVisitTheRisksAndPossibleComplicationsHaveBeenExplainedToMe,
    ]
    : []),
  ...(IsOver18 ? [texts.IConfirmIAm18YearsOfAgeOrOlder] : []),
  ...(HasOwnersConsent ? [texts.IConfirmIHaveTheAuthorityToActOnBehalfOfTheOwnerOfTheAnimalDescribedAbove] : []),
]

/** A procedure that was typed by hand may be charged under another name. */
function nameOf({ name, isTyped, line }: Consented, texts: Texts): string {
  const charged = line && nameOfService(line, texts)
  // A typed "Dental" charged as "Surgery" reads "Dental (Surgery)". Without a line, or when both
  // names are equal, the name stands alone.
  return isTyped && charged && charged !== name ? `${name} (${charged})` : name
}

/**
 * The order matters: what stands above the signatures is what they cover. A missing signature
 * image is never passed to picture, and the name and title stay.
 */
function pageOf(consented: Consented, task: Task, { ConsentResponse, VetSignatureImage, ClientSignatureImage }: Header, texts: Texts): Section[] {
  return [
    { kind: 'facts', facts: visitFacts(task, texts) },
    paperTable<Consented>(
      [
        { key: 'name', label: texts.Procedure, text: (one) => nameOf(one, texts) },
        { key: 'animals', label: texts.Animal, value: ({ animals }) => animals.join(', ') },
      ],
      [{ row: consented }],
      { title: texts.Procedures },
    ),
    ...statements(ConsentResponse, texts).map((text): Section => ({ kind: 'text', text })),
    {
      kind: 'signatures',
      signatures: [
        { name: viewModel.FullName, title: texts.StampAndSignature, image: VetSignatureImage && picture(VetSignatureImage) },
        { name: task.ClientName, title: texts.ClientSignature, image: ClientSignatureImage && picture(ClientSignatureImage) },
      ],
    },
    // The client hasn't seen it before signing.
    ...(consented.line?.Advice ? [{ kind: 'text' as const, text: `${texts.Advice}: ${consented.line.Advice}` }] : []),
  ]
}

/** A page for each operation and anaesthetic to which the client has agreed, signed by both. */
export const consentForm: DocumentKind = {
  type: reportType.ConsentForm,
  name: 'ConsentForm',
  subject: (texts) => texts.ClientConsent,
  orientation: 'p',
  title: (texts) => texts.FormOfConsentForAnaesthesiaClinicalAndSurgicalProcedures,
  undated: true,
  unsigned: true,
  sections({ about, texts }) {
    // Needs a visit that has a note; without either, this throws before any section is built.
    const task = about.task!
    const { header } = task.Note!
    // Filters into a new array, so the visit keeps its entries.
    const DataEntries = task.DataEntries.filter(({ ID }) => hasAgreed(header, ID))
    const pages = consentsOf({ DataEntries, Note: task.Note }, needsServiceConsent, texts).map((consented) => pageOf(consented, task, header, texts))
    // A break goes before each page but the first, whose index 0 is falsy: three procedures give
    // two breaks. Without any, the result is empty.
    return pages.flatMap((sections, index) => (index ? [{ kind: 'page', hasHead: true }, ...sections] : sections))
  },
  // Unsent, it gives no field at all instead of a false one.
  onNote: (_file, isSent) => (isSent ? { IsConsentFormSent: true } : {}),
}
