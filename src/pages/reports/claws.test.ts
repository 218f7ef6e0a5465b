/*
 * Checks what the claw report makes of recorded feet: totals, a map of the feet, details by area
 * and lists of what to do next. Each cow is a real Lameness_Form filled in through its own
 * methods, so the tests cover the form and the report together. tables() puts the forms into a
 * task, builds the parts and flattens them to text under their titles. The libraries of diagnoses,
 * treatments and comments are filled once beforehand, as records refer to them by ID.
 */
import { beforeAll, expect, test } from 'vitest'
import { _setRes, res, textsOf, type Texts } from '@/core/texts'
import { lamenessCommonDiagnosisJson, lamenessCowCommentsJson, lamenessOtherDiagnosisJson, lamenessTreatmentsJson } from '@/data/libraries/lookups'
import { partsOf } from '@/logic/reports/report'
import { Lameness_Form } from '@/models/entries/feet/claws'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import { arrange, cellText } from '@/ui/tableRows'
import { claws } from '../entries/claws/claws'

const ulcer = { ID: 'U', Name: 'Sole ulcer' }
const sepsis = { ID: 'S', Name: 'Joint sepsis' }
const bandage = { ID: '0DBC7017-A662-4160-9A25-905804229989', Name: 'Bandage' }
/**
 * The number in brackets belongs to the stored name; the details table prints the area without it.
 */
const sole = { ID: '6DF728B9-A04B-4294-801E-2D08F374D0F1', Name: 'Inner Claw Sole (4)' }
const heel = { ID: '2DE3CF70-199B-4D37-A2DB-0A6BB79A01F5', Name: 'Outer Claw Heel Bulb (6)' }

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  lamenessCommonDiagnosisJson.value = [ulcer, { ID: 'W', Name: 'White line disease' }]
  // A diagnosis from this second list gets no column of its own in the map of feet but is written
  // among the limb comments, as in "Front Left - Joint sepsis (2)".
  lamenessOtherDiagnosisJson.value = [sepsis]
  lamenessTreatmentsJson.value = [bandage]
  lamenessCowCommentsJson.value = [{ ID: 'V', Name: 'refer to vet' }]
})

function cow(ID: string, record: (form: Lameness_Form) => void): Lameness_Form {
  const form = new Lameness_Form({ ID, EventDate: '2027-01-05T00:00:00.0000000' })
  record(form)
  return form
}

async function tables(cows: readonly Lameness_Form[], texts: Texts): Promise<Record<string, string[]>> {
  const task = Object.assign(new Task(), { DataEntries: cows.map((form) => dataEntry(DataEntryFormTypes.Lameness, form)) })
  const parts = partsOf(claws.report!, (await claws.report!.load()).parts, task, texts)
  // Entries with the same key overwrite one another, the later winning: a part's facts come first,
  // and a table without a title of its own then takes their place. The overview keeps its facts
  // because its tables have titles.
  return Object.fromEntries(parts.flatMap(({ title, above = [], tables: all = [] }) => [
    [title, above.flatMap((one) => (one.kind === 'facts' ? one.facts.map(({ label, value }) => `${label} ${value}`) : []))],
    ...all.map((table) => {
      // The column that groups the rows is left out, since its value already stands in the heading
      // lines.
      const columns = table.columns.filter(({ key }) => key !== table.groupBy)
      return [table.title ?? title, [
        columns.map(({ label }) => label).join('|'),
        ...arrange(table.rows, table.columns, table).map((line) => line.heading ?? columns.map((column) => cellText(column, line.row!)).join('|')),
      ]]
    }),
  ]) as [string, string[]][])
}

test('a visit has a map of every foot and a list of what to do next', async () => {
  const told = await tables([
    cow('UK 1', (form) => {
      // The ulcer is scored 4 and 1 on two areas of one foot: the totals count both areas, while
      // the map shows only the 4 for that foot.
      form.addTherapeuticHoof('FL')
      form.LF.setDiagnosis(sole, ulcer, '4')
      form.LF.setDiagnosis(heel, ulcer, '1')
      form.LF.setDiagnosis(heel, sepsis, '2')
      form.addTherapeuticHoof('BR')
      for (const foot of [form.LF, form.RH]) foot.updateTreatment(sole, bandage)
      // Six weeks from 5 January are 42 days, which gives 16 February. She is listed under "in 6
      // weeks", not among the cows with a particular date.
      form.setRecheckWeeks(6)
    }),
    cow('UK 2', (form) => {
      for (const limb of ['BL', 'BR'] as const) form.addPreventiveHoof(limb)
      form.CowComments = ['V']
      form.addRecheckDate('2027-01-20T10:00:00.0000000')
    }),
  ], res)
  // A cow stands in every action list that applies to her, so both appear twice. Feet recorded are
  // the two therapeutic and two preventative trims together.
  expect(told).toEqual({
    Overview: ['Animals 2', 'Feet Recorded 4', 'Preventative 2', 'Therapeutic 2'],
    Treatments: ['Treatment|Total', 'Therapeutic Trim|2', 'Bandage|2', 'Data recorded against 2 feet|2', 'Preventative Trim|2'],
    Diagnoses: ['Diagnosis|Score 1|Score 2|Score 3|Score 4|Total', 'Sole ulcer|1|||1|2', 'Joint sepsis||1|||1'],
    HoofTrimming: [
      'Management ID|Animal ID|Sole ulcer|Bandage Foot|Trim|Limb Comments|Cow Comments|Recheck',
      '|UK\u00a01|LF 4|LF X, RH X|LF T, RH T|Front Left - Joint sepsis (2)||16/02/2027',
      '|UK\u00a02|||LH P, RH P||refer to vet|20/01/2027',
    ],
    Details: [
      'Limb|Area|Diagnosis|Treatments|Limb Comment',
      'UK 1 · 16/02/2027',
      'Front Left|FL Hoof||Therapeutic Trim|',
      'Front Left|Inner Claw Sole|Sole ulcer (4)|Bandage|',
      'Front Left|Outer Claw Heel Bulb|Sole ulcer (1)\nJoint sepsis (2)||',
      'Back Right|BR Hoof||Therapeutic Trim|',
      'Back Right|Inner Claw Sole||Bandage|',
      'UK 2 · 20/01/2027 · refer to vet',
      'Back Left|BL Hoof||Preventative Trim|',
      'Back Right|BR Hoof||Preventative Trim|',
    ],
    ActionList: [
      'Management ID|Animal ID|Recheck|Cow Comments',
      'Cows to have bandages removed within 48 hours (1)',
      '|UK\u00a01|16/02/2027|',
      'Cows to refer to vet (1)',
      '|UK\u00a02|20/01/2027|refer to vet',
      'Cows to re-examine on a particular date (1)',
      '|UK\u00a02|20/01/2027|refer to vet',
      'Cows to re-examine in 6 weeks (1)',
      '|UK\u00a01|16/02/2027|',
    ],
  })
})

test('a report in another language still knows who is to be referred', async () => {
  const told = await tables([cow('UK 2', (form) => void (form.CowComments = ['V']))], await textsOf('de-de'))
  expect(told.ActionList![1]).toBe('Dem Tierarzt vorstellen (1)')
  // It was written on a Dutch screen.
  const dutch = await tables([cow('UK 3', (form) => form.comment({ CommentNote: 'Naar de dierenarts.' }))], await textsOf('de-de'))
  // The free text is Dutch while the screen is English and the report German, so recognising it
  // can't depend on either of those languages.
  expect(dutch.ActionList![1]).toBe('Dem Tierarzt vorstellen (1)')
})
