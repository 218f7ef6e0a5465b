import { res, type TextKey } from '@/core/texts'
import { optionText } from '@/static/options'
import { gradesIn, mastitisTypes } from '@/static/udder'
import { payloadOf, type DataEntry } from '../tasks/DataEntry'
import { udderDataTypes } from '../tasks/ownTables'
import type { UdderTreatment } from '../treatments/choice'
import { givenIn } from './udder/given'
import type { Udder_CMT } from './udder/milkTest'
import type { Udder_Examination } from './udder/examination'
import type { UdderForm } from './udder/udderForm'

type Common = Pick<UdderForm, 'UID' | 'ID' | 'ManagementID' | 'EventDate'>

/** What a farmer has recorded about a cow's udder at once. Each part is stored as vets record it by itself. */
export interface StoredUdderFarm extends Common {
  Examination?: Omit<Udder_Examination, keyof Common> & Partial<Common>
  CMT?: Omit<Udder_CMT, keyof Common> & Partial<Common>
  Treatment?: UdderTreatment & Partial<Common>
}

interface UdderPart {
  /** Records keep it as their `DataType`. */
  code: string
  /** Of the vets' record. */
  row: number
  title: TextKey
  /** What was found or given. Nothing where it was left blank. */
  words: (record: Readonly<StoredUdderFarm>) => string
}

/** In the order in which they are offered. */
export const udderParts = {
  Examination: {
    code: 'EXDX',
    row: udderDataTypes.Examination,
    title: 'Mastitis',
    words: ({ Examination }) => optionText(mastitisTypes, Examination?.Diagnosis ?? ''),
  },
  CMT: { code: 'CMT', row: udderDataTypes.CMT, title: 'CMT', words: ({ CMT }) => (CMT ? gradesIn(CMT) : '') },
  Treatment: { code: 'TREAT', row: udderDataTypes.Treatment, title: 'Treatment', words: ({ Treatment = {} }) => givenIn(Treatment) },
} as const satisfies Readonly<Record<string, UdderPart>>

export type UdderPartName = keyof typeof udderParts
export const udderPartNames = Object.keys(udderParts) as UdderPartName[]

/** "CMT - FL: 2, BR: T": a line for each part. */
export const summaryOf = (record: Readonly<StoredUdderFarm>): string =>
  Object.values(udderParts).flatMap(({ title, words }) => (words(record) ? `${res[title]} - ${words(record)}` : [])).join('\n')

/** The vets' records that an entry holds, as their reports read them. */
export function partsIn(entry: DataEntry): DataEntry[] {
  const record = payloadOf<StoredUdderFarm>(entry)
  const { UID, ID, ManagementID, EventDate } = record
  return udderPartNames.filter((name) => udderParts[name].words(record)).map((name) => ({
    ...entry,
    Row: udderParts[name].row,
    Payload: JSON.stringify({ ...record[name], UID, ID, ManagementID, EventDate: record[name]?.EventDate || EventDate }),
  }))
}
