import type { Problems } from '@/core/editing'
import { newGuid } from '@/core/ids'
import { derived } from '@/core/model'
import type { Animal } from '../clients/animals'
import { AnimalForm, type Mapping } from './AnimalForm'
import { udderPartNames, udderParts, type UdderPartName } from './farmUdderParts'
import { Udder_Examination } from './udder/examination'
import { Udder_CMT } from './udder/milkTest'
import { Udder_Treatment } from './udder/treatment'
import type { UdderForm } from './udder/udderForm'

/** What a farmer records about a cow's udder at once: clinical mastitis, a milk test and a treatment, or some of these. */
export class UdderFarm extends AnimalForm {
  override UseTime = true
  Examination: Udder_Examination
  CMT: Udder_CMT
  Treatment: Udder_Treatment
  /** The first part in which there is anything. */
  readonly DataType = derived((): string => {
    const filled = udderPartNames.find((name) => !this[name].isBlank())
    return filled ? udderParts[filled].code : ''
  })
  readonly DOB = derived((): string => this.Animal?.DOB ?? this.asStored().DOB ?? '')

  constructor({ Examination = {}, CMT = {}, Treatment = { IsProtocol: true }, ...payload }: Partial<Record<UdderPartName, object>> = {}) {
    super()
    this.Examination = new Udder_Examination(Examination)
    this.CMT = new Udder_CMT(CMT)
    this.Treatment = new Udder_Treatment(Treatment)
    this.restore(payload)
    for (const part of this.parts()) {
      // A record from elsewhere may know the hour of its parts alone.
      part.EventDate ||= this.EventDate
      part.DataID ||= newGuid()
    }
    this.tellAnimal()
  }

  private parts(): readonly UdderForm[] {
    return udderPartNames.map((name) => this[name])
  }

  private filled(): readonly UdderForm[] {
    return this.parts().filter((part) => !part.isBlank())
  }

  private tellAnimal(): void {
    const { UID, ID, ManagementID } = this
    for (const part of this.parts()) Object.assign(part, { UID, ID, ManagementID })
  }

  override takeOver(uid: string, id: string | null): this {
    super.takeOver(uid, id)
    this.tellAnimal()
    return this
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    super.addAnimal(animal, id)
    this.tellAnimal()
  }

  override moveTo(time: string): void {
    super.moveTo(time)
    for (const part of this.parts()) part.moveTo(time)
  }

  isBlank(): boolean {
    return !this.filled().length
  }

  /** An animal alone is no record. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  /** All that was entered counts, whichever part is on show. */
  override problems(): Problems {
    return Object.assign({}, ...this.filled().map((part) => part.problems()), super.problems()) as Problems
  }

  override ValidityCheck(): boolean {
    return this.filled().every((part) => part.ValidityCheck()) && super.ValidityCheck()
  }

  /** The practice's protocols are offered first, from the second animal on a single product. */
  override carriedOver(): object {
    return { Treatment: { IsProtocol: false } }
  }

  toPayload(): string {
    return this.write(UdderFarmMapping, Object.fromEntries(udderPartNames.map((name) => [name, JSON.parse(this[name].toPayload(this[name].DataID))])))
  }
}

const UdderFarmMapping: Mapping<UdderFarm> = {
  keys: ['DataType', 'UID', 'ManagementID', 'ID', '_AnimalID', 'DOB', 'EventDate', 'Examination', 'CMT', 'Treatment'],
  dropped: ['IsValid', 'ReportDT'],
}
