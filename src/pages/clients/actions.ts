import { symRoundedApartment, symRoundedEdit, symRoundedKey, symRoundedPets, symRoundedSignature, symRoundedTune } from '@quasar/extras/material-symbols-rounded'
import { defineAsyncComponent } from 'vue'
import { isAccessible, isOn } from '@/core/session'
import { registerClientAction } from '@/logic/clients/clientMenu'
import { solutions } from '@/static/modules'

/** Practices that bill in the simplest way don't judge herds. */
const isBasic = (): boolean =>
  isAccessible(solutions.OperatorDeliveryNote) && ![solutions.FrenchDeliveryNotes, solutions.CommunicatorDeliveryNote, solutions.AdvisorDeliveryNote, solutions.AdvocateDeliveryNote].some(isAccessible)

registerClientAction({
  label: 'Animals', order: 0, icon: symRoundedPets, hash: '#Animals', detail: (client) => client.Animals,
  offered: (client) => isOn(solutions.Animals) && client.Holdings.length > 0,
})
registerClientAction({ label: 'Holdings', order: 1, icon: symRoundedApartment, detail: (client) => client.Holdings.length, dialog: defineAsyncComponent(() => import('./Holdings.vue')) })
registerClientAction({ label: 'EditDetails', order: 2, icon: symRoundedEdit, dialog: defineAsyncComponent(() => import('./EditClient.vue')) })
registerClientAction({ label: 'UserCredentials', order: 6, icon: symRoundedKey, dialog: defineAsyncComponent(() => import('./UserCredentials.vue')) })
registerClientAction({ label: 'Declarations', order: 7, icon: symRoundedSignature, dialog: defineAsyncComponent(() => import('./Declarations.vue')) })
registerClientAction({ label: 'Advanced', order: 9, icon: symRoundedTune, dialog: defineAsyncComponent(() => import('./ClientAdvanced.vue')), offered: () => !isBasic() })
