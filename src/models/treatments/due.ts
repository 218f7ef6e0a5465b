import { minusDays, type WallTime } from '@/core/dates'
import { upper } from '@/core/ids'
import type { AnimalRecord, AnimalTreatment, TreatmentAnswer } from '@/data/contract/animals'

// Farmers say of the treatments of their animals that they were given, and whether they have worked. Both are records of their
// event. They are laid over what the practice knows, here as there: a herd that arrives anew undoes none.

/** What was said of one treatment. */
type Said = { readonly [Task in TreatmentAnswer['Task']]?: boolean }
export type Answers = ReadonlyMap<string, Said>

const keyOf = (animal = '', treatment = ''): string => `${upper(animal)} ${upper(treatment)}`

/** Of several answers to one question the last one counts. A record that can't be read says nothing. */
export function answersFrom(answers: readonly Partial<TreatmentAnswer>[]): Answers {
  const said = new Map<string, Said>()
  for (const { AnimalID, TreamentID, Task, Value } of answers) {
    const key = keyOf(AnimalID, TreamentID)
    if (Task) said.set(key, { ...said.get(key), [Task]: Value })
  }
  return said
}

/** What the practice has heard already stays as it is. */
export function answered(animal: Pick<AnimalRecord, 'ID'>, treatment: AnimalTreatment, answers: Answers): AnimalTreatment {
  const said = answers.size ? answers.get(keyOf(animal.ID, treatment.ID)) : undefined
  return said ? { ...treatment, Confirmed: treatment.Confirmed ?? said.Treatment ?? null, Success: treatment.Success ?? said.Outcome ?? null } : treatment
}

export interface DueTreatment<Animal = AnimalRecord> {
  /** What there is to say: that it was given, or whether it has worked. */
  task: TreatmentAnswer['Task']
  animal: Animal
  treatment: AnimalTreatment
}

/** For so long after its end, somebody is asked whether a treatment has worked. */
const outcomeDays = 30

/** What there is to say on a day: what has to be given first, then what was, both in the order of the animals. */
export function dueTreatments<Animal extends Pick<AnimalRecord, 'ID' | 'Treatments'>>(
  herd: readonly Animal[],
  day: WallTime,
  answers: Answers,
): DueTreatment<Animal>[] {
  // Texts are compared: a herd has tens of thousands of dates.
  const [today, first] = [day, minusDays(day, outcomeDays) ?? ''].map((date) => date.slice(0, 10)) as [string, string]
  function taskOf({ StartDate, EndDate, Confirmed, Success }: AnimalTreatment): DueTreatment['task'] | null {
    const start = (StartDate ?? '').slice(0, 10)
    if (!start || start > today) return null
    if (start === today && Confirmed == null) return 'Treatment'
    return Success == null && (EndDate || start).slice(0, 10) >= first ? 'Outcome' : null
  }
  const due = { Treatment: [] as DueTreatment<Animal>[], Outcome: [] as DueTreatment<Animal>[] }
  for (const animal of herd) {
    for (const known of animal.Treatments ?? []) {
      const treatment = answered(animal, known, answers)
      const task = taskOf(treatment)
      if (task) due[task].push({ task, animal, treatment })
    }
  }
  return [...due.Treatment, ...due.Outcome]
}
