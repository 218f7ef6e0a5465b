import { computed, shallowRef } from 'vue'
import { dayEnd, localText, sameDay, type WallTime } from '@/core/dates'
import { askToDelete, toast } from '@/core/dialogs'
import { entryState, recordingDate, setCurrentDateTime, updateCurrentDateTime } from '@/core/entryState'
import { emptyGuid } from '@/core/ids'
import type { TypedWork } from '@/core/leaving'
import { format, res } from '@/core/texts'
import { applyDatabaseDataForPage } from '@/data/libraries/pages'
import type { AnimalForm, ChildDataEntry } from '@/models/entries/AnimalForm'
import { rewritten, treatedOn } from '@/models/entries/children'
import { DiagnosisTreatment } from '@/models/treatments/DiagnosisTreatment'
import type { Note } from '@/models/notes/note'
import { taskModel } from '@/models/tasks/current'
import { dataEntry, payloadOf, type DataEntry } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry, type EntryChange } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import type { Task } from '@/models/tasks/Task'
import { getAnimalIDString, numberOf } from '@/models/clients/names'
import type { DT_Treatment } from '@/models/treatments/TreatmentLine'
import { country } from '@/static/countries'
import { DataEntryFormTypes } from '@/static/forms'
import { dayOfVisit, isOfNow } from '../tasks/visitDay'
import { removeEntry } from '../entries/forms'
import { refuseTreatment } from '../entries/refusal'
import { useRecord } from '../entries/record'

const type = DataEntryFormTypes.DiagnosisTreatments

type Animal = Pick<AnimalForm, 'UID' | 'ID'>

/** Treats the animal of the form below. The treatment is an entry of its own, to which that form holds a link. */
export interface ChildRequest {
  parent: AnimalForm
  /** The entry of that form, once it is stored. */
  stored?: string
  /** What can follow once the treatment is saved: the form below is saved too, and left. */
  andThen: { label: string; go: () => unknown }
}

/** Treats an animal that is chosen in the dialog, or corrects a treatment. */
export interface OwnRequest {
  parent?: undefined
  /** The entry to correct. */
  entry?: string
  animal?: Animal
  /** The first product, as a document names it. */
  product?: Partial<Pick<DT_Treatment, 'Product' | 'PracticeProduct' | 'Units' | 'PackSize' | 'BatchNo' | 'Expiration' | 'Location'>>
  /** What the delivery note learns from the records by being asked there. */
  editNote?: (note: Note, records: readonly string[]) => Note
}

export type TreatmentRequest = ChildRequest | OwnRequest

/** The dialog in which an animal is treated from somewhere else than the form for it; null while it is closed. */
export const treatmentDialog = shallowRef<TreatmentRequest | null>(null)

/** The treatment that was added from a form. */
export const treatmentIn = (task: Task, { ChildDataEntries }: Pick<AnimalForm, 'ChildDataEntries'>): DataEntry | undefined =>
  ChildDataEntries.flatMap(({ DataEntryID }) => (DataEntryID && findDataEntry(task, DataEntryID)) || []).find(({ DataEntryType }) => DataEntryType === type)

const entryFor = (task: Task, request: TreatmentRequest): DataEntry | undefined =>
  request.parent ? treatmentIn(task, request.parent) : request.entry ? findDataEntry(task, request.entry) : undefined

/** Says so when there is nothing to be treated. */
export async function openTreatment(request: TreatmentRequest): Promise<void> {
  const task = taskModel.value!
  const entry = entryFor(task, request)
  if (request.parent && !request.parent.hasAnimal()) return toast.again('warning', res.PleaseSelectAnAnimalFirst)
  if (!request.parent && request.entry && !entry) return toast.again('warning', res.RecordDoesNotExist)
  if (!entry && isHeldByDocument(task)) return refuseTreatment()
  // A form below has its day, and its hour stays.
  if (!entry && !request.parent && !(await dayOfVisit(task))) return
  await applyDatabaseDataForPage('DxTx')
  if (!request.parent) setCurrentDateTime()
  treatmentDialog.value = request
}

/**
 * A treatment counts from its hour, also where the form below knows the day alone. It goes to a stored record's day, but not
 * over midnight to that of a cow who was recorded last night.
 */
function timeFor(request: TreatmentRequest): WallTime {
  const { parent } = request
  const day = parent && treatedOn(parent)
  if (day && !sameDay(day, parent.EventDate)) return dayEnd(day) ?? ''
  const entry = parent && request.stored && findDataEntry(taskModel.value!, request.stored)
  if (!entry) return recordingDate(true)
  if (isOfNow(entry, parent)) return localText()
  const hours = parent.UseTime ? [] : [entryState.currentDateTimeExact, entry.DateTimeStamp]
  return hours.find((time) => sameDay(time, parent.EventDate)) ?? dayEnd(parent.EventDate) ?? ''
}

function begin(request: TreatmentRequest): DiagnosisTreatment {
  const record = new DiagnosisTreatment()
  const { UID, ID } = request.parent ?? request.animal ?? { UID: emptyGuid(), ID: '' }
  record.takeOver(UID, ID)
  record.moveTo(timeFor(request))
  if (request.parent) record.ManagementID = request.parent.ManagementID
  else if (request.product) fill(record.addTreatment(), request.product)
  return record
}

/** The product comes first: it brings its withdrawal periods along. */
function fill(line: DT_Treatment, { Product, PracticeProduct, ...others }: NonNullable<OwnRequest['product']>): void {
  if (Product) line.chooseProduct(Product)
  // French records name the standard product, and a practice's own only where it stands for none.
  if (PracticeProduct && !(country().mixesProducts && Product)) line.choosePracticeProduct(PracticeProduct)
  Object.assign(line, others)
}

export function useTreatment(request: TreatmentRequest) {
  const task = taskModel.value!
  const { parent } = request
  /** The entry in the dialog, once there is one. */
  const entry = shallowRef<DataEntry>()
  const edited = useRecord(() => begin(request))
  const { record, animal, problems, isChanged, isValid, startOver } = edited
  const first = entryFor(task, request)
  if (first) show(first)

  function show(stored?: DataEntry): void {
    entry.value = stored
    startOver(stored && new DiagnosisTreatment(JSON.parse(stored.Payload) as object))
  }

  const isFilled = (): boolean => (!!entry.value || !record.value.isDefault()) && isChanged()
  const edits: TypedWork = { isChanged: isFilled, cancel: () => show(entry.value) }

  async function store(): Promise<void> {
    const before = entry.value
    if (!before) record.value.moveTo(timeFor(request))
    const entries = record.value.forEachAnimal().map((one) => dataEntry(type, one, before?.ID))
    const link = { Type: type, DataEntryID: entries[0]!.ID }
    const edit = request.parent ? undefined : request.editNote
    await changeEntries(
      task,
      [...entries.map((after) => ({ before, after })), ...(before ? [] : linking(link))],
      edit && ((note) => edit(note, entries.map(({ ID }) => ID))),
    )
    if (parent && !before) parent.ChildDataEntries = linked(parent, link)
    show(entries[0])
  }

  /** In place of one to a treatment that was deleted elsewhere. */
  const linked = ({ ChildDataEntries = [] }: Partial<AnimalForm>, link: ChildDataEntry): ChildDataEntry[] => [
    ...ChildDataEntries.filter(({ DataEntryID }) => DataEntryID && findDataEntry(task, DataEntryID)),
    link,
  ]

  /** A stored form knows of the treatment from the same moment on, whether it is saved again or not. */
  function linking(link: ChildDataEntry): EntryChange[] {
    const stored = request.parent && request.stored && findDataEntry(task, request.stored)
    if (!stored) return []
    const payload = payloadOf<AnimalForm>(stored)
    return [rewritten(stored, { ...payload, ChildDataEntries: linked(payload, link) } as AnimalForm)]
  }

  async function drop(stored: DataEntry): Promise<void> {
    await removeEntry(task, stored)
    if (parent) parent.ChildDataEntries = parent.ChildDataEntries.filter(({ DataEntryID }) => DataEntryID && findDataEntry(task, DataEntryID))
    show()
  }

  return {
    record,
    animal,
    /** What choosing another animal goes by. */
    edited,
    entry,
    edits,
    problems,
    isLocked: computed(() => !!entry.value && isHeldByDocument(task)),

    /** False when something has to be corrected first. Where nothing was entered, nothing is stored; where nothing is left, it is deleted. */
    async save(): Promise<boolean> {
      if (record.value.isDefault()) {
        const { ID, ManagementID } = record.value
        if (entry.value)
          await drop(entry.value).then(() =>
            toast.again('info', format(res.NothingLeftForFORMATO0FORMATCItsRecordIsDeleted, numberOf({ ManagementID, AnimalID: ID })))
          )
        return true
      }
      if (!isValid()) return false
      if (!entry.value || isFilled()) await store()
      return true
    },

    /** A new one shares the chosen day with the records after it. */
    moveTo(time: WallTime | null): void {
      if (!entry.value) updateCurrentDateTime(time, true)
      if (time) record.value.moveTo(time)
    },

    /** For the next animal. */
    again: (): void => show(),

    /** False when the user keeps it. */
    async remove(): Promise<boolean> {
      const stored = entry.value
      if (!stored || !(await askToDelete(`${getAnimalIDString(record.value.ID, record.value.ManagementID)}\n${res.AreYouSureYouWantToDeleteThis}`)))
        return false
      await drop(stored)
      return true
    },
  }
}
