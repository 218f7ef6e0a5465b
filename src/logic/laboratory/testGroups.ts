import { staticData } from '@/data/libraries/list'
import { _addEntryToUsersStatic } from '@/data/libraries/load'
import { groupOfTests } from '@/models/laboratory/tests'
import type { Laboratory } from './laboratory'

/** Makes a group of the case's tests. It is on offer at once, and the practice learns of it with the visit. */
export async function keepTestGroup(laboratory: Laboratory, name: string, isPrivate: boolean): Promise<void> {
  const { Tests, NewPackages } = laboratory.labCase
  const group = groupOfTests(name, isPrivate, Tests)
  await laboratory.change({ NewPackages: [...NewPackages, group] })
  await _addEntryToUsersStatic(staticData.LabTest_Packages, group)
}
