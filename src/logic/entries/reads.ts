import { onScopeDispose } from 'vue'
import { toast } from '@/core/dialogs'
import { BrisvoErrorHandler } from '@/core/errors'
import { progress } from '@/core/progress'
import { format, res } from '@/core/texts'
import { pause } from '@/core/values'
import { _getAnimal, getAnimalByTag, keepBeside, type Animal } from '@/models/clients/animals'
import { findTagElsewhere, lookupLoaded } from '@/models/clients/animalStore'
import { findReader } from '../devices/reader'
import { takeTags } from '../devices/tags'

/** A visit has the animals of its own farms alone; a cow may have strayed from another one of the client's. */
async function wearerOf(tag: string): Promise<Animal | null> {
  const own = getAnimalByTag(tag)
  if (own) return own
  const record = await findTagElsewhere(tag)
  if (!record) return null
  keepBeside([record])
  return _getAnimal(record.ID)
}

/** What covers the page: a dialog or a menu. */
const covers = '.q-dialog--modal, .q-drawer--on-top:not(.q-layout--prevent-focus)'

function isOnTop(element: Element | null | undefined): boolean {
  const top = [...document.querySelectorAll(covers)].at(-1)
  return !!element?.getClientRects().length && (!top || top.contains(element))
}

/** What was typed counts first, as it does before a tap. Who types a number for each animal goes on in the same field. */
async function afterTyping(act: () => void): Promise<void> {
  const field = document.activeElement
  if (field instanceof HTMLElement) field.blur()
  await pause(0)
  act()
  await pause(0)
  if (field instanceof HTMLInputElement && /numeric|decimal/.test(field.inputMode) && isOnTop(field)) field.focus()
}

/** Takes the animals whose tags are read, as long as the element is in sight and nothing lies over it. One after the other, and none before the herd is there. */
export function useReads(element: () => Element | null | undefined, take: (animal: Animal) => void): void {
  let turn = Promise.resolve()
  const isReady = (): boolean => isOnTop(element())

  async function find(tag: string): Promise<void> {
    await lookupLoaded()
    const animal = await wearerOf(tag)
    // Something is being saved: taps have to wait, too.
    while (progress.blocked.value) await pause(20)
    if (!isReady()) return
    if (animal) await afterTyping(() => take(animal))
    else toast.again('warning', format(res.NoAnimalOfThisClientWearsTheTagFORMATO0FORMATC, tag))
  }

  onScopeDispose(takeTags({ isReady, take: (tag) => void (turn = turn.then(() => find(tag)).catch(BrisvoErrorHandler)) }))
  void findReader()
}
