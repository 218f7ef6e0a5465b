import type { Component } from 'vue'
import type { TextKey } from '@/core/texts'
import type { LaboratorySetup } from '@/logic/laboratory/laboratory'
import type { Step } from '@/ui/FooterBar.vue'
import ChooseTests from './ChooseTests.vue'
import AssignAnimals from './AssignAnimals.vue'
import AssignLabs from './AssignLabs.vue'
import EnterResults from './EnterResults.vue'

/** What a tab's component may expose: the likeliest step, in place of Done. */
export interface TabSteps {
  next?: Step
}

export type TabID = 'SETUP' | 'ANIMALS' | 'LABS' | 'RESULT'

/** One part of the laboratory's work. Its component is told the `laboratory`; its event `go` leads to another one. */
export interface LaboratoryTab {
  ID: TabID
  title: TextKey
  /** On a phone, so that all stand side by side. */
  short: TextKey
  content: Component
  /** Where it is offered; everywhere without. */
  isOffered?: (setup: LaboratorySetup) => boolean
  /** It has something to read once nothing can be changed any more. */
  tells?: true
}

export const laboratoryTabs: readonly LaboratoryTab[] = [
  { ID: 'SETUP', title: 'SetupTests', short: 'Tests', content: ChooseTests },
  { ID: 'ANIMALS', title: 'AssignAnimals', short: 'Animals', content: AssignAnimals },
  {
    ID: 'LABS',
    title: 'AssignLabs',
    short: 'Laboratory',
    content: AssignLabs,
    isOffered: ({ hasLabs, isUnassigned }) => hasLabs && !isUnassigned,
    tells: true,
  },
  { ID: 'RESULT', title: 'EnterResults', short: 'Results', content: EnterResults, tells: true },
]
