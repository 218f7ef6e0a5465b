import { LabCase_Data, Udder_Data } from '@/data/tables'
import { DataEntryFormTypes } from '@/static/forms'
import { registerHome } from './homes'

// Udder records and samples are known to the practice by tables of their own. What belongs to others in them counts as nothing.

/** The `Type` of their rows. */
export const udderDataTypes = { Examination: 0, ICSCC: 1, CMT: 2, Treatment: 3, DryOff: 4, Lab: 5, Lab_Result: 6, Protocol: 7, Protocol_Step: 8 } as const
export const labCaseDataTypes = { Lab: 0, Lab_Result: 1 } as const

registerHome(DataEntryFormTypes.Udder, {
  table: Udder_Data,
  owner: (task) => task.getID(),
  count: ({ Row }) => (Row === udderDataTypes.Lab || Row === udderDataTypes.Protocol_Step ? null : '_Udder'),
})

registerHome(DataEntryFormTypes.LabCase, {
  table: LabCase_Data,
  owner: (task) => task.getID(),
  count: ({ Row }) => (Row === labCaseDataTypes.Lab ? null : '_LabTest'),
})
