/*
 * Holds the diseases in groups, each with a title and a colour, and derives from that one table
 * both the type of their names and the flat list of them. A disease added to a group therefore
 * joins the type and the list by itself.
 */
import type { TextKey } from '@/core/texts'

export interface Disease {
  /** The field in which a record keeps it. */
  name: string
  /**
   * Can differ from the name: DifficultCalving reads as AssistanceRequired.
   */
  text: TextKey
  /** Where there is room for what belongs to it, and where there is little. */
  long?: TextKey
  short?: TextKey
}

/**
 * Only checks the table below, which keeps its literal values through "as const".
 */
interface DiseaseGroup {
  title: TextKey
  colour: `#${string}`
  diseases: readonly Disease[]
}

/** What cows come down with around calving. */
export const diseaseGroups = [
  {
    title: 'Calving',
    colour: '#ffc40d',
    diseases: [
      { name: 'DifficultCalving', text: 'AssistanceRequired' },
      { name: 'Twins', text: 'Twins' },
      { name: 'Abortion', text: 'Abortion' },
    ],
  },
  {
    title: 'ImmuneSuppression',
    colour: '#5a348e',
    diseases: [
      { name: 'RetainedPlacenta', text: 'RetainedPlacenta', long: 'CleansingRetainedPlacenta', short: 'Cleansing' },
      { name: 'Metritis', text: 'Metritis', long: 'MetritisEndoMetritisWhites' },
      { name: 'Mastitis', text: 'Mastitis' },
    ],
  },
  {
    title: 'NegativeEnergyBalance',
    colour: '#d88d2a',
    diseases: [
      { name: 'ClinicalKetosis', text: 'Ketosis', long: 'KetosisSubclinicalClinical' },
      { name: 'DisplacedAbomasum', text: 'DisplacedAbomasum', long: 'DaDisplacedAbomasum', short: 'Da' },
      { name: 'CysticOvaries', text: 'CysticOvaries' },
    ],
  },
  {
    title: 'Other',
    colour: '#5bc0de',
    diseases: [
      { name: 'MilkFever', text: 'MilkFever' },
      { name: 'Lameness', text: 'Lameness' },
      { name: 'DigestiveUpset', text: 'DigestiveUpset' },
    ],
  },
] as const satisfies readonly DiseaseGroup[]

/**
 * A union of the literal names. Were the table annotated with DiseaseGroup instead, this would
 * widen to string.
 */
export type DiseaseName = (typeof diseaseGroups)[number]['diseases'][number]['name']

/**
 * In the order of the groups, then within each: Abortion is followed by RetainedPlacenta.
 */
export const diseaseNames: readonly DiseaseName[] = diseaseGroups.flatMap(({ diseases }) => diseases.map(({ name }) => name))
