import { localText, type WallTime } from '@/core/dates'
import { sameId } from '@/core/ids'
import { dropNames, load, Model } from '@/core/model'
import { TryParseInt } from '@/core/values'
import { fullName, holdingNames } from '@/data/clientRow'
import type { ClientRecord, HerdData } from '@/data/contract/clients'
import { Address, addressLines } from './Address'
import { AnimalReference } from './AnimalReference'
import { Holding } from './Holding'

/** By which a herd is judged until its client says otherwise. */
export const usualLimits: Readonly<Record<'VWP' | 'SCC_Threshold' | 'AGP', number>> = {
  VWP: 42,
  SCC_Threshold: 200,
  /** Days from service to calving. */
  AGP: 282,
}

/** A farm business that the practice serves. Lists read its row's columns; a record is built when one is opened. */
export class Client extends Model implements ClientRecord {
  ID = ''
  /** The farmer's own account; management groups belong to it. */
  UserID = ''
  /** The client's number in the practice's own system. */
  PMSClientID = ''
  Forename = ''
  Surname = ''
  Zone = ''
  Address = new Address()
  Phone = ''
  Email = ''
  Holdings: Holding[] = []
  AnimalReferences: AnimalReference[] = []
  /** Live animals. */
  Animals = 0
  LastGetAnimals: WallTime | null = null
  Favourite = false
  /** What the client logs in with. */
  Username = ''
  ResetPassword = false
  Password = ''
  ConfirmedPassword = ''
  Terms = false
  CIS = false
  NMR = false
  QMMS = false
  /** Strokes and picture of the signature below the declarations. */
  Signature: string | null = null
  SignatureImage: string | null = null
  VWP = usualLimits.VWP
  SCC_Threshold = usualLimits.SCC_Threshold
  AGP = usualLimits.AGP
  Events: ClientRecord['Events'] = []
  Tasks: NonNullable<ClientRecord['Tasks']> = []
  Solutions: number[] = []
  DeliveryNotes: ClientRecord['DeliveryNotes'] = []
  DateModified: WallTime = localText()
  /** Changed since the practice last accepted it. */
  Dirty = false
  /** The practice's figures on the herd. */
  Data: HerdData | null = null

  constructor(stored?: Partial<ClientRecord> | null) {
    super()
    const { Address: address, Holdings, AnimalReferences, ...fields } = stored ?? {}
    load(this, fields)
    this.Animals = TryParseInt(this.Animals, 0)
    this.Address = new Address(address)
    this.Holdings = (Holdings ?? []).map((holding) => new Holding(holding))
    this.AnimalReferences = (AnimalReferences ?? []).map((reference) => new AnimalReference(reference))
    this.ConfirmedPassword = this.Password
    this.ResetPassword = false
  }

  get FullName(): string {
    return fullName(this)
  }

  get FullAddress(): string {
    return this.Address.Full
  }

  /** Name and address in one line, in the order of the language on screen. */
  get NameAddressLocalised(): string {
    return [...addressLines(this.FullName, this.Address), this.Address.Country.trim()].filter(Boolean).join(', ')
  }

  get AllHoldings(): string {
    return this.Holdings.map((holding) => `${holding.Name} (${holding.Animals})`).join(', ')
  }

  get AllHoldingsNoAnimals(): string {
    return holdingNames(this.Holdings)
  }

  get HoldingIDs(): string {
    return this.Holdings.map((holding) => holding.ID).join(', ')
  }

  findHolding(id: string | null | undefined): Holding | null {
    return (id && this.Holdings.find((holding) => sameId(holding.ID, id))) || null
  }

  /** As it goes to the practice. */
  sent(): ClientRecord {
    return JSON.parse(JSON.stringify(this, notSent)) as ClientRecord
  }
}

const notSent = dropNames(['Tasks', 'TargetGrowthRate', 'Bulls'])
