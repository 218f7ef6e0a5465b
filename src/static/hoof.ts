/*
 * Supplies the fixed lists of the dermatitis and hoof-trimming forms, and puts what records hold
 * of them into the language on screen. Two ways lead from a record to a text: hoofText starts from
 * the English name of a lesion, treatment, comment, trim or stage, footAreaText from the ID of a
 * claw zone. Both give back the name they were handed when they don't know it. The English names
 * are therefore more than labels: reword one here, and records with the old wording are no longer
 * translated.
 */
import { hasText, res, type TextKey, type Texts } from '@/core/texts'
import type { Named } from '@/core/values'
import type { Option } from './options'

/** Which cows were scored for dermatitis. */
export const dermatitisGroups: readonly Option[] = [
  { value: '', keyValue: 'SelectAGroupToScore' },
  { value: 'Milking Cows', keyValue: 'MilkingCows' },
  { value: 'Dry Cows', keyValue: 'DryCows' },
  { value: 'Heifers', keyValue: 'Heifers' },
  { value: 'Other', keyValue: 'Other' },
]

/** Where they were scored. */
export const dermatitisLocations: readonly Option[] = [
  { value: '', keyValue: 'SelectAScoringLocation' },
  { value: 'Parlour', keyValue: 'Parlour' },
  { value: 'Housing', keyValue: 'Housing' },
  { value: 'Hoof Crush', keyValue: 'HoofCrush' },
  { value: 'Other', keyValue: 'Other' },
]

/** A lesion of the hoof-trimming form, with the letters that stand for it on the claw. */
export interface Lesion extends Named {
  /**
   * One or two letters, and different for each lesion across both lists, so that a mark on the
   * claw stands for one lesion only. A new lesion needs letters that are still free; 'ID' is
   * already taken by interdigital dermatitis.
   */
  Initials: string
}

/** The lesions that the form shows first. */
export const fd_CommonDiagnoses: readonly Lesion[] = [
  { ID: 'A9EADA0D-2BBD-4CCF-977A-C0ABF00C89D6', Name: 'Sole Haemorrhage', Initials: 'SH' },
  { ID: 'C9FBDC44-753A-461B-A4A0-6BE4815216E6', Name: 'Sole Ulcer', Initials: 'SU' },
  { ID: '4A3B4F40-2A5A-4C36-A70C-447D5C63D624', Name: 'White Line Disease', Initials: 'WL' },
  { ID: '2202E61F-D949-4C23-A52C-D0F37A71ECAA', Name: 'Digital Dermatitis', Initials: 'DD' },
]

/**
 * Kept apart from the common ones only for the form's sake: the entries have the same shape, and
 * hoofText knows the names of both lists.
 */
export const fd_OtherDiagnoses: readonly Lesion[] = [
  { ID: '27EEB23A-702F-4A63-9078-FF49F815612B', Name: 'Sole Fracture', Initials: 'SF' },
  { ID: 'CEC83663-28D1-4CA4-BE46-F92F84F7F0AC', Name: 'Toe Necrosis', Initials: 'TN' },
  { ID: 'CD9DAEE2-2503-4FAB-A019-55E22665A6EE', Name: 'Interdigital Dermatitis', Initials: 'ID' },
  { ID: '0490DE25-1124-4672-9945-3543696DDAC2', Name: 'Thin Sole', Initials: 'TS' },
  { ID: '42408FFC-95AE-4836-8993-CFCF0BE525C6', Name: 'Axial Crack', Initials: 'AC' },
  { ID: 'B5C23311-BEF2-425A-AC58-29A5D341D2A5', Name: 'Under Run', Initials: 'UR' },
  { ID: '8EDE2850-C325-45EC-8701-58D1CAA5845A', Name: 'Foul', Initials: 'F' },
  { ID: '757DEE2F-8FDA-45C8-BDBA-4D1982A47545', Name: 'Joint Sepsis', Initials: 'JS' },
]

/**
 * Has a name of its own so that other code can refer to this one treatment without repeating its
 * ID. The list below holds the same object, so the two can't drift apart.
 */
export const fd_bandage: Named = { ID: '0DBC7017-A662-4160-9A25-905804229989', Name: 'Bandage' }

/**
 * The two reasons for a trim are not in this list although records keep them among the treatments.
 * Whoever looks up a stored treatment here has to reckon with those as well.
 */
export const fd_Treatments: readonly Named[] = [
  { ID: '6251EEB7-8649-418A-891B-22A90FDAA6EC', Name: 'Block' },
  { ID: '4D72EBD2-D7BA-42E5-ACF6-546817915454', Name: 'Double Block' },
  { ID: 'AB22F551-72B9-45F5-BA34-7EE57C9D6029', Name: 'Remove Block' },
  { ID: '508A5CF5-EAB3-4B3C-861E-06C149E22856', Name: 'Cannot Block' },
  fd_bandage,
  { ID: '6E07E695-B3C6-4B53-A17A-917307BE6B4D', Name: 'Topical Antibiotic' },
  { ID: '50FA2B32-77D2-4D30-9B67-E83214039EE3', Name: 'Topical Non-antibiotic' },
  { ID: '8858DDE8-35FF-4243-B2B3-30DAC2A4E166', Name: 'NSAID' },
]

/**
 * These have no ID: the English name is all there is to tell one from another, so it has to stay
 * unique and unchanged.
 */
export const fd_LimbComments: readonly Pick<Named, 'Name'>[] = [
  { Name: 'Existing Block' },
  { Name: 'Stretched Tendon' },
  { Name: 'Leg Problem' },
  { Name: 'Injury' },
]

/** Why a hoof was trimmed, kept among its treatments: one of the two. */
export const fd_routineTrim: Named = { ID: '1B073711-0CFB-4E5D-A202-F085EDBFEA88', Name: 'Routine Trim' }
/**
 * Differs from the routine trim by ID and name alone. Both names are also listed for hoofText,
 * which translates them like any treatment.
 */
export const fd_lameTrim: Named = { ID: '14D1D322-C60A-414C-BA41-B0F237C2619E', Name: 'Lame Trim' }

/** How far digital dermatitis has got, as who trims sees it. */
export const fd_DermatitisStages = [
  { Name: 'Active', colour: '#ff0000' },
  { Name: 'Healing', colour: '#61210b' },
  { Name: 'Dormant', colour: '#000000' },
  { Name: 'Recurring', colour: '#444444' },
] as const

/**
 * Every name that hoofText may translate. The lists differ in shape but share Name, so they can be
 * flattened into one. A further list has to be added here too, or its names stay English on
 * screen.
 */
const listed = [fd_CommonDiagnoses, fd_OtherDiagnoses, fd_Treatments, fd_LimbComments, [fd_routineTrim, fd_lameTrim], fd_DermatitisStages].flat().map((
  { Name },
) => Name)

/** Records hold the English names of these lists. Any other text is somebody's own. */
export function hoofText(name: string, texts: Texts = res): string {
  // The key of a text is the English name without anything but its letters: 'Topical
  // Non-antibiotic' becomes 'TopicalNonantibiotic'. The name must also be listed, letter for
  // letter, since somebody's own words can happen to be a key: a note that says 'Front' would
  // otherwise be translated. A listed name for which there is no text is shown in English.
  const key = name.replace(/[^A-Za-z]/g, '')
  return listed.includes(name) && hasText(key) ? texts[key] : name
}

/** The names of the claw zones, by their IDs in upper case. Some zones are drawn in two parts with an ID each. */
export const footAreaResMap: Readonly<Record<string, TextKey | undefined>> = {
  'F5269860-D52F-4E00-9A69-60A91A3D23BB': 'InnerAbaxialHoofWall',
  '82DCB2B0-DB33-46F7-AE42-AFA2DB9101F6': 'InnerAbaxialHoofWall',
  'A3D7FFCA-83AC-410D-96B5-22AAFB372A96': 'InnerAxialHoofWall',
  'C35637EA-519E-435D-849C-F33D39772EF3': 'InnerAxialHoofWall',
  '52C97738-8E89-4FC6-96E8-BAA072BBA02E': 'InnerFootSkin',
  '3999C569-4DE6-408A-89EA-FD8D095FF95E': 'OuterAbaxialHoofWall',
  '51D37583-0FFE-4BA2-8358-D9984AB20752': 'OuterAbaxialHoofWall',
  '78C8B894-8BB8-4AD7-A97E-B5CD73869177': 'OuterAxialHoofWall',
  'EB151B9B-677F-43E6-9D20-E232E2F94071': 'OuterAxialHoofWall',
  '0080BC63-744D-403E-BAA7-79F64817CA06': 'OuterFootSkin',
  '000C230B-FC9C-475A-9EB1-F2A864AB1D2C': 'OuterClawWhiteLineAtToe',
  '43DA5C3D-A1D4-4743-9F0E-F8895DAFAF7C': 'OuterClawAbaxialWhiteLine',
  'E3A973C9-B3A4-4DF6-AA45-A80E93E034AA': 'OuterClawAbaxialWhiteLine',
  '419FAD7F-D2B6-4923-8FD3-BBE890469F97': 'OuterClawSole',
  '7D6447AD-236A-4502-85BF-B2CF18424629': 'OuterClawApexOfTheSole',
  '2DE3CF70-199B-4D37-A2DB-0A6BB79A01F5': 'OuterClawHeelBulb',
  '76BA4AB2-AFB5-4868-9CE8-F520DF25B226': 'InnerClawWhiteLineAtToe',
  '6DB85487-EFD6-4C0E-BDAB-86A9D875F013': 'InnerClawAbaxialWhiteLine',
  '09B093F2-9B58-48B3-9DD7-F3BC94C39108': 'InnerClawAbaxialWhiteLine',
  '6DF728B9-A04B-4294-801E-2D08F374D0F1': 'InnerClawSole',
  'F37CFEB3-D8AB-4527-95CC-B0519949F48C': 'InnerClawApexOfTheSole',
  '6FA91A31-3C11-4A48-8A2D-F5A9F232621A': 'InnerClawHeelBulb',
  '4FA9CEBB-0801-4DBE-A0B4-6F104A8CC42D': 'InterdigitalSkinOnHeel',
  '4824B15E-4FEE-419D-BB59-C6CCBF0B033D': 'InterdigitalCleft',
  '7AA51DB2-CF4D-43F2-BC70-9F40EA843277': 'UnknownClaw',
  'A1FC9A45-24EF-4804-8B2A-D6E8BAB3AA73': 'FLHoof',
  '57D42838-3CF5-4A54-BE44-282E92BD61B7': 'FRHoof',
  '15747579-A364-4319-A307-A65D414862DD': 'BLHoof',
  '1017CACB-8A06-4F61-8235-426F4479FBB8': 'BRHoof',
}

/** A claw zone in the language on screen; one that we don't know keeps its own name. */
export function footAreaText(id: string, name: string): string {
  // The map has its IDs in upper case while callers may pass either, so '6df728b9-…' finds the
  // same zone as '6DF728B9-…'. An ID that is not in the map gives undefined, and then the name
  // passed in is used, even an empty one.
  const key = footAreaResMap[id.toUpperCase()]
  return key ? res[key] : name
}
