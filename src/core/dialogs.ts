import { res } from './texts'

export type ToastKind = 'success' | 'error' | 'warning' | 'info'

/** What a message offers to do about it, such as taking it back. */
export interface ToastOffer {
  label: string
  go: () => void
  /** Takes the message away once the offer no longer holds. */
  until?: AbortSignal
}

/** How the screen talks to the user; set by the app's frame. */
export const speaker = {
  /** A text that shows already isn't shown twice, unless it has to be noticed again. */
  toast: (_kind: ToastKind, _text: string, _again = false, _offer?: ToastOffer): void => {},
  ask: async (_text: string, _buttons: readonly string[], _isLoss = false): Promise<number> => -1,
}

/** A short message that goes away by itself. */
export const toast = {
  success: (text: string) => speaker.toast('success', text),
  error: (text: string) => speaker.toast('error', text),
  warning: (text: string) => speaker.toast('warning', text),
  info: (text: string) => speaker.toast('info', text),
  again: (kind: ToastKind, text: string) => speaker.toast(kind, text, true),
  offer: (text: string, offer: ToastOffer, kind: ToastKind = 'info') => speaker.toast(kind, text, true, offer),
}

/** A question titled with the app's name. True only for the first button; the last one, and a tap beside it, mean no. */
export const ask = async (text: string, yes: string, no: string): Promise<boolean> => (await speaker.ask(text, [yes, no])) === 0

/** The same before something is deleted: the button looks like no ordinary step. */
export const askToDelete = async (text: string): Promise<boolean> => (await speaker.ask(text, [res.Delete, res.Cancel], true)) === 0

/** The same with more than two answers: the number of the button, or -1. */
export const choose = (text: string, buttons: readonly string[]): Promise<number> => speaker.ask(text, buttons)

/** Something the user has to read before going on. */
export const tell = async (text: string, ok: string): Promise<void> => void (await speaker.ask(text, [ok]))
