import { h } from 'vue'
import { registerForm, type AnimalEntryForm } from '@/logic/entries/forms'
import type { AnimalForm } from '@/models/entries/AnimalForm'

/** What the pages of these forms load. */
const loads: (() => Promise<unknown>)[] = []

/** Registers a form about one animal at a time. All of them have the same page, which shows the fields of this one. */
export function registerAnimalForm<Form extends AnimalForm>(form: AnimalEntryForm<Form>): AnimalEntryForm<Form> {
  async function load() {
    const [{ default: EntryPage }, parts] = await Promise.all([import('./EntryPage.vue'), form.load()])
    registered.make = parts.make
    return { EntryPage, parts }
  }
  const registered = registerForm({
    ...form,
    async page() {
      const { EntryPage, parts } = await load()
      return { default: ({ parameter }: { parameter: string | null }) => h(EntryPage, { form, parts, id: parameter } as never) }
    },
  })
  loads.push(load)
  return form
}

/** Until the screen has nothing to do. Safari doesn't tell. */
const idle = (): Promise<unknown> => new Promise((resolve) => ('requestIdleCallback' in window ? requestIdleCallback(resolve) : setTimeout(resolve, 200)))

let warmingUp = false
export const isWarmingUp = (): boolean => warmingUp

/** Loads one form after the other while nobody needs the processor, so that the first tap on one opens it at once. */
export async function warmUp(): Promise<void> {
  warmingUp = true
  try {
    for (const load of loads) {
      await idle()
      await load()
    }
  } finally {
    // Where one file can't be loaded, the others say so a moment later.
    setTimeout(() => (warmingUp = false), 5000)
  }
}
