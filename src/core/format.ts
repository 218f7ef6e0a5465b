/**
 * Puts the values into the text's placeholders, {0} for the first. Of "{0:day|days}", the word that fits the first value;
 * "{0<2:jour|jours}" has the singular for all below 2, as French does.
 */
export const format = (text: string, ...values: (string | number)[]): string =>
  text.replace(/\{(\d)(?:(<2)?:([^|}]*)\|([^}]*))?\}/g, (placeholder, index: string, isFrench?: string, one?: string, several?: string) => {
    const value = values[Number(index)]
    if (several === undefined) return String(value ?? placeholder)
    const count = Number(String(value).replace(',', '.'))
    return count === 1 || (isFrench && Math.abs(count) < 2) ? one! : several
  })
