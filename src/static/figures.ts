import { isAccessible } from '@/core/session'
import { solutions } from './modules'

/** In France, whatever the language. */
export const hasComma = (): boolean => isAccessible(solutions.FrenchDeliveryNotes)

/** "0.80 kg" as tables, charts and papers write it. */
export const withItsComma = (text: string): string => (hasComma() ? text.replace(/(?<=\d)\.(?=\d)/g, ',') : text)
