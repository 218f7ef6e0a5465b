// An address that somebody typed must stay one: "?" would add fields to an e-mail, "#" cuts a number off.

/** The plus before a country's number stays as it is: not every phone reads it encoded. */
export const phoneLink = (number: string): string => `tel:${encodeURIComponent(number.trim()).replace(/^%2B/, '+')}`

export const mailLink = (address: string): string => `mailto:${encodeURIComponent(address.trim()).replace('%40', '@')}`
