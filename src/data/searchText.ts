const letters: Record<string, string> = { æ: 'ae', œ: 'oe', ø: 'o', ß: 'ss', ł: 'l', đ: 'd', ı: 'i' }

/** What is stored and typed for a search: lower case, without accents and apostrophes, words divided by one blank. */
export const searchText = (text: string): string =>
  text.toLowerCase().normalize('NFD').replace(/[\p{M}'’‘`´]/gu, '').replace(/[æœøßłđı]/g, (letter) => letters[letter]!).replace(/\s+/g, ' ').trim()

/** Postcodes are stored with their blank, and typed without: who looks for one looks without blanks. */
export const mayBePostcode = (typed: string): boolean => /[a-z]\d|\d[a-z]/i.test(typed)
