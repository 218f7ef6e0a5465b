import type { Paper } from '../content'
import type { Sheet } from './sheet'

/**
 * The library ends a line at a character that the font lacks, such as a tab, and draws accents that were typed on their
 * own beside their letter. Other letters that it lacks get a box: nobody must think that nothing was written there.
 */
function printable(text: string, sheet: Sheet, { signs, isFrench }: Paper): string {
  const clean = text.normalize('NFC').replace(/\r\n?/g, '\n').replace(/\t/g, ' ').replace(/[^\P{C}\n]|\p{Variation_Selector}/gu, '')
  const spaced = isFrench ? clean.replace(/(?<=\S):(?=\s|$)/g, '\u00a0:') : clean
  return spaced.replace(/[^\n -~]/gu, (letter) => (sheet.has(letter) ? letter : (signs?.[letter] ?? '□')))
}

export const printablePaper = (paper: Paper, sheet: Sheet): Paper =>
  JSON.parse(
    JSON.stringify(paper),
    (_key, value: unknown) => (typeof value === 'string' && !value.startsWith('data:') ? printable(value, sheet, paper) : value),
  ) as Paper
