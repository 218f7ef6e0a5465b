// What can be noted on an animal of a suckler herd.
import type { Kind } from '@/logic/entries/hub'
import type { BeefForm } from '@/models/entries/beef/BeefForm'
import { BF_DRY, BF_HEAT, BF_SERVICE } from '@/models/entries/beef/beefEvents'
import { BF_CALVING } from '@/models/entries/breeding/calving'
import CalvingFields from '../calfHealth/CalvingFields.vue'
import BullFields from './BullFields.vue'
import ConditionFields from './ConditionFields.vue'
import EventFields from './EventFields.vue'
import ScanFields from './ScanFields.vue'
import ServiceFields from './ServiceFields.vue'
import TreatmentFields from './TreatmentFields.vue'
import WeightFields from './WeightFields.vue'

/**
 * Each `key` repeats its property name, and the tasks of the herd pick kinds by these names, so
 * rename both together. Kinds with `listOf` hold several events of that type and also carry the
 * question for removing one; the others have neither. HEAT and DRY share one component and are
 * told apart by `listOf` alone. `as const` keeps the literal keys, while `satisfies` still checks
 * each entry against the form.
 */
export const kinds = {
  SCAN: { key: 'SCAN', title: 'ScanningAndPD', fields: ScanFields },
  HEAT: { key: 'HEAT', title: 'Heat', fields: EventFields, listOf: BF_HEAT, removal: 'AreYouSureThisWillRemoveTheHeatEventYouEntered' },
  SERVICE: { key: 'SERVICE', title: 'Service', fields: ServiceFields, listOf: BF_SERVICE, removal: 'AreYouSureThisWillRemoveTheServiceEventYouEntered' },
  CALVING: { key: 'CALVING', title: 'Calving', fields: CalvingFields, listOf: BF_CALVING, removal: 'AreYouSureThisWillRemoveTheCalvingEventYouEntered' },
  BCS: { key: 'BCS', title: 'BodyConditionScore', fields: ConditionFields },
  HW: { key: 'HW', title: 'Weight', fields: WeightFields },
  DRY: { key: 'DRY', title: 'Weaning', fields: EventFields, listOf: BF_DRY, removal: 'AreYouSureThisWillRemoveTheDryOffEventYouEntered' },
  TREATMENT: { key: 'TREATMENT', title: 'Treatments', fields: TreatmentFields, treats: true },
  BULL: { key: 'BULL', title: 'BullManagement', fields: BullFields },
} as const satisfies Record<string, Kind<BeefForm>>
