/*
 * Offers the same laboratory samples under two routes. The first is the registered form; the
 * second spreads it and replaces title, route and page, so records, lock and availability stay
 * shared. Both pages come from pageWith, which takes the setup as a function and calls it only
 * when the page is loaded.
 */
import { symRoundedBiotech } from '@quasar/extras/material-symbols-rounded'
import { h } from 'vue'
import { isOn, session } from '@/core/session'
import { labTestMastitisProtocols } from '@/data/libraries/lookups'
import { addFormRoute, registerForm, type EntryForm } from '@/logic/entries/forms'
import { caseSetup, type LaboratorySetup } from '@/logic/laboratory/laboratory'
import { hasSamples, sampleRecords, type TakenSample } from '@/logic/laboratory/records'
import { isTreated, treatingOfResult } from '@/models/laboratory/treatment'
import { isHeldByDocument } from '@/models/tasks/locks'
import { DataEntryFormTypes } from '@/static/forms'
import { solutions } from '@/static/modules'

/**
 * Because setup is called at loading, the second route reads session.isBrisvo when somebody opens
 * it, not when this module is imported.
 */
function pageWith(setup: () => LaboratorySetup): EntryForm<TakenSample>['page'] {
  return async (result) => {
    const { default: LaboratoryPage } = await import('./LaboratoryPage.vue')
    // Built once per load and outside the render function; inside it, each render could hand the
    // page a new setup object.
    const told = { setup: setup(), result }
    return { default: () => h(LaboratoryPage, told) }
  }
}

export const labCase = registerForm<EntryForm<TakenSample>>({
  type: DataEntryFormTypes.LabCase,
  title: 'LabSubmissions',
  titleForFarmers: 'LabTests',
  route: '#LabCase',
  icon: symRoundedBiotech,
  libraries: 'LabCase',
  records: { ...sampleRecords(caseSetup), isLocked: (task, sample) => !!sample && isTreated(sample.payload) && isHeldByDocument(task) },
  tells: { treating: treatingOfResult },
  hasDay: hasSamples(caseSetup),
  page: pageWith(() => caseSetup),
  isAvailable: () => isOn(solutions.LabTests),
})

/** The same samples for whoever tests them without a laboratory. Farmers treat by what grew, as the practice has planned it. */
addFormRoute({
  ...labCase,
  title: 'LabTests',
  route: '#LabTests',
  page: pageWith(() => ({
    ...caseSetup,
    isUnassigned: true,
    ...(!session.isBrisvo && { treating: { protocols: () => labTestMastitisProtocols.value, onlyProtocols: true } }),
  })),
})
