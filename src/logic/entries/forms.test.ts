/*
 * Checks that `ofKinds` adds up the records of several kinds, marks each item with its form and
 * hands a deletion to the kind that holds the ID.
 */
import { expect, test } from 'vitest'
import { Task } from '@/models/tasks/Task'
import { ofKinds, type KindForm } from './forms'

test('of several kinds, each deletes what it has recorded in its own way', async () => {
  const removed: string[] = []
  const kind = (code: string, ...ids: string[]) =>
    ({
      records: {
        items: () => ids.map((ID) => ({ ID, payload: {} })),
        count: () => ids.length,
        remove: async (_task: Task, id: string) => void removed.push(`${code} ${id}`),
      },
    }) as unknown as KindForm
  const protocols = kind('PRO', 'c')
  const records = ofKinds(() => [kind('EXDX', 'a', 'b'), kind('TSA'), protocols])
  const task = new Task()
  expect([records.count(task), records.items(task).at(-1)]).toEqual([3, { ID: 'c', payload: {}, form: protocols }])
  // C finds c, as case doesn't matter, and is passed on as given. No kind holds the last ID, so
  // nothing happens.
  for (const id of ['C', 'a', 'gone']) await records.remove(task, id)
  expect(removed).toEqual(['PRO C', 'EXDX a'])
})
