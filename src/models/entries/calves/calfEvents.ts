import { dayStart, sameDay, type WallTime } from '@/core/dates'
import type { Problems } from '@/core/editing'
import { emptyGuid, sameId } from '@/core/ids'
import { derived, load } from '@/core/model'
import { format, res } from '@/core/texts'
import { removeHyphensSpacesAndLowerCase, type Named } from '@/core/values'
import { calfHealthDxJSON } from '@/data/libraries/lookups'
import { calfDiseases, diseaseIDs, disposalMethods } from '@/static/calfHealth'
import { optionText, type Option } from '@/static/options'
import { doesUnknownIDMatchExistingAnimal, findTypedAnimal } from '@/models/clients/animalIDs'
import type { AnimalForm } from '../AnimalForm'
import type { CalfForm } from './calfForm'
import { Part } from '../parts'
import { visit } from '../visit'

const named = (options: readonly Option[]) => options.map(({ value }) => ({ value, text: optionText(options, value) }))

/** How a calf left the herd. */
export class CH_DEATHS extends Part {
  /** What could be chosen, as records have always kept it. */
  readonly Reasons = derived(() => named(calfDiseases))
  readonly Methods = derived(() => named(disposalMethods))
  Method = ''
  DateOut: WallTime = ''
  /** Of a calf that died. It stays when she left in another way, and no report tells it then. */
  Reason = ''

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  /** A calf that lives has died of nothing. */
  setMethod(method: string | null): void {
    this.Method = method ?? ''
    if (!method) this.Reason = ''
  }

  override isBlank(): boolean {
    return !this.Method && !this.DateOut && !this.Reason
  }
}

/** What is known of a calf that isn't in the herd's list. */
export class CH_UNKNOWN extends Part {
  ManagementID = ''
  Sex = ''
  DOB: WallTime = ''
  DAM_ID = ''
  /** The empty ID for a dam that was typed. */
  DAM_UID = emptyGuid()

  /** By which the calf goes, and went when it was stored. */
  #own: readonly string[] = []
  #formType: number | undefined

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  override tell(record: Pick<AnimalForm, 'EventDate' | 'UID'> & Partial<Pick<CalfForm, 'numbers' | 'FormType'>>): this {
    this.#own = record.numbers ?? []
    this.#formType = record.FormType
    return super.tell(record)
  }

  #isOwn(): boolean {
    const plain = removeHyphensSpacesAndLowerCase
    return this.#own.some((number) => plain(number) === plain(this.ManagementID))
  }

  override isBlank(): boolean {
    return !this.Sex && !this.DOB && !this.DAM_ID
  }

  override isEmptied(): boolean {
    return this.isBlank() && !this.ManagementID
  }

  /** By the number that it has it can be corrected, whoever wears that by now. */
  override problems(): Problems {
    if (this.#isOwn()) return {}
    if (findTypedAnimal(this.ManagementID) || doesUnknownIDMatchExistingAnimal(this.ManagementID))
      return { ManagementID: res.UnknownAnimalIDCannotMatchExistingAnimalManagementIDOrAnimalID }
    // These two calves would become one.
    return visit.has({ UID: emptyGuid(), ID: this.ManagementID }, this.#formType)
      ? { ManagementID: format(res.FORMATO0FORMATCHasARecordAlready, this.ManagementID) }
      : {}
  }
}

const other = (): Named => ({ ID: emptyGuid(), Name: res.Other })

/** What a calf can have, in the practice's words. */
const calfDiagnoses = (): Named[] => [...calfHealthDxJSON.value, other()]

/** Older records have the disease in English in place of a diagnosis. */
function diagnosisFor(reason: string): Named | undefined {
  const ID = diseaseIDs[reason]
  return reason === 'Other' ? other() : ID ? { ID, Name: optionText(calfDiseases, reason) } : undefined
}

abstract class TreatedPart extends Part {
  Date: WallTime = ''
  #isDayChosen = false

  chooseDay(day: WallTime | null): void {
    this.Date = day ?? ''
    this.#isDayChosen = !!day
  }

  /** What ails it. The day of the recording comes along, and goes with it again. */
  protected say(answer: object, isAnswered: boolean): void {
    Object.assign(this, answer)
    if (isAnswered) this.Date ||= dayStart(this.Recorded) ?? ''
    else if (!this.#isDayChosen && sameDay(this.Date, this.Recorded)) this.Date = ''
  }

  /** Given on the day of the recording, it goes along when that is corrected. */
  override tell(record: Pick<AnimalForm, 'EventDate' | 'UID'>): this {
    if (sameDay(this.Date, this.Recorded)) this.Date = dayStart(record.EventDate) ?? ''
    return super.tell(record)
  }
}

/** What ails a calf. How it is treated is an entry of its own, from the same day. */
export class CH_TREATMENT extends TreatedPart {
  Diagnosis: Named | undefined = undefined
  readonly CalfHealthDiagnoses = derived(calfDiagnoses)

  constructor({ Reason = '', ...stored }: Partial<CH_TREATMENT> & { Reason?: string } = {}) {
    super()
    load(this, stored)
    const known = this.Diagnosis ?? diagnosisFor(Reason)
    // In the language on screen. One that the practice no longer has stays.
    this.Diagnosis = calfDiagnoses().find(({ ID }) => sameId(ID, known?.ID)) ?? known
  }

  setDiagnosis(Diagnosis: Named | undefined): void {
    this.say({ Diagnosis }, !!Diagnosis)
  }

  override isBlank(): boolean {
    return !this.Date && !this.Diagnosis
  }
}

/** When an animal was treated, and why. */
export class BF_TREATMENT extends TreatedPart {
  Reason = ''
  readonly _Reason = derived(() => this.Reason)

  constructor(stored?: object) {
    super()
    load(this, stored)
  }

  setReason(Reason: string): void {
    this.say({ Reason }, !!Reason)
  }

  override isBlank(): boolean {
    return !this.Date && !this.Reason
  }
}
