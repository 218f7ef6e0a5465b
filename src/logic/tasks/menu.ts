import { reactive } from 'vue'

export type TaskMenuPage = 'Menu' | 'Enter Data' | 'View Data' | 'Reports'

/** The menu of the open task, and the page it shows. */
export const taskMenu = reactive({ open: false, page: 'Menu' as TaskMenuPage })

export const openSubMenu = (page: TaskMenuPage = 'Menu'): void => void Object.assign(taskMenu, { open: true, page })

export const closeSubMenu = (): void => void (taskMenu.open = false)
