/*
 * Keeps an animal's record, turns its history lists into tables for the screen, and carries
 * corrections from a form to the device and the practice. The constructor loads a record and then
 * opens a draft over the editable fields; the form writes to that draft through pending. Save lays
 * the changes over the stored row, writes the row and the outbox together, and only then commits
 * the draft, updates the animals held in memory and starts sending. This module and animalExchange
 * import each other, so neither may use the other's exports while it is still loading.
 */
import { markRaw } from 'vue'
import { ageWords, calendarDays, chosenDay, dayjs, localText, long, readDate, utcText } from '@/core/dates'
import { emptyGuid, upper } from '@/core/ids'
import { derived, Draft, load, Model } from '@/core/model'
import { session } from '@/core/session'
import { format, hasText, res, type TextKey } from '@/core/texts'
import type { AnimalRecord } from '@/data/contract/animals'
import { queueEdits } from '@/data/fields'
import { drain } from '@/data/outbox'
import { write } from '@/data/store'
import { Animals, Modified_Animals } from '@/data/tables'
import { animalColumns } from '@/data/worker/animals'
import { modifiedAnimals } from './animalExchange'
import * as tables from './animalHistory'
import { _getAnimal, inLookup, keepBeside, updateLookup } from './animals'
import { _getAnimalFromDB } from './animalStore'
import { animalName } from './names'

const johnesTexts: Record<string, TextKey> = {
  0: 'ThisAnimalHasJohnesNegativeLabTestsReported',
  1: 'ThisAnimalHasJohnesInconclusiveLabTestsReported',
  2: 'ThisAnimalHasJohnesPositiveLabTestsReported',
}

/**
 * The draft covers these fields alone, so a field missing here can't be edited through pending,
 * nor be named among the changes that Save queues.
 */
const editable = ['ManagementID', 'AnimalID', 'Status', 'Sex', 'BreedCode', 'BreedGroup', 'ManagementGroup', 'DOB', 'ReasonDisposal', 'Colour'] as const

/**
 * A missing list counts as nothing: lists of 2 and 3 entries and a null give 5.
 */
const total = (...lists: (readonly unknown[] | null | undefined)[]): number => lists.reduce((sum, list) => sum + (list?.length ?? 0), 0)

/** One animal with its history. Its JSON is stored and sent: the fields in this order, then what the practice sent besides. */
export class Client_Animal extends Model {
  HoldingID = emptyGuid()
  ID = emptyGuid()
  ManagementID = ''
  AnimalID = ''
  Status = ''
  Sex = ''
  BreedCode = ''
  BreedGroup = ''
  ManagementGroup = ''
  DOB = ''
  DateIn: AnimalRecord['DateIn'] = null
  ReasonDisposal = ''
  Colour = ''
  Groups: string[] = []
  Johnes: AnimalRecord['Johnes'] = null
  ScoringTab: 'BCS' | 'BackFat' = 'BCS'
  /**
   * The tab names are also the names of the list fields, because WelfareResults reads its list by
   * the chosen tab. Rename one and the other must follow.
   */
  WelfareTab: 'Cleanliness' | 'HairLossAndLesion' | 'RumenFill' | 'Manure' = 'Cleanliness'
  BCSStats: AnimalRecord['BCSStats'] = null
  HeightWeights: AnimalRecord['HeightWeights'] = []
  Cleanliness: AnimalRecord['Cleanliness'] = []
  HairLossAndLesion: AnimalRecord['HairLossAndLesion'] = []
  RumenFill: AnimalRecord['RumenFill'] = []
  Manure: AnimalRecord['Manure'] = []
  DDS: AnimalRecord['DDS'] = []
  ICSCCStats: AnimalRecord['ICSCCStats'] = []
  /** Null while the practice has sent no list. */
  LamenessScores: AnimalRecord['LamenessScores'] | null = null
  MobilityScores: AnimalRecord['MobilityScores'] = []
  FertilityStats: AnimalRecord['FertilityStats'] = null
  TCMStats: AnimalRecord['TCMStats'] = null
  ClinicalExaminations: AnimalRecord['ClinicalExaminations'] = []
  Treatments: AnimalRecord['Treatments'] = []
  ExDxTxPx: AnimalRecord['ExDxTxPx'] = []
  Labs: AnimalRecord['Labs'] = []
  Notes: AnimalRecord['Notes'] = []
  /**
   * A status that has no text of its own is shown as it stands.
   */
  readonly StatusText = derived(() => (hasText(this.Status) ? res[this.Status] : this.Status))
  /**
   * Counts both tabs although the table shows one: 2 entries in Scores and 3 in AllBackFat give 5,
   * whichever tab is open.
   */
  readonly ScoringCount = derived(() => total(this.BCSStats?.Scores, this.BCSStats?.AllBackFat))
  readonly ScoringResults = derived(() => tables.scoringTable(this.ScoringTab === 'BCS' ? this.BCSStats?.Scores : this.BCSStats?.AllBackFat))
  readonly WelfareCount = derived(() => total(this.Cleanliness, this.HairLossAndLesion, this.RumenFill, this.Manure))
  readonly WelfareResults = derived(() => tables.welfareTable(this[this.WelfareTab]))
  readonly DDSResults = derived(() => tables.dermatitisTable(this.DDS))
  readonly HWResults = derived(() => tables.weightsTable(this.HeightWeights))
  readonly ICSCCResults = derived(() => tables.milkTable(this.ICSCCStats))
  readonly LameResults = derived(() => tables.trimmingTable(this.LamenessScores, this.MobilityScores))
  readonly MobResults = derived(() => tables.mobilityTable(this.MobilityScores))
  readonly ScanResults = derived(() => tables.fertilityTable(this.FertilityStats))
  readonly TCMResults = derived(() => tables.transitionTable(this.TCMStats))
  readonly ClinicalExaminationResults = derived(() => tables.examinationsTable(this.ClinicalExaminations))
  readonly NoteResults = derived(() => tables.notesTable(this.Notes))
  readonly TreatResults = derived(() => tables.treatmentsTable(this.Treatments))
  /**
   * Null looks up the empty key, which has no text, and so gives an empty string. The ?? lets 0
   * through to its own text, where || would lose it.
   */
  readonly JohnesText = derived(() => (johnesTexts[this.Johnes ?? ''] ? res[johnesTexts[this.Johnes!]!] : ''))
  readonly LabResults = derived(() => tables.laboratoryTable(this.Labs))
  readonly Name = derived(() => animalName(this))

  #draft: Draft<Client_Animal, (typeof editable)[number]>

  constructor(record?: Partial<AnimalRecord> | null) {
    super()
    // The column of the row tells when the practice last changed the animal; a correction leaves without it.
    const sent = { ...record }
    // Deleted from the copy, so the record that the caller passed in keeps its date.
    delete sent.DateModified
    // History lists are long and never edited, so nobody has to watch their entries.
    const fields = Object.fromEntries(Object.entries(sent).map(([key, value]) => [key, value && typeof value === 'object' ? markRaw(value) : value]))
    load(this, fields)
    // Whatever else the record holds is kept on the animal, so that it isn't lost when the animal
    // is stored and sent. Names that the class already has are skipped, getters included:
    // assigning to one without a setter, such as Birthday, would throw.
    for (const [key, value] of Object.entries(fields)) if (!(key in this)) Object.assign(this, { [key]: value })
    this.#draft = new Draft(this, editable)
  }

  /** What the form's fields are bound to. Nobody else sees it before it is saved. */
  get pending(): Pick<Client_Animal, (typeof editable)[number]> {
    return this.#draft.pending
  }

  /** No longer in the herd. */
  get isHistoric(): boolean {
    // An empty status counts as historic too, since anything but exactly Live does.
    return this.Status !== 'Live'
  }

  get Birthday(): string {
    return long(chosenDay(this.DOB)) ?? ''
  }

  get _DateIn(): string {
    return long(this.DateIn) ?? ''
  }

  get NameWithAge(): string {
    const name = this.AnimalID ? this.Name : res.CurrentAnimal
    // Read once, so that the age in words and the count of days refer to the same moment.
    const now = localText()
    const born = chosenDay(this.DOB)
    const age = ageWords(born, now)
    return age ? format(res.FORMATO0FORMATCFORMATO1FORMATCOldFORMATO2FORMATCDays, name, age, calendarDays(born, now) ?? 0) : name
  }

  /** The day that the user chose, as the moment at which it begins here. */
  addDOB(date: string | null): void {
    // Null or an empty string clears the date; one that readDate can't make out becomes today.
    this.pending.DOB = date ? utcText((readDate(date) ?? dayjs()).startOf('day')) : ''
  }

  isChanged(): boolean {
    return this.#draft.isChanged()
  }

  Cancel(): void {
    this.#draft.cancel()
  }

  _JSONify(): string {
    return JSON.stringify(this)
  }

  /**
   * Stores the corrected fields and puts the animal into the outbox, in one. The rest is taken from its row: a download
   * may have brought news since the form was opened.
   */
  async Save(): Promise<void> {
    // An animal without a row is taken from this object instead, as a plain copy made through its
    // JSON.
    const stored = (await _getAnimalFromDB(this.ID)) ?? (JSON.parse(this._JSONify()) as AnimalRecord)
    const changes = this.#draft.changes() as Partial<AnimalRecord>
    // If a download has set Status to Sold and the form changed only Colour, the saved animal has
    // both.
    const saved = new Client_Animal({ ...stored, ...changes })
    const data = saved._JSONify()
    const id = upper(saved.ID)
    await write([...queueEdits(Animals, Modified_Animals, [session.currentUser, id], data, Object.keys(changes), utcText()), animalColumns(id)])
    // Reached only when the write succeeded; after a failure the draft is still uncommitted.
    this.#draft.commit()
    if (inLookup(id)) updateLookup([JSON.parse(data) as AnimalRecord])
    else if (_getAnimal(id)) keepBeside([JSON.parse(data) as AnimalRecord])
    // Not awaited: Save is done once the device has the correction, however long the practice
    // takes to answer.
    void drain(modifiedAnimals)
  }
}
