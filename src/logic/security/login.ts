import { ref } from 'vue'
import { toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { Model } from '@/core/model'
import { _setRes, missing, res, resCode } from '@/core/texts'

type Field = 'Username' | 'Password'

/** The language that somebody chose before the log-in; null while the phone's is on screen. */
let chosenLanguage: string | null = null

/** The log-in form. */
export class LoginModel extends Model {
  /** Whoever logged out here need not type their name again. */
  static lastUsername = ''

  Username = LoginModel.lastUsername
  Password = ''
  /** "Keep me logged in". */
  Active = true
  Res = chosenLanguage
  /** What is wrong with a field, said under it. */
  problems: Record<Field, string> = { Username: '', Password: '' }

  isDefault(): boolean {
    return !this.Username && !this.Password
  }

  /** An untouched form is not scolded. */
  ValidityCheck(): boolean {
    const problemOf = (field: Field): string => (this[field].trim() || this.isDefault() ? '' : missing(res[field]))
    this.problems = { Username: problemOf('Username'), Password: problemOf('Password') }
    return !!this.Username.trim() && !!this.Password.trim()
  }

  /** Says why nobody was logged in: under the field that can mend it, if there is one. */
  fail(text: string, field?: Field): void {
    if (field) this.problems[field] = text
    else toast.error(text)
  }

  private busy = false

  /** A second press of Enter must not log in twice. */
  async login(): Promise<void> {
    if (this.busy || !this.ValidityCheck()) return
    this.busy = true
    await doors.logIn(this).finally(() => (this.busy = false))
  }
}

/** Where a form leads; set by the app's frame, which knows what a log-in starts. */
export const doors = {
  logIn: async (_form: LoginModel): Promise<void> => {},
}

/** A language to choose before anybody is logged in. When its texts can't be loaded, the old one stays. */
export function useLanguageChoice(changed: () => void) {
  const chosen = ref(resCode)
  async function choose(code: string | undefined): Promise<void> {
    if (!code || code === resCode) return
    try {
      await _setRes(code)
      chosenLanguage = resCode
      changed()
    } catch (failure) {
      RecordError(failure)
      toast.error(res.TheLanguageCouldNotBeLoaded)
    }
    chosen.value = resCode
  }
  return { chosen, choose }
}
