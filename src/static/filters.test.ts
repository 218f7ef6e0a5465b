/*
 * Checks which filters the inbox and the task list offer, once for the vet edition on a phone and
 * once for the farm edition on a tablet. Each case writes edition and screen into the shared
 * session and layout objects, asks for the lists and compares each as one text, so that IDs, names
 * and order all count.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { layout, layoutFor } from '@/core/screen'
import { session } from '@/core/session'
import { getAlertCatsTypes } from './alerts'
import { _getTaskCats } from './tasks'

const phone = layoutFor(412, 915)
const tablet = layoutFor(1280, 800)

// The farm case changes objects that other cases share, so vet edition and phone are put back
// after each one.
afterEach(() => {
  session.isBrisvo = true
  Object.assign(layout, phone)
})

/** Without a dictionary, names are the keys of their texts. */
const listed = (choices: readonly { ID: unknown; Name: string }[]) => choices.map(({ ID, Name }) => `${ID} ${Name}`).join(', ')

describe('what the lists can be filtered by', () => {
  it.each([
    {
      edition: 'vet',
      isBrisvo: true,
      screen: phone,
      types: 'ALL AllTypes, LAB LabResults, ALE Alerts, PRE Prescriptions, ARC Archive, DOC Documents',
      alerts:
        '0 AllCategories, 1 Read, 2 Unread, 3 Completed, 4 Uncompleted, 5 ClientAttached, 6 NoClient, 9 Contacted, 10 NotContacted, 7 VetAttached, 8 NoVet, 11 Reported, 12 NotReported, 13 Signed, 14 NotSigned, 15 Mine, 16 NotMine',
      tasks: '0 All, 2 Completed, 3 Uncompleted, 4 Overdue, 5 Unscheduled, 6 Data, 7 NoData, 8 Reported, 9 NotReported, 10 Synced, 11 NotSynced',
    },
    {
      edition: 'farm',
      isBrisvo: false,
      screen: tablet,
      types: 'ALL All, TAA Treatments, DOC Documents',
      alerts: '0 All, 1 Read, 2 Unread, 3 Completed, 4 Uncompleted',
      tasks: '0 All, 6 Data, 7 NoData, 8 Reported, 9 NotReported, 10 Synced, 11 NotSynced',
    },
  ])('$edition edition', ({ isBrisvo, screen, types, alerts, tasks }) => {
    // Both settings must be in place before the lists are asked for, as the two functions are
    // given no arguments.
    session.isBrisvo = isBrisvo
    Object.assign(layout, screen)
    const inbox = getAlertCatsTypes()
    expect(listed(inbox.AlertTypesArray)).toBe(types)
    expect(listed(inbox.AlertCatsArray)).toBe(alerts)
    expect(listed(_getTaskCats().TaskCatsArray)).toBe(tasks)
  })
})
