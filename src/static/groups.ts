/** The groups that every farm has: worked out from the animals on the device, and never stored with them. */
export const _defaultGroups: readonly string[] = Array.from({ length: 15 }, (_, index) => `00000000-0000-0000-0000-0000000000${String(index + 1).padStart(2, '0')}`)
