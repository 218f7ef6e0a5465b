/*
 * Tests the inbox on a wide screen, where the list and the opened item are used side by side.
 * Before each test the alerts and visits are deleted, the same four items are received and the
 * filters are put back, as that state lives outside the page. The tests then tick, search, open
 * and answer items, and check the outcome in the tables or in the current alert.
 */
import '@/ui/theme.css'
import { page } from 'vitest/browser'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { speaker } from '@/core/dialogs'
import { addRoute, appRouting } from '@/core/routing'
import { layout, layoutFor } from '@/core/screen'
import type { ReceivedAlert } from '@/data/contract/alerts'
import { read, write } from '@/data/store'
import { _getSettings } from '@/data/user/settings'
import { inbox, setAlertType } from '@/logic/alerts/inbox'
import { currentAlert } from '@/logic/alerts/item'
import { findAlert } from '@/models/alerts/store'
import { _getClient } from '@/models/clients/store'
import { viewModel } from '@/models/user/TaskManager'
import { AlertCats, alertDuration } from '@/static/alerts'
import { receiveAlerts } from '../../../test/fixtures/alerts'
import { openApp, showScreens } from '../../../test/fixtures/app'
import Inbox from './Inbox.vue'

/**
 * The ID doubles as the title, so an item can be found on the screen by the name it has here.
 */
const item = (ID: string, fields: Partial<ReceivedAlert>): ReceivedAlert => ({ ID, Title: ID, Date: new Date().toISOString(), ...fields })
/**
 * One item has a client. The signed prescription has none, which is what keeps it from being sent.
 */
const items = [
  item('A cow', { IsAlert: true, ClientID: 'HILL' }),
  item('B calf', { IsAlert: true }),
  item('C calf', { IsAlert: true }),
  item('D tubes', { IsPrescription: true, SignatureImage: 'data:image/png;base64,AAAA' }),
]

const tap = (name: string) => page.getByRole('button', { name, exact: true }).click()
const open = (title: string) => page.getByRole('button', { name: title }).first().click()

beforeAll(async () => {
  await page.viewport(1280, 800)
  // The shared layout is filled in for the same size as the viewport, before the app is opened.
  Object.assign(layout, layoutFor(1280, 800))
  await openApp()
  await _getSettings()
  speaker.ask = async () => 0
  const client = { ID: 'HILL', Surname: 'Hill', Phone: '0123', Email: 'hill@farm.example' }
  await write([{ sql: "INSERT OR REPLACE INTO Clients (PracticeID, ID, Data) VALUES ('P', 'HILL', ?)", params: [JSON.stringify(client)] }], '')
  addRoute('#Alerts', { page: async () => ({ default: Inbox }) })
  showScreens()
})

beforeEach(async () => {
  await write(['Alerts', 'Tasks'].map((name) => ({ sql: `DELETE FROM ${name}`, params: [] })), '')
  await receiveAlerts(items)
  // Period and type would otherwise carry over from the test before and could hide some of the
  // items.
  viewModel.AlertDuration = alertDuration.Today
  setAlertType('ALL')
  await appRouting.run('#Alerts')
})

test('of the ticked items, those that a search hides stay', async () => {
  await page.getByRole('checkbox', { name: 'Select All' }).click()
  // All four are ticked by now. The search leaves the two calves on the screen, and the rejection
  // must reach no more than those.
  await page.getByPlaceholder('Search').fill('calf')
  await expect.element(page.getByText('A cow')).not.toBeInTheDocument()
  await tap('Reject')
  // Stored IDs are in capitals, hence B CALF for the item B calf.
  await expect.poll(() => read("SELECT ID FROM Alerts WHERE IsArchive = 'true' ORDER BY ID")).toEqual([{ ID: 'B CALF' }, { ID: 'C CALF' }])
})

test('an item that leaves the unread ones by being opened still leads on to the next', async () => {
  inbox.category = AlertCats.Unread
  await open('B calf')
  // Opening the item marks it as read, so it drops out of the list. Next must still know where it
  // was and go on to C calf.
  await expect.element(page.getByRole('checkbox', { name: 'B calf' })).not.toBeInTheDocument()
  await tap('Next')
  await expect.poll(() => currentAlert.value?.Title).toBe('C calf')
})

test('two quick taps make one visit, and a prescription of nobody is not sent', async () => {
  await open('A cow')
  await page.getByRole('button', { name: 'Create Task' }).last().dblClick()
  // Polling ends at the first match, so this proves a visit was made and that there was one at
  // that moment.
  await expect.poll(() => read('SELECT ID FROM Tasks')).toHaveLength(1)
  await open('D tubes')
  await tap('Send')
  await expect.element(page.getByRole('dialog', { name: 'Attach a Client' })).toBeVisible()
  // Asking for a client comes before any change: the item is neither complete nor marked as
  // emailed.
  expect(await findAlert('D tubes')).toMatchObject({ IsComplete: false, EmailPrescription: false })
})

test('a call takes nothing from the client: no emptied number, and no address that is none', async () => {
  await open('A cow')
  await tap('Contact Client')
  const dialog = page.getByRole('dialog')
  await expect.element(dialog.getByLabelText('Phone').first()).toHaveValue('0123')
  // An emptied field isn't a wish to delete: the stored 0123 has to outlast it.
  await dialog.getByLabelText('Phone').first().fill('')
  await dialog.getByLabelText('Email Address').first().fill('hill')
  await tap('Contacted')
  // An address without a domain holds back the whole dialog, so it is still open for the
  // correction.
  await expect.element(dialog.getByText('Email is not valid')).toBeVisible()
  await dialog.getByLabelText('Email Address').first().fill('new@farm.example')
  await tap('Contacted')
  // The new address is stored, the emptied phone number isn't.
  await expect.poll(() => _getClient('HILL')).toMatchObject({ Phone: '0123', Email: 'new@farm.example' })
})
