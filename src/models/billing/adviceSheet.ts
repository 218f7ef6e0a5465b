import { isLater, localText, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid, sameId, upper } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { missing, res } from '@/core/texts'
import { TryParseFloat } from '@/core/values'
import type { Billing_Advice, Billing_Animal, DeliveryNote_Product } from '@/data/contract/billing'
import { animalName } from '../clients/names'
import { AnimalForm } from '../entries/AnimalForm'
import { isCourseValid, type Course } from '../treatments/course'
import { usualOf } from '../treatments/supplies'
import { courseProblems } from '../treatments/TreatmentLine'
import { adviceFor, adviceOn, isProduct, type Billing } from './form'
import { courseWords } from './words'

/** How a line of the form is to be given. */
export interface Advised extends Course {
  DNID: string
  Description: string
  /** The animal gets it. */
  isTicked: boolean
  Dosage: number | string | null
  Outer: string
  Route: string
  Withdrawal: string
}

/** What is written for one animal, before it becomes the advice on each line. Except for her weight, it holds for the next one, too. */
export class AdviceSheet extends AnimalForm {
  Weight: number | string | null = ''
  Reason = ''
  Comment = ''
  Products: Advised[] = []

  constructor(payload: object) {
    super()
    this.restore(JSON.parse(JSON.stringify(payload)) as object)
  }

  /** Nobody gets anything. */
  isBlank(): boolean {
    return !this.Products.some(({ isTicked }) => isTicked)
  }

  override problems(): Problems {
    return Object.assign(
      super.problems(),
      numberProblems(this, { Weight: { min: 0 } }),
      ...this.Products.filter(({ isTicked }) => isTicked).map(problemsOf),
    ) as Problems
  }

  override carriedOver(): object {
    const { EventDate, Reason, Comment, Products } = this
    return JSON.parse(JSON.stringify({ EventDate, Reason, Comment, Products })) as object
  }

  toPayload(): string {
    const { UID, ID, Weight } = this
    return JSON.stringify({ UID, ID, Weight, ...this.carriedOver() })
  }
}

const problemsOf = (one: Advised): Problems => {
  const problems = { ...(!(TryParseFloat(one.Dosage, 0) > 0) && { Dosage: missing(res.Dose) }), ...courseProblems(one) }
  return Object.fromEntries(Object.entries(problems).map(([field, problem]) => [`${one.DNID}.${field}`, problem]))
}

/** Of several batches, each says which one it is. */
const nameAmong = (lines: readonly DeliveryNote_Product[], { ID, Description, BN }: DeliveryNote_Product): string =>
  BN && lines.some((other) => other.ID !== ID && other.Description === Description) ? `${Description} · ${BN}` : Description

function usualAdvice(line: DeliveryNote_Product): Advised {
  const { unit, route, withdrawal } = usualOf({ value: line.Description, data: { id: line.IsUnknown ? '' : line.ProductId, isProduct: true } })
  return {
    DNID: line.ID,
    Description: line.Description,
    isTicked: true,
    Dosage: '',
    Outer: unit || line.Outer,
    Route: route,
    Withdrawal: withdrawal,
    Course_Every: '',
    Course_Every_Duration: '',
    Course_For: '',
    Course_For_Duration: '',
  }
}

const asWritten = (
  carried: Advised,
  { Dosage, Outer, Route = '', Withdrawal, TxFrequency, FrequencyType, TxDuration, DurationType }: Billing_Advice,
): Advised => ({
  ...carried,
  isTicked: true,
  Dosage,
  Outer,
  Route,
  Withdrawal,
  Course_Every: TxFrequency || '',
  Course_Every_Duration: FrequencyType,
  Course_For: TxDuration || '',
  Course_For_Duration: DurationType,
})

/** For the next animal: she gets everything, as it was last given to somebody, from now on or from the later day on which the others begin. */
export function firstSheet(billing: Billing, now: WallTime): object {
  const lines = billing.DeliveryNoteProducts.filter(isProduct)
  const Products = lines.map((line) => {
    const last = adviceOn(billing, line).at(-1)
    const usual = { ...usualAdvice(line), Description: nameAmong(lines, line) }
    return last ? asWritten(usual, last) : usual
  })
  const EventDate = isLater(billing.DNAEventDate, now) ? billing.DNAEventDate : now || localText()
  return { EventDate, Products }
}

/** What was written for an animal. What she doesn't get stands there as it was given to the others. */
export function sheetFor(advice: readonly Billing_Advice[], carried: AdviceSheet): object {
  const { Animal: { UID, ID, ManagementID }, TreatmentDate, Weight, Reason, Comment } = advice[0]!
  const Products = carried.Products.map((one) => {
    const own = advice.find(({ DNID }) => sameId(DNID, one.DNID))
    return own ? asWritten(one, own) : { ...one, isTicked: false }
  })
  return { UID, ID, ManagementID, EventDate: TreatmentDate, Weight: Weight || '', Reason, Comment, Products }
}

function billedAnimal({ UID, ID, ManagementID, Weight, Animal }: AdviceSheet): Billing_Animal {
  return {
    BAID: newGuid(),
    UID,
    ID,
    ManagementID,
    Quantity: 0,
    DOB: Animal?.DOB ?? '',
    Gender: Animal?.Sex ?? '',
    Weight: TryParseFloat(Weight, 0),
    Diagnoses: [],
    Name: animalName({ ManagementID, AnimalID: ID }),
  }
}

/** The advice on each line that the animal gets. What was there before is corrected. */
export function adviceOf(sheet: AdviceSheet, billing: Billing): Billing_Advice[] {
  const Animal = billedAnimal(sheet)
  const known = adviceFor(billing, Animal)
  const written = sheet.Products.filter(({ isTicked }) => isTicked).flatMap((one): Billing_Advice | Billing_Advice[] => {
    const line = billing.DeliveryNoteProducts.find(({ ID }) => ID === one.DNID)
    if (!line) return []
    const before = known.find(({ DNID }) => sameId(DNID, one.DNID))
    const isCourse = isCourseValid(one)
    const course = {
      Dosage: TryParseFloat(one.Dosage, 0),
      Outer: one.Outer,
      // An empty one would count as a way to give it.
      ...(one.Route && { Route: one.Route }),
      Withdrawal: one.Withdrawal,
      TxFrequency: isCourse ? TryParseFloat(one.Course_Every, 0) : 0,
      FrequencyType: one.Course_Every_Duration,
      TxDuration: isCourse ? TryParseFloat(one.Course_For, 0) : 0,
      DurationType: one.Course_For_Duration,
    }
    return {
      ID: before?.ID ?? upper(newGuid()),
      DNID: line.ID,
      Animal,
      AnimalID: sheet.ID,
      Weight: Animal.Weight,
      ProductId: line.ProductId,
      ProductDescription: line.Description,
      IsProduct: line.IsProduct,
      IsUnknown: line.IsUnknown,
      ...course,
      Advice: true,
      TreatmentDate: sheet.EventDate,
      Reason: sheet.Reason,
      Level: '',
      Comment: sheet.Comment,
      DateAdded: before?.DateAdded ?? localText(),
      AnimalWeightText: Animal.Weight > 0 ? `${Animal.Name} (${Animal.Weight}kg)` : Animal.Name,
      CourseText: courseWords(course),
    }
  })
  // The sheet doesn't ask about services. Earlier forms had advice on them, too.
  const unasked = known.filter(({ DNID }) => billing.DeliveryNoteProducts.some((line) => !isProduct(line) && sameId(line.ID, DNID)))
  return written.length ? [...written, ...unasked] : []
}
