/*
 * Turns the beef entry into the record that is stored, with the derived statistics and ready-made
 * table rows beside the parts. The rows are derived from the same parts, so they follow each edit,
 * and they share #numbers() to say whose they are. On saving, toPayload() takes the parts from
 * inWords(), which fills in the fixed English words below, adds the text on the calves and hands
 * all to write() with the mapping.
 */
import { short } from '@/core/dates'
import { emptyGuid, sameId } from '@/core/ids'
import { derived } from '@/core/model'
import type { Animal } from '@/models/clients/animals'
import { animalName } from '@/models/clients/names'
import type { Mapping } from '../AnimalForm'
import { BeefForm, statisticKeys } from './BeefForm'
import { scanStatuses, type StoredWords } from './beefScan'
import { calvingKeys } from '../breeding/calving'
import { partedKeys, toldNames, type DatedPart } from '../parts'
import type { Chosen } from '../breeding/ScanForm'

const words: StoredWords = {
  NA: 'N/A',
  Tx: 'Tx',
  LastService: 'Last Service',
  PriorService: 'Prior Service',
  // The way back from statusKey(): 'FreshCow' gives 'Fresh Cow'. An empty or unknown key gives an
  // empty text.
  status: (key) => scanStatuses.find(({ keyValue }) => keyValue === key)?.value ?? '',
  days: (count) => `${count} days`,
}

const day = (date: string): string => short(date) ?? ''
const named = (names: Chosen): string => names.filter(Boolean).join(', ')

/** Goes through a herd with one kind of event at a time. */
export class BeefFertility extends BeefForm {
  /** Left from an earlier screen; the practice knows the fields. */
  MenuType = 'MANAGE'
  _DataType = 'MANAGE'
  MG_Filter = null

  // The practice reads these rows as they stand.
  readonly BCSDT = derived(() => [...this.#whose(), this.BCS.Score, this.BCS.Comments])
  readonly CALVINGDT = derived(() => this.#rows(this.CALVING, ({ CalvingCode, CowHealth, CalfHealth, CalfID }) => [CalvingCode, CowHealth, CalfHealth, CalfID]))
  readonly HEATDT = derived(() => this.#rows(this.HEAT))
  readonly SERVICEDT = derived(() => this.#rows(this.SERVICE, ({ Method, BullName }) => [Method, BullName]))
  readonly TREATMENTDT = derived(() => [...this.#whose(), day(this.TREATMENT.Date), this.TREATMENT.Reason])
  readonly DRYDT = derived(() => this.#rows(this.DRY))
  readonly HWDT = derived(() => [...this.#whose(), day(this.HW.DOB), this.HW.BirthWeight, this.HW.Weight, this.HW.Stage, this.HW.Notes])
  /**
   * Filled whatever the result is, like NOTSCANDT, so a reader has to look at SCAN.Pregnant to
   * know which row applies. Days of 0 mean an unknown length and are left empty.
   */
  readonly SCANDT = derived(() => {
    const { Days, Viability, RecheckRequired, CowCommentNames, Comments } = this.SCAN
    return [...this.#whose(), Days || '', Viability, RecheckRequired, this.#calves(), named(CowCommentNames), Comments]
  })
  readonly NOTSCANDT = derived(() => {
    const { Status, LeftOvaryNames, RightOvaryNames, UterusVaginaNames, RecheckRequired, TreatmentProtocolNames, Delay, CowCommentNames, Comments } = this.SCAN
    const findings = [LeftOvaryNames, RightOvaryNames, UterusVaginaNames].map(named)
    return [...this.#whose(), words.status(Status), ...findings, RecheckRequired, named(TreatmentProtocolNames), Delay, named(CowCommentNames), Comments]
  })

  constructor(payload: Partial<BeefFertility> = {}) {
    super()
    // Has to follow super(): this class's own fields get their defaults only once super() has
    // returned, and would overwrite restored values such as MenuType.
    this.restore(payload)
  }

  protected override get words(): StoredWords {
    return words
  }

  /** Who has left the herd keeps hers. An unknown animal has the one that was typed. */
  #numbers(): Pick<Animal, 'ManagementID' | 'AnimalID'> {
    const { Animal, UID, ID, ManagementID } = this
    // With the empty GUID as UID, a typed "123" counts as the ManagementID and AnimalID stays
    // empty. With a real UID and no listed animal, the entry's own ManagementID and ID are used.
    return Animal ?? (sameId(UID, emptyGuid()) ? { ManagementID: ID, AnimalID: '' } : { ManagementID, AnimalID: ID })
  }

  #whose(): string[] {
    const { ManagementID, AnimalID } = this.#numbers()
    return [day(this.EventDate), ManagementID, AnimalID]
  }

  /**
   * Columns count by position: animal, event name, the extra answers in the order `told` gives
   * them, then the comment. A heat has three columns, a service five, with Method and BullName in
   * the middle.
   */
  #rows<Event extends DatedPart>(events: readonly Event[], told: (event: Event) => string[] = () => []): string[][] {
    const name = animalName(this.#numbers())
    return events.map((event) => [name, event.Name, ...told(event), event.Comment])
  }

  #calves(): string {
    // Multiple 2 with the sexes M and F gives "2 ( M, F)". The same text goes into SCANDT and into
    // the stored scan.
    return `${this.SCAN.Multiple} ( ${this.SCAN.Sex.map(({ ID }) => ID).join(', ')})`
  }

  /** An animal that was only tapped is none that somebody has noted something on. */
  override isDefault(): boolean {
    return this.isBlank()
  }

  toPayload(ID?: string): string {
    const stored = this.inWords() as { SCAN: object }
    // Calves is added to a copy of the scan, as inWords() doesn't supply it. What entryIn()
    // returns is spread last and wins over fields of the same name.
    return this.write(BeefFertilityMapping, { ...stored, SCAN: { ...stored.SCAN, Calves: this.#calves() }, ...this.entryIn(ID) })
  }
}

/**
 * A new derived value or row isn't listed by itself: it needs its name here, or in statisticKeys,
 * which is spread in.
 */
export const BeefFertilityMapping: Mapping<BeefFertility> = {
  keys: [
    ...partedKeys,
    'BCS',
    'SCAN',
    'HW',
    'CALVING',
    'HEAT',
    'SERVICE',
    'DRY',
    'BULL',
    'TREATMENT',
    'MenuType',
    '_DataType',
    ...statisticKeys,
    'MG_Filter',
    'Stage',
    'DLWG',
    'DLWGP',
    'BCSDT',
    'CALVINGDT',
    'HEATDT',
    'SERVICEDT',
    'TREATMENTDT',
    'DRYDT',
    'HWDT',
    'SCANDT',
    'NOTSCANDT',
  ],
  dropped: [...toldNames, ...calvingKeys],
}
