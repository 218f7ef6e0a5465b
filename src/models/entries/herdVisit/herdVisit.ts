/*
 * Holds what one visit recorded on one animal as lists of parts, and turns stored JSON into that
 * form and back. The keys of visitLists say which lists are restored, walked through and written,
 * its values which class each item gets. The constructor sets aside the entry's ID, the animal's
 * description and her cycle as stored; toPayload weighs them against the present state to decide
 * what stays as it was. After lists were edited, joined has to run before the record is stored.
 */
import { sameDay, type WallTime } from '@/core/dates'
import { emptyGuid, newGuid, sameId } from '@/core/ids'
import { pick } from '@/core/values'
import type { EntrySource } from '@/models/tasks/DataEntry'
import type { VetTech_Animal } from '@/models/tasks/herdVisit'
import { cycleNow, type Cycle, type CycleThen } from './herdFindings'
import {
  CleanlinessScore,
  FreshCow,
  HairLossScore,
  ManureScore,
  RepeatBreeder,
  RumenFillScore,
  VetTech_BCS,
  VetTech_CalvingDate,
  VetTech_Diagnosis,
  VetTech_DryOff,
  VetTech_EnterManagement,
  VetTech_Examination,
  VetTech_HeightWeight,
  VetTech_KetoBlood,
  VetTech_KetoMilk,
  VetTech_Mobility,
  VetTech_Product,
  VetTech_ServiceDate,
  VisitScan,
} from './herdVisitParts'
import type { Mapping } from '../AnimalForm'
import { PartedForm, toldNames, type Part } from '../parts'

/** The lists of a record, in their order, and of what each consists. */
export const visitLists = {
  Treatments: VetTech_Product,
  VetTechBCS: VetTech_BCS,
  Mobility: VetTech_Mobility,
  Cleanliness: CleanlinessScore,
  HairLossAndLesions: HairLossScore,
  RumenFillScore,
  ManureScoring: ManureScore,
  HeightWeight: VetTech_HeightWeight,
  EnterManagement: VetTech_EnterManagement,
  KetoBlood: VetTech_KetoBlood,
  KetoMilk: VetTech_KetoMilk,
  VTDiagnosis: VetTech_Diagnosis,
  CalvingDate: VetTech_CalvingDate,
  HeatService: VetTech_ServiceDate,
  DryOff: VetTech_DryOff,
  ExamNotes: VetTech_Examination,
  FreshCow,
  RepeatBreederNotSeenBulling: RepeatBreeder,
  Scanning: VisitScan,
} as const satisfies Record<string, new(stored?: object) => Part>

export type VisitList = keyof typeof visitLists
type Lists = { [List in VisitList]: InstanceType<(typeof visitLists)[List]>[] }
/**
 * In the order of declaration, which is also the order in which parts() returns them and the
 * mapping names them.
 */
const listNames = Object.keys(visitLists) as VisitList[]

/** As it is stored. Records from elsewhere may lack some of it. */
export type StoredAnimal = Partial<Cycle> & Readonly<Partial<{ [List in VisitList]: readonly Readonly<Partial<Lists[List][number]>>[] }>> & {
  /**
   * Of the entry. The animal's own ID is in Animal.
   */
  readonly ID: string
  readonly Animal: Readonly<VetTech_Animal>
  readonly EventDate?: WallTime
  /** Of its record. */
  readonly AnimalID?: string
  readonly VetTechDateModified?: WallTime
}

/** All that a herd visit has recorded on one animal. */
export class VetTech_Wrap extends PartedForm implements Lists {
  /**
   * As the class implements Lists, a new key in visitLists doesn't compile until it has a field
   * here.
   */
  Treatments: Lists['Treatments'] = []
  VetTechBCS: Lists['VetTechBCS'] = []
  Mobility: Lists['Mobility'] = []
  Cleanliness: Lists['Cleanliness'] = []
  HairLossAndLesions: Lists['HairLossAndLesions'] = []
  RumenFillScore: Lists['RumenFillScore'] = []
  ManureScoring: Lists['ManureScoring'] = []
  HeightWeight: Lists['HeightWeight'] = []
  EnterManagement: Lists['EnterManagement'] = []
  KetoBlood: Lists['KetoBlood'] = []
  KetoMilk: Lists['KetoMilk'] = []
  VTDiagnosis: Lists['VTDiagnosis'] = []
  CalvingDate: Lists['CalvingDate'] = []
  HeatService: Lists['HeatService'] = []
  DryOff: Lists['DryOff'] = []
  ExamNotes: Lists['ExamNotes'] = []
  FreshCow: Lists['FreshCow'] = []
  RepeatBreederNotSeenBulling: Lists['RepeatBreederNotSeenBulling'] = []
  Scanning: Lists['Scanning'] = []
  override UseTime = true
  #entry: string
  /**
   * Written back as it is while UID and ID stay the same.
   */
  #described: Partial<VetTech_Animal>
  /**
   * Besides the dates and stage it keeps the calvings and dryings off as they were read, so that
   * cycleNow can tell a date whose note was removed since.
   */
  #cycle: CycleThen

  /**
   * What is named here stays out of the restored fields, as toPayload gives it anew or, like the
   * time of writing, it isn't used. Fields that nobody knows remain in `stored` and are restored
   * with the rest.
   */
  constructor(
    {
      ID = newGuid(),
      Animal = { UID: emptyGuid(), ID: '', ManagementID: '' },
      AnimalID: _uid,
      VetTechDateModified: _written,
      CalvedDate,
      DryDate,
      Stage,
      ...stored
    }: Partial<StoredAnimal> = {},
  ) {
    super()
    this.#cycle = { CalvedDate, DryDate, Stage, CalvingDate: stored.CalvingDate, DryOff: stored.DryOff }
    this.#entry = ID
    this.#described = Animal
    const lists = Object.fromEntries(listNames.map((list) => [list, (stored[list] ?? []).map((one) => new visitLists[list](one))]))
    // The order matters: the built parts replace the raw lists, and ID becomes the animal's, not
    // the entry's.
    this.restore({ ...stored, ...lists, UID: Animal.UID, ID: Animal.ID, ManagementID: Animal.ManagementID })
  }

  /** The ID of its entry. */
  get entry(): string {
    return this.#entry
  }

  override parts(): readonly Part[] {
    return listNames.flatMap((list) => this[list] as Part[])
  }

  /** What was taken back leaves nothing. A scan hears of the dates that were noted beside it. */
  override joined(): void {
    // A list without emptied parts keeps its array. The telling comes last, so that scans don't
    // hear of dates just dropped.
    for (const list of listNames)
      if (this[list].some((one) => one.isEmptied())) Object.assign(this, { [list]: (this[list] as Part[]).filter((one) => !one.isEmptied()) })
    this.tellParts()
  }

  /**
   * Counts parts and not their content: a score that was cleared still counts until joined has
   * removed it.
   */
  override isBlank(): boolean {
    return !this.parts().length
  }

  /** The animal alone is nothing that was recorded. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  override forEachAnimal(): EntrySource[] {
    return this.isDefault() ? [] : [this]
  }

  #animal(): Partial<VetTech_Animal> {
    const { UID, ID, ManagementID, Animal } = this
    // ManagementID has no say in this. For another animal the description is built from what is
    // known of her, with blanks where nothing is.
    const isSame = sameId(this.#described.UID, UID) && this.#described.ID === ID
    const described = isSame || !Animal ? {} : { DOB: Animal.DOB, Gender: Animal.Sex, BreedCode: Animal.BreedCode, Colour: Animal.Colour }
    return isSame ? this.#described : { UID, ID, Quantity: 0, Diagnosis: '', ManagementID, DOB: '', Gender: '', BreedCode: '', Colour: '', ...described }
  }

  /** How she stood on the day. What has happened to her since changes nothing. */
  #cycleThen(Animal: Partial<VetTech_Animal>): Cycle {
    const { UID, EventDate } = this.asStored()
    // For another animal or another day the stored cycle says nothing, and everything is worked
    // out anew. A change of the hour alone keeps it.
    const isAsStored = sameId(UID, this.UID) && sameDay(EventDate, this.EventDate)
    return cycleNow({ ...pick(this, listNames), ID: this.#entry, Animal, EventDate: this.EventDate } as StoredAnimal, isAsStored ? this.#cycle : {})
  }

  /**
   * The payload's ID is the entry's, and the animal's UID goes into AnimalID. The cycle is worked
   * out at each writing, from the lists as they are then.
   */
  override toPayload(entry = this.#entry): string {
    const Animal = this.#animal()
    return this.write(VetTech_WrapMapping, { ID: entry, Animal, AnimalID: this.UID, ...this.#cycleThen(Animal) })
  }
}

/**
 * May stand below the class, since it is read only when toPayload runs.
 */
const VetTech_WrapMapping: Mapping<VetTech_Wrap, string> = {
  keys: ['ID', 'Animal', 'AnimalID', 'EventDate', ...listNames, 'CalvedDate', 'DryDate', 'Stage'],
  dropped: toldNames,
}
