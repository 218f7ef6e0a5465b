/*
 * Registers what can be done for a client as entries of the client menu. This happens on import,
 * so the module has to be loaded once before the menu is used. An entry leads on in one of three
 * ways: it runs a function, goes to a hash or opens a dialog. Whether it is offered is a function,
 * so that it follows the session and the practice's way of billing at the time it is asked, not at
 * the time of loading.
 */
import {
  symRoundedApartment,
  symRoundedBiotech,
  symRoundedCalendarAddOn,
  symRoundedDescription,
  symRoundedEdit,
  symRoundedEditNote,
  symRoundedEvent,
  symRoundedKey,
  symRoundedMonitoring,
  symRoundedPets,
  symRoundedReceiptLong,
  symRoundedSignature,
  symRoundedTune,
} from '@quasar/extras/material-symbols-rounded'
import { defineAsyncComponent } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'
import { sameId } from '@/core/ids'
import { isOn, session } from '@/core/session'
import { isBillingOffered } from '@/logic/billing/billing'
import { registerClientAction } from '@/logic/clients/clientMenu'
import { setClientReport } from '@/logic/documents/letter'
import { isNoteOffered } from '@/logic/notes/screen'
import { openAddTaskModal } from '@/logic/tasks/dialogs'
import { createDeliveryNote, createLabCase, navigateToEnterData } from '@/logic/tasks/enterData'
import type { Client } from '@/models/clients/Client'
import { taskModel } from '@/models/tasks/current'
import { closeTask } from '@/models/tasks/open'
import { getDeliveryNoteLevel, hasPracticeProducts } from '@/models/treatments/mode'
import { solutions } from '@/static/modules'

/** Practices that bill in the simplest way don't judge herds. */
const isBasic = (): boolean => hasPracticeProducts() && getDeliveryNoteLevel() === 1

/** Where vets only write delivery notes, in the simpler ways, they record nothing else for a client. */
const isRestricted = (): boolean => hasPracticeProducts() && getDeliveryNoteLevel() <= 2

/** Letters are about the open task's client: another client's letter must not go there. */
function writeReport(client: Client): void {
  // With no open task, or one of the same client, nothing is closed, and the letter can belong to
  // that visit. IDs are compared with sameId rather than ===.
  if (taskModel.value && !sameId(taskModel.value.ClientID, client.ID)) closeTask()
  setClientReport()
}

registerClientAction({
  label: 'EnterData',
  order: 0,
  icon: symRoundedEditNote,
  // With practice products, levels 1 and 2 both hide this entry, while Advanced below is hidden at
  // level 1 alone. Without practice products the level doesn't matter.
  offered: () => session.isBrisvo && !isRestricted(),
  // The menu doesn't wait for the promise, so a failure has to be handed to the error handler here
  // or it would go unhandled.
  run: (client) => void navigateToEnterData(client).catch(BrisvoErrorHandler),
})
registerClientAction({ label: 'CreateTask', order: 1, icon: symRoundedEvent, offered: () => session.isBrisvo, run: (client) => openAddTaskModal({ client }) })
registerClientAction({
  label: 'Animals',
  order: 2,
  icon: symRoundedPets,
  hash: '#Animals',
  detail: (client) => client.Animals,
  // A client without holdings has no animals to list, even where the module is on.
  offered: (client) => isOn(solutions.Animals) && client.Holdings.length > 0,
})
// The fraction places it between 2 and 3 without renumbering the others.
registerClientAction({ label: 'Summary', order: 2.5, icon: symRoundedMonitoring, hash: '#TaskSummary', offered: () => isOn(solutions.TaskSummary) })
// The component of a dialog is imported when it is first rendered, so registering the entry
// doesn't load it.
registerClientAction({
  label: 'Holdings',
  order: 3,
  icon: symRoundedApartment,
  detail: (client) => client.Holdings.length,
  dialog: defineAsyncComponent(() => import('./Holdings.vue')),
})
registerClientAction({ label: 'EditDetails', order: 4, icon: symRoundedEdit, dialog: defineAsyncComponent(() => import('./EditClient.vue')) })
registerClientAction({ label: 'WriteReport', order: 5, icon: symRoundedDescription, offered: () => !isRestricted(), run: writeReport })
registerClientAction({
  label: 'CreateFarmEvent',
  order: 5.5,
  icon: symRoundedCalendarAddOn,
  offered: () => session.isBrisvo && !isRestricted(),
  dialog: defineAsyncComponent(() => import('../tasks/dialogs/FarmEventDialog.vue')),
})
registerClientAction({ label: 'UserCredentials', order: 6, icon: symRoundedKey, dialog: defineAsyncComponent(() => import('./UserCredentials.vue')) })
registerClientAction({ label: 'Declarations', order: 7, icon: symRoundedSignature, dialog: defineAsyncComponent(() => import('./Declarations.vue')) })
registerClientAction({
  label: 'AddLabTest',
  order: 8,
  icon: symRoundedBiotech,
  // Needs both: the app in its Brisvo form and the lab module.
  offered: () => session.isBrisvo && isOn(solutions.LabTests),
  run: (client) => void createLabCase(client).catch(BrisvoErrorHandler),
})
registerClientAction({
  label: 'Advanced',
  order: 9,
  icon: symRoundedTune,
  dialog: defineAsyncComponent(() => import('./ClientAdvanced.vue')),
  offered: () => !isBasic(),
})
registerClientAction({
  label: 'AddDeliveryNote',
  order: 10,
  icon: symRoundedReceiptLong,
  // Either kind of note will do. The restriction isn't asked about, because delivery notes are
  // just what restricted practices write.
  offered: () => isNoteOffered() || isBillingOffered(),
  run: (client) => void createDeliveryNote(client).catch(BrisvoErrorHandler),
})
