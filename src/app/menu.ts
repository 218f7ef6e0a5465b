import { reactive, shallowRef, watch } from 'vue'
import { backCloses } from '@/core/back'
import { appRouting, current } from '@/core/routing'
import { closeSubMenu, isBeside, taskMenu } from '@/logic/tasks/menu'

export type MenuPage = 'Menu' | 'Cloud' | 'Settings'

/** The side menu and the page it shows. */
export const menu = reactive({ open: false, page: 'Menu' as MenuPage })

/** The menu's dialog that is open. It stays when the menu closes. */
export const dialog = shallowRef<'Signature' | 'Advanced' | 'Contact' | 'Outbox' | null>(null)

export function openNav(): void {
  closeSubMenu()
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

// The calendar has room for one menu beside it: the open task's, else this one.
watch(() => isBeside() && !taskMenu.open, (free) => free && openNav())
watch(() => taskMenu.open, (open) => open && closeNav())
// Not only the menu leads to pages: a question over it may, too.
watch(current, () => isBeside() || closeNav())
// Beside the calendar the menu itself stays.
backCloses(() => menu.open && (menu.page !== 'Menu' || !isBeside()), () => (isBeside() ? void (menu.page = 'Menu') : closeNav()))
