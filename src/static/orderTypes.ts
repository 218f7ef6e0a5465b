import { res, type Texts } from '@/core/texts'
import { choices } from './options'

/** How a product leaves the practice. */
export const orderTypeJSON = () => choices(['Dispensed', 'Dispensed'], ['ToBeDelivered', 'ToBeDelivered'], ['Administered', 'Administered'], ['Other', 'Other'])

/** "Other (RX-9981)": what comes from elsewhere has a prescription of its own. */
export function orderTypeName(type: string, prescription = '', texts: Texts = res): string {
  const known = orderTypeJSON().find(({ ID }) => ID === type)
  const name = known ? texts[known.ID] : type
  return type === 'Other' && prescription ? `${name} (${prescription})` : name
}

/** Whether a procedure is done. */
export const serviceOrderTypeJSON = () => choices(['Delivered', 'Delivered'], ['ToBeDelivered', 'ToBeDelivered'])
