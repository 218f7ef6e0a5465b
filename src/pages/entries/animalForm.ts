import { h } from 'vue'
import { registerForm, type AnimalEntryForm, type EntryForm } from '@/logic/entries/forms'
import { madeFor, type AnimalForm } from '@/models/entries/AnimalForm'

/** What the pages of these forms load. */
const loads: (() => Promise<unknown>)[] = []

/** A form about one animal at a time with its page, which is the same for all of them and shows the fields of this one. */
export function withPage<Form extends AnimalForm>(form: AnimalEntryForm<Form>): AnimalEntryForm<Form> & EntryForm<Form> {
  async function load() {
    const [{ default: EntryPage }, parts] = await Promise.all([import('./EntryPage.vue'), form.load()])
    complete.make = (payload) => madeFor(form.type, () => parts.make(payload))
    return { EntryPage, parts: { ...parts, make: complete.make } }
  }
  const complete: AnimalEntryForm<Form> & EntryForm<Form> = {
    ...form,
    async page(id) {
      const { EntryPage, parts } = await load()
      return { default: () => h(EntryPage, { form, parts, id } as never) }
    },
  }
  loads.push(load)
  return complete
}

export function registerAnimalForm<Form extends AnimalForm>(form: AnimalEntryForm<Form>): AnimalEntryForm<Form> {
  registerForm(withPage(form))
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
