/*
 * Checks the breeding events report from entries to finished table, and the step that turns one
 * body condition record into events. The first test has a task's document built in German and
 * compares its table lines, then asks the same report how many records it covers. The second calls
 * scanEvents on a bare record, with no task or document in between.
 */
import { expect, test } from 'vitest'
import { _setRes, textsOf } from '@/core/texts'
import { aboutOpenTask } from '@/logic/documents/about'
import { documentOf } from '@/logic/reports/report'
import { scanEvents } from '@/models/entries/findings'
import { dataEntry } from '@/models/tasks/DataEntry'
import { Task } from '@/models/tasks/Task'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes } from '@/static/forms'
import '../entries/bodyCondition/bodyCondition'
import { breedingEventsForm } from '../entries/breedingEvents/breedingEvents'
import '../entries/herdVisit/herdVisit'

const { BCS, HeatService, VetTech } = DataEntryFormTypes

const entry = (type: number, payload: object) => dataEntry(type, { UID: '', ID: '', toPayload: () => JSON.stringify(payload) })

test('each animal’s events stand together, latest first, whichever form recorded them and however it writes a day', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const own = { CalvingCode: '', CowHealth: '', CalfHealth: '', Method: '', BullName: '', BCS: '', Comment: '' }
  // UK 10 is recorded on two forms and must come out as one block, while UK 11 has no event dates
  // and gets no heading. Days come in three spellings: ISO with a time, ISO without one, and day
  // first.
  const task = Object.assign(new Task(), {
    DataEntries: [
      entry(HeatService, {
        ID: 'UK 10',
        ManagementID: '10',
        EventDate: '2027-04-10T00:00:00.0000000',
        Data: [
          { ...own, Type: 'Calving', Date: '2027-01-30T00:00:00.0000000', CalfHealth: 'Weak', Comment: 'twins?' },
          { ...own, Type: 'Service', Date: '2027-04-09T00:00:00.0000000', Method: 'Artificial', BullName: '<b>Rex</b>' },
          { ...own, Type: 'Heat', Date: '2027-04-08T00:00:00.0000000', BCS: '2.75', Comment: 'quiet' },
        ],
      }),
      entry(BCS, {
        ID: 'UK 9',
        ManagementID: '',
        EventDate: '10-04-2027',
        Score: '3.00',
        Comments: 'thin',
        CalvingDates: ['2027-04-10T00:00:00.0000000', ''],
        DryDates: ['2027-02-01'],
      }),
      entry(BCS, { ID: 'UK 10', ManagementID: '10', EventDate: '2027-04-10T00:00:00.0000000', Score: null, Comments: '', DryDates: ['2026-12-01'] }),
      entry(BCS, { ID: 'UK 11', Score: '3.00' }),
    ],
  })

  const sections = await documentOf(breedingEventsForm.report!, task).sections({ about: aboutOpenTask(), texts: await textsOf('de'), locale: 'de', notes: '' })
  const table = sections.find((section) => section.kind === 'table')!
  // The third cell counts the days from the event to the record: 30 January to 10 April is 29 + 31
  // + 10 = 70. The 3.00 of UK 9 stands beside the calving of the record's own day, not beside the
  // dry-off 68 days earlier.
  expect(table.lines.map((line) => line.heading ?? line.cells.map(({ text }) => text).join('|'))).toEqual([
    '10 (UK 10)',
    'Belegung|09/04/2027|1||Methode: KB, Name des Bullen: <b>Rex</b>|10/04/2027',
    'Brunst|08/04/2027|2|2.75|quiet|10/04/2027',
    'Kalbung|30/01/2027|70||Kalbeverlauf - keine Angabe, Gesundheit der Kuh - keine Angabe, Gesundheit des Kalbes: Schwach, Bemerkungen: twins?|10/04/2027',
    'Trockengestellt|01/12/2026|130|||10/04/2027',
    'UK 9',
    'Kalbung|10/04/2027|0|3.00|Bemerkungen: thin|10/04/2027',
    'Trockengestellt|01/02/2027|68|||10/04/2027',
  ])
  // One record of its own with three events, and three dates on other forms.
  expect(breedingEventsForm.report!.count!(task)).toBe(4)
  // A herd visit's cow counts once, whatever has happened to her.
  const day = '2027-04-01T00:00:00.0000000'
  const cow = {
    Animal: { UID: '', ID: 'UK 12', ManagementID: '' },
    EventDate: day,
    CalvingDate: [{ CalveDate: day }],
    HeatService: [{ HeatDate: day, ServiceDate: day }],
    DryOff: [{ DryOffDate: day }],
  }
  expect(breedingEventsForm.report!.count!(Object.assign(new Task(), { DataEntries: [entry(VetTech, cow)] }))).toBe(1)
})

test('a scan tells of calvings and services, with its score only on its own day', () => {
  const scan = {
    UID: '',
    ID: 'UK 9',
    ManagementID: '',
    EventDate: '2027-04-10T15:20:00.0000000',
    BCS: '3.00',
    Comments: 'thin',
    CalvingDates: ['2027-01-30'],
    ServiceDates: ['2027-04-10T00:00:00.0000000'],
    HeatDates: ['2027-04-09'],
  }
  // The heat of 9 April yields no event. The service gets the score although it is written at
  // midnight and the record at 15:20, so only the day is compared.
  expect(scanEvents(scan).map(({ Type, Date, BCS: score }) => [Type, Date, score])).toEqual([
    ['Calving', '2027-01-30', ''],
    ['Service', '2027-04-10T00:00:00.0000000', '3.00'],
  ])
})
