import { nextTick } from 'vue'

/** What moves when the user scrolls here. The widget library finds it by class names, which our own areas don't have. */
export function scrollerOf(element: Element): Element {
  const parent = element.parentElement
  if (!parent) return document.documentElement
  return /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : scrollerOf(parent)
}

/** How much of the scroll area lies under the app's header, in CSS pixels. */
export function coveredTop(element: Element, scroller: Element): string {
  const page = scroller === document.documentElement && element.closest('.q-page-container')
  return page ? getComputedStyle(page).paddingTop : '0px'
}

/** What has to be put right first comes into sight, once it says so. `area`: a selector. */
export async function showProblem(area = '.screen'): Promise<void> {
  await nextTick()
  document.querySelector(`${area} [role=alert]`)?.scrollIntoView({ block: 'center' })
}
