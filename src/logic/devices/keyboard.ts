import { tellTag } from './tags'

/** Country or maker, and her number. Some readers put letters before it, or a blank between. A medicine's code begins with 01, and may be as long. */
const earTag = /^[A-Z ]*(?!0[0-2])\d{3,4}[ -]?\d{12,}$/i
/** Nobody types so much so fast. */
const longestPause = 100

/** The keys in a row, and what the field with the cursor held before the first one. */
interface Typed {
  text: string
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

  function readKey(event: KeyboardEvent): void {
    const goesOn = typed && event.timeStamp - typed.last < longestPause
    const field = fieldOf(event.target)
    // It would press the button that has the focus.
    if (goesOn && !field && event.key === ' ') event.preventDefault()
    const before = goesOn ? typed! : { text: '', field, held: field?.value ?? '' }
    typed = { ...before, text: before.text + event.key, last: event.timeStamp }
  }

  window.addEventListener('keydown', (event) => {
    if (event.key === 'Shift') return
    if (event.key.length === 1) return readKey(event)
    const tag = typed
    typed = null
    if (event.key !== 'Enter' || !tag || !earTag.test(tag.text) || event.timeStamp - tag.last >= longestPause) return
    // So would this, or leave the field.
    event.preventDefault()
    event.stopImmediatePropagation()
    giveBack(tag)
    tellTag(tag.text)
  }, true)
}
