/** A whole number from a number or a typed text, digits after the point dropped; the fallback for anything else. */
export function TryParseInt<T>(value: unknown, fallback: T): number | T {
  if (typeof value === 'number') return value
  const number = TryParseFloat(value, null)
  return number === null ? fallback : Math.trunc(number)
}

export function TryParseFloat<T>(value: unknown, fallback: T): number | T {
  if (typeof value === 'number') return value
  if (typeof value !== 'string' || !/^\s*[+-]?(\d+\.?\d*|\.\d+)\s*$/.test(value)) return fallback
  return Number(value)
}

/** A number that records keep as it was typed. NaN is what was typed and is none: that can't be saved. */
export type Typed = string | number

/** 0 says as little as nothing. */
export const isEntered = (number: Typed): boolean => Number.isNaN(number) || TryParseFloat(number, 0) !== 0

/** 3 × 2.2 is 6.6, and not 6.6000000000000005. */
export const rounded = (number: number): number => Math.round(number * 1e6) / 1e6

/** For sorting dates and keys: the same order in every language. */
export const compare = (one: string | number, other: string | number): number => Number(one > other) - Number(one < other)

export const padLeft = (value: number | string, length: number, pad = '0'): string => String(value).padStart(length, pad)

/** For comparing typed animal IDs with known ones. */
export const removeHyphensSpacesAndLowerCase = (text: string): string => text.replace(/[-\s]/g, '').toLowerCase()

const address = /^[\w'+-]+(\.[\w'+-]+)*@([\w-]+\.)*\w[\w-]{0,66}\.[a-z]{2,63}$/i

export const validateEmail = (text: string): boolean => address.test(text)

/** All addresses joined by ";", the last one first; null when one of them is not valid. */
export function validateEmails(entries: string[]): string | null {
  const addresses = entries.join(';').split(';').map((entry) => entry.trim()).filter(Boolean)
  return addresses.every(validateEmail) ? addresses.reverse().join(';') : null
}

export interface Named {
  ID: string
  Name: string
}

/** A record's fields of these names alone, in their order. */
export const pick = <T extends object, Field extends keyof T>(record: T, names: readonly Field[]): Pick<T, Field> =>
  Object.fromEntries(names.map((name) => [name, record[name]])) as Pick<T, Field>

/** The items under each key, in the order in which they come. */
export function groupBy<T>(items: Iterable<T>, keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>()
  for (const item of items) {
    const group = groups.get(keyOf(item))
    if (group) group.push(item)
    else groups.set(keyOf(item), [item])
  }
  return groups
}

/** Lets the screen be drawn, or waits that many milliseconds. */
export const pause = (milliseconds = 0): Promise<void> => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** The bytes as a data address, for an image or a stored attachment. */
export function convertBlobToBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}

/** Of a stored attachment, with or without what makes it an address. */
export const convertBase64ToBlob = (text: string, type: string): Blob =>
  new Blob([Uint8Array.from(atob(text.slice(text.indexOf(',') + 1)), (character) => character.charCodeAt(0))], { type })

/** What a file in base64 is, which travels without its type. */
export const typeOfFile = (base64: string): string => base64.startsWith('JVBERi0') ? 'application/pdf' : base64.startsWith('/9j/') ? 'image/jpeg' : 'image/png'
