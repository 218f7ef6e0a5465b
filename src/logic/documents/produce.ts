import { shallowRef } from 'vue'
import { long, localText } from '@/core/dates'
import { BrisvoErrorHandler, tryAddBreadcrumb } from '@/core/errors'
import { during } from '@/core/progress'
import { getDefaultLanguageCode, res, textsOf, type Texts } from '@/core/texts'
import { branch } from '@/data/branch'
import { settings } from '@/data/user/settings'
import { addressLines } from '@/models/clients/Address'
import { getCurrentClient } from '@/models/clients/current'
import { taskModel } from '@/models/tasks/current'
import type { Head, Paper } from './content'
import { subjectOf, type DocumentKind } from './kinds'
import { draw } from './paper/draw'

/** One document at a time: buttons that start another one wait. */
export const producing = shallowRef(false)

/** Pictures are stored with and without what makes them an address. */
export const picture = (base64: string): string => (base64.startsWith('data:') ? base64 : `data:image/png;base64,${base64}`)

function headOf(texts: Texts): Head {
  const client = getCurrentClient()
  return {
    logo: branch.value?.Logo ? picture(branch.value.Logo) : undefined,
    branch: branch.value?.Branch ?? branch.value?.Name ?? '',
    branchAddress: branch.value ? addressLines(branch.value.Name, branch.value, texts) : [],
    clientAddress: client ? addressLines(client.FullName, client.Address, texts) : [],
  }
}

const dated = (title: string): string => `${title} (${long(taskModel.value?.ScheduledStartDate ?? localText())})`

const titleOf = ({ title, undated }: DocumentKind, texts: Texts): string | undefined => title && (undated ? title(texts) : dated(title(texts)))

/** What stands above a document on screen, and the name of its file: among others it has to be found again. */
export async function nameOf(kind: DocumentKind): Promise<string> {
  const texts = await textsOf(settings.ReportRes)
  const subject = subjectOf([kind], texts)
  return kind.undated ? dated(subject) : (titleOf(kind, texts) ?? subject)
}

async function paperOf(kind: DocumentKind, notes: string): Promise<Paper> {
  const texts = await textsOf(settings.ReportRes)
  const isSigned = settings.ReportFooter && settings.SignatureImage && !kind.unsigned
  return {
    format: kind.format ?? 'a4',
    orientation: kind.orientation,
    head: headOf(texts),
    title: titleOf(kind, texts),
    isAddressFirst: kind.isAddressFirst,
    sections: await kind.sections({ texts, locale: getDefaultLanguageCode(settings.ReportRes), notes }),
    signature: isSigned ? { image: picture(settings.SignatureImage!), title: settings.Title } : undefined,
    page: texts.Page,
  }
}

/**
 * The documents as PDF files, in the language chosen for reports. Null when there is none; the user has been told then.
 * `as` says in the usage log what they are for.
 */
export async function produce(kinds: readonly DocumentKind[], notes: string, as: 'PrintReport' | 'EmailReport'): Promise<Blob[] | null> {
  if (producing.value) return null
  producing.value = true
  try {
    return await during(res.Exporting, async () => {
      const files: Blob[] = []
      for (const kind of kinds) {
        tryAddBreadcrumb(as, kind.logged ?? kind.name)
        files.push(await draw(await paperOf(kind, notes)))
      }
      return files
    })
  } catch (failure) {
    BrisvoErrorHandler(failure)
    return null
  } finally {
    producing.value = false
  }
}
