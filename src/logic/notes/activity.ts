/*
 * Offers what the items of a note can be charged as, and carries the choice into the note. A
 * choice with a delivery also goes to the records that the items come from: corrected payloads are
 * prepared first, and those that differ are saved in one call with the edit of the note. If none
 * differs, the note is edited alone.
 */
import { sameId, upper } from '@/core/ids'
import { res } from '@/core/texts'
import type { LookupPair } from '@/data/libraries/lookups'
import { rewritten } from '@/models/entries/children'
import { choose, type ActivityChoice, type ActivityItem } from '@/models/notes/activity'
import { serviceChoices } from '@/models/notes/lists'
import type { Header, Note } from '@/models/notes/note'
import { rulesOf } from '@/models/notes/rules'
import { productChoices, type StockedProduct } from '@/models/notes/stock'
import { payloadOf } from '@/models/tasks/DataEntry'
import { changeEntries, findDataEntry, type EntryChange } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { withOrderType } from '@/models/treatments/treating'
import { editNote, recordedIn } from './follow'

type Choice = LookupPair & Partial<StockedProduct>

/** What an item can be charged as. */
export const choicesFor = (
  { Type, Standard }: ActivityItem,
  header: Header,
): readonly Choice[] => (Type === 'Product' ? productChoices(header, Standard) : serviceChoices(Standard))

/** Those that fit on buttons. More are found faster by typing. */
export const fewChoices = (choices: readonly Choice[]): readonly Choice[] => (choices.length > 4 ? [] : choices)

export const withTick = ({ value, inStock }: Choice): string => (inStock ? `${value} ✔` : value)

/** Says what items are charged as, and how the client got them. Records that hold the order type take it over, in the same step. */
export function chooseActivity(task: Task, items: readonly ActivityItem[], choice: ActivityChoice): Promise<void> {
  const rules = rulesOf()!
  // The record is looked up when the edit runs, not when it is made here.
  const edit = (note: Note): Note => choose(note, items, choice, (entry) => recordedIn(findDataEntry(task, entry)), rules)
  const made = choice.delivery === undefined ? [] : corrections(task, items, choice.delivery)
  return made.length ? changeEntries(task, made, edit) : editNote(task, edit, res.Saving)
}

/**
 * Gives at most one change for each record: IDs are put in upper case so that two spellings count
 * once. Three items on two records make two changes at most, as each item's order type is laid on
 * the outcome of the one before.
 */
function corrections(task: Task, items: readonly ActivityItem[], type: string): EntryChange[] {
  return [...new Set(items.map(({ DataEntryID }) => upper(DataEntryID)))].flatMap((id) => {
    const entry = findDataEntry(task, id)
    if (!entry) return []
    const payload = payloadOf<Parameters<typeof rewritten>[1]>(entry)
    const corrected = items.filter(({ DataEntryID }) => sameId(DataEntryID, id)).reduce(
      (now, { TreatmentProtocolID, StepID }) => withOrderType(now, TreatmentProtocolID, StepID, type),
      payload,
    )
    // Compares by identity: a record is left out when withOrderType has handed back the very same
    // payload for all its items.
    return corrected === payload ? [] : [rewritten(entry, corrected)]
  })
}
