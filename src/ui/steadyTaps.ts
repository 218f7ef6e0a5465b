const doubleTap = 250
/** Farther than it moves between the two. */
const reach = 24

type Place = Pick<PointerEvent, 'timeStamp' | 'clientX' | 'clientY'>
const nowhere: Place = { timeStamp: -Infinity, clientX: 0, clientY: 0 }

/** The last two on the whole screen: who has tapped something else in between means the next one, however quick. */
const taps = [nowhere, nowhere]
const watchTaps = (event: PointerEvent): void => void (taps.push(event), taps.shift())

/**
 * A thumb that trembles taps twice. What comes again at once and at the same place does nothing, also when something else has
 * opened there meanwhile. Bound to whatever holds the buttons.
 */
export function steadyTaps() {
  addEventListener('pointerdown', watchTaps, true)
  let last = nowhere
  let isTremble = false

  function begin(event: PointerEvent): void {
    const isNear = Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) < reach
    isTremble = isNear && last === taps[0] && event.timeStamp - last.timeStamp < doubleTap
    last = event
  }

  const hold = (event: Event): void => void (isTremble && event.stopPropagation())

  return { onPointerdownCapture: begin, onPointerupCapture: hold, onClickCapture: (event: MouseEvent) => void (event.detail && hold(event)) }
}
