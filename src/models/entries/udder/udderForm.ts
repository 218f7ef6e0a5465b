import { short } from '@/core/dates'
import { emptyGuid, sameId } from '@/core/ids'
import { derived } from '@/core/model'
import { AnimalForm } from '../AnimalForm'

/** One of the things that are recorded about a cow's udder, each kind in rows of its own. */
export abstract class UdderForm extends AnimalForm {
  /** Tells the kinds apart. */
  abstract readonly Row: number
  override UseTime = true
  /** That of its entry. */
  DataID = ''
  /** Practices know the field. What a final document holds is never saved, so it says no. */
  IsRecordLocked = false
  /** For the practice: what is wrong with the record, and its line in the report. */
  readonly IsValid = derived(() => Object.values(this.problems()))
  readonly ReportDT = derived((): readonly string[] => this.reportLine().map((cell) => String(cell ?? '')))

  protected abstract reportLine(): readonly unknown[]

  /** The day and the animal, with which its line begins. */
  protected dayAndAnimal(): readonly [day: string | null, worn: string, official: string] {
    const isKnown = !sameId(this.UID, emptyGuid())
    return [short(this.EventDate), isKnown ? this.ManagementID : this.ID, isKnown ? this.ID : '']
  }

  /** An animal alone is no record. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  /** Whoever has chosen a cow and goes on is told what is missing. */
  override isWorthKeeping(): boolean {
    return !this.isBlank() || !super.isDefault()
  }
}

/** What all kinds store before and after their own fields. */
export const storedFirst = ['DataID', 'UID', 'ID', 'EventDate'] as const
export const lockableFirst = ['DataID', 'IsRecordLocked', 'UID', 'ID', 'EventDate'] as const
export const storedLast = ['IsValid', 'ReportDT', 'ManagementID'] as const
