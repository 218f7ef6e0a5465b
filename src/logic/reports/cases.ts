/*
 * Lays out disease cases as an overview table and then a page for each case. The same column
 * definitions serve both: the overview uses them as a table, and a case page writes them as one
 * line of labels and values. Below that line come the signs, the animals and, where
 * hasCaseDeliverables allows it, what was delivered, which is read from the task and not from the
 * case.
 */
import { sameId } from '@/core/ids'
import type { Texts } from '@/core/texts'
import { getNameFromId } from '@/data/libraries/names'
import { _getAnimal } from '@/models/clients/animals'
import { countAnimals, signsOf, type CaseAnimal, type CaseSign, type SyndromicCase } from '@/models/cases/case'
import { isOtherStage, otherSign, sexName, speciesName } from '@/models/cases/lists'
import type { Task } from '@/models/tasks/Task'
import { hasCaseDeliverables } from '@/models/treatments/mode'
import { cellText, whole, type Column } from '@/ui/tableRows'
import { deliverables } from './deliverables'
import { tableOf, type Parts, type ReportPart, type ReportTable } from './report'

type Case = Readonly<SyndromicCase>

/**
 * A change here also shows in the line at the top of each case page. That line leaves out the
 * column with the key "Name", so the key has to stay as it is.
 */
const columns = (texts: Texts): readonly Column<Case>[] => [
  { key: 'EventDate', label: texts.EventDate, kind: 'date' },
  { key: 'Name', label: texts.CaseName },
  { key: 'Species', label: texts.Species, value: ({ Species }) => speciesName(Species, texts) },
  { key: 'Animals', label: texts.AnimalCount, kind: 'number', value: countAnimals },
  { key: 'HoldingType', label: texts.HoldingType, value: ({ HoldingType }) => getNameFromId('SpeciesHoldingTypes', HoldingType, texts) },
  { key: 'Ongoing', label: texts.IsOngoingCase, value: ({ Ongoing }) => (Ongoing ? texts.Yes : texts.No) },
]

/**
 * The note is stored once on the case and belongs to the sign with the ID otherSign, so only that
 * row shows it. Any selection state but "primary" reads as secondary. A sign that the library
 * can't name keeps its stored name.
 */
const signTable = (one: Case, texts: Texts): ReportTable => tableOf<CaseSign>({
  title: texts.Syndromes,
  search: false,
  rows: signsOf(one),
  columns: [
    { key: 'Name', label: texts.SyndromeName, value: ({ ID, Name }) => getNameFromId('SyndromicSurveillance_Syndromes', ID, texts) ?? Name },
    { key: 'Notes', label: texts.Notes, wide: true, value: ({ ID }) => (sameId(ID, otherSign) ? one.OtherSyndromeNote : '') },
    { key: 'SelectionState', label: texts.Classification, text: ({ SelectionState }) => (SelectionState === 'primary' ? texts.Primary : texts.Secondary) },
  ],
})

/**
 * The search appears from 11 animals on; with 10 it is still off. Notes show only for an animal at
 * the "other" stage, so any kept with a different stage stay out of the table.
 */
const animalTable = ({ Animals }: Case, texts: Texts): ReportTable => tableOf<CaseAnimal>({
  title: texts.Animals,
  search: Animals.length > 10,
  rows: Animals,
  orders: [{ key: 'AnimalID' }],
  columns: [
    // A calf may still be without its official ID.
    { key: 'AnimalID', label: texts.AnimalID, value: ({ AnimalID, ID }) => whole(AnimalID || _getAnimal(ID)?.ManagementID || '') },
    { key: 'Stage', label: texts.Stage, value: ({ Stage }) => getNameFromId('SyndromicSurveillance_Stages', Stage, texts) },
    { key: 'Sex', label: texts.Sex, value: ({ Sex }) => sexName(Sex, texts) },
    { key: 'Quantity', label: texts.Quantity, kind: 'number' },
    { key: 'OtherNotes', label: texts.Notes, wide: true, value: ({ Stage, OtherNotes }) => (isOtherStage(Stage) ? OtherNotes : '') },
  ],
})

/** A page of its own, for whoever it is handed on to. */
const partOf = (one: Case, texts: Texts, task: Task): ReportPart => ({
  title: 'Case',
  about: one,
  above: [
    { kind: 'text', text: columns(texts).filter(({ key }) => key !== 'Name').map((column) => `${column.label}: ${cellText(column, one)}`).join(' · ') },
    ...(one.CaseNotes ? [{ kind: 'heading' as const, text: texts.CaseNotes }, { kind: 'text' as const, text: one.CaseNotes }] : []),
  ],
  tables: [signTable(one, texts), animalTable(one, texts), ...(hasCaseDeliverables() ? [deliverables(task, one.ID, texts)] : [])],
})

/**
 * The table starts sorted by name, descending, but the pages after it keep the order in which the
 * cases were passed. The task goes along only for the table of deliverables.
 */
export const parts: Parts<Case> = (cases, texts, task) => [
  { title: 'Overview', tables: [tableOf<Case>({ rows: cases, columns: columns(texts), orders: [{ key: 'Name', descending: true }] })] },
  ...cases.map((one) => partOf(one, texts, task)),
]
