const handlers: (() => void)[] = []

/** Takes the back button while a dialog, a menu or a form with a Cancel is open. The one opened last gets it. */
export function onBack(handler: () => void): () => void {
  handlers.push(handler)
  return () => {
    const index = handlers.lastIndexOf(handler)
    if (index >= 0) handlers.splice(index, 1)
  }
}

/** Never leaves the app: with nothing to close, the button does nothing. */
export const goBack = (): void => handlers.at(-1)?.()
