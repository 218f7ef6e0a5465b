/*
 * Registers the treatment tracker as a form whose records are single treatments instead of whole
 * entries. trackedItems spreads the entries of a task into items; the count, the columns and the
 * removal all work on these. Applications are told separately through applicationsOfTracker.
 */
import { toast } from '@/core/dialogs'
import { sameId } from '@/core/ids'
import { isAccessible } from '@/core/session'
import { res } from '@/core/texts'
import { registerForm, type EntryForm } from '@/logic/entries/forms'
import { trackedItems, type TrackedItem } from '@/logic/treatments/treatmentTracker'
import { deleteTrackedTreatment } from '@/models/treatments/tracker'
import { isHeldByDocument } from '@/models/tasks/locks'
import { applicationsOfTracker } from '@/models/treatments/scheduled'
import { country } from '@/static/countries'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'

export const treatmentTracker = registerForm<EntryForm<TrackedItem>>({
  type: DataEntryFormTypes.TreatmentTracker,
  title: 'TreatmentTracker',
  route: '#TreatmentTracker',
  page: () => import('./TreatmentTracker.vue'),
  isAvailable: () => isAccessible(solutions.TreatmentTracker),
  order: [2, 2],
  // The French book of withdrawal periods lies with those of treatments.
  get libraries() {
    // As a getter this asks country() when libraries is read, where a plain property would fix the
    // answer while the module loads.
    return country().hasWithdrawalBook ? 'DxTx' : 'Treatments'
  },
  records: {
    isLocked: isHeldByDocument,
    items: trackedItems,
    count: (task) => trackedItems(task).length,
    async remove(task, id) {
      // The id is that of an item, while the deletion wants the TreatmentID, so the item is found
      // first. An unknown id ends quietly, without a message.
      const item = trackedItems(task).find(({ ID }) => sameId(ID, id))
      if (!item) return
      await deleteTrackedTreatment(task, item.payload.TreatmentID)
      // Comes after the deletion has finished, so a failed one does not claim anything about the
      // note.
      if (task.Note) toast.info(res.WhatItBroughtOntoTheDeliveryNoteStaysThere)
    },
    columns: () => [
      { key: 'TreatmentText', label: res.Treatment, value: ({ payload }) => payload.TreatmentText },
      { key: 'Confirmed', label: res.Confirmed, value: ({ payload }) => (payload.Confirmed ? res.Yes : res.No) },
    ],
  },
  tells: { applications: applicationsOfTracker },
})
