import { computed } from 'vue'
import { RecordError } from '@/core/errors'
import { availableLanguages, getDefaultLanguageCode, libraryCulture, onLanguage, resCode, type Language } from '@/core/texts'
import { _getStaticCultures } from '../libraries/load'
import { registerSettings, settings } from './settings'

/** In which languages the user writes reports. `ReportRes` is the next one's; it follows the language on screen. */
export const { now: reportLanguages } = registerSettings(
  ({ Res }) => ({
    ReportRes: Res ? getDefaultLanguageCode(Res) : resCode,
    ResCodeToRevert: null as string | null,
    IsRevertingRes: false,
    SetReportRes: false,
    AvailableReportLanguages: [] as Language[],
    ReportLanguages: [] as string[],
  }),
  ['ReportRes', 'ResCodeToRevert', 'IsRevertingRes', 'SetReportRes', 'AvailableReportLanguages'],
)

onLanguage((code) => void (reportLanguages.ReportRes = code))

/** What pickers of a report's language offer: the language on screen is always there. */
export const AvailableReportLanguagesSafe = computed((): Language[] => {
  const isCurrent = (country: { ID: string }) => libraryCulture(country.ID) === libraryCulture(settings.Res)
  const { AvailableReportLanguages } = reportLanguages
  if (AvailableReportLanguages.some((language) => language.Countries.some(isCurrent))) return AvailableReportLanguages
  return narrowed(isCurrent)
})

export async function toggleReportLanguage(code: string): Promise<void> {
  const { ReportLanguages } = reportLanguages
  const others = ReportLanguages.filter((known) => known !== code)
  reportLanguages.ReportLanguages = others.length < ReportLanguages.length ? others : [...others, code]
  await settings.clearMuliLanguageLibrary()
}

/** Each code followed by ",", the language on screen last or, on demand, not at all. */
export function getReportLanguageCodes(excludeCurrent = false): string {
  const { Res } = settings
  const isOther = (code: string) => (excludeCurrent ? libraryCulture(code) !== libraryCulture(Res) : code !== Res)
  const codes = [...new Set(reportLanguages.ReportLanguages)].filter(isOther)
  return [...codes, ...(excludeCurrent ? [] : [Res])].map((code) => `${code},`).join('')
}

/** Offers the chosen languages whose libraries are on the device. */
export function setAvailableReportLanguages(cultures: readonly (string | null)[]): void {
  const present = convertEnLanguages(cultures)
  const wanted = convertEnLanguages([...reportLanguages.ReportLanguages, settings.Res])
  reportLanguages.AvailableReportLanguages = narrowed(({ ID }) => present.includes(libraryCulture(ID)) && wanted.includes(libraryCulture(ID)))
}

/** When the libraries can't be read, the list stays as it was. */
export async function updateAvailableReportLanguages(): Promise<void> {
  try {
    setAvailableReportLanguages(await _getStaticCultures())
  } catch (failure) {
    RecordError(failure)
  }
}

export async function ensureAvailableReportLanguagesExist(): Promise<void> {
  if (!reportLanguages.AvailableReportLanguages.length) await updateAvailableReportLanguages()
}

/** The app's languages with only those countries, and none without one. */
const narrowed = (offered: (country: { ID: string }) => boolean): Language[] =>
  availableLanguages.map((language) => ({ ...language, Countries: language.Countries.filter(offered) })).filter((language) => language.Countries.length)

/** Libraries have one English for all its countries. */
export const convertEnLanguages = (codes: readonly (string | null | undefined)[]): string[] => [
  ...new Set(codes.filter((code) => !!code).map((code) => libraryCulture(code!))),
]
