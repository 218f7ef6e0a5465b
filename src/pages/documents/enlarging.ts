/*
 * Keeps one scale between 1 and 4 and scrolls the view after each change, so that a chosen point
 * of the content stays under the fingers or in the middle. Touches and buttons both end in
 * `enlarge`; `settledScale` catches up when a button step is done or a finger lifts.
 */
import { nextTick, ref, type Ref } from 'vue'

const largest = 4

interface Grip {
  x: number
  y: number
  spread: number
}

/**
 * Fingers at (100, 200) and (160, 280) give the middle (130, 240) and a spread of 100.
 */
function gripOf([one, other]: TouchList): Grip {
  const [across, down] = [other!.clientX - one!.clientX, other!.clientY - one!.clientY]
  return { x: one!.clientX + across / 2, y: one!.clientY + down / 2, spread: Math.hypot(across, down) }
}

/** Enlarges the content of a view that scrolls, by buttons or two fingers. What lies between the fingers stays there. */
export function useEnlarging(view: Ref<HTMLElement | undefined>, content: Ref<HTMLElement | undefined>) {
  const scale = ref(1)
  /** Follows when the fingers are gone: what is drawn anew at each of their movements stutters. */
  const settledScale = ref(1)
  let grip: Grip | null = null

  async function enlarge(factor: number, from: Pick<Grip, 'x' | 'y'>, to = from): Promise<void> {
    if (!view.value || !content.value) return
    const before = content.value.getBoundingClientRect()
    const [across, down] = [(from.x - before.left) / before.width, (from.y - before.top) / before.height]
    scale.value = Math.min(Math.max(scale.value * factor, 1), largest)
    // The content has its new size only after this, and the second measurement needs it.
    await nextTick()
    const after = content.value.getBoundingClientRect()
    // With the left edge at 0, a width growing from 400 to 600 moves the point at 200 to 300, so
    // the view scrolls by 100.
    view.value.scrollBy(after.left + across * after.width - to.x, after.top + down * after.height - to.y)
  }

  async function enlargeBy(factor: number): Promise<void> {
    const { left, top, width, height } = view.value!.getBoundingClientRect()
    await enlarge(factor, { x: left + width / 2, y: top + height / 2 })
    settledScale.value = scale.value
  }

  function follow(event: TouchEvent): void {
    if (event.touches.length !== 2) return
    if (event.cancelable) event.preventDefault()
    const now = gripOf(event.touches)
    if (grip) void enlarge(now.spread / grip.spread, grip, now)
    grip = now
  }

  function letGo(): void {
    grip = null
    settledScale.value = scale.value
  }

  const fingers = { touchstart: follow, touchmove: follow, touchend: letGo, touchcancel: letGo }
  return { scale, settledScale, enlargeBy, fingers, isLargest: () => scale.value === largest }
}
