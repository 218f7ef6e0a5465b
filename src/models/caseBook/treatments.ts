import { dayStart, readDate, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { newGuid, sameId, upper } from '@/core/ids'
import { res } from '@/core/texts'
import { groupBy, pick, TryParseFloat } from '@/core/values'
import { doseOf } from '@/data/caseBook'
import { isCourseValid, type Course } from '../treatments/course'
import { usualOf, type Supplied } from '../treatments/supplies'
import { courseProblems } from '../treatments/TreatmentLine'
import type { BookAnimal, BookCase } from './case'

export { doseOf }

/** A product or service that animals of a case are given. What it is given with counts for who comes next. */
export interface CaseProduct {
  ID: string
  Description: string
  /** Among the practice's own; an ID of its own for an unknown one. */
  ProductId: string
  /** Stock codes. */
  Code?: string
  /** What each got last. */
  Dosage: string
  UnitPackSize: string
  /** The name of a unit. */
  Outer: string
  /** What was shared out, or given to each. */
  Quantity: string
  BN: string
  /** 1 to 12 */
  BNM: string
  BNY: string
  Route: string
  Withdrawal: string
  FrequencyType: Course['Course_Every_Duration']
  DurationType: Course['Course_For_Duration']
  Course: boolean
  Frequency?: string
  Duration?: string
  /** "S" a product, "P" a service. */
  IsProduct: 'S' | 'P'
  IsUnknown: boolean
  Applied: boolean
}

/** A product of which nobody has said how it is given. */
export const unsaid: Omit<CaseProduct, 'ID' | 'Description' | 'ProductId' | 'IsProduct'> = {
  ...{ Dosage: '', UnitPackSize: '', Outer: '', Quantity: '', BN: '', BNM: '', BNY: '', Route: '', Withdrawal: '' },
  ...{ FrequencyType: '', DurationType: '', Course: false, IsUnknown: false, Applied: false },
}

/** What one animal was given of a product. Each animal has one for each product, given or not. */
export interface CaseTreatment {
  ID: string
  /** The official number. */
  AnimalID: string
  ProductId: string
  ProductDescription: string
  /** A number once it was given, and 0 once that was taken back. */
  Dosage: number | string
  BN?: string
  /** "7/2027" */
  Exp?: string
  UnitType: string
  Applied: boolean
  Course: boolean
  TxFrequency: number
  TxFrequencyType: Course['Course_Every_Duration']
  TxDuration: number
  TxDurationType: Course['Course_For_Duration']
  TxRoute: string
  TxWithdrawal: string
  Confirmed: boolean
  IsProduct: boolean
}

/** How something is given, as dialogs edit it. */
export interface Giving extends Course {
  Quantity: number | string | null
  Unit: string
  Route: string
  Withdrawal: string
  BatchNo: string
  Expiration: WallTime
}

export const isService = ({ IsProduct }: Pick<CaseProduct, 'IsProduct'>): boolean => IsProduct === 'P'

// ---------------------------------------------------------------- as it is stored

/** The practice knows more fields than anything here goes by. */
export function productAsStored(product: CaseProduct) {
  const { ID, Description, ProductId, Code, Dosage, UnitPackSize, Outer, Quantity, BN, BNM, BNY, Route, Withdrawal } = product
  const { FrequencyType, DurationType, Course: isCourse, Frequency, Duration, IsProduct, IsUnknown, Applied } = product
  return {
    ...{ ID, Description, ProductId, Code, Dosage, UnitPackSize, Outer, Quantity, BN, BNM, BNY },
    ...{ ExpDate: '', Route, Withdrawal, FrequencyType, DurationType, Course: isCourse, Frequency, Duration },
    ...{ Animals: [], ScriptProductId: 0, IsProduct, IsUnknown, Applied },
    NumTreatments: 0,
    ...{ IsValid: [], AnimalsCSV: '' },
  }
}

export function treatmentAsStored(one: CaseTreatment) {
  const { ID, AnimalID, ProductId, ProductDescription, Dosage, BN, Exp, UnitType, Applied, Course: isCourse } = one
  const { TxFrequency, TxFrequencyType, TxDuration, TxDurationType, TxRoute, TxWithdrawal, Confirmed, IsProduct } = one
  const every = `Every ${TxFrequency} ${TxFrequencyType} for ${TxDuration} ${TxDurationType}`
  return {
    ...{ ID, AnimalID, ProductId, ProductDescription, TempDosage: '', Dosage, BN, Exp, UnitType, Applied, Course: isCourse },
    ...{ TxFrequency, TxFrequencyType, TxDuration, TxDurationType, TxRoute, TxWithdrawal, Confirmed, IsProduct },
    ...{ IsValid: [], BNExp: `${BN ?? ''}; ${Exp ?? ''}`, CourseText: TxFrequency || TxDuration ? every : '' },
  }
}

// ---------------------------------------------------------------- products

/** Older records have numbers. */
const monthOf = (month: string | number, year: string | number): WallTime =>
  month && year ? (dayStart(`${year}-${String(month).padStart(2, '0')}-01`) ?? '') : ''
const expiryOf = (date: WallTime): Pick<CaseProduct, 'BNM' | 'BNY'> => {
  const day = readDate(date)
  return { BNM: day ? String(day.month() + 1) : '', BNY: day ? String(day.year()) : '' }
}

/** Two devices may have chosen the same one. What one has taken off the list, while the other has given it, is there again. */
export function listedProducts(products: readonly CaseProduct[], animals: readonly BookAnimal[]): CaseProduct[] {
  const given = animals.flatMap(givenTo).map(({ ID, ProductId, ProductDescription, IsProduct }): CaseProduct => ({
    ...unsaid,
    ID,
    ProductId,
    Description: ProductDescription,
    IsProduct: IsProduct === false ? 'P' : 'S',
  }))
  return [...groupBy([...products, ...given], ({ ProductId }) => upper(ProductId)).values()].map(([first]) => first!)
}

/** As the case has it. What is in no list goes by its name. */
export const productIn = ({ Products }: Pick<BookCase, 'Products'>, { value, data: { id } }: Supplied): CaseProduct | undefined =>
  Products.find(({ ProductId, Description }) => (id ? sameId(ProductId, id) : Description === value))

/** It joins once. */
export function withProduct(one: BookCase, chosen: Supplied): BookCase {
  if (productIn(one, chosen)) return one
  const { value: Description, data: { id, isProduct } } = chosen
  const { record, unit, route, withdrawal, batch } = usualOf(chosen)
  const product: CaseProduct = {
    ID: newGuid(),
    Description,
    ProductId: id || newGuid(),
    Code: record && 'code' in record ? record.code : undefined,
    Dosage: '',
    UnitPackSize: record && 'physicalNumber' in record ? String(record.physicalNumber) : '',
    Outer: unit,
    // Most often a service is done once.
    Quantity: isProduct ? '' : '1',
    BN: batch?.BatchNo ?? '',
    ...expiryOf(batch?.Expiration ?? ''),
    Route: route,
    Withdrawal: withdrawal,
    FrequencyType: '',
    DurationType: '',
    Course: false,
    IsProduct: isProduct ? 'S' : 'P',
    IsUnknown: !id,
    Applied: false,
  }
  return {
    ...one,
    Products: [...one.Products, product],
    Animals: one.Animals.map((animal) => ({ ...animal, Treatments: [...animal.Treatments, blankTreatment(animal.ID, product)] })),
  }
}

/** With all that was given of it. */
export const withoutProduct = (one: BookCase, { ProductId }: Pick<CaseProduct, 'ProductId'>): BookCase => ({
  ...one,
  Products: one.Products.filter((product) => !sameId(product.ProductId, ProductId)),
  Animals: one.Animals.map((animal) => ({ ...animal, Treatments: animal.Treatments.filter((treatment) => !sameId(treatment.ProductId, ProductId)) })),
})

export const givingOf = (product: CaseProduct): Giving => ({
  Quantity: product.Quantity,
  Unit: product.Outer,
  Route: product.Route,
  Withdrawal: product.Withdrawal,
  BatchNo: product.BN,
  Expiration: monthOf(product.BNM, product.BNY),
  Course_Every: product.Frequency ?? '',
  Course_Every_Duration: product.FrequencyType,
  Course_For: product.Duration ?? '',
  Course_For_Duration: product.DurationType,
})

const productGiven = (product: CaseProduct, giving: Giving): CaseProduct => ({
  ...product,
  Quantity: String(giving.Quantity ?? ''),
  Outer: giving.Unit,
  Route: giving.Route,
  Withdrawal: giving.Withdrawal,
  BN: giving.BatchNo,
  ...expiryOf(giving.Expiration),
  Course: isCourseValid(giving),
  Frequency: String(giving.Course_Every),
  FrequencyType: giving.Course_Every_Duration,
  Duration: String(giving.Course_For),
  DurationType: giving.Course_For_Duration,
})

// ---------------------------------------------------------------- treatments

export const notGiven = {
  Dosage: '',
  UnitType: '',
  Applied: false,
  Course: false,
  TxFrequency: 0,
  TxFrequencyType: '',
  TxDuration: 0,
  TxDurationType: '',
  TxRoute: 'N/A',
  TxWithdrawal: '',
  Confirmed: false,
} as const

export const blankTreatment = (AnimalID: string, { ProductId, Description, IsProduct }: CaseProduct): CaseTreatment => ({
  ...notGiven,
  ID: newGuid(),
  AnimalID,
  ProductId,
  ProductDescription: Description,
  IsProduct: !isService({ IsProduct }),
})

export const treatmentOf = ({ Treatments }: Pick<BookAnimal, 'Treatments'>, { ProductId }: Pick<CaseProduct, 'ProductId'>): CaseTreatment | undefined =>
  Treatments.find((one) => sameId(one.ProductId, ProductId))

/** What an animal was really given. */
export const givenTo = ({ Treatments }: Pick<BookAnimal, 'Treatments'>): CaseTreatment[] => Treatments.filter((one) => doseOf(one) > 0)

/** Of a cell of the table: what the animal got, or what the others got. */
export function givingIn(animal: BookAnimal, product: CaseProduct): Giving {
  const one = treatmentOf(animal, product)
  if (!one || !doseOf(one)) return { ...givingOf(product), Quantity: product.Dosage || (isService(product) ? product.Quantity : '') }
  const [month = '', year = ''] = one.Exp?.split('/') ?? []
  return {
    Quantity: one.Dosage,
    Unit: one.UnitType,
    Route: one.TxRoute === 'N/A' ? '' : one.TxRoute,
    Withdrawal: one.TxWithdrawal,
    BatchNo: one.BN ?? '',
    Expiration: monthOf(month, year),
    Course_Every: one.TxFrequency || '',
    Course_Every_Duration: one.TxFrequencyType,
    Course_For: one.TxDuration || '',
    Course_For_Duration: one.TxDurationType,
  }
}

function treatmentGiven(before: CaseTreatment, product: CaseProduct, giving: Giving, dose: number): CaseTreatment {
  const { BNM, BNY } = expiryOf(giving.Expiration)
  const isCourse = isCourseValid(giving)
  return {
    ...before,
    ProductDescription: product.Description,
    Dosage: dose,
    BN: giving.BatchNo,
    Exp: `${BNM}/${BNY}`,
    UnitType: giving.Unit,
    Applied: true,
    Course: isCourse,
    TxFrequency: isCourse ? TryParseFloat(giving.Course_Every, 0) : 0,
    TxFrequencyType: giving.Course_Every_Duration,
    TxDuration: isCourse ? TryParseFloat(giving.Course_For, 0) : 0,
    TxDurationType: giving.Course_For_Duration,
    TxRoute: giving.Route || 'N/A',
    TxWithdrawal: giving.Withdrawal,
    Confirmed: true,
    IsProduct: !isService(product),
  }
}

/** In the order of the case's products, as the practice shows them. */
function withTreatment(animal: BookAnimal, products: readonly CaseProduct[], treatment: CaseTreatment): BookAnimal {
  const Treatments = products.map((product) =>
    sameId(product.ProductId, treatment.ProductId) ? treatment : (treatmentOf(animal, product) ?? blankTreatment(animal.ID, product))
  )
  return { ...animal, Treatments }
}

/** What one animal is given. */
export function treated(animal: BookAnimal, { Products }: Pick<BookCase, 'Products'>, product: CaseProduct, giving: Giving): BookAnimal {
  const before = treatmentOf(animal, product) ?? blankTreatment(animal.ID, product)
  return withTreatment(animal, Products, treatmentGiven(before, product, giving, TryParseFloat(giving.Quantity, 0)))
}

/** It was given nothing of it after all. */
export const untreated = (animal: BookAnimal, { Products }: Pick<BookCase, 'Products'>, product: CaseProduct): BookAnimal =>
  withTreatment(animal, Products, { ...blankTreatment(animal.ID, product), ID: treatmentOf(animal, product)?.ID ?? newGuid(), Dosage: 0, Confirmed: true })

/** Shared out among all animals, the whole quantity for each, or with the doses that they have. */
export type Way = 'Split' | 'Replicate' | 'Keep'

/** What each animal gets. Nobody draws up thousandths. */
export const doseFor = (way: Way, quantity: Giving['Quantity'], animals: number): number => {
  const whole = TryParseFloat(quantity, 0)
  return way === 'Split' && animals ? Math.round((whole / animals) * 100) / 100 : whole
}

/** What was corrected for all. Another batch has its own expiry. */
function corrections(before: Giving, now: Giving): Partial<Giving> {
  const fields = (Object.keys(now) as (keyof Giving)[]).filter((field) => now[field] !== before[field])
  const corrected: Partial<Giving> = pick(now, fields)
  return corrected.BatchNo === undefined ? corrected : { ...corrected, Expiration: now.Expiration }
}

/** What a product is given with, and to all animals of a case at once. Those that keep their doses also keep what was said of one alone. */
export function giveToAll(one: BookCase, { ProductId }: Pick<CaseProduct, 'ProductId'>, giving: Giving, way: Way): BookCase {
  const before = one.Products.find((product) => sameId(product.ProductId, ProductId))
  if (!before) return one
  const each = doseFor(way, giving.Quantity, one.Animals.length)
  const product = productGiven(before, giving)
  const corrected = corrections(givingOf(before), giving)
  const given = way === 'Keep' ? product : { ...product, Dosage: String(each), Applied: true }
  const Products = one.Products.map((other) => (other === before ? given : other))
  const Animals = one.Animals.map((animal) => {
    if (way !== 'Keep') return treated(animal, { Products }, given, { ...giving, Quantity: each })
    const held = treatmentOf(animal, given)
    return held && doseOf(held) ? treated(animal, { Products }, given, { ...givingIn(animal, before), ...corrected, Quantity: doseOf(held) }) : animal
  })
  return { ...one, Products, Animals, ...(way !== 'Keep' && { CurrentProductSplit: way === 'Split', CurrentProductReplicate: way === 'Replicate' }) }
}

// ---------------------------------------------------------------- what has to be there

/** `animals` that share the quantity. */
export const givingProblems = (product: CaseProduct, giving: Giving, way: Way = 'Replicate', animals = 1): Problems => ({
  ...courseProblems(giving),
  ...(way !== 'Keep' && !doseFor(way, giving.Quantity, animals) && { Quantity: res.QuantityIsRequired }),
  // "2" of a bottle that nobody has listed may be millilitres, or tablets.
  ...(way !== 'Keep' && !giving.Unit && !isService(product) && { Unit: res.UnitsIsRequired }),
  ...numberProblems(giving, { Quantity: { min: 0 } }),
})
