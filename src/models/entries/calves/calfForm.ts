import type { WallTime } from '@/core/dates'
import { emptyGuid, sameId } from '@/core/ids'
import { derived } from '@/core/model'
import type { Animal } from '@/models/clients/animals'
import { gainOf, weightIn, type Growth } from '@/models/clients/growth'
import { BF_CALVING } from '../breeding/calving'
import { CH_DEATHS, CH_UNKNOWN } from './calfEvents'
import { CH_PROTEIN, CH_ZST } from './bloodTests'
import { PartedForm, type Part } from '../parts'

/** What both calf forms record. */
export abstract class CalfForm extends PartedForm {
  abstract HW: Part & { DOB: WallTime; readonly Growth: Growth }
  ZST = new CH_ZST()
  PROTEIN = new CH_PROTEIN()
  DEATHS = new CH_DEATHS()
  UNKNOWN = new CH_UNKNOWN()
  /** Of a cow that calved. */
  CALVINGS: BF_CALVING[] = []
  /** The weights between which the calf has grown; empty where one is missing. */
  readonly First = derived(() => weightIn(this.HW.Growth.first?.Weight) || '')
  readonly Last = derived(() => weightIn(this.HW.Growth.last?.Weight) || '')
  /** In kg a day. */
  readonly DLWG = derived(() => gainOf(this.HW.Growth))

  protected override restore({ ZST, PROTEIN, DEATHS, UNKNOWN, CALVINGS, ...fields }: Partial<CalfForm>): void {
    this.ZST = new CH_ZST(ZST)
    this.PROTEIN = new CH_PROTEIN(PROTEIN)
    this.DEATHS = new CH_DEATHS(DEATHS)
    this.UNKNOWN = new CH_UNKNOWN(UNKNOWN)
    this.CALVINGS = (CALVINGS ?? []).map((calving) => new BF_CALVING(calving))
    super.restore(fields)
  }

  override get Born(): WallTime {
    return this.HW.DOB
  }

  override parts(): readonly Part[] {
    return [this.HW, this.ZST, this.PROTEIN, this.DEATHS, this.UNKNOWN, ...this.CALVINGS]
  }

  /** Its own, which its details may keep. */
  get numbers(): readonly string[] {
    return [this.ID, this.asStored().ID ?? '']
  }

  /** Without a record of its own it can be described here. One that has left the herd since has one. */
  isUnregistered(): boolean {
    return !!this.ID && sameId(this.UID, emptyGuid())
  }

  override takeOver(uid: string, id: string | null): this {
    super.takeOver(uid, id)
    this.describe()
    return this
  }

  override addAnimal(animal: Animal | null, id = ''): void {
    super.addAnimal(animal, id)
    this.describe()
  }

  /** A calf with a record needs no description. */
  private describe(): void {
    if (this.isUnregistered()) Object.assign(this.UNKNOWN, { ManagementID: this.ID, DOB: this.HW.DOB })
    else this.UNKNOWN = new CH_UNKNOWN()
  }

  /** Two parts ask for the day of birth, and the details may give the calf another ID. */
  override joined(part: Part): void {
    if (!this.isUnregistered()) return
    if (part !== this.UNKNOWN) this.UNKNOWN.DOB = this.HW.DOB
    else {
      this.HW.DOB = this.UNKNOWN.DOB
      this.ID = this.UNKNOWN.ManagementID || this.ID
    }
  }
}
