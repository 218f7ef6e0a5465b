/*
 * Holds the scales by which cleanliness, hair loss, rumen fill and manure are scored, and picks
 * the one to use. The getters near the end each give a whole scale: for cleanliness and hair loss
 * the choice hangs on a module being accessible, for the other two it is fixed. A score's key has
 * a meaning only within its scale, as '1' is a hand-sized patch of dirt on one and a clean cow on
 * the other. storedScores turns a scale's scores into plain entries with the colour split into
 * numbers and a button class.
 */
import { isAccessible } from '@/core/session'
import type { TextKey } from '@/core/texts'
import { solutions } from './modules'

interface HoldingScore {
  /** As records store it. */
  dataKey: string
  res: TextKey
  button: `#${string}`
  /** What is seen on the animal. */
  sign: TextKey
}

interface Area {
  dataKey: string
  res: TextKey
}

/** What an animal tells of how it is kept and fed. */
export interface HoldingScale {
  titleRes: TextKey
  /**
   * The highest score, not the number of scores: a scale from 0 to 2 has three of them and says 2
   * here.
   */
  outOf: number
  /** In the order of the buttons. */
  scores: readonly HoldingScore[]
  /** Parts of the body for which a score can be marked. */
  areas: readonly Area[]
}

/**
 * The const assertion keeps each colour a literal type; as plain strings they would not fit the
 * type that a score's button asks for.
 */
const [red, amber, green, lightGreen, sand] = ['#d9534f', '#ec971f', '#5cb85c', '#92d050', '#d8b689'] as const

/** From the first score up, each with its colour and its sign. */
const scoresFrom = (first: number, ...scores: readonly (readonly [button: `#${string}`, sign: TextKey])[]): HoldingScore[] =>
  scores.map(([button, sign], place) => ({ dataKey: String(first + place), res: `Score${first + place}` as TextKey, button, sign }))

/**
 * Records name an area by its key, so a changed key would leave marks that are already stored
 * without a name.
 */
const dirtyAreas: readonly Area[] = [
  { dataKey: '55ADE4F0-560A-492E-90E1-C5C6056A1043', res: 'Flank' },
  { dataKey: '2A502A05-8085-4A6B-B797-A76E1FB8D39A', res: 'Leg' },
  { dataKey: '95831457-D9FC-4049-82DF-B929876CE2D0', res: 'Udder' },
]
const soreAreas: readonly Area[] = [
  { dataKey: '1AB36F59-B2E5-40B6-A53D-D708ED9D81CE', res: 'HN' },
  { dataKey: '72653C89-CE0A-4307-80BA-F5DF5B16029B', res: 'Fleg' },
  { dataKey: '25B34E87-35EF-409F-ACCC-32442E3E374A', res: 'Hleg' },
  { dataKey: 'D6857BC7-F0DB-419B-9AA7-FA39AAA7B979', res: 'Rest' },
]
/** Of every scale: records name them by their key. */
export const allAreas = [...dirtyAreas, ...soreAreas]

export const StandardCleanlinessScoring: HoldingScale = {
  titleRes: 'Cleanliness',
  outOf: 2,
  areas: dirtyAreas,
  scores: scoresFrom(0, [green, 'CleanOrSplashes'], [amber, 'DirtAsLargeAsAHand'], [red, 'DirtAsLongAsAForearm']),
}
export const InternationalCleanlinessScoring: HoldingScale = {
  titleRes: 'Cleanliness',
  outOf: 4,
  areas: dirtyAreas,
  scores: scoresFrom(1, [green, 'CleanCow'], [lightGreen, 'SplashesOfDirt'], [amber, 'SeparatePlaques'], [red, 'OneSolidCrust']),
}
/**
 * Runs the other way from its international counterpart: no hair loss is 0 here and 5 there, so
 * the bare numbers of the two can't be compared.
 */
export const StandardHairLossAndLesionsScoring: HoldingScale = {
  titleRes: 'HairLossAndLesions',
  outOf: 2,
  areas: soreAreas,
  scores: scoresFrom(0, [green, 'NoHairLoss'], [amber, 'BaldPatchSkinWhole'], [red, 'BrokenSkinOrSwelling']),
}
/** Here the highest score is the best. */
export const InternationalHairLossAndLesionsScoring: HoldingScale = {
  titleRes: 'HairLossAndLesions',
  outOf: 5,
  areas: [],
  scores: scoresFrom(1, [red, 'OpenWound'], [amber, 'SwellingOrScab'], [sand, 'BaldPatch'], [lightGreen, 'ThinHair'], [green, 'NoHairLoss']),
}
/**
 * The best score lies in the middle: 3 is green, while amber and red each stand for two scores,
 * one on either side. The colour alone doesn't tell which score was given.
 */
export const StandardRumenFillScoring: HoldingScale = {
  titleRes: 'RumenFillScore',
  outOf: 5,
  areas: [],
  scores: scoresFrom(1, [red, 'HollowDeeperThanAHand'], [amber, 'HollowAHandDeep'], [green, 'HollowJustVisible'], [amber, 'NoHollow'], [red, 'BulgingFlank']),
}
export const StandardManureScoring: HoldingScale = {
  titleRes: 'ManureScoring',
  outOf: 5,
  areas: [],
  scores: scoresFrom(1, [red, 'LikeWater'], [amber, 'LikeCustard'], [green, 'LikePorridge'], [amber, 'StiffHighPat'], [red, 'HardBalls']),
}

/**
 * Asked at each call and not once at load, so that the getters follow the access as it stands at
 * that moment.
 */
const isInternational = (): boolean => isAccessible(solutions.InternationalComfortHygiene)

export const getCleanlinessScoringToUse = (): HoldingScale => (isInternational() ? InternationalCleanlinessScoring : StandardCleanlinessScoring)
export const getHairLossAndLesionsScoringToUse =
  (): HoldingScale => (isInternational() ? InternationalHairLossAndLesionsScoring : StandardHairLossAndLesionsScoring)
export const getRumenFillScoringToUse = (): HoldingScale => StandardRumenFillScoring
export const getManureScoringToUse = (): HoldingScale => StandardManureScoring

/**
 * Found by exact text: a colour written in capitals would get no class. The last entry is none of
 * the colours named above, but mobility scores have it on their buttons.
 */
const buttonStyles: Readonly<Record<string, string>> = {
  [red]: 'btn-danger',
  [amber]: 'btn-warning',
  [green]: 'btn-success',
  [lightGreen]: 'btn-light-success',
  [sand]: 'btn-mellow',
  '#5bc0de': 'btn-info',
}

/** Records keep the scale that they were made with. */
export function storedScores(scores: readonly { dataKey: string; res: TextKey; button: string; color?: string }[]) {
  // A score without a color takes that of its button. The class follows the button and the numbers
  // follow the color, so the two can differ: button #ec971f with color #d8b689 gives btn-warning
  // and R 216, G 182, B 137. A button that has no entry gets an empty class.
  return scores.map(({ dataKey, res, button, color = button }) => {
    const [R, G, B] = [1, 3, 5].map((start) => parseInt(color.slice(start, start + 2), 16))
    return { dataKey, res, color, colorRGB: { R, G, B }, class: buttonStyles[button] ?? '' }
  })
}
