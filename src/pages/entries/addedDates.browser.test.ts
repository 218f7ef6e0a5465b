/*
 * Checks how dates that are typed or stepped to reach a record, and when they hold up its saving.
 * The fields find their host by injection. In the first test this is a bare object whose `part`
 * they fill with whatever is still open; in the second it is a real record session. Joining the
 * open part adds its date, and both the next field and the saving of a record depend on that.
 */
import { Quasar } from 'quasar'
import { page, userEvent } from 'vitest/browser'
import { expect, onTestFinished, test } from 'vitest'
import { createApp, h, provide, reactive, shallowRef } from 'vue'
import { newGuid } from '@/core/ids'
import { _setRes } from '@/core/texts'
import { hubHost, type HubHost } from '@/logic/entries/hub'
import { useRecord, type OpenPart } from '@/logic/entries/record'
import { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import AddedDates from './AddedDates.vue'
import BreedingEvents from './breedingEvents/BreedingEvents.vue'

test('a date that was set goes on with the record, also without a tap on Add', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  const part = shallowRef<OpenPart | null>(null)
  // The component only reports a date. The test keeps the lists, and being reactive they show each
  // new one at once.
  const added: Record<string, string[]> = reactive({ Calved: [], Served: [] })
  const field = (label: string) =>
    h(AddedDates, {
      label,
      day: '2027-03-10T09:00:00.0000000',
      official: null,
      dates: added[label]!,
      onAdd: (day: string) => void added[label]!.push(day.slice(0, 10)),
    })
  // `provide` works only during setup, hence the comma: it runs first, and the render function is
  // what setup returns.
  const form = { setup: () => (provide(hubHost, { part } as unknown as HubHost), () => [field('Calved'), field('Served')]) }
  createApp(form).use(Quasar, {}).mount(document.body.appendChild(document.createElement('div')))
  const tap = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))

  expect(part.value, 'nobody has set one').toBe(null)
  await tap('Calved +1')
  await tap('Calved −1')
  // One day on and one day back leaves nothing to add, though the part is open by now.
  expect(part.value!.isChanged(), 'back where it began').toBe(false)
  await tap('Calved +1')
  await userEvent.clear(page.getByLabelText('Date').first())
  expect(part.value!.isChanged(), 'emptied').toBe(false)
  await userEvent.tab()
  // Leaving the emptied field must not bring the old date back.
  await expect.element(page.getByLabelText('Date').first()).toHaveValue('')
  await tap('Calved +1')
  await tap('Calved +1')
  // Two taps stand for two days before 10 March, the 8th. It is pending and not yet in the list.
  expect([part.value!.isChanged(), added.Calved]).toEqual([true, []])
  await tap('Served +1')
  expect(added, 'whoever goes on to the next field is done with this one').toEqual({ Calved: ['2027-03-08'], Served: [] })
  // `join` adds what is pending without a tap on Add: one day before the 10th is the 9th.
  part.value!.join()
  expect([part.value!.isChanged(), added.Served]).toEqual([false, ['2027-03-09']])

  await userEvent.fill(page.getByLabelText('Date').first(), '70')
  // A bare number counts days back from the record's day. From 10 March 2027, 69 days lead to 31
  // December and 70 to the 30th.
  await expect.element(page.getByText('30/12/2026', { exact: true })).toBeVisible()
  await userEvent.tab()
  await expect.element(page.getByLabelText('Date').first()).toHaveValue('30/12/2026')
  await tap('Add 30/12/2026')
  expect(added.Calved).toEqual(['2027-03-08', '2026-12-30'])
  expect([...document.querySelectorAll('.added .q-btn')].slice(0, 2).map(({ textContent }) => textContent.replace(/ days.*/, '')), 'the latest first').toEqual([
    '08/03/2027 · 2',
    '30/12/2026 · 70',
  ])
})

test('what says no date keeps its record from being saved, and is forgotten with it', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  let session!: ReturnType<typeof useRecord<HeatService_Form>>
  const form = {
    // The session has to be made during setup, so the variable is filled only once the app is
    // mounted.
    setup() {
      session = useRecord(() => new HeatService_Form({ UID: newGuid(), ID: 'UK 1', EventDate: '2027-03-10T00:00:00.0000000' } as object))
      provide(hubHost, session as unknown as HubHost)
      return () => h(BreedingEvents, { record: session.record.value, problems: {} })
    },
  }
  const app = createApp(form).use(Quasar, {})
  app.mount(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => app.unmount())
  await userEvent.click(page.getByRole('button', { name: 'Service' }))
  const day = page.getByRole('textbox', { name: 'Service' })
  // The first has no such month, the second lies a day after the record. The third is earlier, and
  // 12 counts back to 26 February.
  for (const [typed, isRead] of [['30.13.2026', false], ['11/3/2027', false], ['5/3/2027', true], ['12', true]] as const) {
    await userEvent.fill(day, typed)
    expect(session.isValid(), typed).toBe(isRead)
    await expect.poll(() => page.getByText('Enter a date up to 10/03/2027').elements().length, { message: typed }).toBe(isRead ? 0 : 1)
  }
  // The session starts over while the field still holds text that can't be read; that text must
  // not count as content of the new record.
  await userEvent.fill(day, '30.13.2026')
  session.startOver()
  expect(session.hasContent()).toBe(false)
})
