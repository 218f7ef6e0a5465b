/*
 * Describes a culture plate of three sectors: what may grow on each, and how that growth looks in
 * a drawing and in words. A sector lists its organisms, and each of these except NoGrowth is the
 * key to its look in growths. The organism names come from the keys of a locale file, imported as
 * a type only, so the compiler holds both tables to them.
 */
import type { TextKey } from '@/core/texts'
import type words from '../../locale/organisms.json'

/** What can be seen on a culture plate. The keys are those of their names. */
export type Organism = keyof typeof words

/** How colonies look, in colours for the drawing and in words. */
interface Growth {
  /**
   * More than one where the look varies: the other coliforms have white, light brown and red
   * purple, as their colony sign says.
   */
  colonies: readonly `#${string}`[]
  /** What they turn the agar into. */
  agar?: `#${string}`
  /**
   * Set only for the two growths of the third sector, which are told apart by aesculin.
   */
  title?: TextKey
  /**
   * Pairs in a list and not an object, so that their order is kept: colony colour first, agar
   * colour second, further remarks after them.
   */
  signs: readonly (readonly [sign: TextKey, look: TextKey])[]
}

/**
 * NoGrowth has no look, so it must be dealt with before a lookup here. Any other organism added to
 * the locale file has to get an entry, or this doesn't compile.
 */
export const growths: Readonly<Record<Exclude<Organism, 'NoGrowth'>, Growth>> = {
  EColi: {
    colonies: ['#2d2172'],
    signs: [['ColonyColour', 'DarkBlueViolet'], ['AgarColour', 'NoChange'], ['ColonySize', '0510MmShinyOccasionalPresenceOfFoam']],
  },
  OtherColiforms: {
    colonies: ['#ffffff', '#b98b62', '#9c2b66'],
    signs: [['ColonyColour', 'WhiteOrLightBrownOrRedPurple'], ['AgarColour', 'NoChange']],
  },
  StaphylococcusAureus: {
    colonies: ['#f5b800'],
    agar: '#f2c64b',
    signs: [['ColonyColour', 'YellowGolden'], ['AgarColour', 'GoldDiscolourationFromPinkToGold'], ['ColonySize', '0305MmSmooth']],
  },
  CnsOtherStaphlococci: {
    colonies: ['#fbdcd6'],
    signs: [['ColonyColour', 'ColourlessColonies'], ['AgarColour', 'NoChange'], ['AdditionalInfo', 'PossibleGrowthOfColouredColoniesOnSector1']],
  },
  StreptococcusUberisEnterococci: {
    colonies: ['#000000'],
    agar: '#2a1512',
    title: 'AesculinPositiveBacteria',
    signs: [
      ['ColonyColour', 'Black'],
      ['AgarColour', 'Black'],
      [
        'AdditionalInfo',
        'Streptococci95PEROfCasesEnterococci5PEROfCasesDifferentiationBetweenSUberisAndEnterococciEnterococciWillAlsoCauseAYellowDiscolourationOnSector2After48HoursLessObviousThanTheOneCausedBySAureus',
      ],
    ],
  },
  OtherStreptococci: {
    colonies: ['#e9c9b4'],
    title: 'AesculinNegativeStreptococci',
    signs: [
      ['ColonyColour', 'ColourlessColonies'],
      ['AgarColour', 'RedBrown'],
      ['AlphaHaemolysis', 'GreenColouredCoronaAroundTheColonies'],
      ['BetaHaemolysis', 'ClearBrightCoronaAroundTheColonies'],
      ['AdditionalInfo', 'IfNecessaryRepeatTheIdentificationOfHaemolysisAfter48HoursOrSendForPcrToConfirmSpeciesIdentification'],
    ],
  },
}

/**
 * Checks the sectors below without widening them: they keep their literal types.
 */
interface Sector {
  /** The field of a result that says what grew on it. */
  field: 'Sector1' | 'Sector2' | 'Sector3'
  title: TextKey
  /**
   * When growth can be expected to show; the third sector has two, as its two growths differ in
   * this.
   */
  hints: readonly TextKey[]
  agar: `#${string}`
  organisms: readonly Organism[]
}

/** Each has an agar of its own. They stand clockwise, the first one from 8 to 12 o'clock. */
export const sectors = [
  {
    field: 'Sector1',
    title: 'Sector1SelectiveForGramNegativeBacteria',
    hints: ['GenerallyDetectableInLessThan18Hours'],
    agar: '#d3d1a0',
    organisms: ['NoGrowth', 'EColi', 'OtherColiforms'],
  },
  {
    field: 'Sector2',
    title: 'Sector2SelectiveForStaphylococci',
    hints: ['GenerallyDetectableAfter24Hours'],
    agar: '#f09485',
    organisms: ['NoGrowth', 'StaphylococcusAureus', 'CnsOtherStaphlococci'],
  },
  {
    field: 'Sector3',
    title: 'Sector3SelectiveForStreptococciAndEnterococci',
    agar: '#9f1e18',
    hints: ['AesculinPositiveBacteriaAreClearlyDetectableAfter24Hours', 'AesculinNegativeBacteriaAreUsuallyMoreVisibleAfter48Hours'],
    organisms: ['NoGrowth', 'StreptococcusUberisEnterococci', 'OtherStreptococci'],
  },
] as const satisfies readonly Sector[]

/**
 * A union of the three sectors, not the wider Sector: once the field is known to be 'Sector1', the
 * compiler also knows that its organisms are NoGrowth, EColi and OtherColiforms.
 */
export type PlateSector = (typeof sectors)[number]
