import type { Problems } from '@/core/editing'
import { emptyGuid } from '@/core/ids'
import { derived, load, Model } from '@/core/model'
import { session } from '@/core/session'
import { res } from '@/core/texts'
import type { Typed } from '@/core/values'
import { viewModel } from '@/models/user/TaskManager'
import { dermatitisScoreHelper, lesionColours, lesionProfiles, stageNamed, type Detail, type Stage } from '@/static/dermatitis'
import { dermatitisGroups, dermatitisLocations } from '@/static/hoof'
import { limbFields, limbs, type LimbField } from '@/static/limbs'
import { getMobilityScoringToUse } from '@/static/mobility'
import type { Option } from '@/static/options'
import { AnimalForm, type Mapping } from '../AnimalForm'

/** What was noted of a lesion. */
export interface Dermatitis_Details {
  ID: string
  Name: string
  /** The name in every language. */
  NameKey?: string
}

const noted = ({ ID, Name }: Pick<Detail, 'ID' | 'Name'>): Dermatitis_Details => ({ ID, Name, NameKey: dermatitisScoreHelper.getKeyValueForValue(Name) })

/** What its looks say of a lesion; nothing while it isn't described. */
function stageByLooks(names: readonly string[], size: number): Stage | undefined {
  const [isRed, isWhite] = [names.includes('Red'), names.includes('White')]
  const isOpen = isRed || isWhite
  if (names.includes('Raised 3mm+')) return stageNamed(isOpen ? 'M4.1' : 'M4')
  if (!names.includes('Flat')) return undefined
  if (!isOpen) return stageNamed('M3')
  return size === 1 ? stageNamed('M1') : size > 1 ? stageNamed(isRed ? 'M2 Red' : 'M2 White') : undefined
}

/** One foot. A vet chooses the stage; a farmer describes the lesion, and the stage follows. */
export class Dermatitis_Hoof extends Model {
  Name = ''
  ScoreID = ''
  /** The stage, "M2 Red"; empty for a foot that wasn't scored. */
  Score = ''
  Details: Dermatitis_Details[] = []
  /** In cm. */
  ActualSize = 0
  Comments = ''
  /** Whether a farmer sees a lesion; null until that is told. Not stored: a foot without one has the stage M0. */
  DD: boolean | null

  constructor(stored: object = {}) {
    super()
    load(this, stored)
    this.DD = this.Score ? this.Score !== 'M0' : null
  }

  has(detail: string): boolean {
    return this.Details.some(({ Name }) => Name === detail)
  }

  /** A vet's size says something only with its stage, which may have been taken back. */
  isDescribed(): boolean {
    return !!this.Score || !!this.Details.length || (!session.isBrisvo && (!!this.DD || !!this.ActualSize)) || !!this.Comments
  }

  isOnlyHealthy(): boolean {
    return this.Score === 'M0' && !this.Details.length && !this.ActualSize && !this.Comments
  }

  /** A second time takes it back. Size and comment stay. */
  chooseStage(name: string): void {
    const stage = this.Score === name ? undefined : stageNamed(name)
    this.setStage(stage)
    this.Details = (stage?.details ?? []).map(noted)
  }

  toggleDetail(detail: Pick<Detail, 'ID' | 'Name'>): void {
    this.Details = this.has(detail.Name) ? this.Details.filter(({ Name }) => Name !== detail.Name) : [...this.Details, noted(detail)]
  }

  /** Begins the description anew. */
  setDD(hasLesion: boolean | null): void {
    Object.assign(this, { DD: hasLesion, Details: [], ActualSize: 0, Comments: '' })
    this.setStage(hasLesion === false ? stageNamed('M0') : undefined)
  }

  toggleColour(Name: string): void {
    this.toggleDetail({ ID: emptyGuid(), Name })
    this.followLooks()
  }

  /** One excludes the other. */
  toggleProfile(Name: string): void {
    this.Details = this.Details.filter((one) => one.Name === Name || !lesionProfiles.some(({ name }) => name === one.Name))
    this.toggleColour(Name)
  }

  toggleSize(size: number): void {
    this.ActualSize = this.ActualSize === size ? 0 : size
    this.followLooks()
  }

  problems(): Partial<Record<'size' | 'colour' | 'profile', string>> {
    return session.isBrisvo ? this.wrongSize() : this.missingLooks()
  }

  /** The stage tells enough where nobody has measured. */
  private wrongSize(): { size?: string } {
    if (!this.ActualSize) return {}
    if (this.Score === 'M1' && this.ActualSize > 2) return { size: res.M1CanTBeHigherThan2Cm }
    return this.Score.startsWith('M2') && this.ActualSize < 2 ? { size: res.M2CanTBeLowerThan2Cm } : {}
  }

  /** A lesion is described whole or not at all. */
  private missingLooks(): Partial<Record<'size' | 'colour' | 'profile', string>> {
    const hasColour = lesionColours.some(({ name }) => this.has(name))
    const hasProfile = lesionProfiles.some(({ name }) => this.has(name))
    if (!this.DD) return {}
    return {
      ...(!hasColour && { colour: res.ColourIsRequired }),
      ...(!this.ActualSize && { size: res.SizeIsRequired }),
      ...(!hasProfile && { profile: res.ProfileIsRequired }),
    }
  }

  private followLooks(): void {
    this.DD = this.Details.length > 0 || this.ActualSize > 0 || null
    this.setStage(stageByLooks(this.Details.map(({ Name }) => Name), this.ActualSize))
  }

  private setStage(stage: Stage | undefined): void {
    this.ScoreID = stage?.ID ?? ''
    this.Score = stage?.name ?? ''
  }
}

const keyOf = (options: readonly Option[], value: string): string | null => (value && options.find((option) => option.value === value)?.keyValue) || null

/** Who scored which cows, and where: asked once for all of a visit. */
export const scoringDetails = ['Person', 'Location', 'GroupScored', 'Total'] as const

/** How far digital dermatitis has got on a cow's feet. */
export class Dermatitis_Form extends AnimalForm {
  Group = ''
  LF = new Dermatitis_Hoof()
  RF = new Dermatitis_Hoof()
  LH = new Dermatitis_Hoof()
  RH = new Dermatitis_Hoof()
  Yield = ''
  /** On the practice's scale. */
  MobilityScore = ''
  mobilityOutOf = 0
  /** Whether somebody has given the details of the scoring. */
  Extra = false
  Person = viewModel.FullName
  Location = ''
  GroupScored = ''
  /** Cows in the group that was scored. */
  Total: Typed = ''
  readonly LocationKey = derived(() => keyOf(dermatitisLocations, this.Location))
  readonly GroupScoredKey = derived(() => keyOf(dermatitisGroups, this.GroupScored))

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
    this.mobilityOutOf = getMobilityScoringToUse().outOf
    for (const Name of Object.values(limbFields)) this[Name] = new Dermatitis_Hoof({ ...(payload as Partial<Record<LimbField, object>>)[Name], Name })
  }

  isBlank(): boolean {
    return !limbs.some((limb) => this[limbFields[limb]].isDescribed()) && !this.Yield && !this.MobilityScore
  }

  /** Whom she is and who scores her isn't worth an entry. */
  override isDefault(): boolean {
    return this.isBlank() && !this.ChildDataEntries.length
  }

  override problems(): Problems {
    const feet = Object.values(limbFields).map((field) => [field, Object.values(this[field].problems())[0]] as const)
    return { ...super.problems(), ...Object.fromEntries(feet.filter(([, problem]) => problem)) }
  }

  override carriedOver(): object {
    const { Extra, Person, Location, GroupScored, Total } = this
    return { Extra, Person, Location, GroupScored, Total }
  }

  toPayload(): string {
    return this.write(Dermatitis_FormMapping)
  }
}

export const Dermatitis_FormMapping: Mapping<Dermatitis_Form> = {
  keys: [
    'UID',
    'ID',
    'ManagementID',
    'EventDate',
    '_AnimalID',
    'CategoriseAnimals',
    'ShowCategoriseOption',
    'UseTime',
    'Animal',
    'ChildDataEntries',
    'Group',
    'LF',
    'RF',
    'LH',
    'RH',
    'Yield',
    'MobilityScore',
    'Extra',
    'Person',
    'Location',
    'GroupScored',
    'Total',
    'mobilityOutOf',
    'LocationKey',
    'GroupScoredKey',
  ],
  dropped: ['ManagementGroup', 'DD'],
}
