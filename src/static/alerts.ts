/*
 * Holds the codes by which the alert inbox is filtered and builds its three pickers. The screen
 * and the session are consulted at each call, so lists fetched earlier don't follow a change of
 * either. Types and categories start with a common part and grow with `session.isBrisvo`; the
 * durations are the same for everybody.
 */
import { isPhone } from '@/core/screen'
import { session } from '@/core/session'
import { choices, type Choice, type OneOf } from './options'

/** The categories by which the alert inbox is filtered. */
export const AlertCats = {
  All: 0,
  Read: 1,
  Unread: 2,
  Complete: 3,
  Uncomplete: 4,
  Client: 5,
  NoClient: 6,
  Vet: 7,
  NoVet: 8,
  Contacted: 9,
  NotContacted: 10,
  Reported: 11,
  NotReported: 12,
  Signed: 13,
  NotSigned: 14,
  Mine: 15,
  NotMine: 16,
} as const

/** How far back the alert inbox looks. */
export const alertDuration = { Today: 0, Yesterday: 1, Last7: 2, Last30: 3, ThisMonth: 4, LastMonth: 5, Last12Months: 6 } as const

/**
 * Types are chosen by a word, categories and durations by a number from the tables above.
 */
export interface AlertChoices {
  AlertTypesArray: Choice<string>[]
  AlertCatsArray: Choice<OneOf<typeof AlertCats>>[]
  AlertDurationArray: Choice<OneOf<typeof alertDuration>>[]
}

/** The pickers of the alert inbox, where phones spell out of what "All" is. */
export function getAlertCatsTypes(): AlertChoices {
  const types = choices(['ALL', isPhone() ? 'AllTypes' : 'All'])
  // Typed for all categories and not just these five, because the list is used both alone and with
  // `vetCats` behind it.
  const cats = choices<OneOf<typeof AlertCats>>(
    [AlertCats.All, isPhone() ? 'AllCategories' : 'All'],
    [AlertCats.Read, 'Read'],
    [AlertCats.Unread, 'Unread'],
    [AlertCats.Complete, 'Completed'],
    [AlertCats.Uncomplete, 'Uncompleted'],
  )
  // These words match `word` in `alertKinds`, except 'ARC', which has no entry there.
  const vetTypes = choices(['LAB', 'LabResults'], ['ALE', 'Alerts'], ['PRE', 'Prescriptions'], ['ARC', 'Archive'], ['DOC', 'Documents'])
  // The picker shows this order, not that of the numbers: `Contacted` (9) stands before `Vet` (7).
  const vetCats = choices(
    [AlertCats.Client, 'ClientAttached'],
    [AlertCats.NoClient, 'NoClient'],
    [AlertCats.Contacted, 'Contacted'],
    [AlertCats.NotContacted, 'NotContacted'],
    [AlertCats.Vet, 'VetAttached'],
    [AlertCats.NoVet, 'NoVet'],
    [AlertCats.Reported, 'Reported'],
    [AlertCats.NotReported, 'NotReported'],
    [AlertCats.Signed, 'Signed'],
    [AlertCats.NotSigned, 'NotSigned'],
    [AlertCats.Mine, 'Mine'],
    [AlertCats.NotMine, 'NotMine'],
  )
  // Without `session.isBrisvo` the type picker has three entries, 'ALL', 'TAA' and 'DOC', and the
  // category picker the five common ones.
  const farmTypes = choices(['TAA', 'Treatments'], ['DOC', 'Documents'])
  return {
    AlertTypesArray: [...types, ...(session.isBrisvo ? vetTypes : farmTypes)],
    AlertCatsArray: session.isBrisvo ? [...cats, ...vetCats] : cats,
    AlertDurationArray: choices(
      [alertDuration.Today, 'Today'],
      [alertDuration.Yesterday, 'Yesterday'],
      [alertDuration.Last7, 'Last7Days'],
      [alertDuration.Last30, 'Last30Days'],
      [alertDuration.ThisMonth, 'ThisMonth'],
      [alertDuration.LastMonth, 'LastMonth'],
      [alertDuration.Last12Months, 'Last12Months'],
    ),
  }
}
