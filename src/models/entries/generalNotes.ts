import { derived } from '@/core/model'
import { AnimalForm, type Mapping } from './AnimalForm'

/** A free note on an animal. */
export class GeneralNotes_Form extends AnimalForm {
  Notes = ''
  readonly DOB = derived(() => this.Animal?.DOB ?? '')

  constructor(payload: object = {}) {
    super()
    this.restore(payload)
  }

  isBlank(): boolean {
    return !this.Notes
  }

  /** An animal alone is no note. Only who is done with it is asked. */
  override isWorthKeeping(): boolean {
    return !this.isBlank()
  }

  toPayload(): string {
    return this.write(GeneralNotes_FormMapping)
  }
}

export const GeneralNotes_FormMapping: Mapping<GeneralNotes_Form> = {
  keys: [
    'UID',
    'ManagementID',
    'ID',
    'EventDate',
    '_AnimalID',
    'CategoriseAnimals',
    'ShowCategoriseOption',
    'UseTime',
    'Animal',
    'Notes',
    'DOB',
    'ChildDataEntries',
  ],
  dropped: ['ManagementGroup'],
}
