import { dayjs, localText, readDate, type WallTime } from '@/core/dates'
import { derived, load, Model } from '@/core/model'
import { res } from '@/core/texts'
import { TryParseFloat, type Named } from '@/core/values'
import { treatDiagnoses } from '@/data/libraries/lookups'
import type { Problems } from '../entries/AnimalForm'
import { viewModel } from '../tasks/TaskManager'
import { getTreatmentCourseDate, getTreatmentDates, isCourseValid, laterBy, type Course } from './course'
import { hasPracticeProducts } from './mode'
import { getPracticeProductName, getProductName, isNullOrEmpty } from './names'
import { found, noNumbers, ProductApplication, type OrderType, type Period } from './ProductApplication'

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

/** What a line needs to know of the record that it belongs to. */
export interface Begun {
  EventDate: WallTime
  /** Nobody knows yet when the treatment begins. */
  UnknownDelay: boolean
}

/** A product that an animal is given, once or for a course of applications. */
export class DT_Treatment extends ProductApplication implements Course {
  /** Whether the course is confirmed: only then does it count. */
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
    if (this.Course && !isCourseValid(this)) this.Course = false
  }

  /** Nothing to be stored. */
  isDefault(): boolean {
    return isNullOrEmpty(this.Product) && isNullOrEmpty(this.PracticeProduct)
  }

  /** False when interval or length are missing. */
  confirmCourse({ EventDate }: Begun): boolean {
    if (!isCourseValid(this)) return false
    this.Course = true
    const made = getTreatmentDates(this.startAfter(EventDate), this).map((date, index) => this.defaultsFor(date, index, EventDate))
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
    Object.assign(this, { Course: false, Course_Every: '', Course_Every_Duration: '', Course_For: '', Course_For_Duration: '', CourseSteps: [], StepDefaults: [] })
  }

  /** Gives every later step the same. */
  copyDown(step: DT_CourseStep, what: 'BN' | 'Exp' | 'Dispensed' | 'Administer' | 'Route'): void {
    for (const later of this.CourseSteps.slice(this.CourseSteps.indexOf(step) + 1)) {
      Object.assign(later, { [what]: step[what] }, what === 'Dispensed' && { ChildPrescription: step.ChildPrescription })
    }
  }

  /** When a step of the course is due. */
  dateOf({ Id }: Pick<DT_CourseStep, 'Id'>, { EventDate }: Begun): WallTime {
    return getTreatmentCourseDate(this.startAfter(EventDate), this, Id)
  }

  /** What is due on the day of the record is given there and then; the rest leaves the practice. */
  private defaultsFor(date: WallTime, index: number, EventDate: WallTime): StepDefaults {
    const isGiven = index === 0 && !dayjs(date).isAfter((readDate(EventDate) ?? dayjs()).endOf('day'))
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
    const isNumber = (value: string | number): boolean => TryParseFloat(value, null) !== null
    return {
      ...super.problems(),
      ...noNumbers(this, 'Delay'),
      ...(this.Course && !isNumber(this.Course_Every) && { Course_Every: this.Course_Every === '' ? res.EveryIsRequired : res.EveryIsANumber }),
      ...(this.Course && !isNumber(this.Course_For) && { Course_For: this.Course_For === '' ? res.ForIsRequired : res.ForIsANumber }),
    }
  }

  /** As its record stores it. */
  toStored(record: Begun): object {
    const { UnknownDelay, EventDate } = record
    const {
      Product, PracticeProduct, Quantity, Units, Course, Course_Every, Course_Every_Duration, Course_For, Course_For_Duration, BatchNo, Expiration, Location, Dispensed, ChildPrescription,
      PackSize, Route, Reason, Administer, TreatmentMode, Delay, StepDefaults, WithdrawalMeat, WithdrawalMilk, IsCustomWithdrawal, IsCascadeWithdrawal, Name,
    } = this
    return {
      Product, PracticeProduct, Quantity, Units, Course, Course_Every, Course_Every_Duration, Course_For, Course_For_Duration, BatchNo, Expiration, Location, Dispensed, ChildPrescription,
      CourseSteps: this.CourseSteps.map(({ Id, ...step }) => ({ Id, TempDate: getTreatmentCourseDate(EventDate || localText(), this, Id), SeedEventDate: EventDate, ...step })),
      PackSize, Route, Reason, Administer, TreatmentMode, Delay, UnknownDelay, StepDefaults, HasPracticeProducts: hasPracticeProducts(),
      WithdrawalMeat, WithdrawalMilk, IsCustomWithdrawal, IsCascadeWithdrawal, Name,
    }
  }
}

/** Values that nobody has changed follow the line; an emptied line takes nothing away. */
function renewed(step: DT_CourseStep, before: StepDefaults | undefined, now: StepDefaults): DT_CourseStep {
  const isUntouched = (key: keyof StepDefaults): boolean => !!before && step[key] === before[key]
  if (isUntouched('Dispensed')) Object.assign(step, { Dispensed: now.Dispensed, ChildPrescription: now.ChildPrescription })
  for (const key of ['BN', 'Exp', 'Administer'] as const) if (now[key] && isUntouched(key)) step[key] = now[key]
  return step
}
