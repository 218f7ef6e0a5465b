/*
 * Opens the groups dialog for the given group and returns nothing.
 */
import { Dialog } from 'quasar'
import GroupsDialog from './GroupsDialog.vue'

export const showGroups = (group: string): void => void Dialog.create({ component: GroupsDialog, componentProps: { group } })
