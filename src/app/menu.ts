import { reactive, shallowRef, watch } from 'vue'
import { backCloses } from '@/core/back'
import { appRouting, current } from '@/core/routing'
import { isPhone } from '@/core/screen'

export type MenuPage = 'Menu' | 'Cloud' | 'Settings'

/** The side menu and the page it shows. */
export const menu = reactive({ open: false, page: 'Menu' as MenuPage })

/** The dialog of the settings page that is open. It stays when the menu closes. */
export const dialog = shallowRef<'Signature' | 'Advanced' | null>(null)

export const isCalendarVisible = (): boolean => /^#(home|taskmanager)/i.test(current.value.hash)

/** On a tablet the menu stands beside the calendar, which stays usable; everywhere else it lies over the screen. */
export const isBeside = (): boolean => !isPhone() && isCalendarVisible()

export function openNav(): void {
  menu.open = true
}

export function closeNav(): void {
  menu.open = false
  menu.page = 'Menu'
}

export const toggleNav = (): void => (menu.open ? closeNav() : openNav())

/** Shows what lies under the menu. */
export function makeWay(): void {
  if (!isBeside()) closeNav()
}

/** Goes to a screen from the menu, which makes way for it. */
export function follow(hash: string): void {
  makeWay()
  void appRouting.run(hash)
}

watch(isBeside, (beside) => beside && openNav())
// Not only the menu leads to pages: a question over it may, too.
watch(current, () => isBeside() || closeNav())
backCloses(() => menu.open && !isBeside(), closeNav)
