import { sameId } from '@/core/ids'
import { staticData } from '@/data/libraries/list'
import { _addEntryToUsersStatic, _getStaticData } from '@/data/libraries/load'
import { labTestPackages } from '@/data/libraries/lookups'
import { groupOfTests } from '@/models/laboratory/tests'
import type { Laboratory } from './laboratory'

/** Makes a group of the case's tests. It is on offer at once, and the practice learns of it with the visit. */
export async function keepTestGroup(laboratory: Laboratory, name: string, isPrivate: boolean): Promise<void> {
  const { Tests, NewPackages } = laboratory.labCase
  const group = groupOfTests(name, isPrivate, Tests)
  await laboratory.change({ NewPackages: [...NewPackages, group] })
  await _addEntryToUsersStatic(staticData.LabTest_Packages, group)
}

/** Those that come with the visit, as after a reset of the device, can be chosen too. */
export async function offerTestGroupsOf({ labCase: { NewPackages } }: Laboratory): Promise<void> {
  if (!NewPackages.length) return
  await _getStaticData([staticData.LabTest_Packages])
  for (const group of NewPackages) {
    if (!labTestPackages.value.some(({ ID }) => sameId(ID, group.ID))) await _addEntryToUsersStatic(staticData.LabTest_Packages, group)
  }
}
