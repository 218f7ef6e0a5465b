/*
 * Holds the list of animals sampled for one laboratory and stores it as a single entry of the
 * current task. `own` says which entry that is; the record and its animals are computed from it,
 * with a blank one until something is stored. Edits all pass through `change`, while `chooseLab`
 * may first turn `own` to another entry.
 */
import { computed, ref } from 'vue'
import { askToDelete } from '@/core/dialogs'
import { useProblems } from '@/core/editing'
import { recordingDate } from '@/core/entryState'
import { newGuid, sameId } from '@/core/ids'
import { res } from '@/core/texts'
import { animalName, numberOf } from '@/models/clients/names'
import { labSamplesEntry, newLabSamples, type LabSamples, type SampledAnimal } from '@/models/laboratory/labSamples'
import { taskModel } from '@/models/tasks/current'
import { payloadOf } from '@/models/tasks/DataEntry'
import { DataEntryFormTypes } from '@/static/forms'
import { isSameAnimal, shownAs, type Chosen, type RecordedAnimal } from '../entries/animalSelector'
import { useEntriesAtOnce } from '../entries/atOnce'

/** The samples for one laboratory. Each change is stored at once; what nobody has touched isn't. */
export function useLabSamples(id: string | null) {
  // The current task must be set before this is called.
  const { entries, put } = useEntriesAtOnce(taskModel.value!, DataEntryFormTypes.LabSamples)
  const own = ref(id ?? newGuid())
  /** Opened by the name of its laboratory, whose it stays. */
  let isFound = false
  const stored = computed(() => entries.value.find(({ ID }) => sameId(ID, own.value)))
  const blank = newLabSamples(recordingDate(true))
  const record = computed(() => (stored.value ? payloadOf<LabSamples>(stored.value) : blank))

  function change(fields: Partial<LabSamples>): void {
    // The first change takes the date of that moment, not of when the form was opened. As it is
    // already part of `before`, the date alone doesn't count as a change.
    const before = stored.value ? record.value : { ...blank, EventDate: recordingDate(true) }
    const after = { ...before, ...fields }
    if (JSON.stringify(after) !== JSON.stringify(before)) put(labSamplesEntry(after, own.value))
  }

  const animals = computed(() =>
    record.value.Animals.map(({ DataID, UID, AnimalID, SampleID }): RecordedAnimal => ({ UID, ID: AnimalID, text: SampleID, entry: DataID }))
  )

  return {
    record,
    animals,
    change,
    ...useProblems(() => (stored.value && !record.value.Name.trim() ? { Name: res.Required } : {})),

    /** Whoever begins with one that has a list already goes on with that. */
    chooseLab(Name: string): void {
      if (isFound && Name === record.value.Name) return
      // A list that was begun here and is already stored just takes the new name. One that was
      // found by name stays untouched: another name leads to its own list, or to a new entry.
      const known = (isFound || !stored.value) && entries.value.find((entry) => entry.Name === Name)
      if (known) own.value = known.ID
      else if (isFound) own.value = newGuid()
      isFound = !!known
      // `own` has to be set by now, or the name would be written into the previous laboratory's
      // list.
      if (!known) change({ Name })
    },

    /** False for one that is among them already. */
    addAnimal(chosen: Chosen): boolean {
      if (animals.value.some((one) => isSameAnimal(one, chosen))) return false
      const { SampleGroup, SampleID, Animals } = record.value
      const shown = shownAs(chosen)
      const added: SampledAnimal = {
        DataID: newGuid(),
        Name: [SampleGroup, SampleID, animalName(shown)].filter(Boolean).join(' · '),
        UID: chosen.UID,
        AnimalID: chosen.ID,
        SampleGroup,
        SampleID: SampleID || numberOf(shown),
      }
      // The newest comes first. The sample number is cleared so that the next animal doesn't get
      // it too, while the group stays.
      change({ Animals: [added, ...Animals], SampleID: '' })
      return true
    },

    /** Asks before something leaves the list. */
    async drop(name: string, without: () => Partial<LabSamples>): Promise<void> {
      // `without` is called only after the answer, so it can start from the list as it is then.
      if (await askToDelete(`${name}\n${res.AreYouSureYouWantToDeleteThis}`)) change(without())
    },
  }
}
