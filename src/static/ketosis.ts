/** In which ketone bodies are measured, by the sample. */
export const ketoUnits: Readonly<Record<string, string>> = { Blood: 'mmol/l', Milk: 'µmol/l' }
