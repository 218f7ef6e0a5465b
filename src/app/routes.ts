/*
 * Registers the addresses of the app's screens, pairing each with a page that is imported on
 * demand and, for many, a title and an enter step that prepares data or redirects. The edition
 * flag and the platform have to be set before the call, because they decide here which addresses
 * exist at all. Titles are functions, so they read the language, session and task when they are
 * asked for. The same call fills in the show functions of two dialogs, whose code is also loaded
 * at first use.
 */
import { h } from 'vue'
import { BrisvoErrorHandler } from '@/core/errors'
import { addRoute, type Route } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import { dayInWords } from '@/core/units'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import { reportingForms } from '@/logic/entries/forms'
import { openInbox } from '@/logic/alerts/inbox'
import { openAlert } from '@/logic/alerts/item'
import { enterBilling } from '@/logic/billing/billing'
import { openAnimals, shownClient } from '@/logic/clients/animals'
import { isBesideList, openClientMenu } from '@/logic/clients/clientMenu'
import { groupsDialog } from '@/logic/clients/groups'
import { historyDialog } from '@/logic/clients/history'
import { openSummary } from '@/logic/clients/summary'
import { openFeedStore } from '@/logic/farm/feedStore'
import { enterNote } from '@/logic/notes/screen'
import { openCalendar } from '@/logic/tasks/calendar'
import { enterTaskMenu } from '@/logic/tasks/menu'
import { taskModel } from '@/models/tasks/current'
import { platform } from '@/platform'
import { alertKinds } from '@/static/alertKinds'
import './forms'

export const loadCalendar = () => import('@/pages/tasks/Tasks.vue')

/** Every screen, loaded when it is first shown. */
export function addRoutes(): void {
  // Base for the addresses that share the calendar page. Each spreads it first and then adds its
  // own enter or page, since the later property wins.
  const calendar: Route = {
    page: loadCalendar,
    title: () => (isPhone() ? dayInWords(new Date()) : session.isBrisvo ? res.Tasks : res.Events),
  }
  addRoute('#Login', {
    open: true,
    page: () => import('@/pages/security/Login.vue'),
    // The next user starts with a fresh app, after a log-out: this one holds somebody's records.
    enter: (_, { redirect }) => (session.currentUser ? redirect('#Home') : undefined),
    title: () => '',
  })
  // The start runs this address when the store opens as 'other-environment', and in that case no
  // user has been loaded.
  addRoute('#ResetForEnvironment', { open: true, page: () => import('@/pages/security/ResetForEnvironment.vue'), title: () => '' })
  addRoute('#Home', { ...calendar, enter: openCalendar })
  addRoute('#TaskManager', { ...calendar, enter: openCalendar })
  addRoute('#TaskActions', { ...calendar, enter: (id, context) => enterTaskMenu('Menu', id, context) })
  addRoute('#EnterData', { ...calendar, enter: (_, context) => enterTaskMenu('Enter Data', null, context) })
  addRoute('#ViewData', { ...calendar, enter: (_, context) => enterTaskMenu('View Data', null, context) })
  addRoute('#Reports', { ...calendar, enter: (_, context) => enterTaskMenu('Reports', null, context) })
  if (session.isBrisvo) addRoute('#AddEvent', { ...calendar, page: () => import('@/pages/tasks/AddEvent.vue') })
  const note: Route = { page: () => import('@/pages/notes/DeliveryNote.vue'), title: () => res.DeliveryNotes }
  addRoute('#DeliveryNote', { ...note, enter: (_, context) => enterNote(null, null, context) })
  addRoute('#DeliveryNoteConsent', { ...note, enter: (_, context) => enterNote(null, null, context) })
  addRoute('#DeliveryNotePrescriptions', { ...note, enter: (_, context) => enterNote(null, null, context) })
  addRoute('#DeliveryNoteScratchPad', { ...note, enter: (_, context) => enterNote('activity', null, context) })
  addRoute('#DeliveryNoteProduct/', { ...note, enter: (key, context) => enterNote('product', key, context) })
  addRoute('#DeliveryNoteService/', { ...note, enter: (id, context) => enterNote('service', id, context) })
  addRoute('#BillingMenu', { page: () => import('@/pages/billing/BillingMenu.vue'), title: () => res.DeliveryNote, enter: enterBilling })
  // Enters like '#DeliveryNote', but shows the general report page. The wrapper has the shape of
  // an imported module, a default component, so that it can hand the page its props.
  addRoute('#MedicineBook', {
    page: async () => {
      const [{ default: page }, { medicineBook }] = await Promise.all([import('@/pages/reports/ReportPage.vue'), import('@/logic/reports/medicineBook')])
      return { default: () => h(page, { form: { report: medicineBook }, back: '#DeliveryNote' }) }
    },
    title: () => res.MedicineBook,
    enter: (_, context) => enterNote(null, null, context),
  })
  // The list is read once, during this call: a form that joins it later gets no address from this
  // loop.
  for (const form of reportingForms()) {
    addRoute(form.report.route, {
      page: async () => {
        const { default: page } = await import('@/pages/reports/ReportPage.vue')
        return { default: () => h(page, { form }) }
      },
      title: () => res[form.title],
      async enter(_, { redirect }) {
        // A report needs a current task. Without one the redirect returns first, so no libraries
        // are loaded.
        if (!taskModel.value) return redirect('#Home')
        // Loads the form's own libraries, then those of its kinds, one after the other. A form
        // with two kinds, one of them without libraries, makes two loads if it has its own. A
        // failed load ends the loop and rejects the enter step.
        for (const { libraries } of [form, ...(form.kinds?.() ?? [])]) if (libraries) await applyDatabaseDataForPage(libraries)
      },
    })
  }
  // A farmer's device may hold the records of others who have logged in on it.
  if (session.isBrisvo) addRoute('#Clients', { page: () => import('@/pages/clients/ClientList.vue'), title: () => res.Clients })
  // Registered in both editions, unlike '#Clients', so a farmer can open the actions without
  // having the list's own address.
  addRoute('#ClientActions/', {
    page: async () => {
      const [{ default: list }, { default: menu }] = await Promise.all([import('@/pages/clients/ClientList.vue'), import('@/pages/clients/ClientMenu.vue')])
      // The choice between list and menu is made when the component renders, not when the page
      // loads, which is why both modules are fetched above.
      return { default: () => h(isBesideList() ? list : menu) }
    },
    enter: openClientMenu,
  })
  addRoute('#Animals', { page: () => import('@/pages/clients/animals/Animals.vue'), title: () => res.Animals, enter: openAnimals })
  addRoute('#TaskSummary', {
    page: () => import('@/pages/clients/summary/ClientSummary.vue'),
    // With || an empty name also falls back to the summary title, which ?? would let through as a
    // blank header.
    title: () => (session.isBrisvo ? shownClient()?.FullName : taskModel.value?.HoldingName) || res.Summary,
    enter: openSummary,
  })
  if (!session.isBrisvo) addRoute('#Feed', { page: () => import('@/pages/farm/FeedStore.vue'), title: () => res.FeedStore, enter: openFeedStore })
  // The caller gets no promise back, so a failed import or a failed opening has to end in the
  // handler here, or it would surface as an unhandled rejection. The groups dialog below works the
  // same way.
  historyDialog.show = (animal, client, view) =>
    void import('@/pages/clients/animals/openHistory').then(({ openHistory }) => openHistory(animal, client, view)).catch(BrisvoErrorHandler)
  groupsDialog.show = (group) => void import('@/pages/clients/groups/openGroups').then(({ showGroups }) => showGroups(group)).catch(BrisvoErrorHandler)
  // A kind without a route yields an empty array, which flatMap drops. Each pass has its own hash,
  // so the inbox learns through which address it was entered.
  for (const hash of ['#Alerts', ...alertKinds.flatMap(({ route }) => route ?? []), '#AlertsAll'])
    addRoute(hash, { page: () => import('@/pages/alerts/Inbox.vue'), title: () => res.Alerts, enter: (word) => openInbox(hash, word) })
  addRoute('#Alert/', { page: () => import('@/pages/alerts/AlertPage.vue'), title: () => res.Alerts, enter: openAlert })
  if (!session.isBrisvo)
    addRoute('#Meds', {
      page: () => import('@/pages/farm/Cupboard.vue'),
      title: () => res.MedicineCupboard,
      enter: () => applyDatabaseDataForPage('MedicineCupboard'),
    })
  addRoute('#Permissions', { page: () => import('@/pages/settings/Permissions.vue'), title: () => res.Permissions })
  addRoute('#ReportLanguages', { page: () => import('@/pages/settings/ReportLanguages.vue'), title: () => res.ReportLanguages })
  addRoute('#Backups', { page: () => import('@/pages/settings/Backups.vue'), title: () => res.Backups })
  // Read when the routes are added: a debug flag that changes afterwards neither adds nor removes
  // this address.
  if (platform.debug) addRoute('#Widgets', { open: true, page: () => import('@/pages/debug/Widgets.vue'), title: () => 'Widgets' })
}
