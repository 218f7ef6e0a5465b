import { reactive } from 'vue'

/** The cover from the start until the first screen is ready, with a bar that shows the log-in's progress. */
export const splash = reactive({
  visible: true,
  value: 0,
  /** The screen says what went wrong and what to do when the start can't go on. */
  problem: null as { text: string; step: string; go: () => void } | null,
})

let target = 0
let step: ReturnType<typeof setTimeout> | undefined
let idle = true
let closing: ReturnType<typeof setTimeout> | undefined
let lastTap = -Infinity

/** Runs the bar up to a percentage, one at a time; a lower one shows at once. */
export function updateSplashProgress(percentage: number | null = null, stepTime = 50): void {
  clearTimeout(step)
  target = percentage ?? target
  if (splash.value > target) splash.value = target
  if (splash.value >= target) return
  splash.value = Math.min(splash.value + 1, target)
  step = setTimeout(() => updateSplashProgress(null, stepTime), stepTime)
}

/** The bar's run while nobody is logged in. */
export function progressInitBar(): void {
  if (idle) updateSplashProgress(100)
}

/** Quick for an automatic log-in; a crawl while a typed one waits for the practice. */
export function animateLoginStart(fast: boolean): void {
  idle = false
  splash.value = 0
  updateSplashProgress(35, fast ? 50 : 1500)
}

export function showSplash(): void {
  clearTimeout(closing)
  closing = undefined
  Object.assign(splash, { visible: true, value: 0, problem: null })
}

/** Between two taps on a hidden target. */
const tapPause = 2000

/** Closes after a moment, unless the start couldn't go on. Whoever is tapping on it may go on with that. */
export function closeSplashScreen(delay = 1000): void {
  if (!splash.visible || splash.problem) return
  clearTimeout(closing)
  closing = setTimeout(() => {
    clearTimeout(step)
    closing = undefined
    idle = false
    splash.value = 100
    splash.visible = false
  }, Math.max(delay, lastTap + tapPause - performance.now()))
}

/** Ends a start that can't go on: the screen says what happened, and offers the next step. */
export function stopSplash(problem: NonNullable<typeof splash.problem>): void {
  showSplash()
  splash.problem = problem
}

/** Counts taps on a hidden target: the eighth with less than two seconds between them acts. */
export function hiddenTap(act: () => void): () => void {
  let taps = 0
  let forget: ReturnType<typeof setTimeout>
  return () => {
    clearTimeout(forget)
    forget = setTimeout(() => (taps = 0), tapPause)
    lastTap = performance.now()
    if (closing) closeSplashScreen()
    if (++taps < 8) return
    taps = 0
    act()
  }
}
