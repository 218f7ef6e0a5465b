import { shallowRef } from 'vue'
import { isAccessible, session } from '@/core/session'
import { country } from '@/static/countries'
import { solutions } from '@/static/modules'

/** The device whose dialog lies over everything else. */
export const deviceDialog = shallowRef<'printer' | 'reader' | null>(null)

export const hasLabels = (): boolean => session.isBrisvo && isAccessible(solutions.LabelPrinting) && country().hasLabels
