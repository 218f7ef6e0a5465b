import { choices } from './options'

/** How a product leaves the practice. */
export const orderTypeJSON = () => choices(['Dispensed', 'Dispensed'], ['ToBeDelivered', 'ToBeDelivered'], ['Administered', 'Administered'], ['Other', 'Other'])

/** Whether a procedure is done. */
export const serviceOrderTypeJSON = () => choices(['Delivered', 'Delivered'], ['ToBeDelivered', 'ToBeDelivered'])
