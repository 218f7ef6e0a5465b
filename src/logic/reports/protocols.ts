/*
 * Tells which animals got which protocols and what these consist of, in two tables for each
 * distinct protocol. `givenProtocols` gathers the animals whose protocol agrees in its ID and its
 * steps' values; `protocolsPart` turns each group into a table of animals and one of steps. The
 * helpers for reason, start and administering persons put the cells of the animals table into
 * words. `named` is passed down so that a known start on that very day stays blank.
 */
import { long, sameDay, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { getNameFromId } from '@/data/libraries/names'
import { emptyPeriod, hoursAndDays } from '@/models/treatments/withdrawalBook'
import { getProductName, getProtocolName, getRouteName, getServiceName, getUnitName, inUnits, isNullOrEmpty, keyify } from '@/models/treatments/names'
import type { StoredLine, StoredProtocol, StoredProtocolStep, Treating } from '@/models/treatments/treating'
import { country } from '@/static/countries'
import { filledColumns, whole } from '@/ui/tableRows'
import { latestOfEach } from '../entries/findings'
import { animalColumns, byAnimal, tableOf, type ReportPart, type ReportTable } from './report'
import type { Treated } from './treated'

/** Why an animal was treated. */
export function getReason({ TreatmentMode, Reason }: Pick<Treating | StoredLine, 'TreatmentMode' | 'Reason'>, texts: Texts): string {
  if (!TreatmentMode) return ''
  if (TreatmentMode === 'T') return texts.Treatment
  // The recorded name stands in when the libraries have none for the ID. Without either,
  // "Prevention" stands alone, with no colon.
  const reason = Reason && (getNameFromId(['Diagnoses_Treatments', 'Diagnoses_Peverel'], Reason.ID, texts) ?? Reason.Name)
  return [texts.Prevention, reason].filter(Boolean).join(': ')
}

/** When it begins, unless that is the day that the document names. */
export function startWords({ UnknownDelay }: Pick<Treating, 'UnknownDelay'>, start: WallTime, named: WallTime, texts: Texts): string {
  // Comes before the comparison of dates: with an unknown delay, the recorded start isn't shown
  // even if it is there.
  if (UnknownDelay) return texts.StartNotKnownYet
  return sameDay(start, named) ? '' : (long(start) ?? '')
}

/** Who gives each step of a protocol. Older records name one person for all of them. */
export function getDxTxProtocolAdmins({ Administer = '' }: Treating, { Steps }: StoredProtocol): string[] {
  // Without steps there is still one entry, so that the person isn't lost.
  if (!Steps.length) return [Administer]
  // Once a single step names somebody, the record's own person no longer counts, and a step
  // without a name gets an empty one.
  return Steps.map((step) => (Steps.some((one) => one.Administer) ? (step.Administer ?? '') : Administer))
}

/** "Steps 1-2: Ana Vet, Step 3: Tom Hill" */
export function recapStepAdmins(persons: readonly string[], texts: Texts): string {
  const runs: { person: string; first: number; last: number }[] = []
  for (const [index, person] of persons.entries()) {
    // Only direct neighbours join: Ana, Tom, Ana makes three runs, not two.
    const run = runs.at(-1)
    if (run?.person === person) run.last = index + 1
    else runs.push({ person, first: index + 1, last: index + 1 })
  }
  const steps = ({ first, last }: (typeof runs)[number]): string => (first === last ? `${texts.Step} ${first}` : `${texts.Steps} ${first}-${last}`)
  // Runs without a person are dropped only here, since they had to be counted for the numbering:
  // Ana, nobody, Ana gives Step 1 and Step 3.
  return runs.filter(({ person }) => person).map((run) => `${steps(run)}: ${run.person}`).join(', ')
}

/**
 * The values of all fields also go into the key in `givenProtocols`: a field added here separates
 * protocols that differ in it.
 */
interface Step {
  Step: number
  Treatment: string
  Days: number
  Hours: number
  Route: string
  Dosage: string
  BN: string
  Exp: WallTime
  Milk: string
  Meat: string
  IsProduct: boolean
}

/**
 * Stays text because the columns fall back with `||`: there the string "0" counts as a value,
 * while the number 0 would not.
 */
const period = (value: StoredProtocolStep['WithdrawalMilk']): string => (isNullOrEmpty(value) ? '' : String(value))

/**
 * A service ID takes precedence over a product. Days, hours and volumes that aren't numbers become
 * 0.
 */
const stepOf = (step: StoredProtocolStep, index: number, texts: Texts): Step => ({
  Step: index + 1,
  Treatment: step.StandardServiceID
    ? getServiceName({ data: step.StandardServiceID, value: step.Name }, texts)
    : getProductName({ data: upper(step.StandardProductID), value: step.Name }, undefined, texts),
  Days: Number(step.Days) || 0,
  Hours: Number(step.Hours) || 0,
  Route: getRouteName({ ID: step.RouteID, Name: step.Route }, texts),
  Dosage: whole(inUnits(Number(step.Volume) || 0, getUnitName(step.UnitID, step.Unit, texts), undefined, texts)),
  BN: step.BN ?? '',
  Exp: step.Exp ?? '',
  Milk: period(step.WithdrawalMilk),
  Meat: period(step.WithdrawalMeat),
  IsProduct: !step.StandardServiceID,
})

type Recorded = Treating & Pick<Treated, 'PrescriptionNo'>

/**
 * The first three fields repeat the record's, because the shared animal columns and `byAnimal`
 * read them from the row itself.
 */
interface TreatedAnimal extends Pick<Recorded, 'ID' | 'ManagementID' | 'PrescriptionNo'> {
  record: Recorded
  protocol: StoredProtocol
}

/** A protocol as some animals got it: the same steps, doses and batches. */
interface GivenProtocol {
  name: string
  steps: readonly Step[]
  animals: TreatedAnimal[]
}

function givenProtocols(records: readonly Recorded[], texts: Texts): GivenProtocol[] {
  const all = new Map<string, GivenProtocol>()
  for (const record of records) {
    for (const protocol of record.Protocols) {
      // As the screen names them: which are equal is the same in every language.
      const key = keyify(protocol.ID, ...protocol.Steps.flatMap((step, index) => Object.values(stepOf(step, index, res))))
      // The first animal lends the group its name and steps; later ones with an equal key only
      // join the list. An animal with the same protocol in two records is listed twice.
      const given = all.get(key)
        ?? { name: getProtocolName(protocol, texts), steps: protocol.Steps.map((step, index) => stepOf(step, index, texts)), animals: [] }
      given.animals.push({ ID: record.ID, ManagementID: record.ManagementID, PrescriptionNo: record.PrescriptionNo, record, protocol })
      all.set(key, given)
    }
  }
  return [...all.values()]
}

function animalsTable({ name, animals }: GivenProtocol, named: WallTime, texts: Texts): ReportTable {
  // The heading counts what `latestOfEach` leaves, the table lists all entries, so the number can
  // be lower than that of the rows.
  return tableOf<TreatedAnimal>({
    title: `${name} · ${texts.Animals} (${latestOfEach(animals.map(({ record }) => record)).length})`,
    rows: animals,
    isList: true,
    orders: byAnimal,
    columns: filledColumns<TreatedAnimal>(animals, [
      ...animalColumns(texts),
      { key: 'PrescriptionNo', label: texts.PrescriptionNumber },
      { key: 'Start', label: texts.StartDate, value: ({ record }) => startWords(record, record.ProtocolStartDate, named, texts) },
      { key: 'Reason', label: texts.Reason, value: ({ record }) => getReason(record, texts) },
      { key: 'Administer', label: texts.PersonAdministering, value: ({ record, protocol }) => recapStepAdmins(getDxTxProtocolAdmins(record, protocol), texts) },
    ]),
  })
}

/**
 * An empty period must stay empty: `Number('')` is 0, and words for 0 hours could hide that the
 * period is unknown.
 */
const milkWords = (hours: string, texts: Texts): string => (country().countsMilkInDays && hours ? whole(hoursAndDays(Number(hours), texts)) : hours)

function stepsTable({ name, steps }: GivenProtocol, texts: Texts): ReportTable {
  // Only a product gets the words for a missing period; for a service the cell stays blank.
  const unknown = ({ IsProduct }: Step): string => (IsProduct ? emptyPeriod(texts) : '')
  return tableOf<Step>({
    title: `${name} · ${texts.Steps} (${steps.length})`,
    rows: steps,
    search: false,
    fixed: true,
    columns: filledColumns<Step>(steps, [
      { key: 'Step', label: texts.Step, kind: 'number', align: 'left' },
      { key: 'Treatment', label: texts.Treatment },
      { key: 'Days', label: texts.Days, kind: 'number' },
      { key: 'Hours', label: texts.Hours, kind: 'number' },
      { key: 'Route', label: texts.Route },
      { key: 'Dosage', label: texts.Dosage },
      { key: 'BN', label: texts.BN },
      { key: 'Exp', label: texts.Exp, kind: 'date' },
      { key: 'Milk', label: `${texts.MilkWithdrawel} (${texts.Hours})`, kind: 'number', text: (step) => milkWords(step.Milk, texts) || unknown(step) },
      { key: 'Meat', label: `${texts.MeatWithdrawel} (${texts.Days})`, kind: 'number', text: (step) => step.Meat || unknown(step) },
    ]),
  })
}

/** Which animals got which protocols, and what these consist of. `named`: the day that the document names. */
export const protocolsPart = (records: readonly Recorded[], named: WallTime, texts: Texts): ReportPart => ({
  title: 'Protocols',
  tables: givenProtocols(records, texts).flatMap((given) => [animalsTable(given, named, texts), stepsTable(given, texts)]),
})
