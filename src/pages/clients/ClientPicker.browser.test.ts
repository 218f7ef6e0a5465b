/*
 * Mounts the client picker by itself, with a small parent that holds the chosen client, and types
 * into it. One client is stored the way a download would deliver it, then searched for, chosen and
 * typed over.
 */
import { Quasar } from 'quasar'
import 'quasar/dist/quasar.css'
import { page, userEvent } from 'vitest/browser'
import { expect, test } from 'vitest'
import { createApp, h, shallowRef } from 'vue'
import { session } from '@/core/session'
import { _setRes } from '@/core/texts'
import { openStore } from '@/data/opening'
import type { Client } from '@/models/clients/Client'
import { clientsDownload } from '@/models/clients/store'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import ClientPicker from './ClientPicker.vue'

test('three letters find a client, whose name shows as it is; the value is the record', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  session.currentPractice = 'P'
  // The markup in the forename must appear as plain characters, in the option as well as in the
  // field.
  const stored = { ID: 'picked', Forename: '<b>x</b>', Surname: 'Mühle', Holdings: [{ ID: 'h', Name: 'Home', Animals: 3 }], Address: { Line1: 'Mill Lane' } }
  await clientsDownload.store({ Clients: new TextEncoder().encode(JSON.stringify([stored])).buffer, DeletedClients: [] }, null)
  const client = shallowRef<Client | null>(null)
  // The picker doesn't keep its own value: each update goes to the ref and comes back as
  // modelValue.
  createApp(() => h(ClientPicker, { modelValue: client.value, 'onUpdate:modelValue': (now: Client | null) => void (client.value = now) })).use(Quasar, {})
    .mount(document.body.appendChild(document.createElement('div')))

  const field = page.getByRole('combobox')
  await userEvent.fill(field, 'mu')
  // Two letters are too few to search with.
  expect(page.getByRole('option').elements()).toHaveLength(0)
  // Found without the umlaut and the capital: muh matches Mühle.
  await userEvent.fill(field, 'muh')
  await expect.element(page.getByRole('option')).toHaveTextContent(/<b>x<\/b> Mühle\s*Home \(3\)\s*Mill Lane/)
  await userEvent.click(page.getByRole('option'))
  await expect.element(field).toHaveValue('<b>x</b> Mühle')
  expect(client.value).toMatchObject({ ID: 'picked', Holdings: [{ Name: 'Home' }] })
  await userEvent.fill(field, 'm')
  // Typing over a chosen name drops the record at once, so the value can't differ from what the
  // field shows.
  expect(client.value).toBeNull()
})
