/*
 * Adds the treatment of an udder to the treating section when it is imported. An entry holds
 * either protocols or a single product, and `details` words it accordingly. Its medicines reach
 * other forms through `treating`, and form class and components load when the form is opened.
 */
import { format, res } from '@/core/texts'
import { doseIn, givenIn, recordIn } from '@/models/entries/udder/given'
import type { Udder_Treatment } from '@/models/entries/udder/treatment'
import { payloadOf } from '@/models/tasks/DataEntry'
import { isHeldByDocument } from '@/models/tasks/locks'
import { udderDataTypes } from '@/models/tasks/ownTables'
import { chosenForUdder, treatingOfChoice, type UdderTreatment } from '@/models/treatments/choice'
import { registerUdderRecord } from './udder'

function details(payload: object): string {
  // The default covers protocols that are undefined, not null. What is left over describes the
  // product and its dose.
  const { IsProtocol, Protocols = [], ...product } = payload as UdderTreatment
  // Two protocols give the text for a count of 2. A product gives its name and dose, and whichever
  // is empty is left out together with its space.
  return IsProtocol ? format(res.FORMATO0FORMATCProtocols, Protocols.length) : [givenIn(product), doseIn(product)].filter(Boolean).join(' ')
}

registerUdderRecord<Udder_Treatment>('treat', {
  title: 'Treatment',
  kind: { row: udderDataTypes.Treatment, code: 'TREAT', details },
  libraries: 'Udder',
  part: async () => (await import('@/logic/reports/udder')).treatments,
  async load() {
    const [{ Udder_Treatment }, { default: fields }, { default: facts }] = await Promise.all([
      import('@/models/entries/udder/treatment'),
      import('./TreatmentFields.vue'),
      import('../diagnosisTreatments/TreatmentFacts.vue'),
    ])
    return { make: (payload) => new Udder_Treatment(payload), fields, facts }
  },
  // Goes by the product alone, also where the entry holds protocols.
  label: (payload: object) => givenIn(payload as UdderTreatment).slice(0, 8),
  isRepeatable: true,
  records: { isLocked: isHeldByDocument },
  tells: { treating: (entry) => treatingOfChoice(chosenForUdder(payloadOf<UdderTreatment>(entry)), recordIn(entry)) },
})
