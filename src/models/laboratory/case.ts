import type { DateText, WallTime } from '@/core/dates'
import { emptyGuid, newGuid, upper } from '@/core/ids'
import type { Named, Typed } from '@/core/values'
import type { LabPackage } from '@/data/contract/libraries'
import type { ResultTreatment } from '../treatments/choice'

// What the laboratory does for a visit: which tests it is asked for, of which animals, and what it found. All of it is plain data
// that nobody changes in place.

/** One test that the laboratory is asked for. What isn't chosen yet is missing. */
export interface RequestedTest {
  ID: string
  Sample: Named | ''
  Category: Named | ''
  Test?: Named
  /** The laboratory that gets the samples. */
  Lab?: Named
  /** Its form is on the way to the laboratory. */
  Submitted?: boolean
  /** That form, as the text of a data URL. */
  Submission?: string
  /** Of the next sample. */
  SampleID: string
  IsChecked: boolean
  Comment?: string
}

/** Several animals whose samples are one. */
export interface Pool {
  NumberSampled: Typed
  AgeFrom: Typed
  AgeFrom_Type: string
  AgeTo: Typed
  AgeTo_Type: string
}

/** What the sample IDs of the next animal are. */
export type SampleIDMethod = 'MANUAL' | 'MGTID' | 'ANIMALID' | 'SEQUENTIAL'

export interface LabCase {
  DataID: string
  EventDate: WallTime
  /** The laboratory's own number. */
  CaseID: string
  Reason: string
  History: string
  Tests: readonly RequestedTest[]
  /** The group that was asked for last. */
  Package?: LabPackage | ''
  /** Of the samples that are saved next. */
  Note?: string
  Method?: SampleIDMethod
  Sequential?: string | number
  /** Test groups that were put together here. */
  NewPackages: readonly LabPackage[]
}

/** One sample of one test, with what grew. */
export interface LabResult extends Pool {
  DataID: string
  IsPooled: boolean
  /** The animal; the empty ID for an unknown one. All samples of one pool share an ID of their own. */
  UID: string
  /** Its official number, what was typed, or what the pool is called. */
  ID: string
  SampleID: string
  Sample?: Named
  Category?: Named
  Test?: Named
  /** The requested test for which it was taken. */
  TestID?: string
  Comment?: string
  Note?: string
  Data: Readonly<FreeResult | PlateResult>
  Template: 'lab-test-template' | 'trisect-test-template'
  Treatment?: Readonly<LabTreatment>
}

/** How an animal is treated by what the laboratory found. It lies with one of her results. */
export interface LabTreatment extends ResultTreatment {
  /** When it begins: the sample may be days older. */
  EventDate?: WallTime
  /** When it was saved last. */
  DateModified?: DateText
}

export interface FreeResult {
  Text: string
  Value: string
}

/** What grew on each sector of a plate, in words. */
export interface PlateResult {
  Sector1: readonly string[]
  Sector2: readonly string[]
  Sector3: readonly string[]
}

export const newTest = (): RequestedTest => ({ ID: newGuid(), Sample: '', Category: '', Submitted: false, SampleID: '', IsChecked: true, Comment: '' })

/** Whoever reads a case also looks for an animal and a note that wait for their samples: between two animals, that is nobody. */
const nobodyWaiting = { ID: '', ManagementID: '', DOB: '', Filter: '', ManagementSearchOnly: false, Note: '' }

export const newCase = (EventDate: WallTime): LabCase => ({
  DataID: newGuid(),
  ...nobodyWaiting,
  EventDate,
  CaseID: '',
  Reason: '',
  History: '',
  Package: '',
  Tests: [newTest()],
  Method: 'MGTID',
  Sequential: '',
  NewPackages: [],
})

/** Nothing is asked for, and nothing said, whenever it was begun. */
export function isBlankCase(labCase: LabCase): boolean {
  const said = (one: LabCase): string => JSON.stringify({ ...one, DataID: '', EventDate: '', Tests: one.Tests.map((test) => ({ ...test, ID: '' })) })
  return said(labCase) === said(newCase(''))
}

/** Older cases lack a list that nobody has filled. */
export const readCase = (stored: Readonly<LabCase>): LabCase => ({ ...stored, Tests: stored.Tests ?? [], NewPackages: stored.NewPackages ?? [] })

/** Most results have none: an animal's treatment lies with one of hers. */
export const noTreatment: LabTreatment = {
  IsProtocol: false,
  Protocols: [],
  Product: '',
  BatchNo: '',
  Expiration: '',
  Quantity: '',
  UnitID: null,
  Units: '',
  RouteID: null,
  Route: '',
  Withdrawal: '',
  WithdrawalMeat: '',
  WithdrawalMilk: '',
  Course: false,
  Course_Every: '',
  Course_Every_Duration: '',
  Course_For: '',
  Course_For_Duration: '',
}

/** Whom a sample is of. Unknown animals share an ID: they go by what was typed. */
export const ownerOf = (result: Pick<LabResult, 'UID' | 'ID' | 'IsPooled'>): string => `${upper(result.UID)} ${isUnknown(result) ? result.ID : ''}`

export const isUnknown = ({ UID, IsPooled }: Pick<LabResult, 'UID' | 'IsPooled'>): boolean => !IsPooled && (!UID || UID === emptyGuid())
