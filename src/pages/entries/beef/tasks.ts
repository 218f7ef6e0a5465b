/*
 * Lists the jobs a user can pick for a suckler herd, each joining an animal group to the kinds of
 * record it offers.
 */
import type { HubTask } from '@/logic/entries/hub'
import type { NewBeefFertility } from '@/models/entries/beef/newBeefFertility'
import { _defaultGroups } from '@/static/groups'

/**
 * Groups are taken by position, the second, fourth and fifth, so reordering that list would change
 * them here.
 */
const [, young, , grown, males] = _defaultGroups as [string, string, string, string, string]

/** What somebody goes through a suckler herd for. */
export const tasks: readonly HubTask<NewBeefFertility>[] = [
  { key: 'BULLS', title: 'AddRemoveBulls', group: males, kinds: ['BULL', 'BCS'] },
  { key: 'SERVICES', title: 'AddServiceDates', group: grown, kinds: ['HEAT', 'SERVICE', 'BCS'] },
  { key: 'SCANS', title: 'AddScans', group: grown, kinds: ['SCAN', 'BCS'] },
  { key: 'CALVING', title: 'AddCalvingDetails', group: grown, kinds: ['CALVING', 'BCS'] },
  { key: 'WEIGHTS', title: 'CalfHealthWeights', group: young, kinds: ['TREATMENT', 'HW', 'DRY'] },
]
