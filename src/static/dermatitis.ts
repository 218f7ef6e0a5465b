/*
 * Describes the stages of a skin lesion and finds texts for their names and the worst stage among
 * a cow's feet. dermatitisStages is the source: DermatitisScoreHelper flattens stages and details
 * into rows when its shared instance is made, and its methods search those rows by stored name.
 * Names are matched exactly, and a text is reached through the key beside the name. worstStage
 * walks a fixed order and not the order of the feet, so 'M4' and 'M1' together give M1, and feet
 * that are all 'M0' give nothing.
 */
import { hasText, res, type TextKey, type Texts } from '@/core/texts'

/** What tells one lesion from another: its size, colour, profile or texture. */
export interface Detail {
  /** The same detail has another ID on each stage. */
  ID: string
  /**
   * The stored name, not the key of its text: 'Part Brown' has the text 'PartBrown'.
   */
  Name: string
  res: TextKey
}

/**
 * M0 alone has no meaning, and both its lists are empty; whatever shows a stage has to cope with
 * that.
 */
export interface Stage {
  /** As records store it. */
  name: string
  res: TextKey
  /** On its button, where there is little room. */
  short: TextKey
  ID: string
  /** What it means for the cow. */
  meaning?: TextKey
  /** What it is called where herds are compared. */
  category: TextKey
  colour: `#${string}`
  /** The lesion spreads the disease. */
  isActive: boolean
  /** What every such lesion has. */
  details: readonly Detail[]
  /** What some have. */
  options: readonly Detail[]
}

const detail = (Name: string, key: TextKey, ID: string): Detail => ({ Name, res: key, ID })

/** From healthy skin on. */
export const dermatitisStages: readonly Stage[] = [
  {
    name: 'M0',
    res: 'M0',
    short: 'M0',
    ID: '96995D79-ADA0-44F5-B498-68D1EAEFFAEA',
    category: 'NoLesions',
    colour: '#5fb404',
    isActive: false,
    details: [],
    options: [],
  },
  {
    name: 'M1',
    res: 'M1',
    short: 'M1',
    ID: '3EA809F2-BC6E-4426-9E49-A613D165EBE8',
    meaning: 'Subclinical',
    category: 'Early',
    colour: '#f3e2a9',
    isActive: true,
    details: [detail('< 2cm', 'GT2Cm', 'CCC8C043-7899-46B1-851F-AE9C6E6959DA'), detail('Flat', 'Flat', '6C96AF51-1DA6-4F29-B319-F783A00B022D')],
    options: [detail('Red', 'Red', '389503E7-17E1-4E73-971A-D85D3A93D4C2'), detail('White', 'White', 'D9B989BB-57A9-4B47-9866-9D7AF8F1D951')],
  },
  {
    name: 'M2 Red',
    res: 'M2Red',
    short: 'M2R',
    ID: 'BD4A2F9D-D51E-4D63-A96A-7BAD9215F195',
    meaning: 'Acute',
    category: 'Acute',
    colour: '#ff0000',
    isActive: true,
    details: [
      detail('> 2cm', 'LT2Cm', 'F90C9B6C-7EA3-4EBC-9DC6-6BC80B02824B'),
      detail('Flat', 'Flat', '195E6D56-581F-444A-B621-F4F0149D6784'),
      detail('Red', 'Red', '7CD65AE4-9A6F-4F24-B793-862A036B7649'),
    ],
    options: [detail('White', 'White', '4305CD50-7B1B-43B8-B17D-48CC56DD37F6'), detail('Brown', 'Brown', '6BFBA31A-F8C7-408F-84D5-70B2946E7E42')],
  },
  {
    name: 'M2 White',
    res: 'M2White',
    short: 'M2W',
    ID: '836D817A-BED5-4F06-A908-7435FD58B645',
    meaning: 'Acute',
    category: 'Acute',
    colour: '#b2b2b2',
    isActive: true,
    details: [
      detail('> 2cm', 'LT2Cm', 'D8849691-1FDE-40F8-BF35-2D4048FAAEF9'),
      detail('Flat', 'Flat', '6383AA04-8022-4748-B469-6377555B0ABB'),
      detail('White', 'White', 'EFBD83F8-E5C4-4542-9D44-BAC910BFED7C'),
    ],
    options: [detail('Part Brown', 'PartBrown', 'A6008A8E-781C-4336-BF9E-13AA33B2F56A')],
  },
  {
    name: 'M3',
    res: 'M3',
    short: 'M3',
    ID: 'EE4F29BB-2840-4D27-8FA9-0D06B29B81C8',
    meaning: 'Healing',
    category: 'Healing',
    colour: '#61210b',
    isActive: false,
    details: [detail('Flat', 'Flat', 'C14935E8-2ED7-4ECA-9859-481F7D29FD56')],
    options: [detail('Black', 'Black', 'D52060C2-B979-4370-BBE5-5ECB8825369F'), detail('Brown', 'Brown', '058C9748-FE1C-481D-B27D-6D306B567EFC')],
  },
  {
    name: 'M4',
    res: 'M4',
    short: 'M4',
    ID: '17F22B93-E9A0-44C2-91AF-958D9BD8069B',
    meaning: 'Chronic',
    category: 'Chronic',
    colour: '#000000',
    isActive: false,
    details: [detail('Raised >3mm', 'RaisedLT3Mm', '1669B60B-19AA-418C-8B0D-7EDEAB21B1AD')],
    options: [
      detail('Thickened Wart-like', 'Thickened', 'CB5516F0-DD64-4511-97DA-D1EB6BFAC3B6'),
      detail('Black', 'Black', 'C49390E5-8785-434B-B796-15EC2D8F98C0'),
      detail('Brown', 'Brown', '7EF0237B-BE03-4BED-AB49-BF41BF163831'),
    ],
  },
  {
    name: 'M4.1',
    res: 'M41',
    short: 'M41',
    ID: '06EE3AF5-9E11-4D4B-9853-74AAAC8EC74E',
    meaning: 'ChronicAcute',
    category: 'ChronicAcute',
    colour: '#444444',
    isActive: true,
    details: [detail('Raised >3mm', 'RaisedLT3Mm', '8590FBA5-5012-4E6C-8D9C-BFE206679AA3')],
    options: [
      detail('Thickened Wart-like', 'Thickened', 'AF3EEB14-817F-4003-8582-AB1A3E0F5498'),
      detail('Hairy Wart-like', 'Hairy', '7D8E728B-ED7B-4ACC-892D-11D701728E1F'),
      detail('Brown', 'Brown', 'F022765B-6D75-42E3-BC3E-072C6D88394A'),
      detail('Black', 'Black', 'DCE91C5F-9CF8-40F3-94DD-FF6799B3D987'),
      detail('White', 'White', '9099997E-1A34-4949-91E7-9F4164D925E6'),
      detail('Red', 'Red', '6B92575B-D2C1-4092-A460-143B96AA2ED4'),
    ],
  },
]

/**
 * Case and spaces count: 'M2 Red' is found, while 'M2Red', the key of its text, isn't. An unknown
 * name gives undefined, which worstStage passes on.
 */
export const stageNamed = (name: string): Stage | undefined => dermatitisStages.find((stage) => stage.name === name)

/** What a farmer tells of a lesion; its stage follows from that. */
export const lesionColours = [
  { name: 'Red', res: 'Red', colour: '#c9302c' },
  { name: 'White', res: 'White', colour: '#b2b2b2' },
  { name: 'Brown', res: 'Brown', colour: '#674529' },
  { name: 'Black', res: 'Black', colour: '#000000' },
] as const satisfies readonly { name: string; res: TextKey; colour: `#${string}` }[]
/**
 * The farmer's 'Raised 3mm+' is another name than the 'Raised >3mm' of the stages, so each needs
 * its own entry in the helper's tables.
 */
export const lesionProfiles = [{ name: 'Flat', res: 'Flat' }, { name: 'Raised 3mm+', res: 'Raised3Mm' }] as const satisfies readonly {
  name: string
  res: TextKey
}[]

/**
 * Stage and detail in one shape. isScore is true on a stage and absent otherwise; a detail has
 * parentId instead, and a row that belongs to no single stage has neither.
 */
interface Row {
  name: string
  res: TextKey
  id: string
  isScore?: true
  /** The stage that a detail belongs to. */
  parentId?: string
}

/** Stages and details by their stored names. */
export class DermatitisScoreHelper {
  /**
   * Each stage is followed by its details; the last three rows add names that no stage has among
   * its details. Names repeat: 'Flat' stands here for M1, M2 Red, M2 White and M3, each time with
   * another ID.
   */
  readonly scores: readonly Row[] = [
    ...dermatitisStages.flatMap((
      { name, res: key, ID, details },
    ): Row[] => [{ name, res: key, id: ID, isScore: true }, ...details.map((one) => ({ name: one.Name, res: one.res, id: one.ID, parentId: ID }))]),
    ...(['Raised 3mm+', 'Black', 'Brown'] as const).map((name): Row => ({ name, res: name === 'Raised 3mm+' ? 'Raised3Mm' : name, id: '' })),
  ]

  /** The names of details in every language. */
  readonly keyValues = {
    '< 2cm': 'LessThan2cm',
    '> 2cm': 'GreaterThan2cm',
    'Black': 'Black',
    'Brown': 'Brown',
    'Flat': 'Flat',
    'Hairy Wart-like': 'HairyWartNeglike',
    'Part Brown': 'PartBrown',
    'Raised >3mm': 'RaisedGreaterThan3mm',
    'Raised 3mm+': 'Raised3mmPlus',
    'Red': 'Red',
    'Thickened Wart-like': 'ThickenedWartNeglike',
    'White': 'White',
  } as const satisfies Record<string, string>

  /**
   * The own-property check keeps out what plain objects inherit: 'constructor' gives undefined and
   * not a function. '< 2cm' gives 'LessThan2cm', and stage names such as 'M1' give undefined.
   */
  getKeyValueForValue(name: string): string | undefined {
    return Object.hasOwn(this.keyValues, name) ? this.keyValues[name as keyof typeof this.keyValues] : undefined
  }

  /**
   * The first row that fits wins. A test of the name alone finds the 'Flat' of M1, so whoever
   * wants its ID on another stage must test parentId too.
   */
  findScoreDetail(fits: (row: Row) => boolean): Row | undefined {
    return this.scores.find(fits)
  }

  /**
   * Taking the first of several rows does no harm here, since rows of one name share one text key.
   * Names that are only options, such as 'Part Brown', give null.
   */
  getResForName(name: string): TextKey | null {
    return this.findScoreDetail((row) => row.name === name)?.res ?? null
  }

  /** What nobody has a text for is shown as it was stored. */
  tryTranslateFromName(name: string, texts: Texts = res): string {
    // The rows come first, then the options, which the rows leave out: 'Hairy Wart-like' gets its
    // key 'Hairy' only from the second search.
    const key = this.getResForName(name) ?? dermatitisStages.flatMap(({ options }) => options).find(({ Name }) => Name === name)?.res
    if (key) return texts[key]
    // Reached by names that neither rows nor options know. One that is itself the key of a text
    // still gets that text.
    return hasText(name) ? texts[name] : name
  }
}

/**
 * Its tables are built right here, as the module loads, so this line must stay below
 * dermatitisStages, which can't be read before it is declared.
 */
export const dermatitisScoreHelper = new DermatitisScoreHelper()

/** Stages that spread the disease come before those that don't. */
const worstFirst = ['M4.1', 'M2 Red', 'M2 White', 'M1', 'M4', 'M3']

/** Of a cow's feet; none when all of them are healthy or weren't scored. */
export const worstStage = (scores: readonly string[]): Stage | undefined => stageNamed(worstFirst.find((name) => scores.includes(name)) ?? '')
