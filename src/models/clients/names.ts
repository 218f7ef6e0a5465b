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
  ManagementID || (printed.exec((AnimalID ?? '').replace(/\s/g, ''))?.[1] ?? AnimalID ?? '')

/** "12 (UK 1)", for lists and charts. */
export const animalName = ({ ManagementID, AnimalID }: Numbers): string => withOther(ManagementID, AnimalID)

/** "UK 1 (12)", for notes and calendars. */
export const getAnimalIDString = (id: string | null | undefined, managementId?: string | null): string => withOther(id, managementId)
