// Two devices go on with one visit, and the practice makes one of what they send.
import { unite, type Copy } from '../../practice/recorded'
import { copyOf, tablesNow, useDevice } from './device'
import type { Visit } from './entering'
import { goThrough, type Fault, type Outcome } from './shrink'

type Device = 'phone' | 'tablet'

/** Without a device it comes before they part. */
export type Shared<Step> = Step & { device?: Device }

/** `compare` gets the visit as it is after all these steps, whichever copy has come first. */
export async function onTwoDevices<Step extends { does: string }>(
  visit: Visit,
  steps: readonly Shared<Step>[],
  perform: (step: Shared<Step>, before: readonly Shared<Step>[]) => Promise<void>,
  compare: (united: Copy, done: readonly Shared<Step>[]) => readonly Fault[],
): Promise<Outcome<Shared<Step>>> {
  const failed: Fault[] = []
  const go = async (device: Device | undefined, known: readonly Shared<Step>[]): Promise<readonly Shared<Step>[]> => {
    const own = steps.filter((step) => step.device === device)
    const { faults, done } = await goThrough(own, (step, before) => perform(step, [...known, ...before]))
    failed.push(...faults)
    return done
  }
  const common = await go(undefined, [])
  const [tables, base] = [tablesNow(), copyOf(visit.task.getID())]
  const done = [...common]
  const copies: Copy[] = []
  for (const device of ['phone', 'tablet'] as const) {
    useDevice(tables)
    await visit.reopen()
    done.push(...(await go(device, common)))
    copies.push(copyOf(visit.task.getID()))
  }
  const orders = [copies, copies.toReversed()]
  return { faults: [...failed, ...orders.flatMap(([first, second]) => compare(unite(unite(base, first!, base), second!, base), done))], done }
}
