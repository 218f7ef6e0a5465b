import { res, type Texts } from '@/core/texts'

/** Many unknown animals that are entered at once are numbered from 1. It is stored in no language of its own. */
export const unknownID = (number: number): string => `Unknown${number}`
export const inWords = (id: string, texts: Texts = res): string => id.replace(/^Unknown(?=\d+$)/, texts.Unknown)

/** The number that an animal wears and its official one. A calf may still be without the latter. */
interface Numbers {
  ManagementID?: string | null
  AnimalID?: string | null
}

const withOther = (one: string | null | undefined, other: string | null | undefined): string => (one && other ? `${one} (${other})` : one || other || '')

/** Of an official number, the digits that are printed large on the ear tag. What somebody has typed for an unknown animal is shorter, or ends in letters. */
const printed = /.{3}(\d{6})$/

/** What one reads on the animal: its management ID, or its ear tag. */
export const numberOf = ({ ManagementID, AnimalID }: Numbers): string =>
  ManagementID || (printed.exec((AnimalID ?? '').replace(/\s/g, ''))?.[1] ?? inWords(AnimalID ?? ''))

/** "12 (UK 1)", for lists and charts. */
export const animalName = ({ ManagementID, AnimalID }: Numbers): string => withOther(ManagementID, inWords(AnimalID ?? ''))

/** "UK 1 (12)", for notes and calendars. */
export const getAnimalIDString = (id: string | null | undefined, managementId?: string | null, texts?: Texts): string =>
  withOther(inWords(id ?? '', texts), managementId)
