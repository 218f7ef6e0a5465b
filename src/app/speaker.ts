import { Dialog, Notify } from 'quasar'
import { appName } from '@/core/session'
import { speaker } from '@/core/dialogs'
import { outlets } from '@/core/errors'
import Question from '@/ui/Question.vue'
import { splash } from './splash'

const colours = { success: 'positive', error: 'negative', warning: 'warning', info: 'info' }

/** The message that came last, while it shows. */
let last: { text: string; isNews: boolean; dismiss: () => void } | null = null

/** Connects the toasts and questions of every screen to the widgets that show them. */
export function connectSpeaker(): void {
  speaker.toast = (kind, text, again = false, offer) => {
    if (!text || (text === last?.text && !again)) return
    // News make way for the next message; what went wrong or can be taken back stays until it has been read.
    if (last?.isNews || text === last?.text) last?.dismiss()
    const message = {
      text,
      isNews: !offer && (kind === 'success' || kind === 'info'),
      dismiss: Notify.create({
        message: text,
        color: colours[kind],
        textColor: 'toast',
        position: 'top',
        timeout: offer ? 10_000 : 4000,
        actions: offer && [{ label: offer.label, color: 'toast', handler: offer.go }],
        group: false,
        classes: offer && 'offer',
        // A tap that was meant for something else must not cost the only way back.
        attrs: offer ? undefined : { onClick: () => message.dismiss() },
        onDismiss: () => void (last === message && (last = null)),
      }),
    }
    last = message
    offer?.until?.addEventListener('abort', () => message.dismiss())
  }
  speaker.ask = (text, buttons, isLoss = false) =>
    new Promise((resolve) => {
      Dialog.create({ component: Question, componentProps: { title: appName(), text, buttons, isLoss } })
        .onOk((index: number) => resolve(index))
        .onCancel(() => resolve(-1))
    })
  // While the splash shows, failures are recorded but not told.
  outlets.showError = (text) => void (splash.visible || speaker.toast('error', text))
}
