const doubleTap = 250
/** Farther than it moves between the two. */
const reach = 24

let last = { timeStamp: -Infinity, clientX: 0, clientY: 0 }
let isTremble = false

/** Sees every tap on the screen: who has tapped something else in between means the second one, however quick. */
function begin(event: PointerEvent): void {
  const isNear = Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) < reach
  isTremble = isNear && event.timeStamp - last.timeStamp < doubleTap
  last = event
}

const hold = (event: Event): void => void (isTremble && event.stopPropagation())

/**
 * A thumb that trembles taps twice. What comes again at once and at the same place does nothing, also when something else has
 * opened there meanwhile. Bound to whatever holds the buttons.
 */
export function steadyTaps() {
  addEventListener('pointerdown', begin, true)
  return { onPointerupCapture: hold, onClickCapture: (event: MouseEvent) => void (event.detail && hold(event)) }
}
