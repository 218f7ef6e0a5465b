/** The number that an animal wears and its official one. A calf may still be without the latter. */
interface Numbers {
  ManagementID?: string | null
  AnimalID?: string | null
}

const withOther = (one: string | null | undefined, other: string | null | undefined): string => (one && other ? `${one} (${other})` : one || other || '')

/** The number by which everybody in the yard knows it. */
export const numberOf = ({ ManagementID, AnimalID }: Numbers): string => ManagementID || (AnimalID ?? '').replace(/\s/g, '').slice(-6)

/** "12 (UK 1)", for lists and charts. */
export const animalName = ({ ManagementID, AnimalID }: Numbers): string => withOther(ManagementID, AnimalID)

/** "UK 1 (12)", for notes and calendars. */
export const getAnimalIDString = (id: string | null | undefined, managementId?: string | null): string => withOther(id, managementId)
