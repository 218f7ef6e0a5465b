/*
 * Importing this module adds drying off to the udder form. The registration hands over closures:
 * the form class and its two Vue components come in when `load` runs, and the report part when a
 * report asks for it. Stored entries then pass through `payloadOf` to be listed, and to tell other
 * forms which medicines were given.
 */
import { res } from '@/core/texts'
import type { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import { dryOffStart, recordIn } from '@/models/entries/udder/given'
import { payloadOf } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import { isHeldByDocument } from '@/models/tasks/locks'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { chosenForDryOff, treatingOfChoice, type UdderTreatment } from '@/models/treatments/choice'
import { DataEntryFormTypes } from '@/static/forms'
import { registerUdderRecord } from './udder'

registerUdderRecord<Udder_DryOff>('prevent', {
  title: 'DryOff',
  kind: { row: udderDataTypes.DryOff, code: 'DRY', details: ({ BCS }) => (BCS ? `${res.BodyConditionScore}: ${BCS}` : '') },
  libraries: 'Udder',
  part: async () => (await import('@/logic/reports/udder')).dryingsOff,
  async load() {
    const [{ Udder_DryOff }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/udder/dryingOff'),
      import('./DryingOffFields.vue'),
      import('../diagnosisTreatments/TreatmentFacts.vue'),
    ])
    return { make: (payload) => new Udder_DryOff(payload), fields, facts }
  },
  records: {
    // Listed under its own day, not that of the recording.
    items: (task) => entriesOf(task, DataEntryFormTypes.Udder, udderDataTypes.DryOff).map((entry) => {
      // The copy leaves the stored payload as it was: `EventDate` changes for the list alone.
      const payload = payloadOf<Udder_DryOff>(entry)
      return { ID: entry.ID, payload: { ...payload, EventDate: payload.Date } }
    }),
    isLocked: isHeldByDocument,
  },
  // `??` lets an empty string through, so the tick stands for a score that is null or undefined.
  label: ({ BCS }) => BCS ?? '✓',
  tells: {
    findings: { otherBreedingDates: ({ Date }) => [{ Type: 'Dry Off', Date }] },
    // A drying off has its own choice of medicines, and its start is reckoned from the payload by
    // `dryOffStart`.
    treating(entry) {
      const payload = payloadOf<Udder_DryOff & UdderTreatment>(entry)
      return treatingOfChoice(chosenForDryOff(payload), recordIn(entry), dryOffStart(payload))
    },
  },
})
