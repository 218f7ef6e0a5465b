import { _uploadThisDB } from '@/data/archive'
import { _logOut } from './user'

export { deleteResources } from '@/data/resources'

/** Sends the database to the practice, so that support can look into it. */
export const supportUpload = (): void => void _uploadThisDB(true)

export const logOut = (): void => void _logOut()
