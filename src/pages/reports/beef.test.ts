/*
 * Checks what beef fertility records become in reports and in words. Visits are built in memory
 * from real records, one per function given, and passed to the report's own parts, to the paper
 * document, to the scanning report and to the findings. Texts are global and one test switches
 * them to German, so expected values are taken from `res` when they are compared.
 */
import { beforeAll, expect, it } from 'vitest'
import { _setRes, res } from '@/core/texts'
import { counted } from '@/static/units'
import { findings } from '@/logic/entries/findings'
import { wordsOf } from '@/logic/entries/forms'
import { documentOf, partsOf, type Report, type ReportPart } from '@/logic/reports/report'
import { BF_CALVING } from '@/models/entries/breeding/calving'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { dataEntry, payloadOf } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { beefFertility } from '../entries/beef/beef'
import { scanning } from '../entries/scanning/scanning'

const EventDate = '2026-12-01T10:30:00.0000000'

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
})

/** A visit with one record for each of these, on unknown cows. */
const visit = (...fill: ((record: BeefFertility) => void)[]): Task => Object.assign(new Task(), {
  DataEntries: fill.map((enter, place) => {
    // The date is set and an animal added before `enter` runs, so the functions in the tests only
    // fill in what they are about.
    const record = new BeefFertility()
    record.moveTo(EventDate)
    record.addAnimal(null, `cow ${place + 1}`)
    enter(record)
    return dataEntry(beefFertility.type, record)
  }),
})

/**
 * The parts of a report are loaded on demand, hence the wait before they can be worked out.
 */
const partsFor = async (report: Report, task: Task): Promise<ReportPart[]> => partsOf(report, (await report.load()).parts, task, res)

it('has a table for what was noted and for nothing else, on paper too', async () => {
  // Two calvings are added, but the first is blank and gives no row, so one row is expected.
  const task = visit((record) => record.CALVING.push(new BF_CALVING(), new BF_CALVING({ Date: '2026-11-20T00:00:00.0000000', CalfID: '17' })))
  const parts = await partsFor(beefFertility.report!, task)
  expect(parts.map(({ title, tables }) => [title, tables!.map(({ rows }) => rows.length)])).toEqual([['Calving', [1]]])
  const sections = await documentOf(beefFertility.report!, task).sections({ texts: res } as never)
  expect(sections.map(({ kind }) => kind)).toEqual(['table'])
})

it('gives the scans their place in the report on all scans', async () => {
  // One cow with a negative result, one with only a comment and one with only a score. The second
  // is listed as not scanned, and the third appears in neither list.
  const task = visit(
    (record) => record.SCAN.setResult(false),
    (record) => void (record.SCAN.Comments = 'Too thin'),
    (record) => void (record.BCS.Score = '3.00'),
  )
  await _setRes('de-de')
  const [overview, ...lists] = await partsFor(scanning.report!, task)
  const charts = overview!.above!.flatMap((one) => (one.kind === 'charts' ? one.charts : []))
  // The share is taken of the scans with a result: one of one is 100%, and the cow with only a
  // comment does not lower it.
  expect(charts[0]!.drawing.categories).toContain(`${res.PDNegative} - 1 (100%)`)
  expect(lists.map(({ title, tables }) => [title, tables?.[0]?.rows.length])).toEqual([['NotPregnant', 1], ['NotScanned', 1]])
})

it('the score of a day stands beside the events of that day alone, and is told before it is stored', () => {
  const task = visit((record) => {
    record.BCS.Score = '2.50'
    record.SCAN.setResult(true)
    record.SCAN.setDuration(60)
    // One calving is on the day of the visit, the other eleven days earlier. The score 2.50
    // belongs to the visit's day, so the earlier event gets an empty one.
    record.CALVING.push(...['2026-12-01', '2026-11-20'].map((day) => new BF_CALVING({ Date: `${day}T00:00:00.0000000` })))
  })
  const events = findings(task, 'breedingEvents')
  expect(events.map(({ Date, BCS }) => [Date.slice(0, 10), BCS])).toEqual([['2026-12-01', '2.50'], ['2026-11-20', '']])
  const words = wordsOf(beefFertility, payloadOf<BeefFertility>(task.DataEntries[0]!), true)
  expect(words).toBe(`${res.Pregnant}, ${counted(60, 'Days')}, ${res.Score} 2.50, ${res.Calving} 01/12/26, ${res.Calving} 20/11/26`)
})
