import { toRaw } from 'vue'
import { long, startOfToday, type WallTime } from '@/core/dates'
import { format, res } from '@/core/texts'
import { groupBy } from '@/core/values'
import { branch } from '@/data/branch'
import { speciesName } from '@/models/cases/lists'
import { _getAnimal, type Animal } from '@/models/clients/animals'
import { getCurrentClient } from '@/models/clients/current'
import { getAnimalIDString } from '@/models/clients/names'
import { speciesOf } from '@/models/clients/species'
import { groupsOf, isUsed, leftAtFarm, lineOf, type DN_Product, type Group } from '@/models/notes/note'
import { entryKey } from '@/models/tasks/DataEntry'
import { entriesOf } from '@/models/tasks/entries'
import type { Task } from '@/models/tasks/Task'
import { asGiven, dosage, getRouteName, intlNo, keyify, placesOf } from '@/models/treatments/names'
import { daysFromFirst, type Application } from '@/models/treatments/treating'
import { viewModel } from '@/models/user/TaskManager'
import { DataEntryFormTypes } from '@/static/forms'
import { counted } from '@/static/units'
import { ZplLabelTemplate, ZplRecallWithVariables } from '../devices/zpl'
import { applicationsIn, treatingOf } from '../entries/findings'

// What stands on the bottles that stay at the farm. A label is a text for the printer, which knows the layout.

export const toCsvTrimmed = (...parts: readonly (string | null | undefined)[]): string => parts.flatMap((part) => part?.trim() || []).join(', ')

// ---------------------------------------------------------------- who got what

interface Treated {
  /** How the label calls the animal. */
  whose: string
  species: string
}

interface Dose extends Application, Treated {
  /** Nobody knows yet when its treatment begins: then days are counted from the first. */
  dayOf?: (time: WallTime) => number
}

/** Their animals were treated there and then. */
const herdVisitOf = (task: Task): ReadonlySet<string> => new Set(entriesOf(task, DataEntryFormTypes.VetTech).map(entryKey))

const isDispensed = ({ Dispensed }: DN_Product): boolean => Dispensed === 'Dispensed'

const treated = (known: Animal | null, AnimalID: string, ManagementID = known?.ManagementID): Treated => ({
  whose: getAnimalIDString(AnimalID, ManagementID),
  species: speciesOf(known),
})

/** A record about many animals names them in the place of its protocols. */
const treatedOf = ({ animal, protocol }: Application): Treated | null => animal ? treated(_getAnimal(protocol), animal.AnimalID, animal.ManagementID) : null

/** What is left of these lines for somebody to give, by the ID of the line. */
function dosesOf(task: Task, lines: readonly DN_Product[], herdVisit: ReadonlySet<string>): Map<string, Dose[]> {
  // Thousands of them are looked up: what screens watch is ten times as slow.
  const Products = lines.map(toRaw)
  const held = new Map<string, Dose[]>(lines.map(({ ID }) => [ID, []]))
  for (const entry of toRaw(task).DataEntries) {
    const one = treated(_getAnimal(entry.UID), entry.Name)
    const applications = applicationsIn(entry)
    const dayOf = treatingOf(entry).some(({ UnknownDelay }) => UnknownDelay) ? daysFromFirst(applications) : undefined
    for (const dose of applications) {
      const line = dose.kind === 'product' && lineOf({ Products }, dose)
      if (line && !isUsed(line, dose, herdVisit)) held.get(line.ID)!.push({ ...dose, dayOf, ...(treatedOf(dose) ?? one) })
    }
  }
  return held
}

const doseWords = ({ quantity, Units, Route }: Dose, least = quantity): string =>
  [least < quantity ? `${intlNo(least, placesOf(least))} – ${dosage(quantity, Units)}` : dosage(quantity, Units), Route && getRouteName(Route)].filter(Boolean)
    .join(' ')

const daysOf = ({ time, day: ofDay, dayOf, courseDates = [dayOf ? ofDay : time] }: Dose): string[] =>
  courseDates.map((day) => (dayOf ? format(res.DayFORMATO0FORMATC, dayOf(day)) : (long(day) ?? '')))

/** "10 ml im 05/01/2027, 06/01/2027" */
const inWords = (doses: readonly Dose[]): string =>
  [...groupBy(doses, (dose) => doseWords(dose))].map(([dose, same]) => `${dose} ${same.flatMap(daysOf).join(', ')}`).join(', ')

/** "5 – 20 ml im 05/01/2027: 25 animals", where each got as much as she weighs. The prescription says who gets how much. */
const inShort = (doses: readonly Dose[]): string =>
  [...groupBy(doses, (dose) => keyify(doseWords({ ...dose, quantity: 0 }), ...daysOf(dose))).values()].map((alike) => {
    const [least, ...more] = alike.toSorted((one, other) => one.quantity - other.quantity) as [Dose, ...Dose[]]
    const animals = counted(new Set(alike.map(({ whose }) => whose)).size, 'Animals')
    return `${doseWords(more.at(-1) ?? least, least.quantity)} ${daysOf(least).join(', ')}: ${animals}`
  }).join('; ')

/** More line breaks than that would need more room than the label has: then the text runs on. */
const mostLines = 6
/** In letters. */
const mostText = 420

/** What to do comes first. Animals that got the same share a line, and are only counted where their names don't fit. */
function treatmentWords(doses: readonly Dose[]): { heading: string; text: string } {
  const animals = [...groupBy(doses, ({ whose }) => whose)].map(([whose, theirs]) => ({ whose, got: inWords(theirs) }))
  const lines = [...groupBy(animals, ({ got }) => got)].map(([got, alike]) => ({ got, count: alike.length, who: alike.map(({ whose }) => whose).join(', ') }))
  const written = (): string => lines.map(({ got, who }) => `${got}: ${who}`).join(lines.length > mostLines ? '; ' : '\r\n')
  for (const line of lines.filter(({ count }) => count > 1).toSorted((one, other) => other.who.length - one.who.length)) {
    if (written().length <= mostText) break
    line.who = counted(line.count, 'Animals')
  }
  const species = [...new Set(doses.map((dose) => dose.species))]
  const heading = species.every((one) => one === 'Cattle')
    ? format(res.ForTheTreatmentOfFORMATO0FORMATCBovineAnimals, animals.length)
    : format(res.ForTheTreatmentOfFORMATO0FORMATCAnimalsFORMATO1FORMATC, animals.length, species.map((one) => speciesName(one)).join(', '))
  const text = [written(), inShort(doses)].find(({ length }) => length <= mostText) ?? written()
  return { heading: `${heading}:\r\n`, text }
}

/** The longest of them. One that nobody knows may be longer still. */
function withholding(periods: readonly (number | null)[], unit: 'Days' | 'Hours'): string {
  const known = periods.filter((period) => period !== null)
  if (!known.length) return ''
  return known.length < periods.length ? res.Unknown : counted(Math.max(...known), unit)
}

// ---------------------------------------------------------------- the label

function vetWords(): string {
  const { Name, Line1, Line2, Line3, Postcode, County, Telephone, Telephone2 } = branch.value ?? {}
  const phone = (Telephone || Telephone2 || '').trim()
  return `${res.Vet}: ${viewModel.FullName}, ${toCsvTrimmed(Name, Line1, Line2, Line3, Postcode, County)}${phone && ` ${res.Tel}: ${phone}`}`
}

/** Where the practice shows the prescription. The link stands among the printer's commands, so none of them may be in it. */
function prescriptionLink(prescription: string | null, product: string): string {
  const server = prescription && (import.meta.env.VITE_PRESCRIPTIONS as string | undefined)
  if (!server) return ''
  return `${server}/prescriptions/${encodeURIComponent(prescription)}?P=${product}`.replaceAll('~', '%7E')
}

function labelOf(task: Task, group: Group, doses: ReadonlyMap<string, Dose[]>, left: number): string {
  const prescription = task.Note!.header.PrescriptionNo
  const client = getCurrentClient()
  const dispensed = group.lines.filter(isDispensed)
  const link = prescriptionLink(prescription, (dispensed[0] ?? group.lines[0]!).ID)
  const label = new ZplRecallWithVariables().WithVariable(1, toCsvTrimmed(client?.FullName, client?.FullAddress), 120)
  if (link) label.WithQRCodeVariable(2, link)
  label
    .WithVariable(3, `${res.PrescriptionNo}: ${prescription ?? ''}`, 32)
    .WithVariable(4, vetWords(), 180)
    .WithVariable(12, group.name, 140)
    .WithVariable(5, `${res.Qty}: ${asGiven(left, group.unit)}`, 36)
    .WithVariable(8, `${res.Batch}: ${group.batch}`, 36)
    .WithVariable(9, `${res.Expiry}: ${long(group.expiry) ?? ''}`, 29)
    .WithVariable(13, long(startOfToday())!)
  const given = dispensed.flatMap(({ ID }) => doses.get(ID) ?? [])
  if (given.length) addTreatments(label, given)
  else addAdvice(label, group.advice)
  return label
    .WithVariable(15, res.Dispensed.toUpperCase())
    .WithVariable(11, `*${res.KeepAwayFromChildrenForVeterinaryUseOnly}*`, 100)
    .BuildZpl(ZplLabelTemplate.TemplateName)
}

function addTreatments(label: ZplRecallWithVariables, doses: readonly Dose[]): void {
  const { heading, text } = treatmentWords(doses)
  const meat = withholding(doses.map(({ WithdrawalMeat }) => WithdrawalMeat), 'Days')
  const milk = withholding(doses.map(({ WithdrawalMilk }) => WithdrawalMilk), 'Hours')
  const cascade = !meat && !milk ? '' : doses.some(({ isCascade }) => isCascade) ? res.Yes : '-'
  label.WithVariable(10, heading + text, mostText + heading.length)
  addPeriods(label, cascade, meat, milk)
}

function addAdvice(label: ZplRecallWithVariables, advice: string): void {
  label.WithVariable(10, `${res.AdministrativeInstructions}: ${advice.replace(/\r?\n/g, ' ')}`, 490)
  addPeriods(label, '', '', '')
}

const addPeriods = (label: ZplRecallWithVariables, cascade: string, meat: string, milk: string): ZplRecallWithVariables =>
  label
    .WithVariable(6, `${res.CascadeUse}: ${cascade}`, 40)
    .WithVariable(7, `${res.WithholdMeat}: ${meat}`, 40)
    .WithVariable(16, `${res.WithholdMilk}: ${milk}`, 40)

function labelsOf(task: Task, isWanted: (group: Group, left: number) => boolean): string {
  const herdVisit = herdVisitOf(task)
  const wanted = groupsOf(task.Note!).map((group) => ({ group, left: leftAtFarm(group, herdVisit) })).filter(({ group, left }) => isWanted(group, left))
  const doses = dosesOf(task, wanted.flatMap(({ group }) => group.lines.filter(isDispensed)), herdVisit)
  return wanted.map(({ group, left }) => labelOf(task, group, doses, left)).join('\r\n')
}

/** Of the product to which the line belongs. */
export const generateZPLLabel = (task: Task, line: string): string => labelsOf(task, ({ lines }) => lines.some(({ ID }) => ID === line))

/** Of all products of which something stays at the farm; empty when there are none. */
export const generateMultipleZPLLabels = (task: Task): string => labelsOf(task, (_, left) => left > 0)
