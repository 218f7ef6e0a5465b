/*
 * Drives the form fields, the table, the calendar, the tabs and the lock wrappers in a real
 * browser, and compares what a user sees with the value that the form holds. A test puts a widget
 * on the page through `show`, which binds one value both ways, or through `mount` with a render
 * function of its own, then clicks and types, and reads the state and the DOM. Two tests leave the
 * page out and call `bestMatches` and `arrange` directly. The mounted app and the loaded language
 * are shared by the tests: the app is taken down after each one, and a test that loads another
 * language ends by loading English again.
 */
import type { CalendarOptions } from '@fullcalendar/vue3'
import { Dialog, Quasar } from 'quasar'
import { cdp, page, userEvent } from 'vitest/browser'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, defineComponent, h, nextTick, reactive, type App, type Component } from 'vue'
import { goBack } from '@/core/back'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { _setRes } from '@/core/texts'
import './theme.css'
import ChoiceButtons from './fields/ChoiceButtons.vue'
import DataTable from './DataTable.vue'
import DateTimeField from './fields/DateTimeField.vue'
import DayField from './fields/DayField.vue'
import EventCalendar from './EventCalendar.vue'
import HideOnLock from './HideOnLock.vue'
import LockBlock from './LockBlock.vue'
import { bestMatches, type LookupItem } from './fields/matching'
import MonthField from './fields/MonthField.vue'
import MultiSelect from './fields/MultiSelect.vue'
import NumberField from './fields/NumberField.vue'
import SelectField from './fields/SelectField.vue'
import SignaturePad from './fields/SignaturePad.vue'
import SliderField from './fields/SliderField.vue'
import SwitchField from './fields/SwitchField.vue'
import { arrange, type Column, type Line } from './tableRows'
import TabBar from './TabBar.vue'
import TextField from './fields/TextField.vue'
import TypeAhead from './fields/TypeAhead.vue'

// The platform and the English texts have to be there before a widget is mounted: the tests find
// buttons and messages by English words such as 'Today' or 'Enter a number'. The top-level await
// holds back the tests until the texts are loaded.
usePlatform(scriptedPlatform())
await _setRes('en')

/**
 * Holds one app, the last that was mounted. A second `mount` within a test would leave the first
 * app without an unmount.
 */
let app: App | undefined
// The app goes first, while its elements are still in the document, and then whatever is left in
// the body, overlays outside the app's own element included. Locators search the whole page, so a
// leftover field with the same label would be found by the next test.
afterEach(() => {
  app?.unmount()
  document.body.innerHTML = ''
})

/** Puts a widget on the page as a form does: its value goes out and comes back. */
function show<V>(widget: Component, props: Record<string, unknown>, value?: V) {
  // Objects come back from `reactive` as proxies, so a chosen entry is compared with `toEqual`;
  // `toBe` would fail for the very same entry.
  const state = reactive({ value }) as { value: V }
  // `state.value` is read inside the render function. That is why an assignment in a test reaches
  // the widget as a new `modelValue`, just as the widget's own update does.
  mount(() => h(widget, { ...props, modelValue: state.value, 'onUpdate:modelValue': (now: V) => (state.value = now) }))
  return state
}

/**
 * Each call adds its own element to the body, so the page can be emptied as a whole afterwards.
 * Quasar is installed per app, because plugins belong to an app and not to the page.
 */
function mount(render: () => unknown): void {
  const place = document.body.appendChild(document.createElement('div'))
  app = createApp(defineComponent({ render })).use(Quasar, { plugins: { Dialog } })
  app.mount(place)
}

const items = (...values: string[]): LookupItem[] => values.map((value) => ({ value, data: value }))
/**
 * Tests refer to these by index: 0 is the exact name, 4 the one with markup, 6 is 'Chill'. The
 * order matters as well: '150 (UK 6)' stands before '15 (UK 7)', so typing '15' gives the expected
 * order by ranking and not by chance.
 */
const farms = items('Hill Farm', 'Hill Farm Ltd', 'Élevage Noël', 'Seán Burke', '<b>Bold</b> & Sons', 'UK 123 456', 'Chill', '150 (UK 6)', '15 (UK 7)')

// Each row holds a title, the typed text and the names expected, in order. Blanks count on one
// side: 'uk1234' finds 'UK 123 456', but 'b urke' does not find 'Seán Burke', which has no blank
// there. A '.' finds nothing, whereas as a pattern it would match each name. 'Chill' comes last
// for 'hill', as its match is inside the word.
test.each([
  ['accents', 'eleva', ['Élevage Noël']],
  ['an acute one too', 'sean', ['Seán Burke']],
  ['blanks between the letters', 'uk1234', ['UK 123 456']],
  ['a typed blank has to be there', 'b urke', []],
  ['signs are taken as they are', '.', []],
  ['the best first', 'hill', ['Hill Farm', 'Hill Farm Ltd', 'Chill']],
  ['a whole number before longer ones', '15', ['15 (UK 7)', '150 (UK 6)']],
])('type-ahead finds: %s', (_, typed, found) => {
  expect(bestMatches(farms, typed).map(({ value }) => value)).toEqual(found)
})

test('type-ahead shows names as text, with the typed letters in bold', async () => {
  const state = show<LookupItem | string | null>(TypeAhead, { label: 'Client', lookup: farms }, null)
  await userEvent.type(page.getByLabelText('Client'), 'bold')
  const option = page.getByRole('option')
  await expect.element(option).toHaveTextContent('<b>Bold</b> & Sons')
  // A `b` element would mean that the name had been parsed as HTML. The highlight is a `strong`,
  // so the two can be told apart.
  expect(option.element().querySelector('b')).toBeNull()
  expect(option.element().querySelector('strong')?.textContent).toBe('Bold')
  // Without `onlyFromList` the typed text is already the value before an option is chosen; the
  // click then replaces it with the entry.
  expect(state.value).toBe('bold')
  await option.click()
  expect(state.value).toEqual(farms[4])
  await expect.element(page.getByLabelText('Client')).toHaveValue('<b>Bold</b> & Sons')
})

// 'hill farm' takes the entry and its spelling, 'Hill Farm'. 'hill' is the start of two names but
// equal to none, so with `onlyFromList` both the value and the visible text are dropped.
test.each([
  ['exact text chooses its entry, whatever its case', { onlyFromList: true }, 'hill farm', farms[0], 'Hill Farm'],
  ['other text is dropped when only the list counts', { onlyFromList: true }, 'hill', null, ''],
  ['other text is the value where typing is allowed', {}, 'hill', 'hill', 'hill'],
])('leaving a type-ahead: %s', async (_, props, typed, value, text) => {
  const state = show<LookupItem | string | null>(TypeAhead, { label: 'Client', lookup: farms, ...props }, null)
  await userEvent.type(page.getByLabelText('Client'), typed)
  // Leaving the field is what settles the value, so the checks come after the tab.
  await userEvent.tab()
  expect(state.value).toEqual(value)
  await expect.element(page.getByLabelText('Client')).toHaveValue(text)
})

const field = () => page.getByLabelText('Field').first()
/**
 * Gives back a function, as `choose` does, so that a table of tests can name the step before the
 * widget exists; it runs when the test calls it.
 */
const typing = (text: string) => () => userEvent.type(field(), text)
const offers = [{ ID: '', Name: 'None' }, { ID: 'a', Name: 'Lame' }]
/**
 * The click goes to the label's text and not to an input, and `force` skips the check whether
 * something else lies over it. Escape closes a list that is still open after the choice.
 */
const choose = (name: string) => async () => {
  await page.getByText('Field', { exact: true }).click({ force: true })
  await page.getByRole('option', { name }).click()
  await userEvent.keyboard('{Escape}')
}
/**
 * Serves the day, month and moment fields alike, since each has a button with this name. It has to
 * be another one when the last day allowed is past, as a later test shows.
 */
const today = async () => {
  await field().click()
  await page.getByRole('button', { name: 'Today' }).click()
  await userEvent.keyboard('{Escape}')
}
/**
 * 'chil' is in one name of `farms`, so the locator for an option meets a single element.
 */
const typeAndTake = async () => {
  await typing('chil')()
  await page.getByRole('option').click()
}

// The columns are title, widget, props, the blank value and the step that enters something. Two
// rows guard values that are easily mistaken for none: the lowest mark of the slider and the
// choice 'None' must both differ from the blank null.
test.each<[string, Component, object, unknown, () => Promise<void>]>([
  ['text', TextField, {}, '', typing('thin')],
  ['number', NumberField, { decimals: 1 }, null, typing('2.75')],
  ['slider at its lowest', SliderField, { max: 3 }, null, () => page.getByRole('slider').click({ position: { x: 0, y: 2 } })],
  ['switch', SwitchField, {}, false, () => page.getByRole('switch').click()],
  ['tick box', SwitchField, { tick: true }, false, () => page.getByRole('checkbox').click()],
  ['buttons', ChoiceButtons, { options: offers }, null, () => page.getByRole('button', { name: 'Lame' }).click()],
  ['select', SelectField, { options: offers }, null, choose('Lame')],
  ['select with an empty answer', SelectField, { options: offers }, null, choose('None')],
  ['several', MultiSelect, { options: offers }, [], choose('Lame')],
  ['day', DayField, {}, null, today],
  ['month', MonthField, {}, null, today],
  ['moment', DateTimeField, {}, null, today],
  ['type-ahead', TypeAhead, { lookup: farms, onlyFromList: true }, null, typeAndTake],
])('what a form took away shows again when it sets the same: %s', async (_, widget, props, blank, enter) => {
  const state = show<unknown>(widget, { label: 'Field', ...props }, blank)
  // Puts all that can be seen of a widget into one string, to compare before and after. It waits
  // until a dialog is gone, because the inputs are gathered from the whole document, and for a
  // tick, so that an assignment just made has been rendered.
  const look = async () => {
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    await nextTick()
    // What stands in an input is no part of `innerText`, so it is read separately.
    const inputs = [...document.querySelectorAll('input')].map(({ value }) => value)
    // An element with only `aria-pressed` has null as its `ariaChecked`, which lets the second
    // property take over; 'false' is a string and stays.
    const states = [...document.querySelectorAll('[aria-checked], [aria-pressed]')].map((one) => one.ariaChecked ?? one.ariaPressed)
    return [document.querySelector<HTMLElement>('[data-v-app]')!.innerText, ...inputs, ...states].join('|')
  }
  const empty = await look()
  await enter()
  const [entered, filled] = [state.value, await look()]
  // Entering must have changed both the value and the looks. Otherwise the comparisons below would
  // hold for a widget that does nothing.
  expect(entered).not.toEqual(blank)
  expect(filled).not.toBe(empty)
  // The form clears the value and then sets the same one again. A widget that keeps a copy of its
  // own, or skips a value that it has seen before, would show something else here.
  state.value = blank
  expect(await look()).toBe(empty)
  state.value = entered
  expect(await look()).toBe(filled)
})

test('an exact name counts although its answer comes after the user has left', async () => {
  // Keeps the resolver of the latest search, so the test decides when the answer arrives: here
  // after the tab, when the field has lost the focus.
  let answer = (_: LookupItem[]) => {}
  const state = show<LookupItem | string | null>(TypeAhead, {
    label: 'Client',
    onlyFromList: true,
    search: () => new Promise<LookupItem[]>((found) => (answer = found)),
  }, null)
  await userEvent.type(page.getByLabelText('Client'), 'chill')
  await userEvent.tab()
  answer(farms)
  // Polled, because the promise and the update that follows from it run after this line. 'chill'
  // equals 'Chill' but for its case, so entry 6 is taken.
  await expect.poll(() => state.value).toEqual(farms[6])
  // The late answer must not open a list under a field that the user has left.
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

test('a slow answer to an earlier key never replaces a later one', async () => {
  // One resolver for each typed text. Typing 'abc' has to start a search for 'ab' on its way, or
  // the lookup of 'ab' below would find nothing to call.
  const answers = new Map<string, (found: LookupItem[]) => void>()
  const search = (typed: string) => new Promise<LookupItem[]>((resolve) => answers.set(typed, resolve))
  show(TypeAhead, { label: 'Client', search }, null)
  await userEvent.type(page.getByLabelText('Client'), 'abc')
  // The answers come in reverse order, the one for the longer text first. If the last to arrive
  // won, the list would show 'early key'.
  answers.get('abc')!(items('late key'))
  answers.get('ab')!(items('early key'))
  await expect.element(page.getByRole('option')).toHaveTextContent('late key')
})

// In the Azores the clock jumps from 00:00 to 01:00 on that day, so it has no midnight and its
// first moment is 01:00. London and New York change later in the night and keep 00:00.
test.each([
  ['Europe/London', '28', '2027-03-28T00:00:00.0000000'],
  ['Atlantic/Azores', '28', '2027-03-28T01:00:00.0000000'],
  ['America/New_York', '14', '2027-03-14T00:00:00.0000000'],
])('a day on which the clocks change, in %s', async (timezoneId, day, text) => {
  // The time zone belongs to the browser and cannot be set from the page, hence the DevTools
  // protocol. The cast describes the one method that is used.
  const client = cdp() as unknown as { send(method: string, params: object): Promise<void> }
  await client.send('Emulation.setTimezoneOverride', { timezoneId })
  try {
    const changed = vi.fn()
    // The value starts in the form day-month-year with dashes; the field has to read it as 5 March
    // and writes the longer form when a day is picked.
    const state = show<string | null>(DayField, { label: 'Seen', onChange: changed }, '05-03-2027')
    await expect.element(page.getByLabelText('Seen')).toHaveValue('05/03/2027')
    await page.getByLabelText('Seen').click()
    await page.getByRole('button', { name: `${day} March 2027` }).click()
    expect(state.value).toBe(text)
    expect(changed).toHaveBeenCalledExactlyOnceWith(text)
    await expect.element(page.getByLabelText('Seen')).toHaveValue(`${day}/03/2027`)
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  } finally {
    // The override would outlast this test, so it is lifted even when an assertion above has
    // thrown.
    await client.send('Emulation.setTimezoneOverride', { timezoneId: '' })
  }
})

test('a day that can be typed is also picked, and one typed replaces it', async () => {
  const [failed, typed] = [vi.fn(), vi.fn()]
  const state = show<string | null>(DayField, { label: 'Seen', days: null, onDays: typed }, '2027-03-05T00:00:00.0000000')
  // Vue looks the handler up when an error occurs, so it can be set after mounting. It gathers
  // errors from the widget's own code, and the last line expects none.
  app!.config.errorHandler = failed
  await page.getByRole('button', { name: 'Calendar' }).click()
  await page.getByRole('button', { name: '19 March 2027' }).click()
  expect(state.value).toBe('2027-03-19T00:00:00.0000000')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await page.getByLabelText('Seen').click()
  // After the click, typing replaces the whole text: the lone '12' is told through `onDays` as a
  // number. With '/1/27' added it reads 12/1/27, day first, and becomes 12 January 2027.
  await userEvent.keyboard('12')
  expect(typed).toHaveBeenLastCalledWith(12)
  const seen = page.getByLabelText('Seen')
  await userEvent.keyboard('/1/27')
  expect(state.value).toBe('2027-01-12T00:00:00.0000000')
  // February has no 31st, so the value falls back. It goes to 19 March, which was picked before
  // the typing began, and not to 12 January, which was typed during the same stay in the field.
  // The wrong text stays visible beside the message, to be corrected.
  await userEvent.fill(seen, '31/2/27')
  await userEvent.tab()
  expect(state.value, 'no such day: what stood there before').toBe('2027-03-19T00:00:00.0000000')
  await expect.element(page.getByText(/^Enter a date/)).toBeVisible()
  await expect.element(seen).toHaveValue('31/2/27')
  await userEvent.fill(seen, '')
  expect(state.value).toBe(null)
  expect(failed).not.toHaveBeenCalled()
})

test('a date-time dialog stays open while the form refuses its value', async () => {
  const before = '2027-03-05T09:00:00.0000000'
  let refuses = true
  // True keeps the dialog open. The function reads `refuses` at each call, so the test can change
  // the answer between two taps on 'Close'.
  const beforeClose = vi.fn(() => refuses)
  const state = show<string | null>(DateTimeField, { label: 'Left', beforeClose }, before)
  await page.getByLabelText('Left').click()
  // The last tab holds the hours, the first one the days. Tapping 14 turns 09:00 into 14:00 on the
  // same day.
  await page.getByRole('tab').last().click()
  await page.getByRole('button', { name: '14', exact: true }).click()
  await page.getByRole('button', { name: 'Close', exact: true }).last().click()
  const now = '2027-03-05T14:00:00.0000000'
  // The value has already gone out although the dialog stays open; the new and the former value
  // are both handed to `beforeClose`. The count of one call holds at this point, before the second
  // tap on 'Close'.
  expect(state.value).toBe(now)
  expect(beforeClose).toHaveBeenCalledExactlyOnceWith(now, before)
  await expect.element(page.getByRole('dialog')).toBeVisible()
  refuses = false
  await page.getByRole('button', { name: 'Close', exact: true }).last().click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('what was done on another day counts from its end until an hour is tapped', async () => {
  const state = show<string | null>(DateTimeField, { label: 'Given', hour: '12:00' }, '2027-03-05T09:41:00.0000000')
  // Taps a day (first tab) or an hour (last tab) and gives the value down to the minute, as in
  // '2027-03-05T09:41'.
  const pick = async (part: 'first' | 'last', name: string) => {
    await page.getByRole('tab')[part]().click()
    await page.getByRole('button', { name, exact: true }).click()
    return state.value!.slice(0, 16)
  }
  await page.getByLabelText('Given').click()
  // The awaits run from left to right, so each tap starts from the result of the one before. The
  // value's own day keeps 09:41 and another day gets its last minute, 23:59. Once 14 has been
  // tapped, that hour stays when the day changes again.
  expect([await pick('first', '5 March 2027'), await pick('first', '4 March 2027'), await pick('last', '14'), await pick('first', '3 March 2027')]).toEqual([
    '2027-03-05T09:41',
    '2027-03-04T23:59',
    '2027-03-04T14:00',
    '2027-03-03T14:00',
  ])
})

test('a time without a day counts for the nearest day on offer', async () => {
  // There is no value, so the tapped hour needs a day from elsewhere: the nearest to today that
  // `max` allows. That is 5 June 2026 as long as today is later.
  const state = show<string | null>(DateTimeField, { label: 'Seen', max: '2026-06-05T18:00:00.0000000' }, null)
  await page.getByLabelText('Seen').click()
  await page.getByRole('tab').last().click()
  await page.getByRole('button', { name: '14', exact: true }).click()
  expect(state.value).toMatch(/^2026-06-05T14/)
})

test('a calendar whose last day is past opens there, and offers that day in place of today', async () => {
  const state = show<string | null>(DayField, { label: 'Seen', max: '2026-06-05T18:00:00.0000000' }, null)
  await page.getByLabelText('Seen').click()
  await expect.element(page.getByRole('button', { name: '5 June 2026' })).toBeVisible()
  // The button has the date as its name in place of 'Today', and gives the day from 00:00, without
  // the 18:00 of `max`.
  await page.getByRole('button', { name: '05/06/2026' }).click()
  expect(state.value).toBe('2026-06-05T00:00:00.0000000')
})

// February 2027 has four weeks, January five, August six.
test.each([
  ['2027-01-11', 520, '+12'],
  ['2027-01-11', 730, '+11'],
  ['2027-02-08', 730, '+11'],
  ['2027-08-09', 730, '+12'],
  ['2027-01-11', 1180, '+9'],
])('a month shows as many names of a full day as fit, and how many more there are: %s, %d px', async (day, height, more) => {
  // Twelve events on one day, at each hour from 08:00 to 19:00, with a title too long for its
  // cell. '+12' therefore means that no name fits, '+11' that one is shown and '+9' that three
  // are.
  const events = Array.from({ length: 12 }, (_, hour) => ({
    title: 'Bartholomew Featherstonehaugh-Wolstenholme',
    start: `${day}T${String(hour + 8).padStart(2, '0')}:00`,
  }))
  // The same events twice: as a plain array, and through a function that hands them to a callback.
  // Both calendars are on the page together and must give the same count, hence `[more, more]`.
  const sources: CalendarOptions['events'][] = [events, (_, take) => take(events)]
  mount(() =>
    sources.map((source) =>
      h(
        'div',
        { style: `display: grid; width: 560px; height: ${height}px` },
        h(EventCalendar, { label: 'Tasks', view: 'month', views: [], options: { initialDate: day, events: source } }),
      )
    )
  )
  // How many fit can be known when the layout has been measured, so the text is polled.
  await expect.poll(() => [...document.querySelectorAll('.days [role=cell] .more')].map(({ textContent }) => textContent)).toEqual([more, more])
  // Looks for boxes that would scroll because their content is taller than they are. One of these
  // would show a name cut in half although the count is right.
  const cut = [...document.querySelectorAll('.days *')].filter((one) => getComputedStyle(one).overflowY === 'auto' && one.scrollHeight > one.clientHeight)
  expect(cut).toEqual([])
})

test('a day that was opened from a month closes onto the same month, and a visit at night fills no second day', async () => {
  const at = (start: string) => ({ title: 'Calving', start })
  // 30 December stands in the first week of the January sheet, and its two events are folded into
  // '+2'. The one at 23:30 has no end, and a duration given to it by default could reach into the
  // next day.
  const events: CalendarOptions['events'] = (_, take) => take(['2026-12-30T09:00', '2026-12-30T10:00', '2027-01-12T23:30'].map(at))
  const options = { initialDate: '2027-01-11', events }
  mount(() =>
    h(
      'div',
      { style: 'display: grid; width: 560px; height: 520px' },
      h(EventCalendar, { label: 'Tasks', view: 'month', views: [{ ID: 'month', Name: 'Month' }], options }),
    )
  )
  await expect.element(page.getByText('Calving')).toBeVisible()
  // A column is 560 / 7 = 80 px wide, so a bar over two days would measure about 160 px; the limit
  // of 90 leaves room for borders.
  expect(page.getByText('Calving').element().closest<HTMLElement>('[role=button]')!.offsetWidth).toBeLessThan(560 / 7 + 10)
  await page.getByText('+2').click()
  await expect.element(page.getByText('Wed 30 Dec')).toBeVisible()
  // The opened day belongs to December, but going back must lead to January, the month from which
  // it was opened.
  goBack()
  await expect.element(page.getByText('January 2027', { exact: true })).toBeVisible()
})

test('a word that is wider than its button stays in it', async () => {
  await page.viewport(360, 740)
  // The language of the document decides by which rules the browser may hyphenate a word.
  document.documentElement.lang = 'fr'
  show(ChoiceButtons, { label: 'Facturation', columns: 2, options: [{ ID: 0, Name: '250 ml' }, { ID: 1, Name: '2,5 conditionnements de 100 ml' }] }, 0)
  const buttons = [...document.querySelectorAll('button')]
  // `scrollWidth` exceeds `clientWidth` as soon as content sticks out, so a difference of 0 means
  // that the text fits.
  expect(buttons.map(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toEqual([0, 0])
})

test('a number keeps its comma where the language writes one, and is stored as a number', async () => {
  await _setRes('de')
  const state = show<number | null>(NumberField, { label: 'Gewicht', decimals: 2 }, null)
  await userEvent.type(page.getByLabelText('Gewicht'), '2,5')
  await userEvent.tab()
  // On leaving, the text is filled up to two decimals, while the stored value remains the number
  // 2.5.
  await expect.element(page.getByLabelText('Gewicht')).toHaveValue('2,50')
  expect(state.value).toBe(2.5)
  // English is loaded before the next value is set, so the mounted field has to write 3.5 with a
  // point. It also puts the shared language back.
  await _setRes('en')
  state.value = 3.5
  await expect.element(page.getByLabelText('Gewicht')).toHaveValue('3.50')
})

// Without decimals, a comma or a point can only part thousands, and three digits must follow it:
// '2,340' is 2340 and '1.250' is 1250. '2.34' has two digits and '0,250' a leading zero, so
// neither is a whole number; the value is NaN and the text stays as typed.
test.each([
  ['2,340', 2340, '2340'],
  ['1.250', 1250, '1250'],
  ['1,234,567', 1234567, '1234567'],
  ['2.34', NaN, '2.34'],
  ['0,250', NaN, '0,250'],
  ['12', 12, '12'],
])('of a whole number, %s is %s', async (typed, value, shown) => {
  const state = show<number | null>(NumberField, { label: 'Cells', decimals: 0 }, null)
  await userEvent.type(page.getByLabelText('Cells'), typed)
  await userEvent.tab()
  // `toBe` compares as `Object.is` does, so an expected NaN matches NaN.
  expect(state.value).toBe(value)
  await expect.element(page.getByLabelText('Cells')).toHaveValue(shown)
  expect(document.querySelector('[role=alert]')?.textContent).toBe(Number.isNaN(value) ? 'Enter a whole number' : undefined)
})

// One sign followed by three digits is ambiguous if it is not the language's decimal sign: '1,250'
// in English may be 1250 or 1.25, so the field asks. The rest can be decided: a leading zero
// ('0,250') or one digit behind the comma ('82,5') makes a fraction, in '1,250.5' the last sign is
// the decimal one, and a repeated sign as in '1.250.000' parts thousands.
test.each([
  ['en', '1,250', NaN, 'Tap the number that you mean'],
  ['en', '1.250', 1.25, '1.25'],
  ['de', '1.250', NaN, 'Tippen Sie auf die gemeinte Zahl'],
  ['de', '1,250', 1.25, '1,25'],
  ['en', '0,250', 0.25, '0.25'],
  ['en', '82,5', 82.5, '82.5'],
  ['en', '1,250.5', 1250.5, '1250.5'],
  ['de', '1.250.000', 1250000, '1250000'],
  ['fr', '1 250', 1250, '1250'],
])('in "%s", %s is %d', async (language, typed, value, told) => {
  // The language comes before the widget, and English comes back at the end for the tests that
  // follow.
  await _setRes(language)
  const state = show<number | null>(NumberField, { label: 'Weight', unit: 'kg' }, null)
  await userEvent.type(page.getByLabelText('Weight'), typed)
  await userEvent.tab()
  expect(state.value).toBe(value)
  // The last column is the question asked when the value is NaN, and otherwise the text left in
  // the input.
  const shown = Number.isNaN(value) ? document.querySelector('[role=alert]')!.textContent : document.querySelector('input')!.value
  expect(shown).toBe(told)
  await _setRes('en')
})

test('a keyboard without a point still gives each number', async () => {
  const state = show<number | null>(NumberField, { label: 'Dose' }, null)
  // '1,125' is ambiguous in English, so the field offers its readings as buttons. The tap settles
  // the value and takes the message away.
  await userEvent.type(page.getByLabelText('Dose'), '1,125')
  await page.getByRole('button', { name: '1.125' }).click()
  await expect.element(page.getByLabelText('Dose')).toHaveValue('1.125')
  expect([state.value, document.querySelector('[role=alert]')]).toEqual([1.125, null])
})

test('a number shows as it is stored; text that is none is told to the form, and goes with a reset', async () => {
  const state = show<number | null>(NumberField, { label: 'Weight', max: 50 }, null)
  await userEvent.type(page.getByLabelText('Weight'), '2,50')
  expect(state.value).toBe(2.5)
  // The field still has the focus, so this adds to the text and does not replace it. NaN tells the
  // form that something stands there which is no number, unlike null for an empty field.
  await userEvent.type(page.getByLabelText('Weight'), 'x')
  expect(state.value).toBeNaN()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a number')
  // The reset has to remove text that was no number, although the form never held that text.
  state.value = null
  await expect.element(page.getByLabelText('Weight')).toHaveValue('')
  // The sum is 0.30000000000000004 in floating point; the field hides the rounding error.
  state.value = 0.1 + 0.2
  await expect.element(page.getByLabelText('Weight')).toHaveValue('0.3')
  // At run time this is a string, which the cast conceals from the type checker. The field must
  // show it as the number 38.5.
  state.value = JSON.parse('"38.50"') as number
  await expect.element(page.getByLabelText('Weight')).toHaveValue('38.5')
  // Typing replaces it, unless another tap has placed the cursor.
  await userEvent.tab()
  await page.getByLabelText('Weight').click()
  await userEvent.keyboard('5')
  expect(state.value).toBe(5)
  await userEvent.tab()
  // The first tap selects the whole text and the second places the cursor behind it, so '0' turns
  // 5 into 50, which `max` still allows.
  await page.getByLabelText('Weight').click()
  await page.getByLabelText('Weight').click()
  await userEvent.keyboard('0')
  expect(state.value).toBe(50)
})

interface Row {
  tag: string
  group: string
  seen: string | null
}
/**
 * The dates come in two written forms and one is missing, so sorting them as text would go wrong.
 * '01-02-2027' is 1 February. The tag with markup must appear as text, and `rows[2]` is expected
 * by its index below.
 */
const rows: Row[] = [
  { tag: '10', group: 'Dry', seen: '2027-01-02T00:00:00.0000000' },
  { tag: '9', group: 'Milking', seen: '01-02-2027' },
  { tag: '<i>7</i>', group: 'Dry', seen: null },
  { tag: '8', group: 'Dry', seen: '2026-12-31T00:00:00.0000000' },
]
const columns: Column<Row>[] = [
  { key: 'tag', label: 'Animal', total: (all) => `${all.length} animals` },
  { key: 'group', label: 'Group' },
  { key: 'seen', label: 'Seen', kind: 'date' },
]

test('a table groups its rows, sorts dates as dates, ends with the totals and tells the lines on show', async () => {
  const told = vi.fn<(lines: Line<Row>[]) => void>()
  const tapped = vi.fn()
  mount(() => h(DataTable as Component, { rows, columns, groupBy: 'group', search: true, onLines: told, onRow: tapped }))
  // The cells of a line run together: '831/12/2026' is tag 8 followed by 31/12/2026. Empty lines
  // are left out.
  const texts = () => [...document.querySelectorAll('tbody tr, tfoot tr')].map((line) => line.textContent?.trim()).filter(Boolean)
  // Reads the lines that the table last told its parent: the heading for a group, the tag for a
  // row.
  const shown = () => told.mock.lastCall![0].map(({ heading, row }) => heading ?? row.tag)

  // The first tap sorts upwards within each group, the second downwards. The row without a date
  // stays last both times.
  await page.getByRole('button', { name: 'Seen' }).click()
  expect(texts()).toEqual(['Dry', '831/12/2026', '1002/01/2027', '<i>7</i>', 'Milking', '901/02/2027', '4 animals'])
  await page.getByRole('button', { name: 'Seen' }).click()
  expect(shown()).toEqual(['Dry', '10', '8', '<i>7</i>', 'Milking', '9'])
  // A tap on a heading puts Milking before Dry, and the rows inside keep their order. Neither this
  // nor the sorting counts as a tap on a row.
  await page.getByRole('button', { name: 'Dry' }).click()
  expect(shown()).toEqual(['Milking', '9', 'Dry', '10', '8', '<i>7</i>'])
  expect(tapped).not.toHaveBeenCalled()
  await page.getByText('<i>7</i>').click()
  expect(tapped).toHaveBeenCalledExactlyOnceWith(rows[2])

  // Both words must be found, but not in the same column: '2027' is in the date and '10' in the
  // tag. Tag 9 also has 2027 and fails on the '10'.
  await userEvent.type(page.getByRole('searchbox'), '2027 10')
  await expect.poll(shown).toEqual(['Dry', '10'])
  expect(texts().at(-1)).toBe('1 animals')
})

test.each([
  ['eight short ones', 8, '7', 500, 8],
  ['three long ones', 3, 'UK\u00a0123456\u00a0700001', 380, 0],
])('a table has columns where they fit, and never grows wider than its place: %s', async (_, count, text, width, headings) => {
  // The text comes from `value`, so the rows themselves can be empty objects. The long text has
  // non-breaking blanks and cannot be wrapped to make room; three such columns do not fit into 380
  // px, and the table then shows no column headings.
  const narrow = Array.from({ length: count }, (_none, index): Column<Record<string, string>> => ({ key: `${index}`, label: `C${index}`, value: () => text }))
  mount(() => h('div', { style: `width: ${width}px` }, h(DataTable as Component, { rows: [{}, {}], columns: narrow })))
  // The table needs a moment to measure its place, so the headings are counted once its rows are
  // there.
  await expect.poll(() => page.getByRole('row').elements().length).toBeGreaterThan(1)
  expect(document.querySelectorAll('thead th')).toHaveLength(headings)
  expect(document.querySelector('table')!.offsetWidth).toBeLessThanOrEqual(width)
})

test('rows stand by several columns, groups by what their value means', () => {
  // The first and the last differ only in case, yet they are two stages. Grouping by the displayed
  // text without regard to case would merge them.
  const stages = ['Dry', 'Fresh', 'dry']
  const scored = [[2, 3], [1, 2], [0, 3], [1, 4], [0, 1]].map(([stage, score]) => ({ stage: stage!, score: score! }))
  const by: Column<(typeof scored)[number]>[] = [
    { key: 'Stage', label: 'Stage', kind: 'number', value: ({ stage }) => -stage, text: ({ stage }) => stages[stage]! },
    { key: 'score', label: 'Score', kind: 'number' },
  ]
  const told = (lines: Line<(typeof scored)[number]>[]) => lines.map(({ heading, row }) => heading ?? `${row.stage}:${row.score}`)
  // The score decides first, downwards. The two rows with score 3 are then parted by the stage:
  // 2:3 (-2) before 0:3.
  expect(told(arrange(scored, by, { orders: [{ key: 'score', descending: true }, { key: 'Stage' }] }))).toEqual(['1:4', '2:3', '0:3', '1:2', '0:1'])
  // Groups follow the value of their column, giving dry, Fresh, Dry; `orders` then sorts inside
  // each group, as 1:2 before 1:4.
  expect(told(arrange(scored, by, { orders: [{ key: 'score' }], groupBy: 'Stage' }))).toEqual(['dry', '2:3', 'Fresh', '1:2', '1:4', 'Dry', '0:1', '0:3'])
})

test('in a locked record a table is searched and opened, and its buttons change nothing', async () => {
  const removed = vi.fn()
  mount(() =>
    h(
      LockBlock,
      { locked: true },
      () =>
        h(
          DataTable as Component,
          { rows, columns, search: true },
          { child: ({ row }: { row: Row }) => `Born in ${row.group}`, actions: () => h('button', { onClick: removed }, 'Remove') },
        ),
    )
  )
  // The search leaves one row, so there is a single 'Details' button to tap. Searching and opening
  // must work in spite of the lock.
  await userEvent.type(page.getByRole('searchbox'), 'milking')
  await page.getByRole('button', { name: 'Details' }).click()
  await expect.element(page.getByText('Born in Milking')).toBeVisible()
  // `force` sends the click even if the button cannot be reached in the normal way, so it is the
  // lock that has to stop it.
  await page.getByText('Remove').click({ force: true })
  expect(removed).not.toHaveBeenCalled()
})

test('a signature is written, read back stroke for stroke, and undone', async () => {
  const state = show<string>(SignaturePad, { label: 'Farmer', style: 'width: 400px' }, '')
  const canvas = document.querySelector('canvas')!
  // Plays one stroke as pointer events: down at the first point, up at the last, moves between.
  // Points count from the canvas's corner, which is measured anew each time. The callers give the
  // last point twice, so that the stroke is drawn up to it before the pointer is lifted.
  const draw = (points: [number, number][]) => {
    const { left, top } = canvas.getBoundingClientRect()
    points.forEach(([x, y], index) => {
      const type = index === 0 ? 'pointerdown' : index === points.length - 1 ? 'pointerup' : 'pointermove'
      canvas.dispatchEvent(
        new PointerEvent(type, {
          clientX: left + x,
          clientY: top + y,
          buttons: type === 'pointerup' ? 0 : 1,
          isPrimary: true,
          pointerId: 1,
          bubbles: true,
          cancelable: true,
        }),
      )
    })
  }
  // Adds up all colour and opacity bytes. An empty canvas gives 0, and the same strokes drawn
  // again give the same sum.
  const ink = () => canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height).data.reduce((sum, part) => sum + part, 0)

  draw([[20, 40], [120, 90], [200, 30], [200, 30]])
  const one = state.value
  expect(one).toMatch(/^[^,]+,[\w-]+$/)
  draw([[220, 100], [300, 20], [300, 20]])
  const two = state.value
  const drawn = ink()
  // Lets the value go back to the pad before it is cleared; otherwise both changes would arrive in
  // one update.
  await nextTick()

  state.value = ''
  await nextTick()
  expect(ink()).toBe(0)
  state.value = two
  await nextTick()
  expect(ink()).toBe(drawn)
  // Reading a signature must not write it anew, or the form would count as changed.
  expect(state.value).toBe(two)
  // The strokes now come from the text alone, so undoing the last one shows that they were kept
  // apart; the result equals the text after the first stroke.
  await page.getByRole('button', { name: 'Undo' }).click()
  expect(state.value).toBe(one)
})

test('a locked block can be read but not changed, and hides what makes no sense there', async () => {
  const state = reactive({ locked: true, text: 'thin', score: 2, taps: 0 })
  mount(() => h(LockBlock, { locked: state.locked }, () => [
    h(TextField, { label: 'Comment', modelValue: state.text, 'onUpdate:modelValue': (now?: string | null) => (state.text = now ?? '') }),
    h(SliderField, { label: 'Score', max: 4, modelValue: state.score, 'onUpdate:modelValue': (now?: number | null) => (state.score = now ?? 0) }),
    h('button', { onClick: () => state.taps++ }, 'Plain'),
    h(HideOnLock, () => h('button', 'Add')),
  ]))
  // The same two clicks are made locked and unlocked. `force` keeps the test from waiting for a
  // control that is disabled, and the slider is hit near its start, which means 0.
  const use = async () => {
    await page.getByText('Plain').click({ force: true })
    await page.getByRole('slider').click({ force: true, position: { x: 2, y: 2 } })
  }
  await use()
  await expect.element(page.getByLabelText('Comment')).toBeDisabled()
  await expect.element(page.getByText('Add')).not.toBeInTheDocument()
  expect(state).toMatchObject({ score: 2, taps: 0 })

  state.locked = false
  // The unlocked state has to be rendered before the clicks.
  await nextTick()
  await use()
  await expect.element(page.getByLabelText('Comment')).toBeEnabled()
  await expect.element(page.getByText('Add')).toBeVisible()
  // Now the same clicks count, which shows that they did hit their targets while the block was
  // locked.
  expect(state).toMatchObject({ score: 0, taps: 1 })
})

test('a tap on its arrow brings the tabs for which a phone has no room', async () => {
  const names = ['Overview', 'Body Condition Scoring', 'Pregnant', 'Not pregnant', 'Calendar']
  const state = show(TabBar, { tabs: names.map((Name) => ({ ID: Name, Name })), style: 'width: 328px' }, 'Overview')
  // A tab is whole when its right edge lies within the 328 px of the bar. The exact name keeps
  // 'Pregnant' apart from 'Not pregnant'.
  const isWhole = (name: string): boolean => page.getByRole('tab', { name, exact: true }).element().getBoundingClientRect().right <= 328
  const arrow = () => document.querySelector('.tab-bar > .q-btn:last-child')
  await expect.poll(arrow).not.toBeNull()
  // Each name is cut off before the tap and whole after it, so one tap per step must be enough.
  // 'Not pregnant' is passed over, as it need not take a step of its own. Polling allows for a
  // scroll that takes time.
  for (const name of ['Body Condition Scoring', 'Pregnant', 'Calendar']) {
    expect(isWhole(name)).toBe(false)
    await userEvent.click(arrow()!)
    await expect.poll(() => isWhole(name)).toBe(true)
  }
  await page.getByRole('tab', { name: 'Calendar' }).click()
  expect(state.value).toBe('Calendar')
})
