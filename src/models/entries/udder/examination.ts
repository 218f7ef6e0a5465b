import type { Problems } from '@/core/editing'
import { numberProblems } from '@/core/limits'
import { hasText, res } from '@/core/texts'
import { limbs, type Limb } from '@/static/limbs'
import { bodyTemperature, quartersIn, sampleOf, scoreOf } from '@/static/udder'
import { udderDataTypes } from '../../tasks/ownTables'
import type { Mapping } from '../AnimalForm'
import { storedFirst, storedLast, UdderForm } from './udderForm'

/** An examined udder: what kind of mastitis it is, in which quarters, and how bad. */
export class Udder_Examination extends UdderForm implements Record<Limb, boolean> {
  readonly Row = udderDataTypes.Examination
  /** One of `mastitisTypes`. */
  Diagnosis = ''
  /** Left from an earlier form; the practice knows the field. */
  Weight = ''
  /** Whether milk was sampled. */
  Sample = false
  SampleID = ''
  FL = false
  FR = false
  BL = false
  BR = false
  /** "1" to "3"; "0" and nothing both say none. */
  MastitisScore = ''
  MilkSigns = ''
  /** Null until somebody has taken it. */
  Temperature: number | null = null
  Notes = ''

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  /** Without a sample there is no number. */
  setSample(isTaken: boolean): void {
    this.Sample = isTaken
    if (!isTaken) this.SampleID = ''
  }

  isBlank(): boolean {
    const { Diagnosis, Weight, Sample, SampleID, Notes, MilkSigns, Temperature } = this
    return !Diagnosis && !Weight && !Sample && !SampleID && !Notes && !MilkSigns && Temperature === null && !scoreOf(this)
      && !limbs.some((quarter) => this[quarter])
  }

  override problems(): Problems {
    return { ...super.problems(), ...(!this.Diagnosis && { Diagnosis: res.DiagnosisIsRequired }), ...numberProblems(this, { Temperature: bodyTemperature }) }
  }

  protected reportLine(): readonly unknown[] {
    const sign = hasText(this.MilkSigns) ? res[this.MilkSigns] : this.MilkSigns
    return [
      this.Diagnosis || res.Unknown,
      ...this.dayAndAnimal(),
      sampleOf(this),
      quartersIn(this, res, ','),
      scoreOf(this),
      sign,
      this.Temperature,
      this.Notes,
    ]
  }

  toPayload(ID?: string): string {
    return this.write(Udder_ExaminationMapping, { DataID: ID })
  }
}

const Udder_ExaminationMapping: Mapping<Udder_Examination> = {
  keys: [
    ...storedFirst,
    'Diagnosis',
    'Weight',
    'Sample',
    'SampleID',
    'FL',
    'FR',
    'BL',
    'BR',
    'MastitisScore',
    'MilkSigns',
    'Temperature',
    'Notes',
    ...storedLast,
  ],
  dropped: [],
}
