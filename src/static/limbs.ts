import { res, type TextKey } from '@/core/texts'

/** The feet of a cow by their codes, in the order in which they are told. A code is also the key of the long name. */
export const limbs = ['FL', 'FR', 'BL', 'BR'] as const
export type Limb = (typeof limbs)[number]

/** The fields in which records hold them. Each is also the key of the short name. */
export const limbFields = { FL: 'LF', FR: 'RF', BL: 'LH', BR: 'RH' } as const satisfies Record<Limb, TextKey>
export type LimbField = (typeof limbFields)[Limb]

/** Several at one tap. */
export const limbGroups = { ALL: limbs, FRONT: ['FL', 'FR'], BACK: ['BL', 'BR'] } as const satisfies Record<string, readonly Limb[]>
export type LimbGroup = keyof typeof limbGroups
export const limbGroupTexts: Readonly<Record<LimbGroup, TextKey>> = { ALL: 'AllFeet', FRONT: 'Front', BACK: 'BackHoof' }

export const isLimbGroup = (code: string): code is LimbGroup => code in limbGroups
export const limbsIn = (code: Limb | LimbGroup): readonly Limb[] => (isLimbGroup(code) ? limbGroups[code] : [code])

/** "LF" */
export const shortLimb = (limb: Limb): string => res[limbFields[limb]]

/** From a code or a field, however it is written: histories hold both. */
export function limbOf(name: string): Limb | undefined {
  const code = name.trim().toUpperCase()
  return limbs.find((limb) => limb === code || limbFields[limb] === code)
}
