import { h } from 'vue'
import { registerForm, type AnimalEntryForm } from '@/logic/entries/forms'
import type { AnimalForm } from '@/models/entries/AnimalForm'

/** Registers a form about one animal at a time. All of them have the same page, which shows the fields of this one. */
export function registerAnimalForm<Form extends AnimalForm>(form: AnimalEntryForm<Form>): AnimalEntryForm<Form> {
  registerForm({
    ...form,
    async page() {
      const [{ default: EntryPage }, parts] = await Promise.all([import('./EntryPage.vue'), form.load()])
      return { default: ({ parameter }: { parameter: string | null }) => h(EntryPage, { form, parts, id: parameter } as never) }
    },
  })
  return form
}
