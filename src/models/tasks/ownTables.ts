import { recorded } from '@/data/recorded'
import { DataEntryFormTypes } from '@/static/forms'
import { registerHome } from './homes'

// Udder records and samples are known to the practice by tables of their own.

/** The `Type` of their rows. */
export const udderDataTypes = recorded.Udder.types
export const labCaseDataTypes = recorded.LabTest.types

registerHome(DataEntryFormTypes.Udder, { table: recorded.Udder.table, owner: (task) => task.getID() })
registerHome(DataEntryFormTypes.LabCase, { table: recorded.LabTest.table, owner: (task) => task.getID() })
