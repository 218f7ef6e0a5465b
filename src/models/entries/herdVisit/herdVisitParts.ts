// What a herd visit can record on an animal, each as it is stored.
import type { WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { newGuid, sameId } from '@/core/ids'
import { numberProblems } from '@/core/limits'
import { derived, load } from '@/core/model'
import { missing, res } from '@/core/texts'
import { isEntered, TryParseFloat, type Typed } from '@/core/values'
import {
  getCleanlinessScoringToUse,
  getHairLossAndLesionsScoringToUse,
  getManureScoringToUse,
  getRumenFillScoringToUse,
  InternationalCleanlinessScoring,
  InternationalHairLossAndLesionsScoring,
  StandardCleanlinessScoring,
  StandardHairLossAndLesionsScoring,
  storedScores,
  type HoldingScale,
} from '@/static/holdingScores'
import { getMobilityScoringToUse, InternationalMobilityScoring, StandardMobilityScoring, type MobilityScale } from '@/static/mobility'
import { _getAnimal } from '@/models/clients/animals'
import type { AnimalForm } from '../AnimalForm'
import { Part } from '../parts'
import { isChosen } from '../breeding/ScanForm'
import { Fertility_Form } from '../breeding/scanning'

/** Whose it is and when it was recorded, as its record tells it. */
type Told = Pick<AnimalForm, 'EventDate' | 'UID'> & Partial<Pick<AnimalForm, 'ID' | 'FormType'>> & {
  CalvingDate?: readonly { CalveDate: WallTime }[]
  HeatService?: readonly { ServiceDate: WallTime; HeatDate: WallTime }[]
  Scanning?: readonly Pick<Fertility_Form, 'Pregnant'>[]
}

abstract class VisitPart extends Part {
  DataID = newGuid()
  /** The official one. */
  AnimalID = ''

  override tell(record: Told): this {
    if (record.ID !== undefined) this.AnimalID = record.ID
    return super.tell(record)
  }

  /** A remark or a mark that lacks its finding has to be seen, and not to go without a word. */
  override isEmptied(): boolean {
    return this.isBlank() && !Object.keys(this.problems()).length
  }
}

/** A kind that is its fields alone, of which it is stored when it isn't blank. */
const entry = <Fields extends object>(fields: Fields, isBlank: (one: Fields) => boolean, problems: (one: Fields) => Problems = () => ({})) =>
  class extends VisitPart {
    constructor(stored: object = {}) {
      super()
      load(Object.assign(this, structuredClone(fields)), stored)
    }

    isBlank(): boolean {
      return isBlank(this as unknown as Fields)
    }

    override problems(): Problems {
      return problems(this as unknown as Fields)
    }
  } as unknown as new(stored?: object) => VisitPart & Fields

const text = ''
const typed: Typed = ''
const day: WallTime = ''

/** The score is "0.5", "1.0" or "1.25". */
export const VetTech_BCS = entry(
  { Score: text, Comment: text },
  ({ Score }) => !Score,
  ({ Score, Comment }) => (!Score && Comment ? { Score: missing(res.Score) } : {}),
)

const isUnmeasured = ({ Height, Weight, DOB }: { Height: Typed; Weight: Typed; DOB: WallTime }): boolean => !isEntered(Height) && !isEntered(Weight) && !DOB

/** Heights in cm, weights in kg. */
export const VetTech_HeightWeight = entry(
  { Height: typed, Weight: typed, DOB: day, Comments: text },
  isUnmeasured,
  (one) => ({ ...(isUnmeasured(one) && one.Comments && { Weight: missing(res.Weight) }), ...numberProblems(one, { Height: { min: 0 }, Weight: { min: 0 } }) }),
)

export const VetTech_EnterManagement = entry({ ManagementID: text }, ({ ManagementID }) => !ManagementID.trim())

/** 0.0 is a result, too. */
const isUnread = ({ BHBA }: { BHBA: Typed }): boolean => TryParseFloat(BHBA, null) === null

/** In mmol/l. Without a threshold nobody can say what was found. */
export const VetTech_KetoBlood = entry({ Threshold: text, BHBA: typed, Comments: text }, isUnread, (one) => {
  if (isUnread(one)) return one.Comments ? { BHBA: missing(res.Result) } : {}
  return { ...(!one.Threshold && { Threshold: missing(res.ThresholdUsed) }), ...numberProblems(one, { BHBA: { min: 0 } }) }
})

/** What the strip shows, "0" to "1000". */
export const VetTech_KetoMilk = entry(
  { Result: text, Comments: text },
  ({ Result }) => !Result,
  ({ Result, Comments }) => (!Result && Comments ? { Result: missing(res.Result) } : {}),
)

export const VetTech_Diagnosis = entry(
  { vtDiagnosis: text, DictID: text, Comments: text },
  ({ vtDiagnosis }) => !vtDiagnosis.trim(),
  ({ vtDiagnosis, Comments }) => (!vtDiagnosis.trim() && Comments ? { vtDiagnosis: missing(res.Diagnosis) } : {}),
)
export const VetTech_CalvingDate = entry({ CalveDate: day }, ({ CalveDate }) => !CalveDate)
export const VetTech_ServiceDate = entry({ ServiceDate: day, HeatDate: day }, ({ ServiceDate, HeatDate }) => !ServiceDate && !HeatDate)
export const VetTech_DryOff = entry({ DryOffDate: day }, ({ DryOffDate }) => !DryOffDate)
export const VetTech_Examination = entry({ ExaminationNotes: text }, ({ ExaminationNotes }) => !ExaminationNotes.trim())

// ---------------------------------------------------------------- scores of a scale

/** An older record stays on the scale on which it was scored. */
export class VetTech_Mobility extends VisitPart {
  vtLH = false
  vtRH = false
  vtLF = false
  vtRF = false
  Score = ''
  Comments = ''
  /** Of the practice's comments. */
  CommentIDs: readonly string[] = []
  MobilityOutOf = getMobilityScoringToUse().outOf

  constructor(stored: object = {}) {
    super()
    load(this, stored)
  }

  get scale(): MobilityScale {
    return [StandardMobilityScoring, InternationalMobilityScoring].find(({ outOf }) => outOf === this.MobilityOutOf) ?? getMobilityScoringToUse()
  }

  isBlank(): boolean {
    return !this.Score
  }

  override problems(): Problems {
    const isNoted = this.vtLH || this.vtRH || this.vtLF || this.vtRF || this.Comments || this.CommentIDs.length
    return !this.Score && isNoted ? { Score: missing(res.Score) } : {}
  }

  toJSON(): object {
    return { scoreOptions: storedScores(this.scale.scores), ...this }
  }
}

export abstract class VetTech_Holding_Score extends VisitPart {
  abstract readonly scale: HoldingScale
  AreaIDs: readonly string[] = []
  Score = ''
  Comments = ''
  /** The top of its scale. */
  ScoreOutOf = 3

  isBlank(): boolean {
    return !this.Score
  }

  override problems(): Problems {
    return !this.Score && (this.AreaIDs.length || this.Comments) ? { Score: missing(res.Score) } : {}
  }

  toJSON(): object {
    return { ...this, ScoreOptions: storedScores(this.scale.scores), AreaOptions: this.scale.areas }
  }
}

const scored = (scaleToUse: () => HoldingScale, ...scales: readonly HoldingScale[]): new(stored?: object) => VetTech_Holding_Score =>
  class extends VetTech_Holding_Score {
    constructor(stored: object = {}) {
      super()
      this.ScoreOutOf = scaleToUse().outOf
      load(this, stored)
    }

    get scale(): HoldingScale {
      return scales.find(({ outOf }) => outOf === this.ScoreOutOf) ?? scaleToUse()
    }
  }

export const CleanlinessScore = scored(getCleanlinessScoringToUse, StandardCleanlinessScoring, InternationalCleanlinessScoring)
export const HairLossScore = scored(getHairLossAndLesionsScoringToUse, StandardHairLossAndLesionsScoring, InternationalHairLossAndLesionsScoring)
export const RumenFillScore = scored(getRumenFillScoringToUse)
export const ManureScore = scored(getManureScoringToUse)

// ---------------------------------------------------------------- treatments and scans

/** A product or service that was given, or that was offered and not given. */
export class VetTech_Product extends Part {
  ID = newGuid()
  /** Of the animal's record. */
  AnimalID = ''
  Description = ''
  ProductId = ''
  DictID = ''
  Diagnosis = ''
  Vpa = ''
  /** The unit's name. */
  Outer = ''
  UnitID = ''
  Dosage = ''
  Frequency = ''
  UnitPackSize = ''
  Withdrawal = ''
  BN = ''
  /** "MM/YY". */
  ExpDate = ''
  Quantity: Typed = ''
  Administer = ''
  IsTreated = false
  /** As it was offered. */
  OriginalIsTreated = false
  /** False for a service. Empty where nobody knew. */
  IsProduct: boolean | '' = ''
  IsFavourite = false

  constructor(stored: object = {}) {
    super()
    load(this, stored)
  }

  override tell(record: Told): this {
    this.AnimalID = record.UID
    return super.tell(record)
  }

  /** The amount is stored as it was typed. */
  toJSON(): object {
    return { ...this, Quantity: String(this.Quantity) }
  }

  /** That an animal didn't get it is worth a word, too. */
  isBlank(): boolean {
    return false
  }

  override problems(): Problems {
    return this.IsTreated ? this.doseProblems() : {}
  }

  doseProblems(): Problems {
    return {
      ...(!this.UnitID && { UnitID: res.UnitsIsRequired }),
      ...(!TryParseFloat(this.Quantity, 0) && { Quantity: res.QuantityIsRequired }),
      ...numberProblems(this, { Quantity: { min: 0 } }),
    }
  }
}

/** A scan as the fertility form stores it. */
export class VisitScan extends Fertility_Form implements Part {
  readonly Recorded = derived(() => this.EventDate)
  readonly Whose = derived(() => this.UID)
  /** What was noted beside the scan. */
  Noted: { calvings: WallTime[]; services: WallTime[]; heats: WallTime[] } | null = null
  /** By the scan beside it. */
  IsFoundEmpty = false

  protected override allCalvings(): readonly WallTime[] {
    return [...this.CalvingDates, ...(this.Noted?.calvings ?? [])]
  }

  protected override allServices(): readonly WallTime[] {
    return [...this.ServiceDates, ...(this.Noted?.services ?? [])]
  }

  protected override allHeats(): readonly WallTime[] {
    return [...this.HeatDates, ...(this.Noted?.heats ?? [])]
  }

  protected override isKnownPregnant(): boolean {
    return !this.IsFoundEmpty && super.isKnownPregnant()
  }

  #note(noted: NonNullable<VisitScan['Noted']>): void {
    if (JSON.stringify(noted) === JSON.stringify(this.Noted)) return
    // Her status follows what is noted now, and not what the practice has learned since.
    if (this.Noted) this.KeptStatus = null
    this.Noted = noted
  }

  tell({ EventDate, UID, ID = this.ID, FormType, CalvingDate = [], HeatService = [], Scanning = [] }: Told): this {
    this.FormType = FormType
    this.IsFoundEmpty = Scanning.some(({ Pregnant }) => Pregnant === false)
    this.#note({
      calvings: CalvingDate.map(({ CalveDate }) => CalveDate).filter(Boolean),
      services: HeatService.map(({ ServiceDate }) => ServiceDate).filter(Boolean),
      heats: HeatService.map(({ HeatDate }) => HeatDate).filter(Boolean),
    })
    // The animal alone is nothing that was found.
    if (!sameId(UID, this.UID) || ID !== this.ID) {
      this.addAnimal(_getAnimal(UID), ID)
      this.takeOver(UID, ID)
    }
    if (EventDate !== this.EventDate) this.moveTo(EventDate)
    return this
  }

  changeAnimal(): void {}

  keepOf(): void {}

  override isBlank(): boolean {
    const chosen = [this.LeftOvaryIDs, this.RightOvaryIDs, this.UterusVaginaIDs, this.TreatmentProtocolIDs, this.CowCommentIDs]
    return this.Pregnant === null && this.TestResult === '' && !this.Comments && !this.isRecheckSaid() && !chosen.some((ids) => ids.some(isChosen))
  }

  isEmptied(): boolean {
    return this.isBlank()
  }

  toJSON(): object {
    // Whoever reads it adds the services that were noted beside it. The practice may know them by now.
    const noted = (this.Noted?.services ?? []).filter((date) => date > this.CalvedDate)
    const stored = { ...(JSON.parse(this.toPayload()) as Partial<Fertility_Form>), Services: Math.max(0, this.Services - noted.length) }
    // With what each animal begins says nothing against what the practice knows of her.
    return this.hasAnimal() ? stored : { ...stored, RecheckRequired: this.Recheck || undefined }
  }
}

/** Why a cow wasn't scanned, and what was found on her all the same. */
const unscanned = (reason: Fertility_Form['NotScannedType']): new(stored?: object) => VisitScan =>
  class extends VisitScan {
    constructor(stored: object = {}) {
      super(stored)
      this.NotScannedType = reason
    }
  }

export const FreshCow = unscanned('FreshCow')
export const RepeatBreeder = unscanned('RepeatBreederNotSeenBulling')
