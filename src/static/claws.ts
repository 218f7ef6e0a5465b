import { sameId } from '@/core/ids'
import type { Named } from '@/core/values'
import { footAreaText } from './hoof'
import { limbs, type Limb } from './limbs'

/** A part of a foot on which lesions are found. */
export interface ClawZone {
  number: number
  /** While something is recorded on it. */
  colour: `#${string}`
  /** Its ID on each claw; what lies between the claws exists once. */
  inner: string
  outer: string
}

const zone = (number: number, colour: ClawZone['colour'], inner: string, outer = inner): ClawZone => ({ number, colour, inner, outer })

export const clawZones: readonly ClawZone[] = [
  zone(0, '#912f62', '4824B15E-4FEE-419D-BB59-C6CCBF0B033D'),
  zone(1, '#685088', '76BA4AB2-AFB5-4868-9CE8-F520DF25B226', '000C230B-FC9C-475A-9EB1-F2A864AB1D2C'),
  zone(2, '#1c8887', '6DB85487-EFD6-4C0E-BDAB-86A9D875F013', '43DA5C3D-A1D4-4743-9F0E-F8895DAFAF7C'),
  zone(3, '#1c8887', '09B093F2-9B58-48B3-9DD7-F3BC94C39108', 'E3A973C9-B3A4-4DF6-AA45-A80E93E034AA'),
  zone(4, '#9aa616', '6DF728B9-A04B-4294-801E-2D08F374D0F1', '419FAD7F-D2B6-4923-8FD3-BBE890469F97'),
  zone(5, '#d9c405', 'F37CFEB3-D8AB-4527-95CC-B0519949F48C', '7D6447AD-236A-4502-85BF-B2CF18424629'),
  zone(6, '#006f4e', '6FA91A31-3C11-4A48-8A2D-F5A9F232621A', '2DE3CF70-199B-4D37-A2DB-0A6BB79A01F5'),
  zone(7, '#29619b', 'A3D7FFCA-83AC-410D-96B5-22AAFB372A96', '78C8B894-8BB8-4AD7-A97E-B5CD73869177'),
  zone(8, '#29619b', 'C35637EA-519E-435D-849C-F33D39772EF3', 'EB151B9B-677F-43E6-9D20-E232E2F94071'),
  zone(9, '#685088', '52C97738-8E89-4FC6-96E8-BAA072BBA02E', '0080BC63-744D-403E-BAA7-79F64817CA06'),
  zone(10, '#d9c405', '4FA9CEBB-0801-4DBE-A0B4-6F104A8CC42D'),
  zone(11, '#29619b', 'F5269860-D52F-4E00-9A69-60A91A3D23BB', '3999C569-4DE6-408A-89EA-FD8D095FF95E'),
  zone(12, '#29619b', '82DCB2B0-DB33-46F7-AE42-AFA2DB9101F6', '51D37583-0FFE-4BA2-8358-D9984AB20752'),
]

/** "Inner Claw Sole (4)", in the language on screen. What is on no picture has no number, and what we don't know keeps its own name. */
export function zoneText(id: string, name = ''): string {
  const known = clawZones.find(({ inner, outer }) => sameId(inner, id) || sameId(outer, id))
  return known ? `${footAreaText(id, name)} (${known.number})` : footAreaText(id, name)
}

/** What isn't on the picture: here lies the trim of a foot. */
export const UnknownClawConsts: Readonly<Record<Limb, string>> = {
  FL: 'A1FC9A45-24EF-4804-8B2A-D6E8BAB3AA73',
  FR: '57D42838-3CF5-4A54-BE44-282E92BD61B7',
  BL: '15747579-A364-4319-A307-A65D414862DD',
  BR: '1017CACB-8A06-4F61-8235-426F4479FBB8',
}
const anyClaw = '7AA51DB2-CF4D-43F2-BC70-9F40EA843277'

export const isLamenessUnknownClaw = (id: string): boolean => [...limbs.map((limb) => UnknownClawConsts[limb]), anyClaw].includes(id.toUpperCase())

export const LamenessConsts = { Trim: 'F9FE73B0-A3BA-4769-9B6C-E6578EE7E2F5' } as const

export const isLamenessTrim = ({ ID }: Pick<Named, 'ID'>): boolean => ID.toUpperCase() === LamenessConsts.Trim

/** How bad a lesion is. Black can be read on all colours. */
export const lesionScale = {
  scores: [
    { dataKey: '1', res: 'Score1', button: '#5cb85c', css: 'font-success' },
    { dataKey: '2', res: 'Score2', button: '#5bc0de', css: 'font-info' },
    { dataKey: '3', res: 'Score3', button: '#f0ad4e', css: 'font-warning' },
    { dataKey: '4', res: 'Score4', button: '#d9534f', css: 'font-danger' },
  ],
} as const

const scoreOf = (score: unknown) => lesionScale.scores.find(({ dataKey }) => dataKey === String(score))

export const getlameColor = (score: unknown): `#${string}` => scoreOf(score)?.button ?? '#000'
/** As the practice knows the colours. */
export const getDiagnosisColour = (score: unknown): string => scoreOf(score)?.css ?? 'font-default'
