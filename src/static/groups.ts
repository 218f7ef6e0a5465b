import type { TextKey } from '@/core/texts'
import type { Comparison } from './conditions'
import { solutions } from './modules'

/** A limit that each client has, or a fixed value. */
type Limit = 'SCC_Threshold' | 'VWP' | number | string

type Condition = readonly [field: TextKey, comparison: Comparison, value: Limit, second?: number]

/** A group that every farm has. It is worked out on the device, and never stored or sent. */
export interface SystemGroup {
  ID: string
  name: TextKey
  /** Several lists: an animal belongs that fits one of them. */
  rules: readonly (readonly Condition[])[]
  /** Left out where this module is switched off. */
  module?: number
}

const youngCalves: SystemGroup['rules'] = [
  [['AgeWeeks', '<=', 3], ['LastWeight', '==', 0]],
  [['AgeWeeks', '(>= x && <= y)', 8, 11], ['LastWeighedWeeks', '>', 3]],
]

const groups: readonly Omit<SystemGroup, 'ID'>[] = [
  { name: 'Neonates', rules: [[['AgeDays', '<=', 30]]] },
  { name: 'YoungStock', rules: [[['AgeMonths', '<=', 12]]] },
  { name: 'FemalesUnder24Months', rules: [[['AgeMonths', '<', 24], ['Sex', '==', 'Female']]] },
  { name: 'FemalesOver24Months', rules: [[['AgeMonths', '>=', 24], ['Sex', '==', 'Female']]] },
  { name: 'MalesAndBulls', rules: [[['Sex', '==', 'Male']], [['Sex', '==', 'Bull']]] },
  { name: 'CalfWatch', rules: youngCalves, module: solutions.CalfWatch },
  { name: 'CalfHealth', rules: youngCalves, module: solutions.CalfHealth },
  { name: 'JohnesPositive', rules: [[['Johnes', '==', 'Positive']]] },
  { name: 'HighScc', rules: [[['LastSccResult', '>=', 'SCC_Threshold']]] },
  { name: 'ExceededVwp', rules: [[['LastCalvedDays', '>=', 'VWP']]] },
  { name: 'OverConditioned', rules: [[['LastBcs', '>', 3.75]]] },
  { name: 'UnderConditioned', rules: [[['LastBcs', '>', 0], ['LastBcs', '<', 3.25]]] },
  { name: 'CalvedLastMonth', rules: [[['LastCalvedDays', '<=', 31]]] },
  { name: 'ScannedLastMonth', rules: [[['LastScanDays', '<=', 31]]] },
  { name: 'ServedLastMonth', rules: [[['LastServiceDays', '<=', 31]]] },
]

export const systemGroups: readonly SystemGroup[] = groups.map((group, index) => ({
  ...group,
  ID: `00000000-0000-0000-0000-0000000000${String(index + 1).padStart(2, '0')}`,
}))

export const _defaultGroups: readonly string[] = systemGroups.map(({ ID }) => ID)
