import { dayjs, localText, readDate, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { upper } from '@/core/ids'
import { numberProblem, numberProblems } from '@/core/limits'
import { derived, load, Model } from '@/core/model'
import { format, res } from '@/core/texts'
import { pick, TryParseFloat, type Named } from '@/core/values'
import { treatDiagnoses } from '@/data/libraries/lookups'
import { country } from '@/static/countries'
import { viewModel } from '../user/TaskManager'
import { isGivenOtherwise, isSamePair, isSamePeriod, noPeriods, pairsInBook, type Periods } from './withdrawalBook'
import { getNumberOfTreatments, getTreatmentCourseDate, getTreatmentDates, isCourseValid, laterBy, type Course } from './course'
import { hasPracticeProducts } from './mode'
import { getPracticeProductName, getProductName, isNullOrEmpty } from './names'
import { found, heldOf, isPairOpen, ProductApplication, toggleCascade, type OrderType, type Period } from './ProductApplication'

/** What a step takes over from its line as long as nobody has changed it. */
interface StepDefaults {
  BN: string
  Exp: string
  Dispensed: OrderType | null
  ChildPrescription: string
  Administer: string
}

/** One application of a course. What it leaves open is as its line says. */
export class DT_CourseStep extends Model implements StepDefaults {
  Id = 0
  BN = ''
  Exp = ''
  Dispensed: OrderType | null = null
  ChildPrescription = ''
  Administer = ''
  Route: Named | null = null
  Quantity: number | string = ''
  WithdrawalMeat: Period = null
  WithdrawalMilk: Period = null
  IsCustomWithdrawal = false
  IsCascadeWithdrawal = false

  constructor(stored: object = {}) {
    super()
    load(this, stored)
  }
}

/** For how long a dose of its own keeps meat and milk from people. */
type StepWithdrawal = Pick<DT_CourseStep, 'WithdrawalMeat' | 'WithdrawalMilk' | 'IsCustomWithdrawal' | 'IsCascadeWithdrawal'>

const asItsLine: StepWithdrawal = { WithdrawalMeat: null, WithdrawalMilk: null, IsCustomWithdrawal: false, IsCascadeWithdrawal: false }

const sayingOf = ({ WithdrawalMeat, WithdrawalMilk, IsCustomWithdrawal, IsCascadeWithdrawal }: StepWithdrawal): StepWithdrawal => ({
  WithdrawalMeat,
  WithdrawalMilk,
  IsCustomWithdrawal,
  IsCascadeWithdrawal,
})

/** In cascade use instead of ordinary use, or the other way round. */
function withOtherUse(own: StepWithdrawal, periods: readonly Periods[]): StepWithdrawal {
  const changed = { ...own, BeforeCascade: null, periods }
  toggleCascade(changed)
  return sayingOf(changed)
}

/** Minutes tapped for days would make thousands of doses. */
const mostDoses = 500

/** Nothing is wrong with a course of which nothing was entered. */
export function courseProblems(course: Course & { Course?: boolean }): Problems {
  const { Course_Every, Course_For } = course
  if (!course.Course && Course_Every === '' && Course_For === '') return {}
  const isNumber = (value: string | number): boolean => !Number.isNaN(TryParseFloat(value, NaN))
  const numbers = {
    ...(!isNumber(Course_Every) && { Course_Every: Course_Every === '' ? res.EveryIsRequired : res.EveryIsANumber }),
    ...(!isNumber(Course_For) && { Course_For: Course_For === '' ? res.ForIsRequired : res.ForIsANumber }),
  }
  if (Object.keys(numbers).length) return numbers
  if (!course.Course_Every_Duration || !course.Course_For_Duration) return { Course_For: res.CourseDetailsAreNotValid }
  const doses = isCourseValid(course) ? getNumberOfTreatments(course) : 0
  if (!doses) return { Course_For: res.TooShortForADose }
  return doses > mostDoses ? { Course_Every: format(res.FORMATO0FORMATCDosesAreTooMany, doses) } : {}
}

/** What a line needs to know of the record that it belongs to. */
export interface Begun {
  EventDate: WallTime
  /** Nobody knows yet when the treatment begins. */
  UnknownDelay: boolean
}

/** A product that an animal is given, once or for a course of applications. */
export class DT_Treatment extends ProductApplication implements Course {
  /** Whether the course is confirmed: only then does it count. Saving confirms what was entered. */
  Course = false
  Course_Every: string | number = ''
  Course_Every_Duration: Course['Course_Every_Duration'] = ''
  Course_For: string | number = ''
  Course_For_Duration: Course['Course_For_Duration'] = ''
  /** The store from which the batch is taken. */
  Location = ''
  CourseSteps: DT_CourseStep[] = []
  /** Of a preventive treatment. */
  Reason: Named | '' = ''
  /** Treatment or prevention. */
  TreatmentMode: 'T' | 'P' = 'T'
  /** Days from the record to the first application. */
  Delay: number | string = 0
  /** As the steps were made last: what the user has changed since stays when the course is confirmed anew. */
  private StepDefaults: StepDefaults[] = []

  readonly Name = derived(() => (hasPracticeProducts() ? getPracticeProductName(this.PracticeProduct) : getProductName(this.Product)))

  constructor(stored: object = {}) {
    super()
    this.restore(stored)
    this.Reason = found(this.Reason || undefined, (id) => treatDiagnoses.value.find(({ ID }) => ID.toUpperCase() === id)) ?? ''
    this.CourseSteps = this.CourseSteps.map((step) => new DT_CourseStep(step))
    // One that was never confirmed has always been a single dose.
    if (!this.Course || !isCourseValid(this)) Object.assign(this, noCourse)
  }

  /** Nothing to be stored. */
  isDefault(): boolean {
    return isNullOrEmpty(this.Product) && isNullOrEmpty(this.PracticeProduct)
  }

  /** Makes its steps, or those that a change has made necessary. False when something is missing or makes no sense. */
  confirmCourse(record: Begun): boolean {
    if (!isCourseValid(this) || Object.keys(this.courseProblems()).length) return false
    this.Course = true
    const made = getTreatmentDates(this.startAfter(record.EventDate), this).map((date, index) => this.defaultsFor(date, index, record))
    this.CourseSteps = made.map((now, index) => {
      const step = this.CourseSteps[index]
      return step ? renewed(step, this.StepDefaults[index], now) : new DT_CourseStep({ Id: index, ...now })
    })
    this.StepDefaults = made
    return true
  }

  /** The first application of a record made at that time. */
  startAfter(time: WallTime): WallTime {
    return laterBy(time || localText(), TryParseFloat(this.Delay, 0), 'Days')
  }

  removeCourse(): void {
    Object.assign(this, noCourse, { CourseSteps: [], StepDefaults: [] })
  }

  protected override takeDefaults(): void {
    super.takeDefaults()
    this.Location = ''
    this.CourseSteps = this.CourseSteps.map(({ Id, Dispensed, Administer }) => new DT_CourseStep({ Id, Dispensed, Administer }))
    this.StepDefaults = this.StepDefaults.map((step) => ({ ...step, BN: '', Exp: '', ChildPrescription: '' }))
  }

  /** Gives every later step the same. */
  copyDown(step: DT_CourseStep, what: 'BN' | 'Exp' | 'Dispensed' | 'Administer' | 'Route'): void {
    for (const later of this.CourseSteps.slice(this.CourseSteps.indexOf(step) + 1)) {
      Object.assign(later, { [what]: step[what] }, what === 'Dispensed' && { ChildPrescription: step.ChildPrescription })
    }
  }

  /** The pairs of periods that a dose by its own route can have. */
  periodsFor({ Route }: Pick<DT_CourseStep, 'Route'>): readonly Periods[] {
    return pairsInBook(this.Product, Route ?? this.Route)
  }

  /** Null for a dose that is given as the line says: then the line's periods hold. */
  withdrawalOf(step: DT_CourseStep): StepWithdrawal | null {
    if (!isGivenOtherwise(this, step)) return null
    const own = step.IsCustomWithdrawal || step.IsCascadeWithdrawal ? sayingOf(step) : this.inBook(step)
    // Whoever uses a product otherwise than its label says does so with every dose.
    return this.IsCascadeWithdrawal && !own.IsCascadeWithdrawal ? withOtherUse(own, this.periodsFor(step)) : own
  }

  /** Of what isn't in the book, the line says more. Another way to give what is in it needs periods of its own. */
  private inBook(step: DT_CourseStep): StepWithdrawal {
    const pairs = this.periodsFor(step)
    const isAsItsLine = !pairs.length && (this.routeOf(step) === upper(this.Route?.ID) || !pairsInBook(this.Product).length)
    const { meat, milk } = isAsItsLine ? { meat: this.WithdrawalMeat, milk: this.WithdrawalMilk } : this.chosenFor(step, pairs)
    return { ...asItsLine, WithdrawalMeat: meat, WithdrawalMilk: milk }
  }

  private routeOf({ Route }: DT_CourseStep): string {
    return upper((Route ?? this.Route)?.ID)
  }

  /** What was chosen for one dose holds for all that are given alike. */
  private chosenFor(step: DT_CourseStep, pairs: readonly Periods[]): Periods {
    const isAlike = (one: DT_CourseStep): boolean =>
      this.routeOf(one) === this.routeOf(step) && isSamePeriod(one.Quantity || this.Quantity, step.Quantity || this.Quantity)
    return [step, ...this.CourseSteps.filter(isAlike)].map((one) => heldOf(pairs, one)).find((pair) => pair !== noPeriods) ?? noPeriods
  }

  private isStepOpen(step: DT_CourseStep): boolean {
    const own = this.withdrawalOf(step)
    return !!own && isPairOpen(this.periodsFor(step), own)
  }

  chooseStepPeriods(step: DT_CourseStep, { meat, milk }: Periods): void {
    Object.assign(step, { ...asItsLine, WithdrawalMeat: meat, WithdrawalMilk: milk })
  }

  changeStepWithdrawal(step: DT_CourseStep, typed: Partial<Pick<StepWithdrawal, 'WithdrawalMeat' | 'WithdrawalMilk'>>): void {
    Object.assign(step, this.withdrawalOf(step), typed)
    step.IsCustomWithdrawal = !isSamePair(heldOf(this.periodsFor(step), step), { meat: step.WithdrawalMeat, milk: step.WithdrawalMilk })
  }

  toggleStepCascade(step: DT_CourseStep): void {
    Object.assign(step, withOtherUse({ ...asItsLine, ...this.withdrawalOf(step) }, this.periodsFor(step)))
  }

  /** When a step of the course is due. */
  dateOf({ Id }: Pick<DT_CourseStep, 'Id'>, { EventDate }: Begun): WallTime {
    return getTreatmentCourseDate(this.startAfter(EventDate), this, Id)
  }

  /** What is due on the day of the record is given there and then; the rest leaves the practice. */
  private defaultsFor(date: WallTime, index: number, { EventDate, UnknownDelay }: Begun): StepDefaults {
    const isGiven = index === 0 && !UnknownDelay && !dayjs(date).isAfter((readDate(EventDate) ?? dayjs()).endOf('day'))
    const Dispensed = isGiven ? 'Administered' : this.Dispensed === 'Administered' ? 'Dispensed' : this.Dispensed
    return {
      BN: this.BatchNo,
      Exp: readDate(this.Expiration)?.format('YYYY-MM-DD') ?? '',
      Dispensed,
      ChildPrescription: Dispensed === 'Other' ? this.ChildPrescription : '',
      Administer: isGiven ? this.Administer || viewModel.FullName : '',
    }
  }

  override problems(): Problems {
    if (this.isDefault()) return {}
    const steps = this.CourseSteps.flatMap(({ Id, Quantity }) => {
      const problem = numberProblem(Quantity, { min: 0 }) ?? (TryParseFloat(Quantity, null) === 0 && res.QuantityIsRequired)
      return problem ? [[`${Id}.Quantity`, problem]] : []
    })
    const open = this.CourseSteps.filter((step) => this.isStepOpen(step)).map(({ Id }) => [`${Id}.Periods`, res.ChooseThePeriodsThatApply])
    return {
      ...super.problems(),
      ...numberProblems(this, { Delay: { min: 0 } }),
      ...this.courseProblems(),
      ...(Object.fromEntries([...steps, ...open]) as Problems),
    }
  }

  courseProblems(): Problems {
    return courseProblems(this)
  }

  /** As its record stores it. What is said anew after `storedFields` keeps its place among them. */
  toStored({ EventDate, UnknownDelay }: Begun): object {
    const { StepDefaults, WithdrawalMeat, WithdrawalMilk, IsCustomWithdrawal, IsCascadeWithdrawal, Name } = this
    return {
      ...pick(this, storedFields),
      Course_Every: String(this.Course_Every),
      Course_For: String(this.Course_For),
      CourseSteps: this.CourseSteps.map((one) => {
        const { Id, ...step } = one
        return {
          Id,
          TempDate: getTreatmentCourseDate(EventDate || localText(), this, Id),
          SeedEventDate: EventDate,
          ...step,
          ...(country().hasWithdrawalBook && (this.withdrawalOf(one) ?? asItsLine)),
        }
      }),
      UnknownDelay,
      StepDefaults,
      HasPracticeProducts: hasPracticeProducts(),
      WithdrawalMeat,
      WithdrawalMilk,
      IsCustomWithdrawal,
      IsCascadeWithdrawal,
      Name,
    }
  }
}

const storedFields = [
  'Product',
  'PracticeProduct',
  'Quantity',
  'Units',
  'Course',
  'Course_Every',
  'Course_Every_Duration',
  'Course_For',
  'Course_For_Duration',
  'BatchNo',
  'Expiration',
  'Location',
  'Dispensed',
  'ChildPrescription',
  'CourseSteps',
  'PackSize',
  'Route',
  'Reason',
  'Administer',
  'TreatmentMode',
  'Delay',
] as const satisfies (keyof DT_Treatment)[]

const noCourse = { Course: false, Course_Every: '', Course_Every_Duration: '', Course_For: '', Course_For_Duration: '' } as const

/** Values that nobody has changed follow the line, a batch together with its expiry; an emptied line takes no batch away. */
function renewed(step: DT_CourseStep, before: StepDefaults | undefined, now: StepDefaults): DT_CourseStep {
  const isUntouched = (...keys: (keyof StepDefaults)[]): boolean => !!before && keys.every((key) => step[key] === before[key])
  if (isUntouched('Dispensed')) Object.assign(step, { Dispensed: now.Dispensed, ChildPrescription: now.ChildPrescription })
  if (isUntouched('Administer')) step.Administer = now.Administer
  if ((now.BN || now.Exp) && isUntouched('BN', 'Exp')) Object.assign(step, { BN: now.BN || step.BN, Exp: now.Exp })
  return step
}
