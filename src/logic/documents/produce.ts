import { shallowRef } from 'vue'
import { long } from '@/core/dates'
import { BrisvoErrorHandler, tryAddBreadcrumb } from '@/core/errors'
import { during } from '@/core/progress'
import { localeOf, res, textsOf, type Texts } from '@/core/texts'
import { branch } from '@/data/branch'
import { readNames } from '@/data/libraries/load'
import { reportLanguages } from '@/data/user/reportLanguages'
import { signature } from '@/data/user/signature'
import { addressLines } from '@/models/clients/Address'
import type { About } from './about'
import type { Head, Paper } from './content'
import { subjectOf, type DocumentKind, type Inputs } from './kinds'
import { draw } from './paper/draw'

/** One document at a time: buttons that start another one wait. */
export const producing = shallowRef(false)

/** Pictures are stored with and without what makes them an address. */
export const picture = (base64: string): string => (base64.startsWith('data:') ? base64 : `data:image/png;base64,${base64}`)

function headOf({ client }: About, texts: Texts): Head {
  return {
    logo: branch.value?.Logo ? picture(branch.value.Logo) : undefined,
    branch: branch.value?.Branch ?? branch.value?.Name ?? '',
    branchAddress: branch.value ? addressLines(branch.value.Name, branch.value, texts) : [],
    clientAddress: client ? addressLines(client.FullName, client.Address, texts) : [],
  }
}

const dated = (title: string, { date }: About): string => `${title} (${long(date)})`

const titleOf = ({ title, undated }: DocumentKind, about: About, texts: Texts): string | undefined =>
  title && (undated ? title(texts) : dated(title(texts), about))

/** What stands above a document on screen, and the name of its file: among others it has to be found again. */
export async function nameOf(kind: DocumentKind, about: About): Promise<string> {
  const texts = await textsOf(reportLanguages.ReportRes)
  const subject = subjectOf([kind], texts)
  return kind.undated ? dated(subject, about) : (titleOf(kind, about, texts) ?? subject)
}

type Words = Pick<Inputs, 'notes' | 'subject' | 'isOut'>

async function paperOf(kind: DocumentKind, about: About, words: Words, texts: Texts): Promise<Paper> {
  const head = headOf(about, texts)
  const isSigned = signature.ReportFooter && signature.SignatureImage && !kind.unsigned
  const sections = await kind.sections({ about, texts, locale: localeOf(texts), ...words })
  // One that begins by turning the page has it turned from the start: the title alone fills none.
  const turned = sections[0]?.kind === 'page' ? sections[0] : null
  return {
    format: kind.format ?? 'a4',
    orientation: turned?.orientation ?? kind.orientation,
    head: kind.head?.(head, { about, texts }) ?? head,
    title: titleOf(kind, about, texts),
    isAddressFirst: kind.isAddressFirst,
    sections: turned ? sections.slice(1) : sections,
    signature: isSigned ? { image: picture(signature.SignatureImage!), title: signature.Title } : undefined,
    page: texts.Page,
    notice: kind.notice?.(texts),
    signs: { '♀': texts.Female, '♂': texts.Male },
    isFrench: localeOf(texts).startsWith('fr'),
  }
}

/**
 * The documents as PDF files, in the language chosen for reports. Null when there is none; the user has been told then.
 * `as` says in the usage log what they are for.
 */
export async function produce(kinds: readonly DocumentKind[], about: About, words: Words, as: 'PrintReport' | 'EmailReport'): Promise<Blob[] | null> {
  if (producing.value) return null
  producing.value = true
  try {
    return await during(res.Exporting, async () => {
      const texts = await textsOf(reportLanguages.ReportRes)
      await readNames(texts)
      const files: Blob[] = []
      for (const kind of kinds) {
        tryAddBreadcrumb(as, kind.logged ?? kind.name)
        files.push(await draw(await paperOf(kind, about, words, texts)))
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
