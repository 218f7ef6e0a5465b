import { choose } from '@/core/dialogs'
import { format, res } from '@/core/texts'
import type { StoredAnimal, VetTech_Wrap, VisitList } from '@/models/entries/herdVisit/herdVisit'
import type { Part } from '@/models/entries/parts'
import { numberOf, shownAs } from '../animalSelector'
import { kindsIn, type VisitKind } from './kinds'

const listed = (record: VetTech_Wrap, { key }: VisitKind): readonly Part[] => record[key]
const kindsOn = (record: VetTech_Wrap): VisitKind[] => kindsIn(JSON.parse(record.toPayload()) as StoredAnimal)

/** What she has of the same kind, where there can't be two. */
const rivalOf = (theirs: VetTech_Wrap, kind: VisitKind, one: Part): Part | undefined =>
  listed(theirs, kind).find((other) => (kind.key === 'Treatments' ? (one as Part & { ID: string }).ID === (other as Part & { ID: string }).ID : !kind.several))

function wordsOf(kind: VisitKind, one: Part, { UID, ID, ManagementID, EventDate }: VetTech_Wrap): string {
  const said = JSON.parse(JSON.stringify(one)) as object
  return kind.words({ UID, ID, ManagementID, EventDate, one: said }, res).filter(Boolean).join(' · ') || res[kind.title]
}

/** Adds to an animal's record what was entered before she was chosen. Where she has a score of that kind, the user says which one holds; null when they don't. */
export async function joinHerdVisit(entered: VetTech_Wrap, theirs: VetTech_Wrap): Promise<((record: VetTech_Wrap) => void) | null> {
  const lists: Partial<Record<VisitList, readonly Part[]>> = {}
  for (const kind of kindsOn(entered)) {
    let now = listed(theirs, kind)
    for (const one of listed(entered, kind)) {
      const rival = rivalOf(theirs, kind, one)
      const words = rival ? [wordsOf(kind, rival, theirs), wordsOf(kind, one, theirs)] as const : null
      const answer = words && words[0] !== words[1]
        ? await choose(format(res.FORMATO0FORMATCForFORMATO1FORMATCWhichOneHolds, res[kind.title], numberOf(shownAs(theirs))), words)
        : 1
      if (answer < 0) return null
      if (answer === 1) now = [...now.filter((other) => other !== rival), one]
    }
    lists[kind.key] = now
  }
  return (record) => {
    Object.assign(record, lists)
    record.joined()
  }
}
