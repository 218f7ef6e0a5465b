// Built into the app for the long test: a user's hands and eyes, without the time that taps take. Every text that they save is a
// word with its version, such as "chaos-17.3.", which is easily found again wherever it lies.
import { speaker } from '@/core/dialogs'
import { upper } from '@/core/ids'
import { session } from '@/core/session'
import { read } from '@/data/store'
import { caseSetup, Laboratory } from '@/logic/laboratory/laboratory'
import { editNote, openNote } from '@/logic/notes/follow'
import { isNoteOpen } from '@/logic/notes/screen'
import { completionStep } from '@/logic/tasks/completion'
import { caseEntry, casesOf, newCase } from '@/models/cases/case'
import { _getClient, saveClient } from '@/models/clients/store'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { GeneralNotes_Form } from '@/models/entries/generalNotes'
import { VetTech_Wrap } from '@/models/entries/herdVisit/herdVisit'
import { Udder_Examination } from '@/models/entries/udder/examination'
import type { LabResult } from '@/models/laboratory/case'
import { saveClinicalNote } from '@/models/notes/edits'
import { dataEntry, findDataEntry } from '@/models/tasks/DataEntry'
import { changeEntries } from '@/models/tasks/entries'
import { openTask } from '@/models/tasks/open'
import { resetDevice } from '@/models/tasks/reset'
import { isOpenForChanges } from '@/models/tasks/state'
import { addTask, saveTask } from '@/models/tasks/store'
import { Task } from '@/models/tasks/Task'
import { sendEverything } from '@/models/tasks/unsent'
import { DataEntryFormTypes as types } from '@/static/forms'

function found<Value>(value: Value | null | undefined): Value {
  if (value === null || value === undefined) throw new Error('It is not on this device')
  return value
}

/** The open visit to a client that the user goes on with, or else a new one. */
async function visitTo(client: string): Promise<Task> {
  const [open] = await read<{ ID: string }>(
    `SELECT ID FROM Tasks WHERE TaskManagerID = ? AND UPPER(ClientID) = ? AND Complete = 'false' AND coalesce(SyncDate, '') = '' AND Data ->> 'Title' LIKE '%Chaos%'
      ORDER BY rowid DESC LIMIT 1`,
    [session.currentUser, upper(client)],
  )
  const known = open && (await openTask(open.ID))
  if (known && isOpenForChanges(known)) return known
  const task = new Task()
  task.setClient(found(await _getClient(client)))
  task.Title = 'Chaos'
  await addTask(task)
  return found(await openTask(task.getID()))
}

const add = (type: number, make: (text: string) => AnimalForm) => async (task: Task, ID: string, text: string): Promise<void> => {
  const record = make(text)
  record.addAnimal(null, `UK ${ID.slice(0, 6)}`)
  record.moveTo(task.ScheduledStartDate)
  await changeEntries(task, [{ after: dataEntry(type, record, ID) }])
}

/** One for each way in which records are stored. */
const records = {
  note: add(types.GeneralNotes, (Notes) => new GeneralNotes_Form({ Notes })),
  udder: add(types.Udder, (Notes) => new Udder_Examination({ Notes })),
  herdVisit: add(types.VetTech, (ExaminationNotes) => new VetTech_Wrap({ ExamNotes: [{ ExaminationNotes }] })),
  async case(task: Task, ID: string, CaseNotes: string): Promise<void> {
    await changeEntries(task, [{ after: caseEntry({ ...newCase(casesOf(task).map(({ Name }) => Name)), ID, CaseNotes }) }])
  },
  async sample(task: Task, DataID: string, Text: string): Promise<void> {
    const result = { DataID, UID: '', ID: 'UK 1', SampleID: '7', IsPooled: false, Data: { Text, Value: '' }, Template: 'lab-test-template' }
    await new Laboratory(task, caseSetup).changeResults([result as LabResult])
  },
  /** On the delivery note. */
  async line(task: Task, ID: string, Note: string): Promise<void> {
    found(await openNote(task))
    await editNote(task, (note) => saveClinicalNote(note, { ID, Note, ClientNote: true, Position: 1 }))
  },
}
export type RecordKind = keyof typeof records

/** Where they lie, and how each row tells its visit. */
const homes = {
  ...{ DataEntries: 'TaskID', Udder_Data: 'TaskID', LabCase_Data: 'TaskID', SyndromicCases: 'TaskID', NewDeliveryNote_ClinicalNote: 'DeliveryNoteID' },
  VetTechs_DataEntries: '(SELECT TaskID FROM VetTechs WHERE UPPER(VetTechs.ID) = UPPER(VetTechID))',
}
const rows = Object.entries(homes).map(([table, visit]) => `SELECT ID, ${visit} AS TaskID, Data FROM ${table}`).join(' UNION ALL ')

const hands = {
  async add(kind: RecordKind, client: string, id: string, text: string): Promise<void> {
    await records[kind](await visitTo(client), id, text)
  },

  /** Corrects what was recorded; without a text it is deleted. */
  async correct(id: string, text: string): Promise<void> {
    const [row] = await read<{ TaskID: string }>(`SELECT TaskID FROM (${rows}) WHERE UPPER(ID) = ?`, [id])
    const task = found(await openTask(found(row).TaskID))
    const before = findDataEntry(task, id)
    if (before) {
      const after = text ? { ...before, Payload: before.Payload.replaceAll(/chaos-\d+\.\d+\./g, text) } : undefined
      return changeEntries(task, [{ before, after }])
    }
    if (!isNoteOpen(task)) throw new Error('It can only be read')
    const line = found((await openNote(task))?.ClinicalNotes.find(({ ID }) => upper(ID) === id))
    await editNote(task, (note) => saveClinicalNote(note, { ...line, Note: text }))
  },

  client: async (id: string, field: string, text: string): Promise<void> => saveClient(found(await _getClient(id)), { [field]: text }),
  task: async (id: string, field: string, text: string): Promise<void> => saveTask(found(await openTask(id)), { [field]: text }),

  openVisits: async (): Promise<string[]> =>
    (await read<{ ID: string }>(
      `SELECT ID FROM Tasks WHERE TaskManagerID = ? AND Complete = 'false' AND coalesce(SyncDate, '') = '' AND Data ->> 'Title' LIKE '%Chaos%'`,
      [session.currentUser],
    )).map(({ ID }) => ID),

  async complete(id: string): Promise<void> {
    const task = await openTask(id)
    const step = task && completionStep(task, () => {})
    if (step && !step.isAwaited && !task.Complete) await step.go()
  },

  reset: resetDevice,
  /** As before a reset of which the user then thinks better: also what was recorded on open visits goes to the practice. */
  sendOpen: sendEverything,

  /** Everything that this device knows. */
  texts: async (): Promise<string> =>
    JSON.stringify(await read(`SELECT Data FROM (${rows}) UNION ALL SELECT Data FROM Clients UNION ALL SELECT Data FROM Tasks`)),
}

export type Hands = typeof hands
Object.assign(globalThis, { hands })
// The likeliest answer comes first. Where records would be lost, that keeps them.
speaker.ask = async () => 0
