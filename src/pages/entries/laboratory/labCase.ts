import { symRoundedBiotech } from '@quasar/extras/material-symbols-rounded'
import { h } from 'vue'
import { isOn } from '@/core/session'
import { registerForm, type EntryForm } from '@/logic/entries/forms'
import { caseSetup } from '@/logic/laboratory/laboratory'
import { hasSamples, sampleRecords, type TakenSample } from '@/logic/laboratory/records'
import { isTreated, treatingOfResult } from '@/models/laboratory/treatment'
import { isHeldByDocument } from '@/models/tasks/locks'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'

export const labCase = registerForm<EntryForm<TakenSample>>({
  type: DataEntryFormTypes.LabCase,
  title: 'LabSubmissions',
  route: '#LabCase',
  icon: symRoundedBiotech,
  libraries: 'LabCase',
  records: { ...sampleRecords(caseSetup), isLocked: (task, sample) => !!sample && isTreated(sample.payload) && isHeldByDocument(task) },
  tells: { treating: treatingOfResult },
  hasDay: hasSamples(caseSetup),
  async page(result) {
    const { default: LaboratoryPage } = await import('./LaboratoryPage.vue')
    return { default: () => h(LaboratoryPage, { setup: caseSetup, result }) }
  },
  isAvailable: () => isOn(solutions.LabTests),
})
