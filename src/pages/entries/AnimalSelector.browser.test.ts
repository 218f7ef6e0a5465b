/*
 * Mounts the animal selector over a store with five groups and a lookup of 60 animals, and goes
 * through one long session with it. The test plays the parent: it holds the chosen animal and the
 * recorded ones in shallow refs, passes them in and takes the updates back. The steps build on
 * each other, since the animals saved early on are still there when the groups are opened.
 */
import { Quasar } from 'quasar'
import 'quasar/dist/quasar.css'
import '@/ui/theme.css'
import { page, userEvent } from 'vitest/browser'
import { expect, test } from 'vitest'
import { createApp, h, shallowRef } from 'vue'
import { _setRes } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { openStore } from '@/data/opening'
import { Management_Groups } from '@/data/tables'
import { nobody, type Chosen, type RecordedAnimal } from '@/logic/entries/animalSelector'
import { updateLookup } from '@/models/clients/animals'
import { Client } from '@/models/clients/Client'
import { currentClient } from '@/models/clients/current'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import AnimalSelector from './AnimalSelector.vue'

/**
 * `fields` comes last in the object, so a test can override the date or make a group historic.
 */
const storeGroup = (id: string, name: string, fields: object = {}): Promise<void> =>
  Management_Groups.put(['FARMER', id, JSON.stringify({ id, name, UserID: 'FARMER', DateModified: '2027-01-01', Historic: false, ...fields }), '', null])

test('brings up cow after cow by number, by list and by group, and the one before with one tap', async () => {
  usePlatform(scriptedPlatform())
  await _setRes('en')
  await openStore('vet', { base: 'https://practice.example/', live: 'https://practice.example/' })
  await storeGroup('g1', 'Dry cows')
  // Two groups share this name and differ in their dates. The list of groups is expected to show
  // the name once.
  await storeGroup('g2', 'Treatment Animal Selector', { DateModified: '2026-12-01' })
  await storeGroup('g3', 'Treatment Animal Selector')
  await storeGroup('g4', 'Sold', { Historic: true })
  await storeGroup('g5', 'Without animals')
  currentClient.value = new Client({ ID: 'c', UserID: 'farmer' })
  // Only 20, 40 and 60 are divisible by 20, so each of the first four groups has three animals,
  // and g5 has none.
  const groupsOf = (number: number): string[] => (number % 20 ? [] : ['g1', 'g2', 'g3', 'g4'])
  updateLookup(
    Array.from(
      { length: 60 },
      (_, index) =>
        ({
          ID: `a${index + 1}`,
          ManagementID: String(index + 1),
          AnimalID: `UK 1 ${700_000 + index}`,
          Sex: 'Female',
          DOB: '2020-01-01T00:00:00',
          Groups: groupsOf(index + 1),
        }) as AnimalRecord,
    ),
  )

  const recorded = shallowRef<RecordedAnimal[]>([])
  const opened: string[] = []
  const animal = shallowRef(nobody)
  // Both refs are read while rendering, so giving either a new value draws the selector again with
  // it.
  const selector = () =>
    h(AnimalSelector, {
      animal: animal.value,
      'onUpdate:animal': (now: Chosen) => void (animal.value = now),
      recorded: recorded.value,
      onOpen: (entry: string) => void opened.push(entry),
    })
  createApp(selector).use(Quasar, {}).mount(document.body.appendChild(document.createElement('div')))
  const tap = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name, exact: true }).first())
  const chosen = page.getByRole('textbox')
  // Does what a form does after saving: the animal joins the recorded ones with its result, and
  // the choice is emptied for the next. A new array is needed, because a shallow ref doesn't
  // notice a push.
  function save(text: string): void {
    recorded.value = [...recorded.value, { ...animal.value, text, entry: `entry of ${animal.value.UID}` }]
    animal.value = nobody
  }

  await tap('3')
  await tap('9')
  await expect.element(chosen).toHaveValue('39')
  save('2.75')
  await expect.element(chosen).toHaveValue('')
  // After 39 was saved, its successor can be tapped without typing digits.
  await tap(/^40/)
  await expect.element(chosen).toHaveValue('40')
  save('3.00')
  // The button that carries the saved result opens the entry instead of choosing the animal again.
  // The entry's name comes from the ID `a40`.
  await tap(/^40\s*3.00/)
  expect(opened).toEqual(['entry of a40'])

  await tap('Management Groups')
  // All 60 are female and born in 2020, so this group, which isn't in the store, holds every one
  // of them.
  await expect.element(page.getByRole('button', { name: /Females Over 24 months\s*60 animals/ })).toBeVisible()
  await userEvent.fill(page.getByRole('textbox', { name: 'Search' }), 'cow')
  expect(page.getByRole('dialog').getByRole('button', { name: 'animals' }).elements().map((group) => group.textContent.trim())).toEqual(['Dry cows3 animals'])
  await userEvent.fill(page.getByRole('textbox', { name: 'Search' }), '')
  expect(page.getByRole('dialog').getByRole('button', { name: 'Treatment Animal Selector' }).elements()).toHaveLength(1)
  await tap(/^Dry cows/)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: /^20/ })).toBeVisible()
  // Animal 40 comes twice: once among the three of the group, and once more after them.
  expect(page.getByRole('button', { name: /^\d\d\s/ }).elements().map((tile) => tile.textContent.trim().slice(0, 2))).toEqual(['20', '40', '60', '40'])
})
