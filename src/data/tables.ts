import { connection, type Batch, type Statement, type Value } from './statements'

type Cell<Column> = Column extends 'ID' | 'Data' ? string : string | number | null
/** A stored row. `Data` holds the record's JSON. */
export type Row<Columns extends readonly string[]> = { [Column in Columns[number]]: Cell<Column> }
type Values<Columns extends readonly string[]> = { readonly [Index in keyof Columns]: Value }

interface Options<Column extends string> {
  /** The primary key, "ID" as a rule. */
  key?: readonly Column[]
  /** The table whose rows own these. Declared only: no row goes because its owner does. */
  parent?: string
  /** The owner takes its rows along, if anything ever enforced it. */
  cascade?: boolean
  /** Further indexes: the columns or expressions of each. */
  indexes?: readonly string[]
  /** Columns repeat parts of `Data`, so that lists needn't read it: they are filled anew when one is added. */
  copies?: boolean
  /** The ID is unique by itself too, beside a key of more columns. */
  uniqueID?: boolean
  /** A condition for rows that somebody has made or changed. The others count only for what belongs to them. */
  made?: string
  /** IDs must match in their case too. */
  exact?: boolean
  /** Writing shows nothing in the header. */
  silent?: boolean
  /** Nothing sends these rows, and a reset leaves them. A text is the mark of the only entries of their lists for which that holds. */
  stays?: true | string
}

/** All tables, in the order in which they are created. */
export const tables: Table[] = []

export class Table<const Columns extends readonly string[] = readonly string[]> {
  readonly key: readonly string[]
  /** Whose rows are loaded together: the user, the task or the parent record. */
  readonly owner: string

  constructor(
    readonly name: string,
    readonly columns: Columns,
    readonly options: Options<Columns[number]> = {},
  ) {
    this.key = options.key ?? ['ID']
    this.owner = columns[0] ?? 'ID'
    tables.push(this)
  }

  /** Writes a row, its values in column order. A row with the same key is replaced. */
  put(values: Values<Columns>): Promise<void>
  put(values: Values<Columns>, batch: Batch): void
  put(values: Values<Columns>, batch?: Batch): Promise<void> | void {
    return this.send(this.insertion(values), 'Saving', batch)
  }

  /** Deletes the row with this key, whatever the case of its letters. */
  remove(keys: readonly Value[]): Promise<void>
  remove(keys: readonly Value[], batch: Batch): void
  remove(keys: readonly Value[], batch?: Batch): Promise<void> | void {
    return this.send(this.deletion(this.key, keys), 'Deleting', batch)
  }

  /** Deletes all rows of an owner. */
  removeOf(owner: Value): Promise<void>
  removeOf(owner: Value, batch: Batch): void
  removeOf(owner: Value, batch?: Batch): Promise<void> | void {
    return this.send(this.deletion([this.owner], [owner]), 'Deleting', batch)
  }

  /** An owner's rows, the one written last first. */
  load(owner: Value): Promise<Row<Columns>[]> {
    return connection.read(`SELECT * FROM ${this.name} WHERE ${same(this.owner)} ORDER BY rowid DESC`, [owner]) as Promise<Row<Columns>[]>
  }

  /** The row with this key. */
  async find(keys: readonly Value[]): Promise<Row<Columns> | null> {
    const rows = await connection.read(`SELECT * FROM ${this.name} WHERE ${this.key.map(same).join(' AND ')} ORDER BY rowid DESC LIMIT 1`, keys)
    return (rows[0] as Row<Columns> | undefined) ?? null
  }

  insertion(values: Values<Columns>): Statement {
    return {
      sql: `INSERT OR REPLACE INTO ${this.name} (${this.columns.join(', ')}) VALUES (${this.columns.map(() => '?').join(', ')})`,
      params: values as readonly Value[],
    }
  }

  deletion(columns: readonly string[], keys: readonly Value[]): Statement {
    const conditions = columns.map((column) => (this.options.exact && column !== this.owner ? `${column} = ?` : same(column)))
    return { sql: `DELETE FROM ${this.name} WHERE ${conditions.join(' AND ')}`, params: keys }
  }

  private send(statement: Statement, text: 'Saving' | 'Deleting', batch?: Batch): Promise<void> | void {
    return batch ? batch.add(statement) : connection.write([statement], this.options.silent ? '' : text)
  }
}

/** Compares as the indexes are built: both sides in upper case, by the database's own rule for letters. */
const same = (column: string): string => `UPPER(${column}) = UPPER(?)`

const ofUser = ['TaskManagerID', 'ID', 'Data', 'DateModified'] as const
/** A record of a farm's stores: see `farmLists.ts`. */
const ofFarm = [...ofUser, 'Dirty', 'Edited'] as const
const ofTask = ['TaskID', 'ID', 'Data', 'DateModified'] as const
const ofNote = ['DeliveryNoteID', 'ID', 'Data', 'DateModified'] as const
const queue = ['UserID', 'ID', 'Data', 'DateModified'] as const
/** `Edited` tells which parts of a record were edited here since the practice last had it: see `core/edits.ts`. */
const edits = [...queue, 'Edited'] as const
const perUser = ['ID', 'Data', 'DateModified'] as const

const userRecord = { parent: 'TaskManagers' } as const
const taskRecord = { parent: 'Tasks', cascade: true } as const
const noteLine = { parent: 'NewDeliveryNote', cascade: true } as const
const queued = { key: ['UserID', 'ID'] } as const

/** Who has logged in on this device. "Active" stays signed in. */
export const Users = new Table('Users', ['ID', 'Name', 'Username', 'Password', 'Active'])
export const Users_Data = new Table('Users_Data', queue, queued)
export const TaskManagers = new Table('TaskManagers', perUser)

export const Purchases = new Table('Purchases', ofFarm, userRecord)
export const Medicines = new Table('Medicines', ofFarm, userRecord)
export const Deleted_Medicines = new Table('Deleted_Medicines', ofFarm, userRecord)
export const Disposed_Medicines = new Table('Disposed_Medicines', ofFarm, userRecord)

/** `Copies`: which states of the task the practice may know, see `copiesIn`. `Withdrawn`: why it is still here though the office has taken it away, see `worker/visits.ts`. */
export const Tasks = new Table(
  'Tasks',
  ['TaskManagerID', 'ID', 'Data', 'DateModified', 'Scheduled', 'Complete', 'SyncDate', 'TaskID', 'ClientID', 'Dirty', 'Due', 'Edited', 'Copies', 'Withdrawn'],
  // After each save somebody asks for completed tasks that haven't gone: without an index of their own, all the user's would be read.
  {
    ...userRecord,
    copies: true,
    indexes: ['TaskManagerID, Scheduled', 'TaskManagerID, Due', 'Dirty, Complete', 'UPPER(TaskID)', "TaskManagerID, Complete, coalesce(SyncDate, '')"],
  },
)
/** The form's type, which only an entry's own text tells: the texts are long, so counts read an index. */
export const entryType = "coalesce(iif(json_valid(Data), Data ->> 'DataEntryType', NULL), -1)"
export const DataEntries = new Table('DataEntries', ofTask, { ...taskRecord, indexes: [`UPPER(TaskID), ${entryType}`] })
/** What was chosen for a herd visit. Without animals nobody has recorded anything. */
export const VetTechs = new Table('VetTechs', ofTask, { ...taskRecord, made: 'FALSE' })
export const VetTechs_DataEntries = new Table('VetTechs_DataEntries', ['VetTechID', 'ID', 'Data', 'DateModified'], { parent: 'VetTechs', cascade: true })
export const VetTechs_Templates = new Table('VetTechs_Templates', ['TaskManagerID', 'ID', 'Name', 'Data', 'DateModified'], { ...userRecord, stays: true })
/** The older billing form. Its lines and its advice name the visit. The delivery note is in `NewDeliveryNote`. */
export const DeliveryNote = new Table('DeliveryNote', ofTask, taskRecord)
export const DeliveryNote_Products = new Table('DeliveryNote_Products', ofNote, taskRecord)
export const DeliveryNote_Advice = new Table('DeliveryNote_Advice', ofNote, taskRecord)
export const Prescriptions = new Table('Prescriptions', ofTask, taskRecord)
export const Prescriptions_Products = new Table('Prescriptions_Products', ['PrescriptionID', 'ID', 'Data', 'DateModified'], {
  parent: 'Prescriptions',
  cascade: true,
})
export const LabTests = new Table('LabTests', ofTask, taskRecord)
export const LabTests_Samples = new Table('LabTests_Samples', ['LabTestID', 'ID', 'Data', 'DateModified'], { parent: 'LabTests', cascade: true })
export const ExamTreat = new Table('ExamTreat', ofTask, taskRecord)
export const SyndromicCases = new Table('SyndromicCases', ['TaskID', 'ID', 'Name', 'Data', 'DateModified'], taskRecord)
export const Udder_Data = new Table('Udder_Data', ['TaskID', 'ID', 'Type', 'Data', 'DateModified'], taskRecord)
export const LabCase_Data = new Table('LabCase_Data', ['TaskID', 'ID', 'Type', 'Data', 'DateModified'], taskRecord)
/** Whoever merely looks at a visit's note has one made. */
export const NewDeliveryNote = new Table('NewDeliveryNote', ofTask, { ...taskRecord, made: "iif(json_valid(Data), Data ->> 'Auto', 0) IS NOT 1" })
export const NewDeliveryNote_Product = new Table('NewDeliveryNote_Product', ofNote, noteLine)
export const NewDeliveryNote_ActivityItem = new Table('NewDeliveryNote_ActivityItem', ofNote, noteLine)
export const NewDeliveryNote_Prescription = new Table('NewDeliveryNote_Prescription', ofNote, noteLine)
export const NewDeliveryNote_Service = new Table('NewDeliveryNote_Service', ofNote, noteLine)
export const NewDeliveryNote_SubService = new Table('NewDeliveryNote_SubService', ['DeliveryNoteID', 'ParentID', 'ID', 'Data', 'DateModified'], noteLine)
export const NewDeliveryNote_ClinicalNote = new Table('NewDeliveryNote_ClinicalNote', ['DeliveryNoteID', 'ParentID', 'ID', 'Data', 'DateModified'], noteLine)

export const Errors = new Table('Errors', ofUser, userRecord)
/** Everybody who uses the device has items of their own, though two may have the same one. */
export const Alerts = new Table(
  'Alerts',
  [
    'TaskManagerID',
    'ID',
    'Data',
    'DateModified',
    'IsAlert',
    'IsLab',
    'IsPre',
    'IsOpp',
    'IsTre',
    'IsDoc',
    'IsArchive',
    'Complete',
    'Date',
    'Dirty',
    'ClientID',
    'Type',
    'Edited',
  ],
  { ...userRecord, key: ['TaskManagerID', 'ID'], copies: true },
)
/** What an item holds besides, and in a row of its own its picture. They stay until nobody on the device has the item. */
export const Alerts_Data = new Table('Alerts_Data', ['AlertID', 'ID', 'Data', 'DateModified'], { parent: 'Alerts', cascade: true })
export const FarmEvents = new Table('FarmEvents', ofUser, userRecord)
/** The practice's own keys, which are told apart by their case. */
export const Absences = new Table('Absences', ofUser, { ...userRecord, exact: true })

export const UserSettings = new Table('UserSettings', perUser)
export const UserPermissions = new Table('UserPermissions', perUser)
export const MobilityGroups = new Table('MobilityGroups', perUser, { stays: true })
export const ClientSheds = new Table('ClientSheds', ['UserID', 'ClientID', 'Data', 'DateModified'], { key: ['UserID', 'ClientID'], stays: true })
export const BatchHistory = new Table('BatchHistory', ['UserID', 'ProductID', 'BatchNo', 'Expiration', 'DateModified'], {
  key: ['UserID', 'ProductID', 'BatchNo'],
  stays: true,
})
/** `Maker`: who saved the group here, or to whom the practice gave it. */
export const Management_Groups = new Table('Management_Groups', [...queue, 'Maker'], { ...queued, uniqueID: true })
export const Sync_Management_Groups = new Table('Sync_Management_Groups', edits, { ...queued, uniqueID: true })

export const Feeds = new Table('Feeds', ofFarm, userRecord)
export const Deleted_Feeds = new Table('Deleted_Feeds', ofFarm, userRecord)
export const Disposed_Feeds = new Table('Disposed_Feeds', ofFarm, userRecord)
/** `Line`: what the calendar shows, see `feedingRow.ts`. */
export const FeedingSchedule = new Table('FeedingSchedule', [...ofFarm, 'Line'], { ...userRecord, copies: true })
export const Deleted_Feedings = new Table('Deleted_Feedings', ofFarm, userRecord)

export const Clients = new Table(
  'Clients',
  [
    'PracticeID',
    'ID',
    'Data',
    'DateModified',
    'Forename',
    'Surname',
    'Holdings',
    'Address',
    'Favourite',
    'Animals',
    'FullName',
    'HoldingIDs',
    'Dirty',
    'Search',
    'Edited',
  ],
  // Searches read this index alone: the rows are long, and thousands are looked through at each key.
  { copies: true, indexes: ['PracticeID, Search, Holdings, Animals, Favourite, Dirty'] },
)
export const Animals = new Table(
  'Animals',
  [
    'ClientID',
    'HoldingID',
    'ID',
    'Data',
    'Historic',
    'DateModified',
    'AnimalID',
    'ManagementID',
    'DOB',
    'BreedCode',
    'Status',
    'Johnes',
    'Culture',
    'SaveDate',
  ],
  { parent: 'Clients', cascade: true },
)
export const AnimalSummaries = new Table('AnimalSummaries', ['ClientID', 'HoldingID', 'Data', 'DateModified'], {
  key: ['HoldingID'],
  parent: 'Clients',
  cascade: true,
})
export const ClientData = new Table('ClientData', ['ClientID', 'HoldingID', 'Data', 'DateModified'], { key: ['HoldingID'], parent: 'Clients', cascade: true })

export const Telemetry = new Table('Telemetry', perUser, { silent: true })
export const Breadcrumbs = new Table('Breadcrumbs', ['TelemetryID', 'ID', 'Data', 'DateModified'], { parent: 'Telemetry', cascade: true, silent: true })

export const Static = new Table('Static', ['ID', 'Culture', 'Data', 'DateModified'], { key: ['ID', 'Culture'] })
export const Users_Static = new Table('Users_Static', ['UserID', 'ID', 'Culture', 'Data', 'DateModified'], { key: ['UserID', 'ID', 'Culture'], stays: 'IsOwn' })
export const Branches = new Table('Branches', perUser)
export const Vets = new Table('Vets', perUser)
export const Emails = new Table('Emails', queue, queued)
export const Modified_Animals = new Table('Modified_Animals', edits, queued)
export const Treatments = new Table('Treatments', queue, queued)

/** Values of the device. "BaseUrl" is the server that the database belongs to. */
export const GlobalInfo = new Table('GlobalInfo', ['ID', 'Value'])

/** Rows that a wrong byte has made unreadable, as they were, by their table and their place in it. Nothing reads them but people, in an uploaded database. */
export const Unreadable = new Table('Unreadable', ['Name', 'Place', 'Row', 'DateModified'], { key: ['Name', 'Place'] })
