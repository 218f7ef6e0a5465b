import { shallowRef } from 'vue'
import { calendarDays, dayStart, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { derived } from '@/core/model'
import { isEntered, type Typed } from '@/core/values'
import type { Animal } from '../clients/animals'
import { growthOf, stageID, stageName, type Weighing } from '../clients/growth'
import { AnimalForm, animalKeys, type Mapping } from './AnimalForm'

/** What an animal weighs and how tall it is, at a stage of its growth. */
export class HeightsAndWeight_Form extends AnimalForm {
  /** In cm and kg, as typed. */
  Height: Typed = ''
  Weight: Typed = ''
  /** By its name in the language on screen. */
  Stage = ''
  readonly StageId = derived(() => stageID(this.Stage))
  Notes = ''
  /** That of the herd's list, until somebody chooses another one. */
  readonly DOB = derived(() => ((this.isDefaultDOB && this.Animal?.DOB) || this.#born.value))
  isDefaultDOB = true

  readonly #born = shallowRef<WallTime>('')

  constructor(payload: Partial<HeightsAndWeight_Form> = {}) {
    super()
    this.restore(payload)
    this.#born.value = payload.DOB ?? ''
    this.Stage = stageName(payload.StageId, this.Stage)
  }

  /** Null for the one that the herd's list has. */
  setBorn(day: WallTime | null): void {
    this.#born.value = dayStart(day) ?? ''
    this.isDefaultDOB = day === null
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    super.addAnimal(animal, id)
    this.setBorn(null)
  }

  override get Born(): WallTime {
    return this.DOB
  }

  /** What the practice knows, and what is typed now. One that came back from there is left out while it is corrected. */
  get Curve(): readonly Weighing[] {
    const known = this.Animal?.HeightWeights ?? []
    return isEntered(this.Weight)
      ? [...known.filter(({ WeighDate }) => calendarDays(WeighDate, this.EventDate) !== 0), { WeighDate: this.EventDate, Weight: this.Weight }]
      : known
  }

  get Points() {
    return growthOf(this.Curve, this.DOB)
  }

  override problems(): Problems {
    return { ...super.problems(), ...numberProblems(this, { Height: { min: 0 }, Weight: { min: 0 } }) }
  }

  isBlank(): boolean {
    return !isEntered(this.Height) && !isEntered(this.Weight) && !this.Stage && !this.Notes && this.isDefaultDOB
  }

  toPayload(): string {
    return this.write(HeightsAndWeight_FormMapping)
  }
}

export const HeightsAndWeight_FormMapping: Mapping<HeightsAndWeight_Form> = {
  keys: [
    ...animalKeys,
    'Animal',
    'AnimalSelector',
    'Height',
    'Weight',
    'Stage',
    'Notes',
    'DOB',
    'isDefaultDOB',
    'StageId',
  ],
  dropped: ['ManagementGroup', 'History'],
}
