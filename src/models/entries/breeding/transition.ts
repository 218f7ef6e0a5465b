import { calendarDays, dayStart, sameDay, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { derived } from '@/core/model'
import { missing, res } from '@/core/texts'
import { TryParseInt, type Typed } from '@/core/values'
import type { TCMStats } from '@/data/contract/animals'
import { diseaseNames, type DiseaseName } from '@/static/transition'
import { animalKeys, type Mapping } from '../AnimalForm'
import { CalvingForm } from './CalvingForm'

/** A treatment against ketosis, given before it came. */
export interface TCM_Prevention {
  Name: string
  Date: WallTime
  /** The practice knows it already. */
  Historic: boolean
}

/** What the user has said; all else comes from the cow's history. */
type Told = Partial<Record<DiseaseName, boolean>> & { Lactation?: number | '' }

const hadBefore = (stats: Partial<TCMStats> | null | undefined, name: DiseaseName): boolean => (stats?.[`Historic_${name}` as keyof TCMStats] ?? null) !== null

/** Some records hold it as text. */
const lactationOf = ({ Lactation }: Partial<TCM_Form>): number | '' | undefined => (Lactation == null ? undefined : TryParseInt(Lactation, ''))

/** In a stored record only what differs from the history of its time was said by somebody. */
function toldIn(stored: Partial<TCM_Form>): Told {
  const stats = stored.Animal?.TCMStats
  const diseases = diseaseNames.filter((name) => stored[name] !== undefined && stored[name] !== hadBefore(stats, name)).map((name) => [name, stored[name]])
  const Lactation = lactationOf(stored)
  return { ...(Object.fromEntries(diseases) as Told), ...(Lactation !== undefined && Lactation !== (stats?.Lactation ?? '') && { Lactation }) }
}

/** A cow in the weeks around her calving. */
export class TCM_Form extends CalvingForm {
  Preventions: TCM_Prevention[] = []
  /** "0.25" to "5.00". */
  BCS: string | null = null
  /** On which scale she was scored. */
  BCSLevel: 'quarters' | 'halves' = 'quarters'
  SampleType: 'Blood' | 'Milk' | null = null
  /** "1.0", "1.2" or "1.4", of a blood test. */
  Threshold = ''
  /** With one digit after the point, of a blood test. */
  BHBA: Typed = ''
  /** Of a milk test. */
  Result = ''
  Comments = ''

  /** It goes along when the record turns out to be another cow's. */
  Told: Told = {}

  readonly Stats = derived(() => this.Animal?.TCMStats)
  readonly Lactation = derived((): number | '' => this.Told.Lactation ?? lactationOf(this.asStored()) ?? this.Stats?.Lactation ?? '')
  readonly Twins = derived((): boolean => this.#has('Twins'))
  readonly DifficultCalving = derived((): boolean => this.#has('DifficultCalving'))
  readonly Abortion = derived((): boolean => this.#has('Abortion'))
  readonly MilkFever = derived((): boolean => this.#has('MilkFever'))
  readonly RetainedPlacenta = derived((): boolean => this.#has('RetainedPlacenta'))
  readonly Metritis = derived((): boolean => this.#has('Metritis'))
  readonly Mastitis = derived((): boolean => this.#has('Mastitis'))
  readonly DisplacedAbomasum = derived((): boolean => this.#has('DisplacedAbomasum'))
  readonly ClinicalKetosis = derived((): boolean => this.#has('ClinicalKetosis'))
  readonly Lameness = derived((): boolean => this.#has('Lameness'))
  readonly DigestiveUpset = derived((): boolean => this.#has('DigestiveUpset'))
  readonly CysticOvaries = derived((): boolean => this.#has('CysticOvaries'))

  /** Latest first. */
  readonly AllPreventions = derived((): TCM_Prevention[] => {
    // The practice may have sent back what was recorded here.
    const isOwn = ({ Name, Date }: Pick<TCM_Prevention, 'Name' | 'Date'>): boolean =>
      this.Preventions.some((own) => own.Name === Name && sameDay(own.Date, Date))
    const historic = (this.Stats?.Preventions ?? []).filter((one) => !isOwn(one)).map(({ Name, Date }) => ({ Name, Date, Historic: true }))
    return [...this.Preventions, ...historic].toSorted((one, other) => calendarDays(one.Date, other.Date) ?? Number(!one.Date) - Number(!other.Date))
  })
  /** Whether something was done against ketosis since she was dried off. */
  readonly PreventionResult = derived(() => (this.AllPreventions.some(({ Date }) => !this.DryDate || (calendarDays(this.DryDate, Date) ?? 0) > 0) ? '+' : '-'))

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
    this.Told = toldIn(payload)
  }

  #has(name: DiseaseName): boolean {
    return this.Told[name] ?? this.asStored()[name] ?? hadBefore(this.Stats, name)
  }

  toggle(name: DiseaseName): void {
    const now = !this[name]
    const others = { ...this.Told }
    delete others[name]
    this.Told = others
    // What her history says too, nobody has to have told.
    if (this[name] !== now) this.Told = { ...others, [name]: now }
  }

  /** The one that she has anyway, nobody has to have told. */
  setLactation(number: number | null): void {
    const others = { ...this.Told }
    delete others.Lactation
    this.Told = others
    if (this.Lactation !== (number ?? '')) this.Told = { ...others, Lactation: number ?? '' }
  }

  /** What was read of one sample says nothing of another one. */
  setSampleType(type: TCM_Form['SampleType']): void {
    if (type !== this.SampleType) this.Threshold = this.BHBA = this.Result = ''
    this.SampleType = type
  }

  addPrevention(name: string, day: WallTime): void {
    this.Preventions = [...this.Preventions, { Name: name, Date: dayStart(day) ?? '', Historic: false }]
  }

  removeFromPreventions(prevention: TCM_Prevention): void {
    this.Preventions = this.Preventions.filter((one) => one !== prevention)
  }

  /** Without a threshold nobody can say what was found in her blood. */
  override problems(): Problems {
    const problems = { ...super.problems(), ...numberProblems(this, { Lactation: { min: 0 } }) }
    if (this.SampleType !== 'Blood') return problems
    const isMissing = this.BHBA !== '' && !this.Threshold
    return {
      ...problems,
      ...numberProblems(this, { BHBA: { min: 0 } }),
      ...(isMissing && { Threshold: missing(res.ThresholdUsed) }),
    }
  }

  /** Whether it differs from what her history said then. */
  #isNews(): boolean {
    const stats = this.asStored().Animal?.TCMStats ?? this.Stats
    const { Lactation, ...diseases } = this.Told
    return (Lactation !== undefined && Lactation !== '' && Lactation !== stats?.Lactation)
      || diseaseNames.some((name) => (diseases[name] ?? hadBefore(stats, name)) !== hadBefore(stats, name))
  }

  override isBlank(): boolean {
    const isTested = !!(this.SampleType || this.Threshold || this.BHBA !== '' || this.Result)
    return super.isBlank() && !isTested && !this.BCS && !this.Comments && !this.Preventions.length && !this.#isNews()
  }

  toPayload(): string {
    return this.write(TCM_FormMapping)
  }
}

export const TCM_FormMapping: Mapping<TCM_Form> = {
  keys: [
    ...animalKeys,
    'Animal',
    'AnimalSelector',
    'CalvedDate',
    'DryDate',
    'Lactation',
    'Preventions',
    'CalvingDates',
    'DryDates',
    'BCS',
    'Comments',
    'SampleType',
    'Threshold',
    'BHBA',
    'Result',
    'Twins',
    'DifficultCalving',
    'Abortion',
    'MilkFever',
    'RetainedPlacenta',
    'Metritis',
    'Mastitis',
    'DisplacedAbomasum',
    'ClinicalKetosis',
    'Lameness',
    'DigestiveUpset',
    'CysticOvaries',
    'Stage',
    'BCSLevel',
  ],
  dropped: ['Calved', 'DryOff', 'ManagementGroup'],
}
