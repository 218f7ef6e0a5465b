/*
 * Rates passwords and saves a client's login details. An edit begins with a draft of the client,
 * and saving sends its changes to the client store only after the two password entries agree and a
 * new name has passed a check with the server. The password meter stands apart from this: saving
 * doesn't consult its score, so a weak password is not refused here.
 */
import { toast } from '@/core/dialogs'
import { tryAddBreadcrumb } from '@/core/errors'
import { Draft } from '@/core/model'
import { during } from '@/core/progress'
import { session } from '@/core/session'
import { res, type TextKey } from '@/core/texts'
import { commsErrorHandler, exchange, myURL } from '@/data/server'
import { permissions } from '@/data/user/permissions'
import type { Client } from '@/models/clients/Client'
import { saveClient } from '@/models/clients/store'

const strengths = ['Worst', 'Bad', 'Weak', 'Good', 'Strong'] as const satisfies TextKey[]

/**
 * Keeps the promise, not the finished function, so calls made while the word lists are still
 * loading share one load.
 */
let meter: Promise<(password: string) => number> | undefined

/** Its word lists are large, so they are loaded when somebody types a password. */
const loadMeter = async () => {
  const [{ ZxcvbnFactory }, { dictionary, adjacencyGraphs }] = await Promise.all([import('@zxcvbn-ts/core'), import('@zxcvbn-ts/language-common')])
  const estimator = new ZxcvbnFactory({ dictionary, graphs: adjacencyGraphs })
  return (password: string): number => estimator.check(password).score
}

/** From 0 to 4, with the key of its name. */
export async function PasswordMeter(password: string): Promise<{ score: number; strength: TextKey }> {
  // The score is the index into the names: 0 gives Worst, 3 gives Good, 4 gives Strong.
  const score = (await (meter ??= loadMeter()))(password)
  return { score, strength: strengths[score] ?? 'Worst' }
}

const fields = ['Username', 'Password', 'ConfirmedPassword', 'ResetPassword'] as const
type Credentials = Draft<Client, (typeof fields)[number]>

export const draftCredentials = (client: Client): Credentials => new Draft(client, fields)

/** True when they are saved. A new name is saved only once the practice has said that it is free. */
export async function saveUserCredentials(client: Client, draft: Credentials): Promise<boolean> {
  const { Username, Password, ConfirmedPassword } = draft.pending
  if (Password !== ConfirmedPassword) return false
  // An unchanged name skips the question, so a new password alone can be saved without the
  // permission that the check needs.
  if (Username !== client.Username && !(await CheckAvailability(draft.pending))) return false
  await saveClient(client, draft.changes())
  if (draft.changes().Username !== undefined) toast.success(res.UsernameUpdated)
  return true
}

/** A name that is taken is emptied. */
async function CheckAvailability(pending: Credentials['pending']): Promise<boolean> {
  // Read before the wait, so the name logged is also the one asked about.
  const username = pending.Username
  if (!permissions?.getPermission('CheckUsername', permissions.General)) {
    toast.warning(res.NoConnectionAvailablePleaseEnsureYouAreConnectedToTheInternetToChangeUsername)
    return false
  }
  tryAddBreadcrumb('CheckUsername', username)
  const question = new URLSearchParams({ userId: session.currentUser, username, isBrisvo: String(session.isBrisvo) })
  try {
    const available = await during(res.CheckingAvailability, () => exchange('CheckUsername', `${myURL('CheckUsername')}?${question}`, { method: 'GET' }))
    if (available) return true
    toast.warning(res.UsernameIsNotAvailable)
    pending.Username = ''
    return false
  } catch (failure) {
    // Unlike a name that is taken, one that couldn't be checked stays in the draft for another
    // try.
    commsErrorHandler(failure, true)
    return false
  }
}
