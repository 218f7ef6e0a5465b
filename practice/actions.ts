import type { Action, ActionAnswer } from '@/data/contract/actions'
import type { Answer } from '@/data/contract/answers'
import { userType, type LogMeInAnswer } from '@/data/contract/login'
import type { User } from './accounts'
import { alertsFor, syncAlerts, syncTreatments } from './alerts'
import { absencesFor, animalsFor, animalsOfToday, clientsFor, detailsOf, librariesFor, modulesOf, tasksFor, textsFor, timeText } from './downloads'
import { sendEmails } from './emails'
import { cupboardLists, farmDownload, feedLists, syncStore } from './farm'
import { Refused, type Fields } from './http'
import { list, records, since, text, type Office } from './office'
import { noteShape } from './shapes'
import { clientsAmong, keep, prescriptionRevFor, sendSignature, syncAnimal, syncClients, syncCulture, syncEnvelope, syncGroups, syncOpenTasks } from './uploads'

type Body<A extends Action> = ActionAnswer<A> extends Answer ? Omit<ActionAnswer<A>, keyof Answer> : ActionAnswer<A>
type OpenAction = 'LogMeIn' | 'CreateFeedbackError'

/** What needs no token. */
export const openActions: { [A in OpenAction]: (office: Office, fields: Fields) => Promise<Body<A>> } = {
  LogMeIn: logMeIn,
  async CreateFeedbackError({ store }, fields) {
    const [error] = records<{ ID: string; Name: string }>([fields.error], 'ID', noteShape)
    if (error)
      await store.save(
        () => (store.get('feedback', error.ID) ? [] : [{ kind: 'feedback', id: error.ID, value: { ...error, comments: text(fields, 'comments') } }]),
      )
    return { accepted: true }
  },
}

/** What the user of the token may do. Every download is one snapshot: it is put together without waiting. */
export const actions: { [A in Exclude<Action, OpenAction | 'upload'>]: (office: Office, user: User, fields: Fields) => Body<A> | Promise<Body<A>> } = {
  GetTasks: (office, user, fields) => ({ time: now(office), ...tasksFor(office, user, since(fields)) }),
  GetClients: (office, user, fields) => ({ time: now(office), ...clientsFor(office, user, since(fields)) }),
  GetClientData: (office, user, fields) => ({
    time: now(office),
    ClientData: clientsAmong(office, user, list(fields.clients, 'clients')).flatMap((client) => office.demo.clientData(client)),
  }),
  GetAnimals: (office, user, fields) => ({
    time: now(office),
    ...animalsFor(
      office,
      user,
      clientsAmong(office, user, list(fields.clients, 'clients')),
      fields.full === true ? -Infinity : since(fields),
      text(fields, 'culture'),
      fields.allGroups === true,
    ),
  }),
  GetAlerts: (office, user, fields) => ({ time: now(office), ...alertsFor(office, user, since(fields)) }),
  GetLibrary: (office, _user, fields) => ({ time: now(office), Libraries: librariesFor(office, text(fields, 'cultures'), since(fields), false) }),
  GetBillingLibrary: (office, _user, fields) => ({ time: now(office), Libraries: librariesFor(office, text(fields, 'cultures'), since(fields), true) }),
  GetMedicineCupboard: (office, user, fields) => ({ time: now(office), ...farmDownload(office, user, since(fields), cupboardLists) }),
  GetFeedStore: (office, user, fields) => ({ time: now(office), ...farmDownload(office, user, since(fields), feedLists) }),
  GetAbsences: (office, user, fields) => ({ time: now(office), ...absencesFor(office, user, since(fields)) }),
  GetBranch: (office) => ({ time: now(office), Branch: office.demo.branch }),
  GetSolutions: (office, user) => ({ time: now(office), ...modulesOf(office, user) }),
  async SyncUserDetails(office, user, fields) {
    const rev = await prescriptionRevFor(office, user, Number(fields.prescriptionRev ?? 0) || 0)
    return { time: now(office), Details: detailsOf(office, user, rev) }
  },
  async GetResources(office, _user, fields) {
    const time = now(office)
    return { time, Resources: await textsFor(office, text(fields, 'cultures'), since(fields)) }
  },
  CheckUsername: ({ accounts }, user, fields) => accounts.isFree(text(fields, 'username'), user.clientID),
  LogOut: accepting(({ accounts }, user) => accounts.logOut(user)),

  SendSignature: accepting(sendSignature),
  SyncCulture: accepting(syncCulture),
  SyncAlerts: accepting(syncAlerts),
  SyncClients: accepting(syncClients),
  SyncManagementGroups: accepting(syncGroups),
  SyncMedicineCupboard: accepting(syncStore),
  SyncFeedStore: accepting(syncStore),
  SyncBCMS: () => ({ accepted: true, HasRegister: false }),
  AutoSyncAnimal: accepting(syncAnimal),
  AutoSyncTasks: accepting(syncOpenTasks),
  SyncAllCompleted: accepting(syncEnvelope),
  ResetSync: accepting(syncEnvelope),
  SendEmails: accepting(sendEmails),
  SyncErrors: accepting(keep('error', 'errors', 'Errors')),
  SendBreadcrumbs: accepting(keep('breadcrumb', 'telemetry', 'Breadcrumbs')),
  AutoSyncTreatments: accepting(syncTreatments),
}

/** What an upload gives goes into the answer. */
function accepting<More extends object | void>(upload: (office: Office, user: User, fields: Fields) => Promise<More>) {
  return async (office: Office, user: User, fields: Fields): Promise<{ accepted: true } & More> => ({ accepted: true, ...(await upload(office, user, fields)) })
}

const now = ({ store }: Office): string => timeText(store.now())

async function logMeIn(office: Office, fields: Fields): Promise<Omit<LogMeInAnswer, keyof Answer>> {
  const login = await office.accounts.logIn(text(fields, 'username'), text(fields, 'password'))
  if (!login) throw new Refused('login', 'User name or password is wrong.')
  const { user, token } = login
  // The vet edition shows what its device holds of the whole practice; the farm edition completes what is overdue.
  if (fields.isBrisvo === !!user.clientID) throw new Refused('forbidden', 'Vets and farmers each log in to their own edition.')
  const { demo, store } = office
  const culture = text(fields, 'culture') || 'en'
  const signature = store.get('signature', user.id)?.value
  // Dates come from the devices' clocks: a later one tells nothing.
  const isKnown = !signature || text(fields, 'signatureModified') === signature.SignatureModified
  // A device that has been here before has its numbers, and counts on by itself.
  const rev = text(fields, 'lastGetTasksDate') ? 0 : await prescriptionRevFor(office, user, null)
  return {
    time: now(office),
    token,
    ...modulesOf(office, user),
    payload: {
      ...detailsOf(office, user, rev),
      UserID: user.id,
      Username: user.username,
      FullName: user.fullName,
      UserType: user.vet ? userType.Vet : userType.Farmer,
      OfficeEmails: demo.branch.PracticeContactEmail,
      BranchID: demo.branch.ID,
      PracticeID: demo.practiceID,
      OfficialVetID: user.vet ? demo.officialVetID(user.vet) : '',
      MyBranch: demo.branch,
      Signature: isKnown ? '' : signature.Signature,
      SignatureModified: signature?.SignatureModified ?? null,
      MyClients: clientsFor(office, user, since(fields, 'lastGetClientsDate')),
      MyAnimals: animalsOfToday(office, user, culture),
      MyTasks: tasksFor(office, user, since(fields, 'lastGetTasksDate')),
      MyAlerts: alertsFor(office, user, since(fields, 'lastGetAlertsDate')),
      MedicineCupboard: user.clientID ? farmDownload(office, user, -Infinity, cupboardLists) : null,
      MyMultiLanguageLibrary: librariesFor(office, culture, since(fields, 'lastGetLibraryDate'), false),
      MyMultiLanguageBillingLibrary: librariesFor(office, culture, since(fields, 'lastGetBillingLibraryDate'), true),
    },
  }
}
