import { country } from './countries'

export const hasComma = (): boolean => country().hasDecimalComma

/** "0.80 kg" as tables, charts and papers write it. */
export const withItsComma = (text: string): string => (hasComma() ? text.replace(/(?<=\d)\.(?=\d)/g, ',') : text)
