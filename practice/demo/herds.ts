/*
 * Makes every animal of a client's herd with a history that fits together, and sums up a herd in a
 * few figures. makeHerd creates the animals of each holding, then adds in turn what needs the
 * whole herd or a finished animal: dams, udder treatments, groups, planned treatments and
 * departures. A cow's dates all hang on one Lactation, counted in days back from the calendar's
 * start, so that services, scans, milk and scores agree. Each animal draws from a Chance seeded by
 * its holding and index, which makes the order of draws part of the result.
 */
import type {
  AnimalLabResult,
  AnimalRecord,
  AnimalTreatment,
  BCSStats,
  ClinicalExamination,
  DatedScore,
  FertilityStats,
  HerdSummary,
  MilkRecording,
} from '@/data/contract/animals'
import type { Culture } from '@/data/contract/answers'
import type { ClientRecord, HoldingRecord } from '@/data/contract/clients'
import { calendarDays, type WallTime } from '@/core/dates'
import type { Limb } from '@/static/limbs'
import { Chance } from './chance'
import { isDairy } from './clients'
import type { Calendar } from './days'
import { groupsHolding, isDry } from './groups'
import { plannedTreatments } from './planned'
import { productName } from './products'
import { say } from './texts'

/** What one animal's history is told with. */
interface Teller {
  /**
   * The sequence this animal's values are drawn from; a draw added early on changes all that
   * follow.
   */
  chance: Chance
  ago: Calendar['ago']
  say: (english: string) => string
  product: (substance: string) => string
}

/** All animals of the client: the live ones that its holdings count, and a few that have left. */
export function makeHerd(client: ClientRecord, culture: Culture, calendar: Calendar, longHistory: boolean): AnimalRecord[] {
  return client.Holdings.flatMap((holding, place) => {
    // Six in a hundred, rounded up: 10 animals give 1 that has left, an empty holding none.
    const gone = Math.ceil(holding.Animals * 0.06)
    // Indexes below holding.Animals are the live ones and the rest will leave. The slices further
    // down rely on this split.
    const herd = Array.from({ length: holding.Animals + gone }, (_, index) => makeAnimal(holding, index, culture, calendar))
    // The numbers on the cows' necks go on from one yard to the next.
    if (place) { for (const animal of herd) animal.ManagementID &&= String(Number(animal.ManagementID) + 1000 * place) }
    // Just cows are given fertility figures, so this picks out the possible mothers, including
    // cows that will be marked as gone below.
    const dams = herd.filter(({ FertilityStats: stats }) => stats)
    // The dam is drawn from a fresh sequence seeded by the animal's ID, so the draws of its own
    // history are not disturbed. Cows themselves get no dam.
    if (dams.length) { for (const animal of herd) if (!animal.FertilityStats) animal.DamID = new Chance(animal.ID).pick(dams).AnimalID }
    if (isDairy(holding.ID)) {
      // Up to 28 cows, two for each of the 14 days: cows 0 and 14 are due today, 1 and 15
      // tomorrow. Smaller herds fill the first days first.
      for (const [index, cow] of dams.slice(0, 2 * dueDays).entries())
        cow.Treatments.push(udderTreatment(tellerOf(new Chance(`udder ${cow.ID}`), calendar, culture), index % dueDays))
    }
    // Comes after makeAnimal has set the fertility figures and cell count category, which the
    // lists look at. Animals that have left keep an empty list.
    for (const animal of herd.slice(0, holding.Animals)) animal.Groups = groupsHolding(animal, client, calendar)
    // Placed after groups and udder treatments, so that planning is handed the animal with both
    // already on it.
    for (const animal of herd.slice(0, holding.Animals)) animal.TrackedTreatments = plannedTreatments(animal, calendar, culture)
    for (const animal of herd.slice(holding.Animals)) letGo(animal, calendar, culture)
    // Replaces the monthly recordings of the holding's first animal at the very end. Her cell
    // count category and groups still come from the monthly ones.
    if (longHistory && herd[0]) herd[0].ICSCCStats = dailyYields(calendar, say('Milk recording', culture))
    return herd
  })
}

const tellerOf = (chance: Chance, calendar: Calendar, culture: Culture): Teller => ({
  chance,
  // Wrapped and not handed over bare, because ago needs its Calendar as this; the rest arguments
  // leave its default hour and minute in force.
  ago: (...when) => calendar.ago(...when),
  say: (english) => say(english, culture),
  product: (substance) => productName(substance, culture),
})

function makeAnimal(holding: HoldingRecord, index: number, culture: Culture, calendar: Calendar): AnimalRecord {
  // The seed has the holding and the index in it but not the client, so isDairy and the draws
  // alone shape the animal.
  const chance = new Chance(`${holding.ID}/${index}`)
  const teller = tellerOf(chance, calendar, culture)
  const dairy = isDairy(holding.ID)
  // The smallest herd has a cow.
  const newborn = index ? newbornAt(holding.Animals - index) : undefined
  // Animal 0 is a cow without a draw, so a herd with animals has at least one. Of the others that
  // are not newborn, 60 % are cows, 4 % of the rest bulls, and what remains is young stock.
  const kind = !newborn && (index === 0 || chance.is(0.6)) ? 'cow' : !newborn && chance.is(0.04) ? 'bull' : 'young'
  // The spread copies blankAnimal's arrays by reference. A later step has to assign a new array,
  // as pushing to one of these would change every animal that shares it; the Treatments pushed to
  // in makeHerd are a cow's own.
  const identity = { ...blankAnimal, ...makeIdentity(teller, holding, index, dairy, kind) }
  if (kind === 'cow') return { ...identity, ...cowHistory(teller, dairy), ...(!dairy && index % 9 === 4 && { FinalLactation: true }) }
  // In a holding of 20, index 16 is place 4: 4 days old and without tags. Index 17 is place 3: 71
  // days old, so a weaning weight would be due as well, but the slice keeps the birth weight and
  // leaves weaning to be done.
  if (newborn)
    return {
      ...identity,
      ...(newborn.age < 5 && { AnimalID: '', RFID: '', ManagementID: String(index + 1) }),
      DOB: teller.ago(newborn.age, 5),
      HeightWeights: newborn.isWeighed ? weighings(teller, newborn.age).slice(0, 1) : [],
    }
  const born = kind === 'bull' ? chance.whole(700, 2200) : chance.whole(3, 720)
  // Every farm has calves that need watching.
  const age = kind === 'young' && index % 8 === 5 ? 1 + (born % 30) : born
  // A calf's scour treatment starts at most 20 days ago and not before its birth: at 10 days old
  // it began 9 days ago, at 1 day old today.
  return {
    ...identity,
    DOB: teller.ago(age, 5),
    HeightWeights: weighings(teller, age),
    ...(age < 60 && chance.is(0.2) && { Treatments: [treatment(teller, Math.min(age - 1, 20), 'Electrolytes', 'Scour', 3)] }),
  }
}

/** The last animals of each herd are calves that have to be weighed: some for the first time, some again at weaning. The youngest has no ear tag yet. */
const newbornAt = (
  place: number,
):
  | { age: number; isWeighed: boolean }
  | undefined => (place < 1 || place > 6 ? undefined : place > 3 ? { age: 4 * place - 12, isWeighed: false } : { age: 56 + 5 * place, isWeighed: true })

/**
 * The kind must be known first, as it decides the sex. Young stock is female in 85 % of dairy and
 * half of the other births.
 */
function makeIdentity({ chance, ago }: Teller, holding: HoldingRecord, index: number, dairy: boolean, kind: 'cow' | 'bull' | 'young'): Partial<AnimalRecord> {
  const breeds = dairy ? ['HF', 'HF', 'HF', 'AY', 'JE', 'MRI'] : ['AA', 'CH', 'LIM', 'SIM']
  // Five hex digits reach 1,048,575, so the remainder brings them down to six decimal digits. All
  // animals of a holding share this mark; the index sets their tags apart.
  const herdMark = String(parseInt(holding.ID.slice(0, 5), 16) % 1_000_000).padStart(6, '0')
  // Three in a hundred have no number on the neck. The official tag is set even so, so an animal
  // can still be told by that.
  return {
    HoldingID: holding.ID,
    ID: chance.id(),
    ManagementID: chance.is(0.97) ? String(index + 1) : '',
    AnimalID: `UK ${herdMark} ${String(700_000 + index)}`,
    RFID: `8260${herdMark}${String(700_000 + index)}`,
    Sex: kind === 'cow' ? 'Female' : kind === 'bull' ? 'Bull' : chance.is(dairy ? 0.85 : 0.5) ? 'Female' : 'Male',
    BreedCode: chance.pick(breeds),
    BreedGroup: dairy ? 'Dairy' : 'Suckler/Beef',
    BreedType: dairy ? 'Dairy' : 'Suckler/Beef',
    Colour: dairy ? chance.pick(['Black and white', 'Black and white', 'Red and white']) : chance.pick(['Black', 'White', 'Red']),
    DateModified: ago(1, 6),
  }
}

/** A record without any history. */
export const blankAnimal: AnimalRecord = {
  HoldingID: '',
  ID: '',
  ManagementID: '',
  AnimalID: '',
  Status: 'Live',
  Sex: 'Female',
  BreedCode: '',
  BreedGroup: '',
  ManagementGroup: '',
  DOB: '',
  DateIn: null,
  ReasonDisposal: '',
  Colour: '',
  Groups: [],
  Johnes: null,
  BCSStats: null,
  HeightWeights: [],
  Cleanliness: [],
  HairLossAndLesion: [],
  RumenFill: [],
  Manure: [],
  DDS: [],
  ICSCCStats: [],
  LamenessScores: [],
  MobilityScores: [],
  FertilityStats: null,
  TCMStats: null,
  ClinicalExaminations: [],
  Treatments: [],
  ExDxTxPx: [],
  Labs: [],
  Notes: [],
  TrackedTreatments: [],
}

// ---------------------------------------------------------------- a cow's life

/** Where she stands in her lactation; every day is counted back from today. */
interface Lactation {
  /**
   * Which lactation she is in, from 1 to 9.
   */
  number: number
  calved: number
  /**
   * Oldest first and therefore in falling numbers; empty if she has not been served since calving.
   */
  services: number[]
  /**
   * One of the days in services, or null while no service has taken.
   */
  conceived: number | null
  /**
   * Null while she is still being milked.
   */
  dried: number | null
}

const gestation = 282
/** Days after a service. */
const firstScan = 33
/**
 * Days assumed between two calvings, used to place her earlier lactations and her birth.
 */
const interval = 395

function makeLactation(chance: Chance): Lactation {
  // Low numbers are the most common: a draw of 0.5 gives 1 + floor(1.39) = 2, and draws below
  // about 0.39 give 1. next() stays under 1, so the logarithm never meets zero.
  const number = Math.max(1, Math.min(9, 1 + Math.floor(-Math.log(1 - chance.next()) * 2)))
  const calved = chance.whole(1, 400)
  const services: number[] = []
  let conceived: number | null = null
  // The first service comes 48 to 85 days after calving, and then one every 21 days until one
  // takes or today is reached. Calved 100 days ago with a wait of 60 gives services 40 and 19 days
  // ago. A cow fresher than her wait has none.
  for (let day = calved - chance.whole(48, 85); day >= 0 && conceived === null; day -= 21) {
    services.push(day)
    // Nobody is pregnant for longer than a gestation.
    if (day < gestation && chance.is(0.42)) conceived = day
  }
  // She is dried off 56 days before calving is due, which is 226 days after conception: conceived
  // 240 days ago means dried off 14 days ago. Until day 226 has passed this stays null.
  const dried = conceived !== null && conceived > gestation - 56 ? conceived - (gestation - 56) : null
  return { number, calved, services, conceived, dried }
}

const remarks = ['Slow to let down milk', 'Kicks at milking', 'Lost ear tag replaced', 'Comes in last']

function cowHistory(teller: Teller, dairy: boolean): Partial<AnimalRecord> {
  const { chance, ago, say: word } = teller
  // Drawn before everything else, because all the parts below are placed by it.
  const lactation = makeLactation(chance)
  const { number, calved, dried } = lactation
  const recordings = dairy ? milkRecordings(teller, lactation) : []
  // Recordings come oldest first, so the reversed copy starts with the newest. Beef cows have
  // none, and both names are then undefined.
  const [last, previous] = recordings.toReversed()
  const condition = conditionScores(teller, lactation)
  const backFat = condition.AllBackFat.at(-1)
  const breeding = fertility(teller, lactation)
  // About a third are tested. The text doubles as the index of the outcome in johnesTest, and '0'
  // counts as true because it is a string that is not empty, so a negative result still gets its
  // laboratory record.
  const johnes = chance.is(0.35) ? (chance.is(0.05) ? '2' : chance.is(0.06) ? '1' : '0') : null
  // First calving at 760 days, then one interval per further lactation: in her third, calved 100
  // days ago, she is 100 + 760 + 790 = 1,650 days old.
  const age = calved + 760 + (number - 1) * interval
  // The status is tested from the latest stage back, since a dried-off cow is pregnant too and has
  // been served. DryOffDue may lie ahead: conceived 100 days ago gives ago(-126). Mobility scores
  // older than 100 days before calving are left out.
  return {
    DOB: ago(age, 4),
    DateIn: chance.is(0.1) ? ago(calved + 200) : null,
    Johnes: johnes,
    BCSStats: condition,
    LastBackFat: backFat?.Score ?? null,
    LastBackFatDate: backFat?.Date ?? null,
    HeightWeights: dairy ? [] : weighings(teller, age),
    ICSCCStats: recordings,
    SCCCategory: last ? categoryOf(last.Result, previous?.Result) : null,
    DryOffSCC: dried === null ? null : (last?.Result ?? null),
    DryOffDue: lactation.conceived === null ? null : ago(lactation.conceived - (gestation - 56)),
    FertilityStats: breeding,
    Tag: breeding.RecheckRequired ? word('Recheck') : null,
    FertilityStatus: word(
      dried !== null
        ? 'Dried off'
        : lactation.conceived !== null && lactation.conceived > firstScan
        ? 'Pregnant'
        : lactation.services.length
        ? 'Served'
        : 'Calved',
    ),
    MobilityScores: [200, 110, 20].filter((day) => day < calved + 100 && chance.is(0.8)).map((day) => mobilityScore(teller, day)),
    LamenessScores: chance.is(0.15) ? [lameness(teller)] : [],
    TCMStats: dairy ? transition(teller, lactation) : null,
    Treatments: cowTreatments(teller, calved),
    ClinicalExaminations: chance.is(0.06) ? [examination(teller, calved)] : [],
    Labs: johnes ? [johnesTest(teller, Number(johnes))] : [],
    Notes: chance.is(0.08) ? [{ Date: ago(chance.whole(2, 200)), Notes: word(chance.pick(remarks)), Source: word('Farm'), DataEntryTypeID: 0 }] : [],
    Cleanliness: chance.is(0.15) ? [{ Date: ago(20, 7), Areas: word('Hind legs'), Score: chance.pick(['0', '1', '2']), Source: word('Practice') }] : [],
    RumenFill: chance.is(0.1) ? [{ Date: ago(20, 7), Areas: '', Score: chance.pick(['2', '3', '4']), Source: word('Practice') }] : [],
    DDS: chance.is(0.08)
      ? [{ Date: ago(35, 7), Foot: chance.pick(['BLHoof', 'BRHoof']), Score: chance.pick(['M1', 'M2 Red', 'M4']), Details: '', ActualSize: '', Comments: '' }]
      : [],
  }
}

/** The last drying off, of this lactation or the one before. */
const lastDryOff = (ago: Teller['ago'], { number, calved, dried }: Lactation): WallTime | null =>
  dried !== null ? ago(dried) : number > 1 ? ago(calved + 56) : null

function fertility({ chance, ago, say: word }: Teller, lactation: Lactation): FertilityStats {
  const { number, calved, services, conceived, dried } = lactation
  // Translates the name and the source but not the details, so callers hand over details that are
  // already in the right language.
  const event = (days: number, name: string, details = '', source = 'Farm') => ({
    Date: ago(days),
    Event: word(name),
    BCS: null,
    Details: details,
    Source: word(source),
  })
  // A service is scanned 33 days later, so one 20 days ago has no scan yet. The order of the
  // services is kept, which makes the last entry the most recent scan.
  const scans = services.filter((day) => day >= firstScan).map((day) => ({ day: day - firstScan, pregnant: day === conceived }))
  const lastScan = scans.at(-1)
  // The last service counts as the last heat. Without one, a heat is assumed 30 days after
  // calving, if that long has passed.
  const heat = services.length ? services.at(-1)! : calved > 30 ? calved - 30 : null
  // What the farm knows, not what is true: a cow that conceived 20 days ago has no + yet and no
  // conception date. If it holds, the scanned service is the conception, which is why conceived!
  // is allowed below.
  const isPregnant = !!lastScan?.pregnant
  const recheck = !!lastScan && !lastScan.pregnant && chance.is(0.3)
  // Scans are turned to newest first. The events are grouped by kind and not sorted by date;
  // calvings go back by one interval each, so a third lactation that began 100 days ago gives 100,
  // 495 and 890.
  return {
    Calved: ago(calved, 3),
    Heat: heat === null ? null : ago(heat),
    ServiceDates: services.map((day) => ago(day, 10)),
    Services: services.length,
    LastService: services.length ? ago(services.at(-1)!, 10) : null,
    LastScan: lastScan ? ago(lastScan.day) : null,
    DryOff: lastDryOff(ago, lactation),
    Conception: isPregnant ? ago(conceived!, 10) : null,
    Result: lastScan ? (isPregnant ? '+' : '-') : '',
    DaysPregnant: isPregnant ? firstScan : 0,
    Scans: scans.toReversed().map((scan) => ({ Date: ago(scan.day), Multiple: scan.pregnant && chance.is(0.04) ? ['Female', 'Male'] : [] })),
    RecheckRequired: recheck,
    LastProtocol: lastScan && !isPregnant ? 'Ovsynch' : '',
    IsRecheckFertilityTag: false,
    RecheckFertilityTag: null,
    IgnoringRecheckFertilityTag: null,
    FertilityEvents: [
      ...Array.from(
        { length: number },
        (_, earlier) => event(calved + earlier * interval, 'Calved', word(chance.pick(['Live heifer calf', 'Live bull calf', 'Live heifer calf', 'Twins']))),
      ),
      ...services.flatMap((day) => [event(day, 'Heat'), event(day, 'Served', chance.pick(['Marl Duke', 'Fell Ranger']))]),
      ...scans.map((scan) => event(scan.day, scan.pregnant ? 'Pregnant' : 'Not pregnant', '', 'Practice')),
      ...(dried === null ? [] : [event(dried, 'Dried off')]),
    ],
  }
}

/** Monthly, in this lactation and the one before. Yield rises for six weeks and then falls slowly. */
function milkRecordings({ chance, ago, say: word }: Teller, { number, calved, dried }: Lactation): MilkRecording[] {
  // Peak yield, lower for a first lactation.
  const best = chance.around(number === 1 ? 30 : 40, 9)
  // The exponent spreads the counts unevenly: the middle is about 74, with extremes near 15 and
  // 365. So most cows are low and a few are high throughout.
  const usualCount = Math.exp(chance.around(4.3, 1.6, 2))
  const source = word('Milk recording')
  // About one count in twelve jumps to five times the cow's usual level. The yield factor climbs
  // from 0.8 to about 1 at day 45, where the second formula takes over at nearly the same value; a
  // best of 40 is then about 23 at day 200, before the random part. The floors keep counts at 8
  // and yields at 6 or more.
  const record = (day: number, milked: number, lactation: number): MilkRecording => ({
    DateAdded: ago(day, 8),
    Result: Math.max(8, Math.round(usualCount * (chance.is(0.08) ? 5 : chance.around(1, 0.5, 2)))),
    LactationNo: lactation,
    Yield: Number(Math.max(6, best * (milked < 45 ? 0.8 + milked / 225 : 1.12 - milked / 370) + chance.around(0, 3, 1)).toFixed(1)),
    Butterfat: chance.around(4.1, 0.6, 2),
    Protein: chance.around(3.35, 0.3, 2),
    Urea: chance.around(0.025, 0.01, 3),
    Source: source,
  })
  const recordings: MilkRecording[] = []
  // The lactation before began one interval earlier. Calved 100 days ago, it started 495 days ago,
  // is first recorded at 475 and ends above 160, ahead of the drying off at 156. Heifers skip this
  // loop.
  for (let day = calved + interval - 20; number > 1 && day > calved + 60; day -= 31) recordings.push(record(day, calved + interval - day, number - 1))
  // Pushed after the older lactation, so the list stays oldest first as its readers expect. It
  // stops at the drying off, or today for a cow in milk.
  for (let day = calved - chance.whole(6, 30); day >= Math.max(0, dried ?? 0); day -= 31) recordings.push(record(day, calved - day, number))
  return recordings
}

/**
 * A missing earlier count is taken as 0, so a first high result is a new infection: 250 after 150
 * is NewInfection, 250 after 250 Chronic, 150 after 250 Cured. Exactly 200 counts as high.
 */
function categoryOf(last: number, previous = 0): AnimalRecord['SCCCategory'] {
  if (last >= 200) return previous >= 200 ? 'Chronic' : 'NewInfection'
  return previous >= 200 ? 'Cured' : 'Clear'
}

/** When cows are scored, in days from calving, and what they usually carry by then. */
const conditions = [
  [-96, -75, 3],
  [-74, -42, 3.25],
  [-41, -11, 3.25],
  [-10, -1, 3.25],
  [2, 15, 3],
  [16, 45, 2.75],
  [46, 75, 2.5],
  [76, 110, 2.5],
  [111, 190, 2.75],
  [191, 290, 3],
] as const
/** The same for back fat, in mm. */
const backFats = [[8, 30, 15.5], [50, 75, 13], [100, 150, 12], [200, 260, 14]] as const

function conditionScores({ chance, ago, say: word }: Teller, lactation: Lactation): BCSStats {
  const { calved, conceived } = lactation
  const measured = (occasions: typeof conditions | typeof backFats, share: number, measure: (usual: number) => number): DatedScore[] => {
    // Days are counted from calving, negative before it, and occasions that she has not reached
    // are dropped before their draw. The tables ascend, so the scores come out oldest first.
    const days = occasions.map(([from, to, usual]) => ({ milked: chance.whole(from, to), usual })).filter(({ milked }) => milked <= calved && chance.is(share))
    // For a cow that calved 100 days ago, day -80 lies 180 days back and day 30 lies 70 back.
    const scores = days.map(({ milked, usual }) => ({ Date: ago(calved - milked, 7), Score: measure(usual), Variance: null, Source: word('Practice') }))
    // The change since the score before, so the first has none. Rounding removes the tails of
    // decimal subtraction.
    return scores.map((score, index) => (index ? { ...score, Variance: Number((score.Score - scores[index - 1]!.Score).toFixed(2)) } : score))
  }
  // About one cow in fifteen carries a full point more at every scoring. This follows from her
  // calving day and takes no draw.
  const fat = calved % 15 === 0 ? 1 : 0
  // Scores go in quarter points: 3.1 * 4 = 12.4 is rounded to 12 and gives 3. The cap at 5 matters
  // for the fat cows.
  const scores = measured(conditions, 0.45, (usual) => Math.min(5, fat + Math.round(chance.around(usual, 0.9, 2) * 4) / 4))
  const AllBackFat = chance.is(0.2) ? measured(backFats, 0.8, (usual) => chance.around(usual, 4, 1)) : []
  // BackFat counts its days in milk from the calving date itself, by calendar days. The predicted
  // calving lies ahead while the conception is less than a gestation old.
  return {
    Scores: scores,
    AllBackFat,
    LatestScores: scores.slice(-1),
    LastBackFat: AllBackFat.at(-1)?.Score ?? null,
    BackFat: AllBackFat.map(({ Score, Date }) => ({ Score, DIM: calendarDays(ago(calved, 3), Date)! })),
    Calved: ago(calved, 3),
    DryOff: lastDryOff(ago, lactation),
    PredictedCalving: conceived === null ? null : ago(conceived - gestation),
  }
}

function transition({ chance, ago, say: word }: Teller, lactation: Lactation): AnimalRecord['TCMStats'] {
  const { number, calved } = lactation
  // Results run from 0.1 to 1.7, so they fall on both sides of the threshold.
  const test = (milked: number) => ({
    Date: ago(calved - milked, 8),
    SampleType: word('Blood'),
    Result: chance.around(0.9, 0.8, 1),
    Threshold: 1.2,
    DIM: milked,
    Source: word('Practice'),
  })
  // Tests are listed once their day has come: calved 10 days ago shows day 7 but not day 14, and
  // after 120 days the table is empty. The historic marks need an earlier lactation, and a false
  // one adds no field at all.
  return {
    Lactation: number,
    Calved: ago(calved, 3),
    DryOff: lastDryOff(ago, lactation),
    KetoTable: calved < 120 ? [7, 14].filter((milked) => milked <= calved).map(test) : [],
    ...(number > 1 && chance.is(0.1) && { Historic_MilkFever: true }),
    ...(number > 1 && chance.is(0.06) && { Historic_Twins: true }),
    Diagnoses: chance.is(0.08) && calved > 5
      ? [{ Date: ago(calved - 4, 8), Name: word(chance.pick(['Milk fever', 'Ketosis', 'Retained placenta'])), DIM: 4, Source: word('Farm') }]
      : [],
    Preventions: number > 2 && calved < 200 ? [{ Date: ago(calved, 8), Name: word('Calcium bolus at calving'), DIM: 0, Source: word('Farm') }] : [],
  }
}

/**
 * Repeated entries make a score more likely: 0 and 1 come up twice as often as 2 or 3.
 */
const mobilityScore = ({ chance, ago, say: word }: Teller, day: number): AnimalRecord['MobilityScores'][number] => ({
  ScoreDate: ago(day, 7),
  Score: chance.pick(['0', '0', '1', '1', '2', '3']),
  Feet: '',
  FeetList: [],
  Source: word('Practice'),
})

/**
 * The day falls within this lactation. calved is at least 1, so the range is never empty.
 */
const examination = ({ chance, ago, say: word, product }: Teller, calved: number): ClinicalExamination => ({
  EventDate: ago(chance.whole(1, calved)),
  ProtocolList: [],
  TreatmentList: [product('Meloxicam')],
  DiagnosesList: [word(chance.pick(['Mastitis', 'Metritis', 'Pneumonia']))],
  Temp: chance.around(39.4, 0.9, 1),
  IsCelcius: true,
  Resp: chance.whole(24, 48),
  Heart: chance.whole(60, 92),
  Notes: '',
})

/**
 * The outcome picks from two lists that must stay in step: 4 lies below the range of 20 to 30, 24
 * within it and 61 above.
 */
const johnesTest = ({ chance, ago, say: word }: Teller, outcome: number): AnimalLabResult => ({
  DateSubmitted: ago(chance.whole(20, 120)),
  SampleID: String(chance.whole(10_000, 99_999)),
  SampleType: word('Milk'),
  TestCategory: word('Antibodies'),
  TestName: word("Johne's disease"),
  CultureResult: '',
  Result: [4, 24, 61][outcome]!,
  ResultText: word(['Negative', 'Inconclusive', 'Positive'][outcome]!),
  ExtremeLowRange: null,
  LowRange: 20,
  HighRange: 30,
  ExtremeHighRange: null,
})

function lameness({ chance, ago, say: word }: Teller): AnimalRecord['LamenessScores'][number] {
  // Hind feet are listed twice, so they make up two thirds of the cases. A recheck has a negative
  // number of days and so lies 1 to 28 days ahead.
  const limb = (): AnimalRecord['LamenessScores'][number]['LamenessScoreLimbs'][number] => ({
    Limb: chance.pick<Limb>(['BL', 'BR', 'BL', 'BR', 'FL', 'FR']),
    Recheck: chance.is(0.3) ? ago(-chance.whole(1, 28)) : null,
    LamenessAreas: [{
      Name: word(chance.pick(['Sole', 'Abaxial wall'])),
      Diagnoses: [{
        Name: word(chance.pick(['Sole ulcer', 'White line disease', 'Digital dermatitis', 'Sole haemorrhage'])),
        Score: chance.pick(['1', '2', '3']),
      }],
      Treatments: [word('Trim'), ...(chance.is(0.5) ? [word('Block')] : [])],
    }],
  })
  return {
    ScoreDate: ago(chance.whole(10, 160), 11),
    Initials: 'MT',
    CowComment: chance.is(0.3) ? word('Check again in four weeks') : '',
    Source: word('Practice'),
    LamenessScoreLimbs: [limb()],
  }
}

function cowTreatments(teller: Teller, calved: number): AnimalTreatment[] {
  const { chance } = teller
  const treatments: AnimalTreatment[] = []
  if (chance.is(0.25)) treatments.push(treatment(teller, chance.whole(1, calved), 'Cloxacillin', 'Mastitis, clinical', 3))
  if (chance.is(0.15)) treatments.push(treatment(teller, chance.whole(1, calved), 'Meloxicam', 'Lameness', 1))
  // A negative day is planned for the next 1 to 9 days. treatment then leaves it unconfirmed and
  // names the practice as its source.
  if (chance.is(0.06)) treatments.push(treatment(teller, -chance.whole(1, 9), 'Cloprostenol', 'Heat synchronisation', 1, 'Ovsynch'))
  return treatments
}

/** Of this week and the next: each has some cows whose udders are due to be treated. */
const dueDays = 14

/** Nobody has said yet that it was given. */
const udderTreatment = (teller: Teller, day: number): AnimalTreatment => ({
  ...treatment(teller, -day, 'Cloxacillin', 'Mastitis, clinical', 3),
  Confirmed: null,
  Source: teller.say('Practice'),
})

/**
 * The day counts back from today, negative for one ahead. The last dose falls on day - days + 1:
 * begun 5 days ago for 3 days, it ended 3 days ago. What has begun counts as given by the farm,
 * and success is judged after 21 days.
 */
const treatment = (
  { chance, ago, say: word, product }: Teller,
  day: number,
  substance: string,
  reason: string,
  days: number,
  protocol = '',
): AnimalTreatment => ({
  ID: chance.id(),
  StartDate: ago(day),
  EndDate: ago(day - days + 1),
  Treatment: product(substance),
  Volume: substance === 'Cloxacillin' ? '1' : String(chance.whole(2, 20)),
  Route: word(substance === 'Cloxacillin' ? 'Intramammary' : substance === 'Electrolytes' ? 'Oral' : 'Intramuscular'),
  Recurrances: days,
  Interval: days > 1 ? word('Every 24 hours') : '',
  TreatmentReason: word(reason),
  ProtocolName: protocol,
  Confirmed: day >= 0 ? true : null,
  Success: day > 21 ? chance.is(0.85) : null,
  Source: word(day >= 0 ? 'Farm' : 'Practice'),
})

/**
 * Age in days, usual weight and name of the stage. Birth must stay first, as makeAnimal keeps just
 * the first weighing of a calf due for weaning.
 */
const growthStages = [
  [0, 40, 'Birth'],
  [70, 95, 'Weaning'],
  [180, 185, '6 months'],
  [270, 260, 'Turnout'],
  [420, 385, 'First service'],
  [700, 560, 'Before calving'],
] as const

function weighings({ chance, ago, say: word }: Teller, age: number): AnimalRecord['HeightWeights'] {
  // One factor for all weighings, so an animal that starts heavy stays heavy; the small random
  // part below is drawn anew each time.
  const vigour = chance.around(1, 0.18, 3)
  // Stages not reached yet are left out. At 100 days old an animal has its birth weight from 100
  // days ago and its weaning weight from 30 days ago.
  return growthStages.filter(([day]) => day <= age).map(([day, weight, stage]) => ({
    WeighDate: ago(age - day, 8),
    Weight: Math.round(weight * vigour + chance.around(0, 6)),
    Height: Math.round(75 + Math.sqrt(day) * 2.4),
    Stage: word(stage),
    Note: '',
    Source: word('Farm'),
  }))
}

function letGo(animal: AnimalRecord, calendar: Calendar, culture: Culture): void {
  // Seeded by the ID, apart from the sequence its history came from. The animal is changed in
  // place and keeps that history.
  const chance = new Chance(animal.ID)
  animal.Status = chance.is(0.8) ? 'Sold' : 'Dead'
  animal.ReasonDisposal = say(chance.pick(['Infertility', 'Mastitis', 'Lameness', 'Old age']), culture)
  animal.DateModified = calendar.ago(chance.whole(5, 200))
}

/** A milking robot weighs every day's milk: 2,000 days of it. */
const dailyYields = (calendar: Calendar, source: string): MilkRecording[] => {
  const chance = new Chance('robot')
  // Entry 0 is 1,999 days back and the last one is today, oldest first like the monthly
  // recordings. Lactations change every 395 days, so the numbers run from 1 to 6.
  return Array.from({ length: 2000 }, (_, day) => ({
    DateAdded: calendar.ago(1999 - day, 8),
    Result: chance.around(120, 90),
    LactationNo: 1 + Math.floor(day / interval),
    Yield: chance.around(34, 7, 1),
    Butterfat: chance.around(4.1, 0.5, 2),
    Protein: chance.around(3.3, 0.3, 2),
    Urea: null,
    Source: source,
  }))
}

export function summarise(animals: AnimalRecord[]): HerdSummary {
  const live = animals.filter((animal) => animal.Status === 'Live')
  // A calving makes a cow here. All other live animals count as young stock below, bulls included.
  const cows = live.filter((animal) => animal.FertilityStats?.Calved)
  const dry = cows.filter(({ FertilityStats: stats }) => isDry(stats))
  // The newest recording of each cow, dry ones too; slice gives an empty list for a cow without
  // any, so she does not weigh on the averages.
  const recordings = cows.flatMap((cow) => cow.ICSCCStats.slice(-1))
  // Null for an empty list, where dividing would give NaN.
  const average = (values: number[]): number | null => (values.length ? Math.round(values.reduce((sum, value) => sum + value, 0) / values.length) : null)
  // Milking and Dry add up to the cows. A missing yield turns into an empty list that flatMap
  // drops, so it is not averaged as zero.
  return {
    Total: live.length,
    Milking: cows.length - dry.length,
    Dry: dry.length,
    Youngstock: live.length - cows.length,
    Pregnant: cows.filter((cow) => cow.FertilityStats!.Result === '+').length,
    AverageSCC: average(recordings.map((recording) => recording.Result)),
    AverageYield: average(recordings.flatMap((recording) => recording.Yield ?? [])),
  }
}
