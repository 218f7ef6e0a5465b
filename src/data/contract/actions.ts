import type { Edits } from '@/core/edits'
import type { AlertsPayload, SyncAlertsRequest } from './alerts'
import type { AnimalRecord, AnimalsPayload } from './animals'
import type { FeedStorePayload, MedicineCupboardPayload } from './farm'
import type { GroupRecord } from './groups'
import type { Accepted, Culture, Download, Since } from './answers'
import type { ClientDataRecord, ClientRecord, ClientsPayload } from './clients'
import type { Libraries } from './libraries'
import type { BranchRecord, LogMeInAnswer, LogMeInRequest, ModuleLists, SignatureRecord, UserDetails } from './login'
import type { EmailRecord, ErrorRecord, TelemetryRecord, TreatmentDecision } from './queues'
import type { AbsencesPayload, Envelope, TaskRecord, TasksPayload } from './tasks'

/** The fields of each request and what comes back. `isBrisvo` goes with every one, the token in the header `Authorization: Bearer ...`. */
export interface Actions {
  LogMeIn: { request: LogMeInRequest; answer: LogMeInAnswer }

  GetTasks: { request: Since; answer: Download & TasksPayload }
  GetClients: { request: Since; answer: Download & ClientsPayload }
  /** The practice's figures on these clients' herds. */
  GetClientData: { request: { clients: string[] }; answer: Download & { ClientData: ClientDataRecord[] } }
  /**
   * `full` brings every live animal of these clients whatever `since` says, so that those it lacks can be removed.
   * `allGroups` does so for groups: not everybody who uses a device may see the same ones.
   */
  GetAnimals: { request: Since & { clients: string[]; full: boolean; allGroups?: boolean; culture: Culture }; answer: Download & AnimalsPayload }
  GetAlerts: { request: Since; answer: Download & AlertsPayload }
  /** Libraries unchanged since the date come with empty lists. `cultures` are joined by commas; locale codes are taken too. */
  GetLibrary: { request: Since & { cultures: string }; answer: Download & { Libraries: Libraries } }
  GetBillingLibrary: { request: Since & { cultures: string }; answer: Download & { Libraries: Libraries } }
  /** The user's own, who is a farmer. */
  GetMedicineCupboard: { request: Since; answer: Download & MedicineCupboardPayload }
  GetFeedStore: { request: Since; answer: Download & FeedStorePayload }
  GetAbsences: { request: Since; answer: Download & AbsencesPayload }
  /** Without an ID, the user's own branch. */
  GetBranch: { request: { branchID?: string }; answer: Download & { Branch: BranchRecord } }
  GetSolutions: { request: Record<never, never>; answer: Download & ModuleLists }
  /** Sends the last prescription number given out on the device. */
  SyncUserDetails: { request: { prescriptionRev?: number }; answer: Download & { Details: UserDetails } }
  SendSignature: { request: { signature: SignatureRecord }; answer: Accepted }
  SyncCulture: { request: { culture: string }; answer: Accepted }
  /** Texts that the practice has changed, by locale; the app's own stay where there are none. */
  GetResources: { request: Since & { cultures: string }; answer: Download & { Resources: Record<string, Record<string, string>> } }
  /** Whether the name is free. The only GET: its fields stand in the address. The only answer without the practice's mark. */
  CheckUsername: { request: { userId: string; username: string }; answer: boolean }
  /** Ends the log-in whose token comes with it. */
  LogOut: { request: Record<never, never>; answer: Accepted }

  SyncAlerts: { request: User & SyncAlertsRequest; answer: Accepted }
  SyncClients: { request: User & Edited & { clients: { Clients: ClientRecord[] } }; answer: Accepted }
  SyncManagementGroups: { request: User & Edited & { groups: { Groups: GroupRecord[] } }; answer: Accepted }
  /** Each record in the list where it lies now. */
  SyncMedicineCupboard: { request: User & Edited & { store: Partial<MedicineCupboardPayload> }; answer: Accepted }
  SyncFeedStore: { request: User & Edited & { store: Partial<FeedStorePayload> }; answer: Accepted }
  /** Has the practice load these clients' animals from the national cattle register, if it has access to one. */
  SyncBCMS: { request: { clients: string[] }; answer: Accepted & { HasRegister: boolean } }
  AutoSyncAnimal: { request: User & Edited & { animal: AnimalRecord }; answer: Accepted }
  AutoSyncTasks: { request: User & Edited & { tasks: TaskRecord[]; culture: string }; answer: Accepted }
  /** Completed tasks, deleted task IDs, or farm events, each in an envelope. */
  SyncAllCompleted: {
    request: User & Edited & Copied & { taskList: Envelope; known?: Record<string, string[]>; culture: string }
    answer: Accepted & { KeptTasks?: (number | string)[] }
  }
  ResetSync: {
    request: User & Edited & Copied & { taskList: Envelope; practiceID: string; deviceID: string; culture: string; version: string }
    answer: Accepted
  }
  SendEmails: { request: { emails: { Emails: EmailRecord[] } }; answer: Accepted }
  SyncErrors: { request: { errors: Envelope }; answer: Accepted }
  SendBreadcrumbs: { request: User & { telemetry: TelemetryRecord }; answer: Accepted }
  AutoSyncTreatments: { request: User & Edited & { treatments: { Treatments: TreatmentDecision[] } }; answer: Accepted }
  /** Needs no token: it also reports why somebody can't log in. */
  CreateFeedbackError: { request: User & { error: ErrorRecord; device: unknown; comments: string }; answer: Accepted }
  /** Multipart: the field "User", then the field "file" with the database. Needs no token either: a broken database can't log in. */
  upload: { request: { User: string; file: Blob }; answer: Accepted }
}

export type Action = keyof Actions
export type ActionRequest<A extends Action> = Actions[A]['request']
export type ActionAnswer<A extends Action> = Actions[A]['answer']

/** The practice takes the user from the token; this field only helps to read a log. */
interface User {
  userID: string
}

/** Records go up whole. */
interface Edited {
  /**
   * What was edited on the device, by the record's ID. The practice takes over these parts alone, each save once: an upload
   * that comes again after a lost answer undoes nobody's newer edit. Without them the whole record counts.
   */
  edits?: Record<string, Edits>
}

/** A task that goes up with all that was recorded on it is a copy, which gets a name of its own each time. */
interface Copied {
  /** By the tasks' IDs. */
  copies?: Record<string, CopyName>
}

/** The practice takes over what has changed since the latest of the copies that this one `follows`. Some may never have arrived. */
export interface CopyName {
  name: string
  follows: string[]
  /** The IDs of records that the device could no longer read. They were not deleted. */
  lost?: string[]
}

/** Fields that are percent-encoded once more before the form encoding: all that hold JSON, and free text. */
export const encodedFields: ReadonlySet<string> = new Set([
  'alerts',
  'animal',
  'clients',
  'comments',
  'copies',
  'device',
  'deviceID',
  'edits',
  'emails',
  'error',
  'errors',
  'groups',
  'known',
  'signature',
  'store',
  'taskList',
  'tasks',
  'telemetry',
  'treatments',
])
