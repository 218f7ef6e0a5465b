/*
 * Writes udder examinations, cell counts, protocols and drying off into an animal's history.
 * Examinations and protocols both become rows of `ClinicalExaminations`, which start from
 * `unexamined` so that fields nobody filled in stay empty. Some functions return only the changed
 * fields, with the whole new list in them: whoever applies two has to merge the first result
 * before calling the second, as `withFarmUdder` does.
 */
import { localText } from '@/core/dates'
import type { AnimalRecord } from '@/data/contract/animals'
import type { Udder_ICSCC } from '@/models/entries/udder/cellCount'
import type { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import type { Udder_Examination } from '@/models/entries/udder/examination'
import type { Udder_Treatment } from '@/models/entries/udder/treatment'
import type { UdderTreatment } from '@/models/treatments/choice'
import { withEvents } from './breeding'
import type { Words } from './histories'
import { withCondition } from './scores'
import { unexamined } from './treatments'

/**
 * Only diagnoses that need another wording. Any other is translated under the name that it has in
 * the record.
 */
const names: Readonly<Record<string, string>> = {
  Ecoli: 'E. coli mastitis',
  Gangrene: 'Gangrenous mastitis',
  Subclinical: 'Subclinical mastitis',
  SummerMastitis: 'Summer mastitis',
}

type Examined = Pick<Udder_Examination, 'EventDate' | 'Diagnosis' | 'Temperature' | 'Notes'>

/**
 * Adds a row in any case, so a caller whose diagnosis may be missing has to check that first. A
 * temperature is marked as Celsius, as the record brings no unit.
 */
export const withUdderExamination = (
  { ClinicalExaminations }: AnimalRecord,
  { EventDate, Diagnosis, Temperature, Notes }: Examined,
  { say }: Words,
): Partial<AnimalRecord> => ({
  ClinicalExaminations: [...ClinicalExaminations, {
    ...unexamined,
    EventDate,
    DiagnosesList: [say(names[Diagnosis] ?? Diagnosis)],
    Temp: Temperature ?? null,
    IsCelcius: Temperature ? true : null,
    Notes,
  }],
})

/** A count of one's own says nothing of the milk besides. */
export const withCellCount = ({ ICSCCStats }: AnimalRecord, { EventDate, Result }: Udder_ICSCC, { source }: Words): Partial<AnimalRecord> => ({
  ICSCCStats: [...ICSCCStats, {
    DateAdded: EventDate,
    Result: Number(Result),
    LactationNo: ICSCCStats.at(-1)?.LactationNo ?? 0,
    Yield: null,
    Butterfat: null,
    Protein: null,
    Urea: null,
    Source: source,
  }],
})

/** The protocols that were chosen for her. */
export const withUdderTreatment = (
  { ClinicalExaminations }: AnimalRecord,
  { IsProtocol, Protocols = [], EventDate }: Pick<Udder_Treatment, 'EventDate'> & UdderTreatment,
): Partial<AnimalRecord> =>
  IsProtocol ? { ClinicalExaminations: [...ClinicalExaminations, { ...unexamined, EventDate, ProtocolList: Protocols.map(({ Name }) => Name) }] } : {}

/**
 * The parts have no day of their own; both get that of the entry.
 */
interface FarmUdder extends Pick<Examined, 'EventDate'> {
  Examination?: Omit<Examined, 'EventDate'>
  Treatment?: UdderTreatment
}

/** What a farmer has found and given at once. Parts that nobody filled in say nothing. */
export function withFarmUdder(animal: AnimalRecord, { EventDate, Examination, Treatment }: FarmUdder, words: Words): AnimalRecord {
  // The diagnosis decides: without one, a temperature or notes aren't taken over either.
  const examined = Examination?.Diagnosis ? { ...animal, ...withUdderExamination(animal, { ...Examination, EventDate }, words) } : animal
  // Starts from `examined`, because the list made from `animal` would lack the examination just
  // added. Protocols also need `IsProtocol`, or nothing is added.
  return Treatment?.Protocols?.length ? { ...examined, ...withUdderTreatment(examined, { ...Treatment, EventDate }) } : examined
}

/** One that is planned for next week hasn't happened yet. */
export function withDryingOff(animal: AnimalRecord, { EventDate, Date, BCS, Comments }: Udder_DryOff, words: Words): Partial<AnimalRecord> {
  // The condition was scored on the day of the entry, so it counts even if the drying off is still
  // to come.
  const scored = withCondition(animal, EventDate, BCS, words)
  // Compared anew at each call: a planned drying off shows up by itself once its day has come.
  return Date > localText() ? scored : withEvents(scored, [{ Type: 'Dry Off', Date, BCS: BCS ?? '', Comment: Comments }], words)
}
