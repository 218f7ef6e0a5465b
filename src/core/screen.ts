import { reactive } from 'vue'

export type DeviceClass = 'xs' | 'xls' | 'sm' | 'md' | 'lg'

export interface ScreenLayout {
  /** How this kind of device is meant to be held. */
  orientation: 'portrait' | 'landscape'
  /** What screens, tables and charts go by. */
  deviceType: 'xs' | 'md' | 'lg'
  /** The finer class: "xls" is a large phone, "sm" a small tablet. */
  _deviceType: DeviceClass
  /** Below 1 only on small tablets, where the whole page is shown smaller. */
  zoom: number
}

/** Header and footer, and the body that a tablet's screens are made for. */
const frame = 78
const body = 670

/** A short side below this is a phone's, however long the phone is: no tablet's screen fits on it. */
const narrow = 560

/** Narrower than this, a tablet held upright has a phone's screens: those made for tablets stand side by side. */
const leastBeside = 1000

export function layoutFor(width: number, height: number): ScreenLayout {
  const device = classOf(width, height)
  const isUpright = width < height && width < leastBeside
  return isUpright && device.deviceType !== 'xs' ? { orientation: device.orientation, deviceType: 'xs', _deviceType: 'xls', zoom: 1 } : device
}

/** Sorts a device into its class; which way it is held doesn't matter. */
function classOf(width: number, height: number): ScreenLayout {
  const long = Math.max(width, height)
  const short = Math.min(width, height)
  if (long < 960 || short < narrow) return { orientation: 'portrait', deviceType: 'xs', _deviceType: long > 399 ? 'xls' : 'xs', zoom: 1 }
  if (long < 1008) return { orientation: 'landscape', deviceType: 'md', _deviceType: 'sm', zoom: (short - frame) / body }
  if (long < 1200) return { orientation: 'landscape', deviceType: 'md', _deviceType: 'md', zoom: 1 }
  return { orientation: 'landscape', deviceType: 'lg', _deviceType: 'lg', zoom: 1 }
}

/** The layout of this device, as it is held now. */
export const layout = reactive<ScreenLayout>(layoutFor(412, 915))

/** A tablet turns while somebody types: what goes by this has to follow. */
export const isPhone = (): boolean => layout.deviceType === 'xs'

/** One that is held upright has a phone's screens, and more room than a phone. */
export const isTablet = (): boolean => layout.orientation === 'landscape'

/** What large phones add to the height of tables and calendars. */
export const xlsMargin = (): number => (layout._deviceType === 'xls' ? 210 : 0)

/** What begins anew begins at its top. Beneath a dialog a page can't move, and is put back where it was once that closes. */
export function toTop(): void {
  const root = document.documentElement
  const isHeld = (): boolean => root.classList.contains('q-document--prevent-scroll')
  if (!isHeld()) return window.scrollTo(0, 0)
  const observer = new MutationObserver(() => {
    if (isHeld()) return
    observer.disconnect()
    window.scrollTo(0, 0)
  })
  observer.observe(root, { attributeFilter: ['class'] })
}

/** The bar at the top of every screen. */
export const header = reactive({ title: '', visible: false })

export function myHeader(title: string, show = true): void {
  header.title = title
  header.visible = show
}
