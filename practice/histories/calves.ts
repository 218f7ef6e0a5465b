import { sameId, upper } from '@/core/ids'
import { removeHyphensSpacesAndLowerCase as plain } from '@/core/values'
import type { AnimalRecord } from '@/data/contract/animals'
import type { ClientRecord } from '@/data/contract/clients'
import type { CalfForm } from '@/models/entries/calves/calfForm'
import { DataEntryFormTypes as types } from '@/static/forms'
import { blankAnimal } from '../demo/herds'
import { idOf } from '../demo/texts'
import type { Recorded, Told, Words } from './histories'

// Calves are often recorded before the herd's list has them: then by the number that somebody has typed.

type CalfRecord = Partial<Pick<CalfForm, 'DEATHS' | 'UNKNOWN' | 'EventDate'>> & { HW?: { DOB?: string } }

/** Devices that meet the same calf make one of it. */
export const calfID = (client: ClientRecord, typed: string): string => idOf(`calf ${upper(client.ID)} ${plain(typed)}`)

const describes = ({ entry }: Recorded): boolean => entry.kind === types.CalfHealth || entry.kind === types.CalfWatch

/** None of a record that can't be read. */
function recordIn({ entry }: Recorded): CalfRecord {
  try {
    return JSON.parse(entry.Payload) as CalfRecord
  } catch {
    return {}
  }
}

const dayOf = (recorded: Recorded): string => (recordIn(recorded).EventDate || recorded.entry.DateTimeStamp).slice(0, 10)

/** A typed number is a calf's from the visit on that describes her. Before, another animal may have had it. */
export function withoutStrangers(records: readonly Recorded[]): Recorded[] {
  const own = records.filter((one) => one.typed && describes(one))
  const visits = new Set(own.map(({ visit }) => visit))
  const first = own.map(dayOf).sort()[0]
  return records.filter((one) => !one.typed || visits.has(one.visit) || (!!first && dayOf(one) >= first))
}

/** The calves that visits have described and the herd's list lacks. */
export function calvesBeside(herd: readonly AnimalRecord[], client: ClientRecord, recorded: ReadonlyMap<string, Told>): AnimalRecord[] {
  const described = [...recorded].filter(([, { records }]) => records.some(({ typed }) => typed))
  if (!described.length) return []
  const numbers = new Set(herd.filter(({ Status }) => Status === 'Live').flatMap(({ ManagementID, AnimalID }) => [plain(ManagementID), plain(AnimalID)]))
  return described.map(([ID, { records }]) => calfFrom(ID, records, herd, client)).filter(({ ManagementID }) => !numbers.has(plain(ManagementID)))
}

function calfFrom(ID: string, records: readonly Recorded[], herd: readonly AnimalRecord[], client: ClientRecord): AnimalRecord {
  const own = records.filter(describes)
  const told = own.map(recordIn)
  const latest = (read: (record: CalfRecord) => string | undefined): string => told.map(read).findLast(Boolean) ?? ''
  const dam = latest(({ UNKNOWN }) => UNKNOWN?.DAM_ID && UNKNOWN.DAM_UID)
  const farms = records.flatMap(({ visit: { HoldingID, HoldingIDs } }) => [HoldingID, ...(HoldingIDs ?? [])])
  return {
    ...blankAnimal,
    ID,
    ManagementID: own.findLast(({ typed }) => typed)!.typed!,
    Sex: latest(({ UNKNOWN }) => UNKNOWN?.Sex),
    DOB: latest(({ UNKNOWN, HW }) => UNKNOWN?.DOB || HW?.DOB),
    DamID: herd.find((animal) => sameId(animal.ID, dam))?.AnimalID ?? latest(({ UNKNOWN }) => UNKNOWN?.DAM_ID),
    HoldingID: (client.Holdings.find((holding) => farms.some((id) => sameId(id, holding.ID))) ?? client.Holdings[0])?.ID ?? '',
  }
}

/** How she has left the herd. What somebody has corrected in her own record since holds. */
export const withDisposal = ({ Status }: AnimalRecord, { DEATHS }: CalfRecord, { say }: Words): Partial<AnimalRecord> =>
  DEATHS?.Method && Status === 'Live'
    ? { Status: DEATHS.Method as AnimalRecord['Status'], ReasonDisposal: DEATHS.Method === 'Dead' ? say(DEATHS.Reason || '') : '' }
    : {}
