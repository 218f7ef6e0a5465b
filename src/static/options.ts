import { res, type TextKey, type Texts } from '@/core/texts'

/** An answer of a form: records keep the English value, whatever the language; screens show the key's text. */
export interface Option {
  value: string
  keyValue: TextKey
}

/** The text of a stored answer. One that the list doesn't know is shown as it was stored. */
export function optionText(options: readonly Option[], value: string, texts: Texts = res): string {
  const option = options.find((one) => one.value === value)
  return option ? texts[option.keyValue] : value
}

/** The key of a stored answer's text, which records keep beside it: null without an answer, none for one that the list doesn't know. */
export const keyOf = (
  options: readonly Option[],
  value: string,
): TextKey | null | undefined => (value ? options.find((option) => option.value === value)?.keyValue : null)

/** An entry of a picker that shows its name and gives its ID. */
export interface Choice<ID extends string | number> {
  ID: ID
  Name: string
}

/** Picker entries, named in the language on screen. */
export const choices = <const ID extends string | number>(...entries: readonly (readonly [ID, TextKey])[]): Choice<ID>[] =>
  entries.map(([id, key]) => ({ ID: id, Name: res[key] }))

/** Any of the numbers that a table names. */
export type OneOf<Table> = Table[keyof Table]
