/*
 * Tests at run time whether records have the field types that the practice relies on. Each shape
 * maps field names to a type word, `fits` turns that word into a test, and `misfit` goes through a
 * shape and words the first failure. Only listed fields are tested, and only at their top level:
 * an unlisted field passes, and so does a list whatever its items are.
 */
import type { AlertRecord } from '@/data/contract/alerts'
import type { AnimalRecord } from '@/data/contract/animals'
import type { StockRecord } from '@/data/contract/farm'
import type { GroupRecord } from '@/data/contract/groups'
import type { ClientRecord, HoldingRecord } from '@/data/contract/clients'
import type { SignatureRecord } from '@/data/contract/login'
import type { EmailRecord, ErrorRecord, TreatmentDecision } from '@/data/contract/queues'
import type { FarmEventRecord, TaskRecord } from '@/data/contract/tasks'

type FieldType = 'text' | 'number' | 'number or text' | 'boolean' | 'list' | 'record'

/** The fields on which the practice and other devices rely, with their types. Null and a missing field say nothing and are always allowed. */
export type Shape<T> = { [Field in keyof T]?: FieldType }

/**
 * Null must be sorted out before these run, as `misfit` does: typeof null is 'object', so 'record'
 * would accept it. Numbers must be finite and are not converted, so NaN and '50' both fail
 * 'number'.
 */
const fits: Record<FieldType, (value: unknown) => boolean> = {
  'text': (value) => typeof value === 'string',
  'number': Number.isFinite,
  'number or text': (value) => typeof value === 'string' || Number.isFinite(value),
  'boolean': (value) => typeof value === 'boolean',
  'list': Array.isArray,
  'record': (value) => typeof value === 'object' && !Array.isArray(value),
}

/** The first field of the wrong type, in words, or nothing. */
export function misfit<T>(record: object, shape: Shape<T>): string | undefined {
  // The shape's order decides which misfit is reported, not the record's. With `clientShape`, {
  // AGP: 'x', VWP: '50' } gives "VWP is no number", because VWP is listed before AGP.
  const field = (Object.keys(shape) as (keyof T & string)[]).find((name) => {
    const value = (record as Record<string, unknown>)[name]
    return value !== null && value !== undefined && !fits[shape[name]!](value)
  })
  return field && `${field} is no ${shape[field]}`
}

/**
 * Holdings need only be a list here; uploads.ts tests each of its items against `holdingShape`.
 */
export const clientShape: Shape<ClientRecord> = {
  ID: 'text',
  Forename: 'text',
  Surname: 'text',
  Zone: 'text',
  Address: 'record',
  Phone: 'text',
  Email: 'text',
  Holdings: 'list',
  Username: 'text',
  Password: 'text',
  Favourite: 'boolean',
  Terms: 'boolean',
  CIS: 'boolean',
  NMR: 'boolean',
  QMMS: 'boolean',
  Signature: 'text',
  SignatureImage: 'text',
  VWP: 'number',
  SCC_Threshold: 'number',
  AGP: 'number',
  DateModified: 'text',
}

export const holdingShape: Shape<HoldingRecord> = {
  ID: 'text',
  Name: 'text',
  VWP: 'number',
  IsSelected: 'boolean',
  Species: 'text',
  Area: 'text',
  Number: 'text',
  Type: 'text',
  Address: 'record',
  CTS_UserID: 'text',
  CTS_Password: 'text',
}

/**
 * ID and HoldingID say which animal is meant. The others are the fields that `syncAnimal` lets a
 * device correct, so a field added to its list needs a type here to be tested.
 */
export const animalShape: Shape<AnimalRecord> = {
  ID: 'text',
  HoldingID: 'text',
  ManagementID: 'text',
  AnimalID: 'text',
  Status: 'text',
  Sex: 'text',
  BreedCode: 'text',
  BreedGroup: 'text',
  ManagementGroup: 'text',
  DOB: 'text',
  ReasonDisposal: 'text',
  Colour: 'text',
  Groups: 'list',
}

export const groupShape: Shape<GroupRecord> = { id: 'text', name: 'text', UserID: 'text', DateModified: 'text', Historic: 'boolean' }

/** What lies in a farm's cupboard and feed store, feedings too. */
export const farmShape: Shape<StockRecord> = {
  Tamsel: 'text',
  ID: 'text',
  Name: 'text',
  BatchNo: 'text',
  DateModified: 'text',
  Quantity: 'number or text',
  Moves: 'list',
}

/**
 * ID may be either type, but Brisvo must be text: the practice files a task under it, and uses
 * String(ID) when a new task comes without one.
 */
export const taskShape: Shape<TaskRecord> = {
  ID: 'number or text',
  Brisvo: 'text',
  UserID: 'text',
  ClientID: 'text',
  ClientName: 'text',
  Title: 'text',
  Notes: 'text',
  ScheduledStartDate: 'text',
  OverdueDateTime: 'text',
  Unscheduled: 'boolean',
  Complete: 'boolean',
  DateTimeComplete: 'text',
  SyncDate: 'text',
  DateModified: 'text',
  HoldingIDs: 'list',
  DataEntries: 'list',
  SyndromicCases: 'list',
  DeliveryNotes: 'record',
  Billing: 'record',
}

export const farmEventShape: Shape<FarmEventRecord> = {
  ID: 'text',
  Name: 'text',
  Description: 'text',
  Type: 'number or text',
  Start: 'text',
  Finish: 'text',
  ClientID: 'text',
  HoldingID: 'text',
  Repeat: 'boolean',
  RecurrenceType: 'number or text',
  RecurrenceIncrement: 'number or text',
  Expiration: 'text',
}

export const alertShape: Shape<AlertRecord> = {
  ID: 'text',
  UserID: 'text',
  VetID: 'text',
  ClientID: 'text',
  HoldingID: 'text',
  IsArchive: 'boolean',
  IsDeleted: 'boolean',
  IsComplete: 'boolean',
  CompletedDate: 'text',
  Read: 'boolean',
}

export const emailShape: Shape<EmailRecord> = { ID: 'text', emails: 'text', subject: 'text', notes: 'text', clientID: 'text' }
export const decisionShape: Shape<TreatmentDecision> = { TreatmentID: 'text' }
export const signatureShape: Shape<SignatureRecord> = { Signature: 'text', SignatureModified: 'text' }
/**
 * Errors and breadcrumbs are both tested with this by `keep` in uploads.ts, so it lists just the
 * fields they share.
 */
export const noteShape: Shape<Pick<ErrorRecord, 'ID' | 'Name'>> = { ID: 'text', Name: 'text' }
