/*
 * Registers the lists of samples that belong to a laboratory rather than to an animal, with their
 * columns, their question before deletion and a page that is imported on demand and gets the ID of
 * the list to open.
 */
import { h } from 'vue'
import { res } from '@/core/texts'
import { ownEntries, registerForm, type EntryForm } from '@/logic/entries/forms'
import type { LabSamples } from '@/models/laboratory/labSamples'
import { DataEntryFormTypes } from '@/static/forms'

export const labSamples = registerForm<EntryForm<LabSamples>>({
  type: DataEntryFormTypes.LabSamples,
  title: 'LabSamples',
  route: '#LabSamples',
  libraries: 'LabCase',
  records: {
    ...ownEntries(DataEntryFormTypes.LabSamples),
    hasAnimal: false,
    // A list without a name would otherwise put an empty line above the question.
    deletion: ({ Name }) => [Name, res.AreYouSureYouWantToDeleteThis].filter(Boolean).join('\n'),
    // Test names are gathered sample by sample, so a test that two samples share is told twice.
    columns: () => [
      { key: 'Name', label: res.Laboratory, value: ({ payload }) => payload.Name },
      { key: 'Animals', label: res.AnimalCount, kind: 'number', value: ({ payload }) => payload.Animals.length },
      { key: 'Tests', label: res.Tests, wide: true, value: ({ payload }) => payload.Samples.flatMap(({ Tests }) => Tests.map(({ Name }) => Name)).join(', ') },
    ],
  },
  async page(id) {
    const { default: LabSamplesPage } = await import('./LabSamples.vue')
    return { default: () => h(LabSamplesPage, { id }) }
  },
  // Menus lead to the laboratory's cases.
  isAvailable: () => false,
})
