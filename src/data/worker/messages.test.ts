/*
 * Sends a nested answer through structuredClone with the list from bytesIn, which must name a
 * buffer once although the answer holds it twice.
 */
import { expect, test } from 'vitest'
import { bytesIn } from './messages'

test('large answers change hands wherever they stand, each once', () => {
  const [tasks, clients] = [new ArrayBuffer(8), new ArrayBuffer(8)]
  const sent = ['task', [{ Tasks: tasks, DeletedTasks: [1], Culture: null }, [tasks, new Uint8Array(clients)]]]
  expect(structuredClone(sent, { transfer: bytesIn(...sent) })).toHaveLength(2)
  expect([tasks.byteLength, clients.byteLength]).toEqual([0, 0])
})
