import { tellTag } from './tags'

/** Nobody types so many digits so fast. */
const least = 15
const longestPause = 100

/** The digits in a row, and what the field with the cursor held before the first one. */
interface Typed {
  digits: string
  last: number
  field: HTMLInputElement | HTMLTextAreaElement | null
  held: string
}

const fieldOf = (target: EventTarget | null): Typed['field'] => target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null

/** Its listeners hear of it as if somebody had typed it. */
function giveBack({ field, held }: Typed): void {
  if (!field) return
  field.value = held
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

/** Many readers can work as a keyboard: they type the tag into whatever has the cursor, and press Enter. */
export function watchKeyboard(): void {
  let typed: Typed | null = null

  function readDigit(event: KeyboardEvent): void {
    const goesOn = typed && event.timeStamp - typed.last < longestPause
    const field = fieldOf(event.target)
    const before = goesOn ? typed! : { digits: '', field, held: field?.value ?? '' }
    typed = { ...before, digits: before.digits + event.key, last: event.timeStamp }
  }

  window.addEventListener('keydown', (event) => {
    if (/^\d$/.test(event.key)) return readDigit(event)
    const tag = typed
    typed = null
    if (event.key !== 'Enter' || !tag || tag.digits.length < least || event.timeStamp - tag.last >= longestPause) return
    // It would press the button that has the focus, or leave the field.
    event.preventDefault()
    event.stopImmediatePropagation()
    giveBack(tag)
    tellTag(tag.digits)
  }, true)
}
