import { computed, ref, shallowReactive, shallowRef, toRef, watch } from 'vue'
import { useProblems } from '@/core/editing'
import { entryState } from '@/core/entryState'
import { BrisvoErrorHandler } from '@/core/errors'
import { emptyGuid, sameId } from '@/core/ids'
import { guardEdits, mayLeave } from '@/core/leaving'
import { numberProblems } from '@/core/limits'
import { res } from '@/core/texts'
import { _getAnimal } from '@/models/clients/animals'
import { foundBy } from '@/models/entries/visit'
import { isUnknown, ownerOf, type LabResult, type Pool, type SampleIDMethod } from '@/models/laboratory/case'
import { blankPool, following, resultsFor, sampleIDBy, samplesOf, withoutForm, type Sample, type Sampled } from '@/models/laboratory/samples'
import { inPresentWords, isChosen } from '@/models/laboratory/tests'
import { limbs } from '@/static/limbs'
import { quarterTexts } from '@/static/udder'
import { isKnown, isSomebody, nobody, type Chosen, type RecordedAnimal } from '../entries/animalSelector'
import { useClaim } from '../entries/claim'
import { useNextAnimal } from '../entries/nextAnimal'
import type { Laboratory } from './laboratory'

type Typed = Partial<Pick<Sample, 'IsChecked' | 'SampleID' | 'Comment'>>

/** Samples are taken of one animal after the other, or of a pool: the ticked tests, with IDs that go by the chosen method. */
export function useSampling(laboratory: Laboratory) {
  const { results } = laboratory
  const { Method = 'MGTID', Sequential = '' } = laboratory.labCase
  const method = ref<SampleIDMethod>(Method)
  const next = ref(String(Sequential))
  const animal = shallowRef<Chosen>({ UID: entryState.currentAnimalUID, ID: entryState.currentAnimalID ?? '' })
  const pool = ref<Pool | null>(null)
  /** What is corrected: the samples of an unknown animal, or of a pool. Whoever types the same again means another one. */
  const opened = shallowRef<LabResult | null>(null)
  const ticks = shallowReactive(new Map<string, boolean>())
  /** By the keys of the samples on screen. */
  const typed = shallowReactive(new Map<string, Typed>())
  const typedNote = ref<string | null>(null)

  const sampled = computed((): Sampled => ({
    UID: opened.value?.UID ?? (pool.value ? '' : animal.value.UID),
    ID: animal.value.ID,
    ManagementID: _getAnimal(animal.value.UID)?.ManagementID ?? '',
    pool: pool.value,
  }))

  const taken = computed((): LabResult[] => {
    if (pool.value || !isKnown(animal.value)) return results.value.filter((one) => opened.value && ownerOf(one) === ownerOf(opened.value))
    return results.value.filter(({ UID, IsPooled }) => !IsPooled && sameId(UID, animal.value.UID))
  })

  const knownNote = (): string => taken.value[0]?.Note ?? ''
  const note = computed({ get: () => typedNote.value ?? knownNote(), set: (text?: string | null) => (typedNote.value = text ?? '') })

  const tests = computed(() =>
    laboratory.labCase.Tests.filter(isChosen).map((test) => ({ ...inPresentWords(test), IsChecked: ticks.get(test.ID) ?? test.IsChecked }))
  )

  const samples = computed((): Sample[] =>
    samplesOf(tests.value, taken.value, sampleIDBy(method.value, sampled.value, next.value)).map((sample) => ({ ...sample, ...typed.get(sample.key) }))
  )

  const isPoolTyped = (): boolean => !!pool.value && JSON.stringify(pool.value) !== JSON.stringify(opened.value ? poolOf(opened.value) : newPool())
  const isNoteTyped = (): boolean => note.value !== knownNote()
  const isTyped = (): boolean => isNoteTyped() || samples.value.some(({ key }) => typed.has(key)) || isPoolTyped()
  const isBegun = (): boolean => isSomebody(animal.value) || !!pool.value
  /** Chosen here, and not by the form before: to sample her. */
  let isPicked = false
  const isWaiting = (): boolean => isPicked && isSomebody(animal.value) && !taken.value.length && samples.value.some(({ IsChecked }) => IsChecked)

  /** For the next animal, or the next pool. */
  function startOver(whose: Chosen = nobody): void {
    typed.clear()
    typedNote.value = null
    forget()
    opened.value = null
    isPicked = false
    if (pool.value) pool.value = newPool()
    animal.value = whose
  }

  const edits = { isChanged: () => isTyped() || isWaiting(), cancel: () => startOver(animal.value) }
  guardEdits(edits)
  watch(animal, ({ UID, ID }) => Object.assign(entryState, { currentAnimalUID: UID || emptyGuid(), currentAnimalID: ID || null }))
  // The practice has corrected whose visit this is.
  watch(() => laboratory.task.ClientID, () => (animal.value = nobody), { flush: 'sync' })

  const { attempts, problems, isValid, startOver: forget } = useProblems((): { animal?: string; tests?: string; sampleID?: string; pool?: string } => {
    const ticked = samples.value.filter(({ IsChecked }) => IsChecked)
    return {
      ...(!ticked.length && { tests: res.AtLeastOneSampleIsRequired }),
      ...(ticked.some(({ SampleID }) => !SampleID.trim()) && { sampleID: res.SamplesRequireASampleId }),
      ...(!pool.value && !isSomebody(animal.value) && { animal: res.AnimalIsRequired }),
      // Its fields say what is wrong.
      ...(pool.value && { pool: Object.values(numberProblems(pool.value, { NumberSampled: {}, AgeFrom: {}, AgeTo: {} }))[0] }),
    }
  })

  /** The next animal is tapped while the samples before are on their way to the disk, and numbered. */
  let saving: Promise<unknown> | null = null
  async function inTurn<T>(work: () => Promise<T>): Promise<T> {
    while (saving) await saving.catch(() => {})
    const own = work().finally(() => saving === own && (saving = null))
    return (saving = own)
  }

  /** False when something has to be corrected first. */
  const save = (): Promise<boolean> => inTurn(commit)

  async function commit(): Promise<boolean> {
    if (!isValid()) return false
    withdraw()
    const changed = samples.value.filter(({ key, result, IsChecked }) => IsChecked && (!result || isPoolTyped() || isNoteTyped() || typed.has(key)))
    if (changed.length) await store(changed, sampled.value, typedNote.value)
    startOver()
    return true
  }

  /** The ticks and the way to number stay for the next animal, on another day too. */
  async function store(changed: readonly Sample[], whose: Sampled, Note: string | null): Promise<void> {
    const isNumbered = method.value === 'SEQUENTIAL' && changed.some(({ result }) => !result)
    const after = isNumbered ? String(following(next.value)) : next.value
    const Tests = withoutForm(laboratory.labCase.Tests, changed.map(({ test }) => test)).map((test) => ({
      ...test,
      IsChecked: ticks.get(test.ID) ?? test.IsChecked,
    }))
    await laboratory.changeResults(resultsFor(changed, whose, Note), [], { Tests, Method: method.value, Sequential: after })
    next.value = after
  }

  // ---------------------------------------------------------------- another animal

  const { tellSkipped, withdraw } = useClaim(isTyped)

  /** Nothing was said of the animal on screen. */
  function tellUnsaved(): void {
    if (!isWaiting() || isTyped() || samples.value.some(({ IsChecked, SampleID }) => IsChecked && !SampleID)) return
    const whose = sampled.value
    tellSkipped(whose, () => void inTurn(() => storeSkipped(whose)).catch(BrisvoErrorHandler))
  }

  async function storeSkipped(whose: Sampled): Promise<void> {
    const ready = samplesOf(tests.value, [], sampleIDBy(method.value, whose, next.value)).filter(({ IsChecked }) => IsChecked)
    await store(ready, whose, null)
  }

  function turnTo(wanted: Chosen, typedOn: boolean): void {
    if (!typedOn) tellUnsaved()
    opened.value = null
    isPicked = true
    animal.value = wanted
  }

  const choose = useNextAnimal({
    animal,
    sheet: (typedOn) => ({ hasAnimal: !typedOn && isSomebody(animal.value), isFilled: isTyped(), asks: true }),
    saving: () => saving,
    putAway: save,
    turnTo,
  })

  return {
    method,
    next,
    animal,
    group: toRef(entryState, 'currentGroup'),
    pool,
    samples,
    note,
    attempts,
    problems,
    save,
    /** What was typed goes to another animal only after a question, for which a number has to be whole. */
    isAsking: computed(() => isSomebody(animal.value) && isTyped()),
    /** Whom samples were taken of, the last ones at the end. */
    recorded: computed(() => sampledIn(results.value.filter(({ IsPooled }) => !IsPooled))),
    pools: computed(() => sampledIn(results.value.filter(({ IsPooled }) => IsPooled))),
    opened,
    /** Where the visit has found the animal's udder sick: each of these quarters may need a tube. */
    sickQuarters: computed(() => {
      const found = foundBy(laboratory.labCase.EventDate, animal.value, 'sickQuarters')
      return limbs.filter((quarter) => found.some((one) => one[quarter])).map((quarter) => res[quarterTexts[quarter]]).join(', ')
    }),

    change(sample: Sample, fields: Typed): void {
      if ('IsChecked' in fields && !taken.value.length) ticks.set(sample.key, fields.IsChecked!)
      else typed.set(sample.key, { ...typed.get(sample.key), ...fields })
    },

    /** Every sample gets the new kind of ID. */
    setMethod(now: SampleIDMethod): void {
      method.value = now
      for (const [key, { Comment }] of typed) {
        if (Comment) typed.set(key, { Comment })
        else typed.delete(key)
      }
    },

    choose,

    /** What was sampled, to be corrected: the ID of one of its results. */
    async open(id: string): Promise<void> {
      await saving?.catch(() => {})
      const result = results.value.find(({ DataID }) => sameId(DataID, id))
      if (!result || (isTyped() && !(await (isBegun() ? save() : mayLeave([edits]))))) return
      tellUnsaved()
      startOver(result.IsPooled ? nobody : result)
      pool.value = result.IsPooled ? poolOf(result) : null
      opened.value = result.IsPooled || isUnknown(result) ? result : null
    },

    async setPooled(on: boolean): Promise<void> {
      if (!(await mayLeave([edits]))) return
      pool.value = on ? newPool() : null
      startOver()
    },
  }
}

/** Everybody with the number of their samples. */
function sampledIn(results: readonly LabResult[]): RecordedAnimal[] {
  const animals = new Map<string, RecordedAnimal>()
  for (const result of results) {
    const known = animals.get(ownerOf(result))
    animals.delete(ownerOf(result))
    animals.set(ownerOf(result), { UID: result.UID, ID: result.ID, text: String(Number(known?.text ?? 0) + 1), entry: result.DataID })
  }
  return [...animals.values()]
}

const poolOf = ({ NumberSampled, AgeFrom, AgeFrom_Type, AgeTo, AgeTo_Type }: LabResult): Pool => ({ NumberSampled, AgeFrom, AgeFrom_Type, AgeTo, AgeTo_Type })

const newPool = (): Pool => ({ ...blankPool(), AgeFrom_Type: res.Months, AgeTo_Type: res.Months })
