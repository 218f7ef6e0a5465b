import { emptyGuid, sameId } from '@/core/ids'
import { res, type Texts } from '@/core/texts'
import { groupBy } from '@/core/values'
import { getAnimalIDString } from '@/models/clients/names'
import { hasAgreed } from '@/models/notes/consent'
import { partIn, sum, type DN_Service, type Note } from '@/models/notes/note'
import type { Task } from '@/models/tasks/Task'
import { getProductId } from '@/models/treatments/names'
import { applicationName, applicationsOf, type Application } from '@/models/treatments/treating'
import { applicationsIn, treatingOf } from '../entries/findings'
import { animalOf, nameOfService } from './rows'

/** Something that the client agrees to, with the animals that it was or will be done to. */
export interface Consented {
  name: string
  /** Nobody chose it from a list. */
  isTyped: boolean
  animals: string[]
  /** The procedure's line on the note. */
  line?: DN_Service
}

export const needsServiceConsent = ({ isConsentRequired }: Application): boolean => isConsentRequired
export const needsCascadeConsent = ({ isCascade }: Application): boolean => isCascade

/** Everything on a visit that needs a consent of this kind. What was typed by hand goes by its name. */
export function consentsOf(
  { DataEntries, Note }: Pick<Task, 'DataEntries' | 'Note'>,
  needsConsent: (one: Application) => boolean,
  texts: Texts = res,
): Consented[] {
  const found = new Map<string, Consented>()
  for (const treating of DataEntries.flatMap(treatingOf)) {
    const animal = getAnimalIDString(treating.ID, treating.ManagementID, texts)
    for (const one of applicationsOf(treating).filter(needsConsent)) {
      const id = idOf(one)
      const known = found.get(id || one.name) ?? { name: applicationName(one, texts), isTyped: !id, animals: [] }
      found.set(id || one.name, { ...known, line: known.line ?? serviceOf(Note, one), animals: [...new Set([...known.animals, animal])] })
    }
  }
  return [...found.values()]
}

/** A procedure that was done to one animal. */
export interface Done {
  animal: string
  name: string
  advice: string
  quantity: number
  /** The client had to agree to it, and has. */
  isAgreed: boolean
}

/** Every procedure of a visit, by record and animal. What is still to be delivered isn't done. */
export function proceduresOf({ DataEntries, Note }: Pick<Task, 'DataEntries' | 'Note'>, texts: Texts = res): Done[] {
  return DataEntries.flatMap((entry) => {
    const animal = ({ animal: own }: Application): string => (own ? getAnimalIDString(own.AnimalID, own.ManagementID, texts) : animalOf(entry, texts))
    const done = applicationsIn(entry).filter(({ kind, Dispensed }) => kind === 'procedure' && Dispensed !== 'ToBeDelivered')
    return [...groupBy(done, (one) => `${animal(one)}|${idOf(one) || one.name}`).values()].map((same): Done => {
      const [first] = same as [Application]
      const line = serviceOf(Note, first)
      const isAgreed = same.some(needsServiceConsent) && !!Note && hasAgreed(Note.header, entry.ID)
      return {
        animal: animal(first),
        name: line?.Service ? nameOfService(line, texts) : applicationName(first, texts),
        advice: line?.Advice ?? '',
        quantity: sum(same.map(({ totalQuantity }) => totalQuantity)),
        isAgreed,
      }
    })
  })
}

function idOf({ Product, PracticeProduct }: Application): string {
  const id = getProductId(PracticeProduct ?? Product)
  return sameId(id, emptyGuid()) ? '' : id
}

/** The line that holds a procedure. */
const serviceOf = (note: Note | null, { entry, protocol, step }: Application): DN_Service | undefined =>
  note?.Services.find(({ AnimalServiceMap }) => {
    const part = partIn(AnimalServiceMap, entry)
    const steps = part && (partIn(part, protocol) as Record<string, unknown> | undefined)
    return !!steps && !!partIn(steps, step)
  })
