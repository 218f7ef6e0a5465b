/*
 * Checks against a real store that editing a group never loses animals outside the farm being
 * visited, and that groups open only with the whole herd read. Thirteen cows of one client are
 * written once, and both tests work on those rows. The first runs three kinds of group through the
 * editor and reads back what was stored; the second changes the rows and opens the groups from
 * there.
 */
import { beforeAll, expect, test } from 'vitest'
import { session } from '@/core/session'
import { libraryCulture } from '@/core/texts'
import type { GroupRecord } from '@/data/contract/groups'
import { openStore } from '@/data/opening'
import { read, write } from '@/data/store'
import { Animals, Management_Groups } from '@/data/tables'
import { closeLookup, loadLookup } from '@/models/clients/animalStore'
import { Client } from '@/models/clients/Client'
import { currentClient } from '@/models/clients/current'
import { groupRecord, groups, loadGroups, membersOf, readWholeHerd } from '@/models/clients/groups'
import { ruleOn } from '@/models/clients/rules'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { conditionFields } from '@/static/conditions'
import { GroupEditor, groupsDialog, openGroups } from './groups'

/**
 * Two digits fill up the last block of the ID: 7 becomes 07. Numbers above 99 would make it too
 * long.
 */
const cow = (number: number): string => `00000000-0000-4000-8000-0000000000${String(number).padStart(2, '0')}`
const cows = Array.from({ length: 13 }, (_, index) => cow(index + 1))

beforeAll(async () => {
  usePlatform(scriptedPlatform())
  await openStore('vet', { base: 'https://practice.example/', live: 'https://live.example/' })
  Object.assign(session, { currentUser: 'VET', isBrisvo: true })
  // Seven live on one farm, six on the other.
  await write(cows.map((ID, index) => {
    const animal = {
      ID,
      ClientID: 'C',
      HoldingID: index < 7 ? 'HOME' : 'HILL',
      AnimalID: `UK ${index}`,
      ManagementID: String(index),
      Sex: 'Female',
      Status: 'Live',
      BreedCode: 'HF',
    }
    // The values stand both in columns and in the JSON of Data. A column without a value here
    // becomes null.
    const row: Record<string, string | number> = { ...animal, Historic: 0, Data: JSON.stringify(animal) }
    return Animals.insertion(Animals.columns.map((column) => row[column] ?? null) as unknown as Parameters<typeof Animals.insertion>[0])
  }))
})

test('a group keeps its animals on all farms, whoever edits it on a visit to one', async () => {
  const children = [ruleOn(conditionFields.find(({ label }) => label === 'BreedCode')!, '==', 'HF')]
  // One kind for each way to belong: picked by hand, a stored list without either flag, and rules
  // that are kept up to date and start with no stored animals. The breed rule fits all thirteen
  // cows.
  const kinds = { picked: { Basic: true, animals: cows }, listed: { animals: cows }, ruled: { UptoDate: true, children } }
  await write(
    Object.entries(kinds).map(([id, fields]) =>
      Management_Groups.insertion(['FARMER', id, JSON.stringify(groupRecord({ id, name: id, UserID: 'FARMER', Visible: true, ...fields })), '', null])
    ),
  )
  currentClient.value = Object.assign(new Client(), { ID: 'C', UserID: 'farmer' })
  // Only the seven cows at HOME are asked for here; the other six have to come from readWholeHerd.
  await loadLookup('C', ['home'])
  await Promise.all([loadGroups(), readWholeHerd()])

  const edit = async (id: string, change: Partial<GroupRecord>) => {
    const editor = new GroupEditor(groups.value.find(({ ID }) => ID === id)!.record)
    // Counted before the change, so a loss on opening can be told from a loss on saving.
    const shown = editor.members.length
    Object.assign(editor.pending, change)
    await editor.save()
    const [row] = await read<{ Data: string; Edited: string }>('SELECT Data, Edited FROM Sync_Management_Groups WHERE ID = ?', [id.toUpperCase()])
    return [shown, (JSON.parse(row!.Data) as GroupRecord).animals.length, Object.keys(JSON.parse(row!.Edited) as object).join()]
  }
  // The third value shows that a new name marks no other field as edited: the animals are not sent
  // along with it.
  expect(await edit('picked', { name: 'Lame' })).toEqual([13, 13, 'name'])
  expect(await edit('listed', { name: 'Lame too' })).toEqual([13, 13, 'name'])
  // Its stored list was empty. Because the record was still up to date when opened, the rules
  // decide one last time, and the thirteen they find are written down.
  expect((await edit('ruled', { UptoDate: false })).slice(0, 2)).toEqual([13, 13])
  // Forms offer those of the visit's farm.
  expect(Object.keys(kinds).map((id) => membersOf(id).length)).toEqual([7, 7, 7])

  // "1,5" days are no number of days, and without their rule the group would be larger.
  const editor = new GroupEditor(groups.value.find(({ ID }) => ID === 'ruled')!.record)
  // The added rule changes the tree, so the rules decide who is shown. There is a name and there
  // are thirteen members, so it is the unread number that makes save give null.
  editor.pending.children = [...children, ruleOn(conditionFields.find(({ Type }) => Type === 'int')!, '<', NaN)]
  expect([editor.members.length, await editor.save()]).toEqual([13, null])
})

test('groups open with their whole herd, though it is still being read', async () => {
  await write([{ sql: "UPDATE Animals SET DateModified = '2027-01-02T00:00:00.0000000', Culture = ?", params: [libraryCulture()] }])
  // The dialog's show is replaced at once, before openGroups runs, and counts at the very moment
  // of opening. Counting after openGroups would miss a herd that arrives late.
  const shown = new Promise<number>((resolve) => {
    // Only the animals know who belongs to it.
    groupsDialog.show = () => resolve(new GroupEditor(groupRecord({ id: 'named', UserID: 'FARMER' })).members.length)
  })
  // The group itself has neither a list nor the up-to-date flag, so the editor has to gather its
  // members from the herd.
  await write([{ sql: "UPDATE Animals SET Data = json_set(Data, '$.Groups', json('[\"named\"]'))", params: [] }])
  closeLookup()
  await openGroups()
  expect(await shown).toBe(13)
})
