/**
 * Gives TypeScript code the types of what texts.mjs exports here.
 */
export const locales: string[]
export function writeDictionaries(): number
export function problemsOf(key: string, texts: Record<string, string>): string[]
