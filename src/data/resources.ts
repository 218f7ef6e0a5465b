import { availableLanguages } from '@/core/texts'
import { platform } from '@/platform'
import { post } from './server'

const folder = 'Brisvo/Resources'

/** Removes what the practice sent besides data: dictionaries and other resources. The shipped ones serve again. */
export const deleteResources = (): Promise<void> => platform.files.remove(folder)

/** Fetches the texts that the practice has changed. They show from the next start on. */
export const fetchResources = () => post('GetResources', { cultures: availableLanguages.flatMap(({ Countries }) => Countries.map(({ ID }) => ID)).join(',') })

export async function storeResources({ Resources }: { Resources: Record<string, Record<string, string>> }): Promise<void> {
  for (const [locale, texts] of Object.entries(Resources)) {
    // The name becomes part of a path.
    if (/^[a-z]{2}(-[a-z]{2})?$/.test(locale)) await platform.files.write(`${folder}/${locale}.json`, JSON.stringify(texts))
  }
}
