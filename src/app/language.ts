import 'dayjs/locale/de'
import 'dayjs/locale/en-gb'
import 'dayjs/locale/es'
import 'dayjs/locale/fr'
import 'dayjs/locale/nl'
import 'dayjs/locale/pt'
import { dayjs } from '@/core/dates'
import { ask, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { mayLeave } from '@/core/leaving'
import { fullScreenProgress } from '@/core/progress'
import { libraryCulture, onLanguage, res, resCode } from '@/core/texts'
import { post } from '@/data/server'
import { settings } from '@/data/user/settings'
import { restartApp } from '@/data/user/users'
import { platform } from '@/platform'

/** Dates in words follow the texts on screen; a screen reader speaks that language too. */
function follow(code: string): void {
  const culture = libraryCulture(code)
  dayjs.locale(culture === 'en' ? 'en-gb' : culture.slice(0, 2))
  document.documentElement.lang = code
}

follow(resCode)
onLanguage(follow)

/** Changes the language of texts and lists. The app starts anew, so that nothing of the old one is left on a screen. */
export async function changeLanguage(code: string): Promise<void> {
  if (code === settings.Res || !(await mayLeave())) return
  const sameLists = libraryCulture(code) === libraryCulture(settings.Res)
  if (
    !sameLists && platform.connectionType() === 'none'
    && !(await ask(res.ListsInAnotherLanguageComeFromThePracticeOnceYouAreOnline, res.ChangeLanguage, res.Cancel))
  ) return
  try {
    await settings.setRes(code)
  } catch (failure) {
    RecordError(failure)
    return toast.error(res.TheLanguageCouldNotBeLoaded)
  }
  await settings.clearLibrary()
  fullScreenProgress(true)
  // The practice hears of it with the next log-in, should it not answer now.
  await post('SyncCulture', { culture: code }, { timeout: 3000 }).catch(RecordError)
  await restartApp()
}
