/*
 * Adds a cow's follow-up around calving to her record: condition score, calving and drying off, a
 * ketosis test, preventions and diagnoses. Each step gets the animal that the one before has
 * returned, and `TCMStats` is completed last, from all that they left there. Ketosis tests can
 * also be added alone, through the same function.
 */
import { calendarDays } from '@/core/dates'
import type { AnimalRecord, TCMStats } from '@/data/contract/animals'
import { eventsOnDates } from '@/models/entries/findings'
import type { TCM_Form } from '@/models/entries/breeding/transition'
import { isKetotic, type KetoTest } from '@/static/ketosis'
import { diseaseNames, type DiseaseName } from '@/static/transition'
import { withEvents } from './breeding'
import type { Words } from './histories'
import { withCondition } from './scores'

/** Their names in histories. */
const names: Readonly<Record<DiseaseName, string>> = {
  DifficultCalving: 'Difficult calving',
  Twins: 'Twins',
  Abortion: 'Abortion',
  RetainedPlacenta: 'Retained placenta',
  Metritis: 'Metritis',
  Mastitis: 'Mastitis',
  ClinicalKetosis: 'Ketosis',
  DisplacedAbomasum: 'Displaced abomasum',
  CysticOvaries: 'Cystic ovaries',
  MilkFever: 'Milk fever',
  Lameness: 'Lameness',
  DigestiveUpset: 'Digestive upset',
}

/**
 * Shared by all animals that have no statistics yet, so it must be copied, as the spreads below
 * do, and not changed in place.
 */
const blank: TCMStats = { Preventions: [], Diagnoses: [], KetoTable: [], Lactation: 0, Calved: null, DryOff: null }

interface KetoReading extends KetoTest {
  EventDate: string
  CalvedDate: string
}

/** Those that say something. */
export function withKetoTests(animal: AnimalRecord, tests: readonly KetoReading[], { say, source }: Words): AnimalRecord {
  // Tests for which `isKetotic` gives null are left out. Only blood has a threshold of its own;
  // any other sample gets 200.
  const found = tests.filter((test) => isKetotic(test) !== null).map(({ EventDate, CalvedDate, SampleType, Threshold, Reading }) => ({
    Date: EventDate,
    DIM: calendarDays(CalvedDate, EventDate),
    Source: source,
    SampleType: say(SampleType!),
    Result: Number(Reading),
    Threshold: SampleType === 'Blood' ? Number(Threshold) : 200,
  }))
  const stats = animal.TCMStats ?? blank
  return found.length ? { ...animal, TCMStats: { ...stats, KetoTable: [...stats.KetoTable, ...found] } } : animal
}

export function withTransition(animal: AnimalRecord, record: Readonly<TCM_Form>, words: Words): AnimalRecord {
  const { EventDate, CalvingDates, DryDates, BCS, SampleType, Threshold, BHBA, Result, CalvedDate } = record
  // Filled in at the start, so that the statistics exist further down and the lactation from
  // before this record can be compared.
  const followed = { ...animal, TCMStats: animal.TCMStats ?? blank }
  const bred = withEvents(withCondition(followed, EventDate, BCS, words), eventsOnDates(record, { 'Calving': CalvingDates, 'Dry Off': DryDates }), words)
  // Blood has its reading in `BHBA`, other samples in `Result`.
  const known = withKetoTests(bred, [{ EventDate, CalvedDate, SampleType, Threshold, Reading: SampleType === 'Blood' ? BHBA : Result }], words)
  // Taken after the test was added; those of `followed` would drop its row from `KetoTable`.
  const stats = known.TCMStats!
  // A prevention may have its own date, while diagnoses take the day of the record. The days in
  // milk count from the record's calving for both.
  const on = (Date: string) => ({ Date, DIM: calendarDays(CalvedDate, Date), Source: words.source })
  // What was in her history already was ticked by itself.
  const found = diseaseNames.filter((name) => record[name] && !(`Historic_${name}` in stats))
  // Cysts get no `Historic_` flag here, so a later record can report them again. For the
  // lactation, if 2 was known before and the record says 2, whatever the steps above have left
  // stands; if it says 4, 4 is taken. An empty or zero number changes nothing.
  return {
    ...known,
    TCMStats: {
      ...stats,
      // Cysts come and go.
      ...Object.fromEntries(found.filter((name) => name !== 'CysticOvaries').map((name) => [`Historic_${name}`, true])),
      // The number from before a new calving was shown, not said.
      Lactation: (Number(record.Lactation) !== followed.TCMStats.Lactation && Number(record.Lactation)) || stats.Lactation,
      Preventions: [...stats.Preventions, ...record.Preventions.map(({ Name, Date }) => ({ ...on(Date || EventDate), Name }))],
      Diagnoses: [...stats.Diagnoses, ...found.map((name) => ({ ...on(EventDate), Name: words.say(names[name]) }))],
    },
  }
}
