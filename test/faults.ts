/**
 * Runs in the page, and so stands alone: the texts on it that can't be read as they should. What is closed or made to
 * scroll sideways doesn't count.
 */
export function faultsOnPage(): string[] {
  const found = new Set<string>()
  const root = document.documentElement
  const screen = { left: 0, right: root.clientWidth, top: -Infinity, bottom: Infinity }
  if (root.scrollWidth > root.clientWidth + 1) found.add('the page slides sideways')

  const leaves = (text: DOMRect, box: { left: number; right: number; top: number; bottom: number }): boolean =>
    text.left < box.left - 2 || text.right > box.right + 2 || text.top < box.top - 4 || text.bottom > box.bottom + 4

  /** What keeps texts within its edges, and whether it says by "..." that more follows. */
  const clips = ({ overflowX, overflowY }: CSSStyleDeclaration): boolean => [overflowX, overflowY].some((way) => way === 'hidden' || way === 'clip')
  const tellsMore = ({ textOverflow, webkitLineClamp }: CSSStyleDeclaration): boolean => textOverflow === 'ellipsis' || webkitLineClamp !== 'none'
  const scrolls = ({ overflowX }: CSSStyleDeclaration, element: Element): boolean =>
    (overflowX === 'auto' || overflowX === 'scroll') && element.scrollWidth > element.clientWidth + 1

  function faultOf(rects: readonly DOMRect[], parent: Element): string | null {
    for (let element: Element | null = parent; element && element !== document.body; element = element.parentElement) {
      const style = getComputedStyle(element)
      if (tellsMore(style) || /^matrix\([^,]+, (?!0,)/.test(style.transform)) return null
      const box = element.getBoundingClientRect()
      // For screen readers alone.
      if (style.position === 'absolute' && box.width <= 2) return null
      // Who can scroll there reads it.
      const isScrolled = ['auto', 'scroll'].includes(style.overflowY)
      const { left, right } = box
      if (rects.some((rect) => leaves(rect, isScrolled ? { ...screen, left, right } : box))) {
        // What is made to do so hides its scroll bar.
        if (scrolls(style, element)) return style.scrollbarWidth === 'none' ? null : 'slides sideways'
        if (clips(style)) return 'is cut off'
        if (element.matches('button, a, td, th, .chip, .card, .q-field__control'))
          return `leaves its ${element.tagName === 'TD' || element.tagName === 'TH' ? 'column' : 'button'}`
      }
      if (isScrolled || style.position === 'fixed') break
    }
    return rects.some((rect) => leaves(rect, screen)) ? 'leaves the screen' : null
  }

  const range = document.createRange()
  const rectsOf = (node: Text, from: number, to: number): DOMRect[] => {
    range.setStart(node, from)
    range.setEnd(node, to)
    return [...range.getClientRects()].filter(({ width }) => width > 0)
  }

  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const node = texts.currentNode as Text
    const parent = node.parentElement!
    if (
      !node.data.trim() || parent.closest('[aria-hidden=true], [inert], script, style')
      || !parent.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    ) continue
    const rects = rectsOf(node, 0, node.length)
    const fault = faultOf(rects, parent)
    if (fault) found.add(`"${node.data.trim()}" ${fault}`)
    if (rects.length < 2) continue
    // A space that doesn't break belongs to the number. A range may go on below its hyphen.
    for (const { 0: word, index } of node.data.matchAll(/[^ \n\t-]*\d[^ \n\t-]*/g)) {
      const lines = new Set(rectsOf(node, index, index + word.length).map(({ top }) => Math.round(top)))
      if (lines.size > 1) found.add(`"${word}" stands on ${lines.size} lines`)
    }
  }
  return [...found]
}

/**
 * Runs in the page, too: chooses one animal after the other, and tells which of a form's controls stand somewhere else for her than
 * without an animal. Whoever taps the same place twice would record something else.
 */
export async function movedOnPage(): Promise<string[]> {
  const selector = [...document.querySelectorAll('.selector')].at(-1)
  const found = new Set<string>()

  function places(): Map<string, number> {
    const named = new Map<string, number>()
    for (const control of selector!.querySelectorAll<HTMLElement>(':scope > .form :is(button, input, textarea)')) {
      const name = control.getAttribute('aria-label') ?? control.closest('label')?.innerText ?? control.innerText
      if (name && !named.has(name) && control.checkVisibility({ visibilityProperty: true })) named.set(name, control.getBoundingClientRect().top + scrollY)
    }
    return named
  }

  async function choose(tile: HTMLElement | null | undefined): Promise<void> {
    if (!tile) return
    const number = tile.querySelector<HTMLElement>('.number')?.innerText
    tile.click()
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    for (const [name, top] of places()) {
      const by = Math.round(top - (before.get(name) ?? top))
      if (Math.abs(by) > 1) found.add(`"${name.trim()}" moves by ${by} px for ${number}`)
    }
  }

  if (!selector) return []
  const tiles = (): NodeListOf<HTMLElement> => selector.querySelectorAll('.tiles .tile')
  // The form before was about an animal that has a record here: it stands below her card.
  if (!selector.querySelector('.nobody')) selector.querySelector<HTMLElement>('.tiles .tile:not(.recorded)')?.click()
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  const before = places()
  for (let place = 0; place < Math.min(tiles().length, 8); place++) await choose(tiles()[place])
  return [...found]
}

/** Runs in the page, too: finds an animal by her number, and tells when the list and the digits still lie over the form's first step. */
export async function coveredOnPage(): Promise<string[]> {
  const selector = [...document.querySelectorAll('.selector.phone')].at(-1)
  const keys = [...(selector?.querySelectorAll<HTMLElement>('.keys button') ?? [])]
  const numbers = [...(selector?.querySelectorAll<HTMLElement>('.tiles .tile .number') ?? [])].map(({ innerText }) => innerText)
  const number = numbers.find((text) => /^\d+$/.test(text))
  if (!selector || !number) return []

  async function press(key: HTMLElement | undefined): Promise<void> {
    key?.click()
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  }

  scrollTo(0, 0)
  for (const digit of number) await press(keys.find(({ innerText }) => innerText.trim() === digit))
  const step = [...selector.querySelectorAll<HTMLElement>(':scope > .form :is(button, input, textarea)')]
    .find((control) => control.checkVisibility({ visibilityProperty: true }))
  const { top = 0, height = 0 } = step?.getBoundingClientRect() ?? {}
  const isCovered = top + height / 2 > selector.querySelector('.next')!.getBoundingClientRect().top
  for (let digit = 0; digit < number.length; digit++) await press(keys.at(-1))
  return isCovered ? [`once ${number} is found, the digits lie over "${step!.getAttribute('aria-label') ?? step!.innerText}"`] : []
}
