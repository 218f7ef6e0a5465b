/*
 * Times the PDF preview of a report on 250 treated cows, and the longest pause between two frames
 * while it is made. `treatedCows` builds the entries, with `treatment` choosing by index what each
 * cow got and products taken from the demo library. `run` creates a task that holds them, goes
 * through the app to the export dialog, and evaluates `preview` in the page for the last tap.
 */
import { makeLibrary } from '../practice/demo/library'
import { demoLogins } from '../practice/settings'
import { dayjs, localText } from '../src/core/dates'
import type { DataEntry } from '../src/models/tasks/DataEntry'
import { DataEntryFormTypes } from '../src/static/forms'
import { logIn, withApp } from './app'
import type { Figure } from './print'

const { Billing, DxTx, LabTest } = makeLibrary('en', [], false, new Date())
const { StandardProducts, Units, Route } = Billing!
const diagnoses = DxTx!.DxTxDiagnosesData.map(({ dxId, dxName }) => ({ data: dxId, value: dxName }))

/**
 * Takes the first product whose name begins with the text. A name that the library lacks throws
 * here, while the entries are built, and not later in the report.
 */
const product = (name: string) => {
  const { productId, itemName, withdrawalMeat, withdrawalMilk, StandardUnitId } = StandardProducts.find((one) => one.itemName.startsWith(name))!
  return {
    Product: { data: productId, value: itemName },
    WithdrawalMeat: withdrawalMeat,
    WithdrawalMilk: withdrawalMilk,
    Units: Units.find(({ ID }) => ID === StandardUnitId),
  }
}

/** Ten cows with 40 applications: a protocol of three steps, a course of five days, and single doses, beginning on all days of three months. */
function treatment(index: number): object {
  // 7 and 85 share no factor, so 85 cows in a row get 85 different delays, from 0 to 84 days:
  // index 12 gives 84, index 13 gives 91 - 85 = 6.
  const Delay = (7 * index) % 85
  const line = {
    Quantity: 20,
    Route: Route[0],
    BatchNo: `B${index % 7}`,
    Expiration: '2028-03-31T00:00:00.0000000',
    Administer: 'Ana Vet',
    TreatmentMode: 'T',
    Delay,
  }
  // Once a day for five days. The `CourseSteps` below are five as well and must change with it.
  const course = { Course: true, Course_Every: 1, Course_Every_Duration: 'Days', Course_For: 5, Course_For_Duration: 'Days' }
  // Of ten cows, four get the protocol (4 x 3 = 12), four the course (4 x 5 = 20) and two get four
  // single doses (2 x 4 = 8). That makes 40, so 250 cows give the 1,000 applications named in the
  // report; a change to one case changes that sum.
  switch (index % 10) {
    case 0:
    case 1:
    case 2:
    case 3:
      return { Protocols: LabTest!.Protocols[0]!.Protocols.slice(0, 1), ProtocolDelay: Delay, TreatmentMode: 'T', Administer: 'Ana Vet', Diagnoses: [] }
    case 4:
    case 5:
    case 6:
    case 7:
      return {
        Diagnoses: [diagnoses[1]],
        Notes: 'Swollen quarter, clots in the first milk',
        Temp: true,
        Celsius: true,
        Temperature: 39.6,
        MultiTreatments: [{
          ...product('Penethamate'),
          ...line,
          ...course,
          CourseSteps: Array.from({ length: 5 }, (_, Id) => ({ Id, BN: line.BatchNo, Exp: '2028-03-31', Administer: Id ? '' : 'Ana Vet', Quantity: '' })),
        }],
      }
    default:
      return {
        Diagnoses: [diagnoses[2]],
        MultiTreatments: [product('Meloxicam'), product('Amoxicillin'), product('Calcium'), product('Cloprostenol')].map((one) => ({ ...one, ...line })),
      }
  }
}

/** Of one visit. */
export const treatedCows = (count: number, EventDate: string): DataEntry[] => Array.from({ length: count }, (_, index) => {
  const animal = { UID: '', ID: `UK 300123 ${70000 + index}`, ManagementID: String(index + 1) }
  const Payload = JSON.stringify({ ...animal, EventDate, ...treatment(index) })
  return {
    ID: crypto.randomUUID().toUpperCase(),
    DataEntryType: DataEntryFormTypes.DiagnosisTreatments,
    DateTimeStamp: EventDate,
    Known: false,
    Name: animal.ID,
    UID: '',
    Payload,
  }
})

/** Asks for the document; gives the seconds until its first page stands there, and the longest time for which the screen stood still. */
async function preview(): Promise<{ shown: number; longest: number }> {
  const start = performance.now()
  let [last, longest] = [start, 0]
  ;[...document.querySelectorAll<HTMLElement>('[role="dialog"] button')].find((one) => one.textContent.trim() === 'Export to PDF')!.click()
  while (!document.querySelector('canvas')) {
    await new Promise(requestAnimationFrame)
    // The gap since the last frame: work that blocks the page for 300 ms holds back the next
    // frame, so the gap is at least about as long. After the loop, `last` is the time of the frame
    // that found the canvas, from which `shown` is taken.
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }
  return { shown: (last - start) / 1000, longest }
}

export const run = (): Promise<Figure[]> => withApp({}, async (page, practice) => {
  const ScheduledStartDate = localText(dayjs().hour(10))
  const { ID } = await practice.tasks.create(demoLogins.vet.username, practice.held('client')[0]!.ID, {
    ScheduledStartDate,
    DataEntries: treatedCows(250, ScheduledStartDate),
  })
  await logIn(page, practice)
  await page.evaluate((id) => void (location.hash = `#TaskActions/${id}`), ID)
  await page.locator('.task-menu').getByRole('button', { name: 'Reports' }).click()
  await page.getByRole('button', { name: /^Diagnosis and Treatments/ }).click()
  await page.getByRole('button', { name: 'Export' }).click()
  // `preview` looks for this button once, without waiting, so it must be there before.
  await page.getByRole('dialog').getByRole('button', { name: 'Export to PDF', exact: true }).waitFor()
  const { shown, longest } = await page.evaluate(preview)
  return [
    { name: 'Report of 1,000 applications over three months', figure: shown, unit: 's', limit: 5, beside: 'aim' },
    { name: 'Longest time without a frame meanwhile', figure: longest, unit: 'ms', limit: 200, beside: 'aim' },
  ]
})
