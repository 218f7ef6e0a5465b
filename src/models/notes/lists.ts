import { computed } from 'vue'
import { upper } from '@/core/ids'
import { groupBy } from '@/core/values'
import {
  labTestProtocols,
  practiceProductsLookupUpperMap,
  practiceServicesJSONUpperMap,
  practiceServicesLookup,
  practiceServicesLookupUpperMap,
  stdServicesLookupUpperMap,
  type LookupPair,
} from '@/data/libraries/lookups'
import { getProductId, type ProductChoice } from '../treatments/names'
import type { Lists } from './activity'
import type { Header } from './note'
import { stockedFor } from './stock'

/** By the standard service that they stand for. */
const services = computed(() => groupBy(practiceServicesLookup.value, ({ data }) => upper(practiceServicesJSONUpperMap.value.get(upper(data))?.StdServiceID)))

const steps = computed(() =>
  new Map(
    labTestProtocols.value.flatMap(({ Protocols }) =>
      Protocols.flatMap((protocol) => protocol.Steps.map((step) => [`${upper(protocol.ID)}|${upper(step.ID)}`, step] as const))
    ),
  )
)

/** What the practice charges for, as a note has it on offer. */
export const listsFor = (header: Pick<Header, 'DefaultStockLocationID'>): Lists => ({
  productsFor: (standard) => stockedFor(header, standard),
  servicesFor: (standard) => services.value.get(upper(standard)) ?? [],
  product: (id) => practiceProductsLookupUpperMap.value.get(upper(id)),
  service: (id) => practiceServicesLookupUpperMap.value.get(upper(id)),
  standardService: (id) => stdServicesLookupUpperMap.value.get(upper(id)),
  standardFor: (service) => stdServicesLookupUpperMap.value.get(upper(practiceServicesJSONUpperMap.value.get(upper(service))?.StdServiceID)),
  // One that is given again has its count behind its ID.
  step: (protocol, step) => steps.value.get(`${upper(protocol)}|${upper(step.split('+')[0])}`),
})

/** What a procedure can be charged as. */
export const serviceChoices = (standard: ProductChoice): readonly LookupPair[] => services.value.get(getProductId(standard)) ?? practiceServicesLookup.value
